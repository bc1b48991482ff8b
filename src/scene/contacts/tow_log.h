// Logs who moves another player's vehicle that is joined to theirs by a coupling, magnet, rope or winch, or that theirs
// pushes or carries. It doesn't matter who joined them or when, since hitches also couple by themselves while nobody
// drives.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "foundation/math/vector.h"
#include "world_objects/weapons/attack_log.h"

class c_tow_log
{
public:
    // Called once per tick on the server, while no physics step is in flight.
    void update(const c_scene& scene, mm_network_api& network);

private:
    // A player's vehicle that is joined to others' vehicles.
    struct c_tow
    {
        // Adds the bodies' motion since the last check. Returns whether one of them has moved off.
        bool advance(const c_scene& scene, uint32_t vehicle_id);

        std::vector<c_attacker> drivers; // of the joined vehicles; those that were there last, if there are none now
        std::vector<mm_vec3> paths;      // of its bodies, in meters
        bool is_logged = false;          // for these drivers
    };

    void update_group(const c_scene& scene, mm_network_api& network, const std::vector<uint32_t>& group,
                      const std::map<uint32_t, c_attacker>& drivers, std::map<uint32_t, c_tow>& previous);

    // Somebody who has driven a vehicle. They may have left it moving.
    struct c_recent_driver
    {
        c_attacker driver;
        uint32_t network_tick = 0; // when they were last at the controls, or the vehicle last moved
    };

    void update_recent_drivers(const c_scene& scene, uint32_t network_tick,
                               const std::map<uint32_t, c_attacker>& drivers);
    void update_pushes(const c_scene& scene, mm_network_api& network, std::map<uint32_t, std::set<uint32_t>> links,
                       const std::map<uint32_t, c_attacker>& drivers);

    std::map<uint32_t, c_tow> tows;                          // by vehicle id
    std::map<uint32_t, c_recent_driver> recent_drivers;      // by vehicle id
    std::map<std::pair<uint32_t, uint32_t>, mm_vec3> pushes; // by the driver's and the moved vehicle, in meters
    uint32_t ticks_until_check = 0;
};
