// Tests the players' shots against moving targets where the shooters saw them: their machines show everything that the
// server moves where it was a moment ago. Only the server needs this.
#pragma once

#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"

class c_scene;
class c_scene_object_character;
struct c_physics_user_record;
struct mm_network_peer;
struct mm_raycast_hit;

// Returns how far the shooter is ahead of this machine's copy on the way that their client reports. It is zero on
// clients, which start the projectile at the weapon that they show.
mm_vec3d get_shooter_lead(const c_scene& scene, const c_scene_object_character& shooter);

class c_shot_targets
{
public:
    void collect(const c_scene& scene); // for the shots of one tick
    // Replaces the hits on moving targets by those on where the shooter saw them. Their points are at the present
    // places, and `hits` stays sorted.
    void hit_as_seen(const mm_network_peer& shooter, const mm_ray& ray, const c_scene& scene,
                     mm_ring_queue<mm_raycast_hit>& hits) const;

private:
    // A vehicle, a living thing or a fish.
    struct target
    {
        const c_physics_user_record* owner;
        mm_vec3d center;
        double radius;
        uint32_t vehicle_id = 0;                          // that it is, or that it is on
        mm_vec3d vehicle_step;                            // meters per tick, with the vehicle
        mm_vec3d own_step;                                // the rest; unused for a player
        const c_scene_object_character* player = nullptr; // follows the positions that its client reports
        bool has_snapshots = false;                       // clients play its motion from snapshots
    };

    void add_vehicles(const c_scene& scene);
    void add_living_things(const c_scene& scene);
    static mm_vec3d get_lead(const target& target, const mm_network_peer& shooter, const c_scene& scene,
                             double deviation);

    std::vector<target> targets;
};
