// The splash of a creature or sea animal that falls into the water.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "foundation/math/vector.h"

class c_particle_group_list;
struct c_particle_group;

class c_entry_splash
{
public:
    c_entry_splash();
    ~c_entry_splash();

    // Starts a splash if the body has been dry for half a second, and feeds the one that is running.
    void feed(c_particle_group_list& groups, const mm_vec3d& position, float magnitude, bool may_start = true);
    // Call once per tick, after feed. The splash ends on leaving the water, or after a second in it.
    void update(bool is_in_water);

    uint32_t ticks_dry = 0;
    uint32_t ticks_wet = 0;

private:
    mm_shared_ptr<c_particle_group> group;
};
