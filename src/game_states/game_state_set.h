// The states of the game, and which one is shown.
#pragma once

#include <memory>

#include "game_states/game_state.h"

struct c_game_state_set : c_game_state_indices
{
    // Sets all of them up, in order.
    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& scene, c_logic_to_game_queue& logic_to_game)
    {
        for (const std::unique_ptr<c_game_state>& state : states)
        {
            if (state)
                state->initialise(platform, resources, application_data, scene, logic_to_game);
        }
    }

    // For a player who was moved or revived: the state waits for the world around the new place.
    void request_spawning_state() { requested_index = e_game_state::spawning; }

    // The state that is shown, unless it is about to be left.
    c_game_state* get_settled_state() const { return requested_index == current_index ? current : nullptr; }

    std::unique_ptr<c_game_state> states[5]; // by e_game_state; empty: not part of this program
    c_game_state* current = nullptr;         // none before the first switch
};
