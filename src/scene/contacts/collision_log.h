// Logs who damages or overturns another player's vehicle in a collision, or wounds players with a vehicle's hull or
// with a part such as a rotor. What a collision does shows only afterwards: the damage is applied in the next ticks,
// and a boat may take seconds to capsize, also after a push that damages nothing.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "world_objects/weapons/attack_log.h"

class c_scene_vehicle;
struct c_vehicle_collision;

class c_collision_log
{
public:
    // Called once per tick on the server with the collisions since the last tick, whose damage isn't applied yet.
    void update(const c_scene& scene, mm_network_api& network, const std::vector<c_vehicle_collision>& collisions);
    // The same for the characters that vehicles have run into, each with the vehicle's id. Call it while the vehicles'
    // contact effects are valid.
    void update_players(const c_scene& scene, mm_network_api& network,
                        const std::set<std::pair<uint32_t, uint32_t>>& hit_characters);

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

    // A player whom a vehicle has touched in a way that may wound them.
    struct c_hit
    {
        c_attacker causer;
        uint32_t network_tick = 0; // of the last contact
        bool is_logged = false;
    };

    struct c_player_health
    {
        float health = 0;
        std::optional<uint32_t> wound_tick; // when it last fell
    };

    std::vector<c_watch> watches;
    std::map<std::pair<uint32_t, uint32_t>, c_hit> hits; // by character and vehicle
    std::map<uint32_t, c_player_health> players;         // by character
};
