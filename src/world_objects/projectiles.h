// Bullets, shells, rockets and fragments in flight, and where they have hit. Logic thread only.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

struct mm_physics_scene_object;

enum class e_ammunition : uint32_t
{
    kinetic = 0,
    high_explosive = 1,
    fragmentation = 2,
    armour_piercing = 3,
    incendiary = 4
};

struct c_projectile
{
    static constexpr uint16_t no_owner = 0xFFFF;

    int32_t type = 0; // 0 to 14
    e_ammunition kind = e_ammunition::kinetic;
    uint32_t age = 0; // ticks
    mm_vec3d position;
    mm_vec3d velocity;         // m/s
    mm_vec3 heading;           // follows the direction of flight slowly
    uint16_t owner = no_owner; // the id of the player who fired it; vehicles and explosions are nobody
    bool in_water = false;
    bool in_compartment = false; // of a vehicle
};

// A hit, or a detonation in the open.
struct c_projectile_impact
{
    int32_t type = 0;
    e_ammunition kind = e_ammunition::kinetic;
    mm_physics_scene_object* hit_object = nullptr; // null in the open
    mm_vec3d point;
    mm_vec3 normal;    // unit vectors, both
    mm_vec3 direction; // of flight
    float damage = 0;
};

class c_scene_projectiles
{
public:
    c_projectile& add_projectile(int32_t type, e_ammunition kind, const mm_vec3d& position, const mm_vec3& velocity,
                                 const mm_vec3& heading, uint16_t owner);
    // The vectors may have any length; one of none becomes (1, 0, 0).
    c_projectile_impact& add_impact(int32_t type, e_ammunition kind, mm_physics_scene_object* hit_object,
                                    const mm_vec3d& point, const mm_vec3& normal, const mm_vec3& direction,
                                    float damage);

    mm_ring_queue<c_projectile> projectiles; // in the order in which they were fired
    mm_ring_queue<c_projectile_impact> impacts;
};
