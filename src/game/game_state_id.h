// The ids of the game states. The logic uses them to request a switch.
#pragma once

#include <cstdint>

enum class e_game_state : uint32_t
{
    simulation = 0,
    vehicle_editor = 1,
    character_editor = 2,
    spawning = 3,
    mission_editor = 4
};

constexpr bool is_editor(e_game_state state)
{
    return state != e_game_state::simulation && state != e_game_state::spawning;
}
