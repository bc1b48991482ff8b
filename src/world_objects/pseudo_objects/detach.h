// Detaches everything that holds, sits on or hangs from an object or a vehicle before it leaves the world.
#pragma once

#include <cstdint>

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
// object or vehicle returns under the same id, in this session or after a load, and is then attached again.
enum class e_removal
{
    temporary,
    permanent
};

// Call it while the target's bodies still exist. It also works for a target that isn't loaded.
void detach_all_from(const c_detach_target& target, e_removal removal, c_pseudo_object_table& holders,
                     mm_physics_scene& physics);
