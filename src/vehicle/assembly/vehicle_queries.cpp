#include "vehicle/assembly/vehicle_queries.h"

#include <algorithm>

#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"

mm_oriented_box get_centered_box(const mm_mat4d& transform, const mm_aabb& bounds)
{
    mm_mat4d center = transform;
    center.columns[3].xyz = transform * ((bounds.min + bounds.max) * 0.5);
    const mm_vec3d half_size = (bounds.max - bounds.min) * 0.5;
    return {center, {-half_size, half_size}};
}

static bool overlaps(const mm_oriented_box& area, const mm_mat4d& transform, const mm_aabb& bounds)
{
    return oriented_box_overlap(area, get_centered_box(transform, bounds));
}

// Loose bodies may be far apart, with the area in between.
static bool has_body_in(const c_scene_vehicle& vehicle, const mm_oriented_box& area)
{
    return std::ranges::any_of(
        vehicle.bodies,
        [&](const std::unique_ptr<c_scene_vehicle_body>& body) {
            return overlaps(area, vehicle.transform * mat4d_init_from_mat4(body->local_transform), body->local_bounds);
        });
}

std::vector<c_vehicle_local_container_entry*> find_vehicles_in(const c_vehicle_local_container& container,
                                                               const mm_oriented_box& area)
{
    std::vector<c_vehicle_local_container_entry*> found;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : container.entries)
    {
        if (!entry->is_ready())
            continue;
        mm_aabb bounds;
        entry->vehicle->get_bounds(bounds);
        if (overlaps(area, entry->vehicle->transform, bounds) && has_body_in(*entry->vehicle, area))
            found.push_back(entry.get());
    }
    return found;
}
