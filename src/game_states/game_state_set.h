// Owns the game states and tracks the current one.
#pragma once

#include <memory>

#include "game_states/game_state.h"

struct c_game_state_set : c_game_state_indices
{
    // Initializes all states, in order.
    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& scene, c_logic_to_game_queue& logic_to_game)
    {
        for (const std::unique_ptr<c_game_state>& state : states)
        {
            if (state)
                state->initialise(platform, resources, application_data, scene, logic_to_game);
        }
    }

    // Switches to the spawning state, which waits for the world to load around a teleported or respawned player.
    void request_spawning_state() { requested_index = e_game_state::spawning; }

    // Returns the current state, or null while a switch is pending.
    c_game_state* get_settled_state() const { return requested_index == current_index ? current : nullptr; }

    std::unique_ptr<c_game_state> states[5]; // Indexed by e_game_state; null if the state is unavailable.
    c_game_state* current = nullptr;         // Null before the first switch.
};
