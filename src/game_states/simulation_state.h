// The game itself: it owns the session's logic and shows what that tells it. On a dedicated server it is never shown,
// but its logic runs whichever state is current.
#pragma once

#include <mutex>

#include "characters/records/character_input.h"
#include "game/game_logic.h"
#include "game_states/game_state.h"

struct c_event_logic_to_game;

class c_game_state_simulation final : public c_game_state
{
public:
    explicit c_game_state_simulation(c_scene& scene) : game_logic(scene) {}

    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& scene, c_logic_to_game_queue& logic_to_game) override;
    void unload(mm_platform& platform, c_application_data& application_data) override;
    void enter(const c_game_state_context& context) override;

    // On the main thread, in the order in which the logic posted them.
    void apply_logic_to_game_event(const c_event_logic_to_game& event);

    c_game_logic game_logic;
    std::mutex input_lock; // guards what the player's hands do: the interface writes it, and the logic sends it
    c_character_input player_input;
    bool player_list_dirty = false;    // the list of players is to be shown anew
    bool labels_detailed_held = false; // the key that makes labels tell more

private:
    c_application_data* session_data = nullptr; // from initialise on
};
