// What a physics object belongs to: contacts and ray hits are attributed through it.
#pragma once

#include <cstdint>

enum class e_physics_user : uint32_t
{
    none = 0, // world geometry
    vehicle_body = 1,
    character = 2,
    movable = 3,
    animal = 4,
    component = 5, // a part with a body or ghost of its own, such as a wheel or a rotor
    tree = 7,
    projectile = 8,
    lava = 9,
    fish = 10,
    dynamic_tree = 11,
    creature = 12,
};

/// Lives in the game record that owns the physics object; the object's `owner` points to it.
struct c_physics_user_record
{
    e_physics_user kind = e_physics_user::none;
    uint32_t id = 0;        // vehicle, character or object id, by kind
    uint32_t index = 0;     // body index of a vehicle, tree index
    uint32_t value = 0;     // free for the owner
    uint32_t object_id = 0; // the world object that answers for this one, 0 when there is none
    void* owner = nullptr;  // the owning game object; its type follows from the kind
    void* link = nullptr;   // what the owner hangs on: a tree's cell, lava's volcano
};
