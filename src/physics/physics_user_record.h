// Identifies the owner of a physics object, so that contacts and ray hits can be attributed.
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

// Stored in the game object that owns the physics object; the physics object's `owner` points to it.
struct c_physics_user_record
{
    e_physics_user kind = e_physics_user::none;
    uint32_t id = 0;        // vehicle, character or object id, by kind
    uint32_t index = 0;     // body index of a vehicle, tree index
    uint32_t value = 0;     // free for the owner's use
    uint32_t object_id = 0; // the world object responsible for this one, or 0
    void* owner = nullptr;  // the owning game object; its type follows from the kind
    void* link = nullptr;   // a tree's cell, or the volcano that lava belongs to
};
