// The in-game state. It owns the session logic and presents the events that the logic posts. The logic runs whichever
// state is current, also on a dedicated server, which never enters this state.
#pragma once

#include <mutex>

#include "foundation/threads/ticket_mutex.h"
#include "game/game_logic.h"
#include "game_states/game_state.h"
#include "serialisation/characters/character_input.h"

class c_ui_element_chat_box;
class c_ui_element_rogue_mode_end_screen;
class c_ui_pause_menu_multiplayer_waiting;
struct mm_ui_draw_context;

class c_game_state_simulation final : public c_game_state
{
public:
    explicit c_game_state_simulation(c_scene& scene) : game_logic(scene) {}

    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& scene, c_logic_to_game_queue& logic_to_game) override;
    void unload(mm_platform& platform, c_application_data& application_data) override;
    void enter(const c_game_state_context& context) override;
    void leave(const c_game_state_context& context) override;

    // Applies an event on the main thread. Events arrive in the order they were posted.
    void apply_logic_to_game_event(const c_event_logic_to_game& event);

    bool is_world_ready() const { return game_logic.is_map_minimised; } // False while the map covers the world.
    bool is_character_blocked() const { return photo_mode_active || creative_menu_visible || !is_world_ready(); }

    c_game_logic game_logic;
    mm_ticket_mutex world_lock; // Held during each logic step, and by any other thread that accesses the world.
    std::mutex input_lock;      // Guards player_input.
    c_character_input player_input;
    std::atomic<bool> player_list_dirty = false; // The player list needs rebuilding.
    bool labels_detailed_held = false;           // The key for detailed labels is down.
    bool photo_mode_active = false;              // This flag and the next two mirror logic events.
    bool death_screen_active = false;
    bool rogue_mode_ended = false;
    bool creative_menu_visible = false;

    // Widgets of the application state that display logic events. All are null on a dedicated server.
    struct
    {
        mm_ui_draw_context* ui = nullptr;
        c_ui_element_chat_box* chat_box = nullptr;
        c_ui_pause_menu_multiplayer_waiting* multiplayer_waiting = nullptr;
        c_ui_element_rogue_mode_end_screen* end_screen = nullptr;
    } widgets;

private:
    void feed_widgets(const c_event_logic_to_game& event);

    c_application_data* session_data = nullptr; // Set by initialise.
};
