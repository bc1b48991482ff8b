// What a non-player character does while it has nothing to do: it turns to the local player and plays idle clips.
#pragma once

#include <cstdint>
#include <vector>

class c_scene_object_character;

// Fires once every period + 1 ticks.
struct c_paced_step
{
    bool tick() { return counter++ >= period ? (counter = 0, true) : false; }

    uint32_t period = 0;
    uint32_t counter = 0;
};

struct c_npc_idle_state
{
    static constexpr uint16_t idle_interval_min = 400; // ticks
    static constexpr uint16_t idle_interval_max = 800;

    c_npc_idle_state();

    c_paced_step face_far = {5};
    c_paced_step face_near = {5};
    c_paced_step idle_list = {60};
    int32_t idle_countdown;
    bool player_near = false;             // within 50 m at the last check
    std::vector<int32_t> idle_animations; // clip indices
    uint32_t idle_index = 0;
};

// Runs one tick. `player` is the local player's character, or null. Does nothing for a player's character.
void npc_idle_step(const c_scene_object_character* player, c_scene_object_character& character);
