// Pairs the door openings of a vehicle's bodies with what closes or continues them on another body.
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/propulsion/joints/multibody.h"

#include <map>

// Identifies the cells of a traced frame. Its axes are positive, so its two far corners are enough.
static std::array<int32_t, 6> get_cell_range(const c_vehicle_opening_area& area)
{
    std::array<int32_t, 6> range;
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        range[axis] = area.voxel[axis];
        range[axis + 3] = area.axis_a[axis] * area.extent_a + area.axis_b[axis] * area.extent_b;
    }
    return range;
}

// A panel belongs to the frame whose hole it fills as the vehicle was built.
void c_scene_vehicle::pair_body_connectors()
{
    std::multimap<std::array<int32_t, 6>, c_vehicle_opening_end*> free_ends;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (const std::unique_ptr<c_vehicle_opening_end>& end : body->opening_ends)
            free_ends.emplace(get_cell_range(*end), end.get());

    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (const std::unique_ptr<c_vehicle_door_opening>& opening : body->door_openings)
        {
            if (!opening->is_frame_opening)
                continue;
            for (auto [match, last] = free_ends.equal_range(get_cell_range(*opening)); match != last;)
            {
                c_vehicle_opening_end& end = *match->second;
                if (end.body == body.get())
                {
                    ++match;
                    continue;
                }
                if (end.axis_a != opening->axis_a)
                {
                    std::swap(end.axis_a, end.axis_b);
                    std::swap(end.extent_a, end.extent_b);
                }
                opening->frame_end = &end;
                opening->open = false;
                match = free_ends.erase(match);
            }
        }
}

// The two rings of a turret join the compartments behind them.
void c_scene_vehicle::link_multibody_anchors()
{
    for_each_dynamic_component(
        [](c_scene_vehicle_component_dynamic_base& component)
        {
            const c_scene_vehicle_component_multibody* const ring = component.as_multibody();
            const c_scene_vehicle_component_multibody* const other =
                component.other_half ? component.other_half->as_multibody() : nullptr;
            if (ring && other && ring->opening && !ring->opening->linked_opening)
                ring->opening->linked_opening = other->opening;
        });
}
