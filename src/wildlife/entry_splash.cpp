#include "wildlife/entry_splash.h"

#include "environment/particles/particle_groups.h"

c_entry_splash::c_entry_splash() = default;
c_entry_splash::~c_entry_splash() = default;

void c_entry_splash::feed(c_particle_group_list& groups, const mm_vec3d& position, float magnitude, bool may_start)
{
    if (may_start && ticks_dry > 30)
        group = groups.create_particle_group(position, magnitude);
    if (group)
        group->emit_particle_burst(magnitude, 0.5f, position);
}

void c_entry_splash::update(bool is_in_water)
{
    ticks_dry = is_in_water ? 0 : ticks_dry + 1;
    ticks_wet = is_in_water ? ticks_wet + 1 : 0;
    if (!is_in_water || ticks_wet > 60)
        group = nullptr;
}
