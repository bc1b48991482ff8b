// Logs who damages or overturns another player's vehicle in a collision. What a collision does shows only afterwards:
// the damage is applied in the next ticks, and a boat may take seconds to capsize, also after a push that damages
// nothing.
#pragma once

#include <cstdint>
#include <vector>

#include "world_objects/weapons/attack_log.h"

class c_scene_vehicle;
struct c_vehicle_collision;

class c_collision_log
{
public:
    // Called once per tick on the server with the collisions since the last tick, whose damage isn't applied yet.
    void update(const c_scene& scene, mm_network_api& network, const std::vector<c_vehicle_collision>& collisions);

private:
    struct c_condition
    {
        uint32_t holes = 0;        // in the hull
        uint32_t broken_parts = 0; // that don't work any more, without plain blocks
        bool is_overturned = false;
    };

    struct c_watch
    {
        uint32_t victim_id = 0;
        c_attacker causer;
        c_condition before;
        uint32_t ticks = 0; // since the last contact
        bool is_logged = false;
    };

    static c_condition examine(const c_scene_vehicle& vehicle);
    static bool is_overturned(const c_scene_vehicle& vehicle);
    static const char* find_effect(const c_watch& watch, const c_scene_vehicle& vehicle);

    std::vector<c_watch> watches;
};
