#include "vehicle/assembly/vehicle_queries.h"

#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"

std::vector<c_vehicle_local_container_entry*> find_vehicles_in(const c_vehicle_local_container& container,
                                                               const mm_oriented_box& area)
{
    std::vector<c_vehicle_local_container_entry*> found;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : container.entries)
    {
        if (!entry->is_ready())
            continue;
        mm_oriented_box box = {entry->vehicle->transform};
        entry->vehicle->get_bounds(box.local_box);
        if (oriented_box_overlap(area, box))
            found.push_back(entry.get());
    }
    return found;
}
