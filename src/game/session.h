// Context passed to request and event handlers.
#pragma once

#include "game/game_state_id.h"
#include "scene/events/logic_event_queues.h"

class c_application_data;
class c_game_logic;
class c_scene;
class mm_network_api;
class mm_platform;

// What handlers need from the application that runs the session. They call it on the logic thread.
class c_game_host
{
public:
    virtual e_game_state get_game_state() const = 0;
    virtual void request_game_state(e_game_state state) = 0; // the main thread switches in its next frame
    virtual void notify_ready_to_spawn() = 0;                // the world around the local player has loaded
    virtual void mark_player_list_dirty() = 0;
    virtual void set_network_tick_rate(uint32_t updates_per_second) = 0;
    virtual void post_game_to_logic_save_scene() = 0;

protected:
    ~c_game_host() = default;
};

struct c_session
{
    c_scene& scene;
    c_game_logic& logic;
    mm_network_api& network;
    mm_platform& platform;
    c_application_data& application_data;
    c_logic_to_game_queue& logic_to_game;
    c_game_host& host;
};
