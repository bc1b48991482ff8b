// Before a thing leaves the world, all that holds it, sits on it or hangs on it lets go.
#pragma once

#include <cstdint>

class c_pseudo_object_table;
class mm_physics_scene;

struct c_held_thing
{
    enum e_kind
    {
        object, // a pseudo object
        vehicle
    };

    e_kind kind;
    uint32_t id;
};

// Joints and pointers always end. What the records say ends only with a parting for good: an unloaded thing comes back
// under its id, in this session or after a save, and is then taken hold of again.
enum class e_parting
{
    until_it_returns,
    for_good
};

// Call it while the thing's bodies still exist. A thing that isn't loaded can part, too.
void let_go_of(const c_held_thing& thing, e_parting parting, c_pseudo_object_table& holders, mm_physics_scene& physics);
