// Detaches everything that holds, sits on or hangs from an object or a vehicle before it leaves the world.
#pragma once

#include <cstdint>

#include "foundation/math/matrix.h"

class c_pseudo_object;
class c_pseudo_object_table;
class mm_physics_scene;

struct c_detach_target
{
    enum e_kind
    {
        object, // a pseudo object
        vehicle
    };

    e_kind kind;
    uint32_t id;
};

// Joints and pointers are always released. Links stored in records are cleared only by a permanent removal: an unloaded
// object or vehicle returns under the same id, in this session or after a load, and is then attached again. A
// permanently removed vehicle also marks its fires for removal: request a purge, since they may be dormant.
//
// A relocated vehicle returns somewhere else. Links are cleared as by a permanent removal, but its fires go along.
enum class e_removal
{
    temporary,
    permanent,
    relocation
};

// Call it while the target's bodies still exist. It also works for a target that isn't loaded.
void detach_all_from(const c_detach_target& target, e_removal removal, c_pseudo_object_table& holders,
                     mm_physics_scene& physics);

// Prepares an object to be moved to any other place: releases it from its holder and releases what it holds. What
// sticks to it, such as a bomb, is moved by the same distance. Call detach_character_from_all for a live character
// first.
void detach_for_move(c_pseudo_object& object, const mm_vec3d& destination, c_pseudo_object_table& objects,
                     mm_physics_scene& physics);
// Call it before the object itself is moved. The bombs that stick to it keep their joints.
void move_bombs_with(const c_pseudo_object& object, const mm_vec3d& destination, c_pseudo_object_table& objects,
                     mm_physics_scene& physics);

// Moves the fires on a vehicle whose record is moved while the vehicle isn't there to take them along.
void move_fires_with_vehicle(uint32_t vehicle_id, const mm_mat4d& from, const mm_mat4d& to,
                             c_pseudo_object_table& objects, mm_physics_scene& physics);
