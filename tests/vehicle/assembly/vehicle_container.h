// A vehicle rig with the simple definitions of part_folder in place of those in rom/.
#pragma once

#include "physics/ticking_world.h"
#include "support/vehicle_rig.h"
#include "vehicle/body/part_folder.h"

struct vehicle_container : testing::Test, protected part_folder, vehicle_rig
{
    using vehicle_rig::files;

    c_vehicle_local_container_entry& load(uint32_t id, const mm_mat4d& transform, const vehicle_design& design)
    {
        last_vehicle_id = id - 1;
        spawn(design.to_xml(), transform);
        return *container.find_entry(id);
    }
    static vehicle_design hull(int size) { return vehicle_design().shell({}, {size, size, size}); }

    c_pseudo_object_table& holders = *scene.dynamics;
};
