// The running application: the world, the states of the game that can be shown, and the session with its players.
//
// All of it runs on the main thread. A dedicated server shows no state, but takes the logic's step in each turn.
#pragma once

#include <memory>

#include "scene/logic_event_queues.h"

class c_application_data;
class c_game_logic;
class c_game_state_simulation;
class c_game_state_spawning;
class c_scene;
class mm_network_api;
class mm_platform;
struct c_game_state_context;
struct c_game_state_set;

class c_application_state_game
{
public:
    static constexpr uint32_t max_elapsed_ms = 100; // that one update counts

    c_application_state_game();
    ~c_application_state_game();

    // Both once. Enter loads the world, and leave ends the session; what is still being saved is saved.
    void enter(mm_platform& platform, c_application_data& application_data);
    void leave(mm_platform& platform, c_application_data& application_data);

    void tick(mm_platform& platform, c_application_data& application_data); // once a turn of the main loop

    void post_game_to_logic_save_scene(); // asks for a save

    const std::unique_ptr<c_scene> scene;
    const std::unique_ptr<c_game_state_set> game_states;
    c_game_state_simulation* simulation = nullptr; // one of the states, as the next one
    c_game_state_spawning* spawning = nullptr;

    uint32_t network_tick_rate = 60; // server updates a second

    c_logic_to_game_queue logic_to_game_queue;
    c_game_to_logic_queue game_to_logic_queue;

private:
    // server_update.cpp
    void logic_step(mm_platform& platform, c_application_data& application_data, mm_network_api& network);
    void server_network_update(mm_platform& platform, c_application_data& application_data, mm_network_api& network);

    void switch_game_state(const c_game_state_context& context);

    uint32_t logic_mark_ms = 0; // up to when updates have been run
    uint32_t last_update_ms = 0;
};
