// The game itself: it owns the session's logic and shows what that tells it. On a dedicated server it is never shown,
// but its logic runs whichever state is current.
#pragma once

#include <mutex>

#include "foundation/threads/ticket_mutex.h"
#include "game/game_logic.h"
#include "game_states/game_state.h"
#include "serialisation/characters/character_input.h"

class c_ui_element_chat_box;
class c_ui_element_rogue_mode_end_screen;
class c_ui_pause_menu_multiplayer_waiting;
struct c_event_logic_to_game;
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

    // On the main thread, in the order in which the logic posted them.
    void apply_logic_to_game_event(const c_event_logic_to_game& event);

    bool is_world_ready() const { return game_logic.is_map_minimised; } // nothing covers it
    bool is_character_blocked() const { return photo_mode_active || creative_menu_visible || !is_world_ready(); }

    c_game_logic game_logic;
    mm_ticket_mutex world_lock; // held for each step on the update thread, and by who else needs what is the logic's
    std::mutex input_lock;      // guards what the player's hands do: the interface writes it, and the logic sends it
    c_character_input player_input;
    std::atomic<bool> player_list_dirty = false; // the list of players is to be shown anew
    bool labels_detailed_held = false;           // the key that makes labels tell more
    bool photo_mode_active = false;              // as the logic has told, like the next two
    bool death_screen_active = false;
    bool rogue_mode_ended = false;
    bool creative_menu_visible = false;

    // The application state's, which the logic's events feed. A dedicated server has none of them.
    struct
    {
        mm_ui_draw_context* ui = nullptr;
        c_ui_element_chat_box* chat_box = nullptr;
        c_ui_pause_menu_multiplayer_waiting* multiplayer_waiting = nullptr;
        c_ui_element_rogue_mode_end_screen* end_screen = nullptr;
    } widgets;

private:
    void feed_widgets(const c_event_logic_to_game& event);

    c_application_data* session_data = nullptr; // from initialise on
};
