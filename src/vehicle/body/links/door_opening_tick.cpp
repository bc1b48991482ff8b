// The per-tick work on a body's door openings: sealing and locking custom doors, and the particles of flowing water.
#include "environment/particles/particle_manager.h"
#include "foundation/math/polygon.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/links/signed_axes.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/surrounding_water.h"
#include "vehicle/framework/component_tick.h"

namespace
{
mm_vec3d grid_point_to_world(const c_scene_vehicle_body& body, const mm_vec3& point)
{
    return body.physics_object->transform * vec3d_init_from_vec3(point - body.centre_of_mass);
}

mm_vec3 grid_axis_to_world(const c_scene_vehicle_body& body, const mm_vec3i& axis)
{
    return mat4d_get_rotation(body.physics_object->transform) * vec3i_to_vec3(axis);
}

bool is_aligned(const c_scene_vehicle_body& body, const c_vehicle_door_opening& opening)
{
    const c_vehicle_opening_end& end = *opening.frame_end;
    const auto is_parallel = [&](const mm_vec3i& axis, const mm_vec3i& end_axis)
    { return vec3_length_squared(grid_axis_to_world(body, axis) - grid_axis_to_world(*end.body, end_axis)) < 0.001f; };
    return vec3d_distance_squared(grid_point_to_world(body, voxel_to_position(opening.voxel)),
                                  grid_point_to_world(*end.body, voxel_to_position(end.voxel))) < 0.005 &&
           is_parallel(opening.axis_a, end.axis_a) && is_parallel(opening.axis_b, end.axis_b);
}

mm_mat4d get_center_frame(const c_scene_vehicle_body& body, const c_vehicle_opening_area& area)
{
    const mm_vec3i diagonal = vec3i_scaled(area.axis_a, area.extent_a) + vec3i_scaled(area.axis_b, area.extent_b);
    mm_mat4d frame;
    mat4d_get_translation(frame) =
        vec3d_init_from_vec3(voxel_to_position(area.voxel, body.centre_of_mass) + voxel_to_position(diagonal) / 2);
    return frame;
}

// One side of an open door: a compartment or the water around the body.
struct doorway_side
{
    float level = 0;
    bool has_water = true;
    bool has_space = true;
};

doorway_side get_doorway_side(const c_scene_vehicle_body& body, const c_vehicle_compartment* compartment,
                              const c_scene_ocean& ocean, const mm_vec3d& center)
{
    if (!compartment)
        return {get_surrounding_water_level(body, center, ocean)};
    return {compartment->get_water_level(), compartment->contents.vol_total > 0.001f, compartment->fill < 1};
}
} // namespace

void c_scene_vehicle_body::update_door_openings(const c_component_tick& context)
{
    for (uint32_t i = 0; g_is_server && i < door_openings.size(); ++i)
    {
        c_vehicle_door_opening& opening = *door_openings[i];
        if (!opening.frame_end)
            continue;
        const std::pair old_state = {opening.docked, opening.open};
        const c_scene_vehicle_body& panel = *opening.frame_end->body;
        if (!opening.docked)
            opening.open = !is_aligned(*this, opening);
        opening.docked = opening.dock_wanted && !opening.open &&
                         (opening.docked || context.vehicles.part_events.take(context.vehicle_id));
        if (opening.docked && !opening.constraint)
            opening.constraint = context.physics.create_constraint_fixed(
                physics_object, panel.physics_object, get_center_frame(*this, opening),
                get_center_frame(panel, *opening.frame_end), true);
        else if (!opening.docked && opening.constraint)
        {
            context.physics.destroy_constraint_fixed(std::exchange(opening.constraint, nullptr));
            context.physics.set_activate(panel.physics_object);
        }
        if (old_state != std::pair{opening.docked, opening.open})
            context.network.send_to_remote_peers<c_server_to_client_event_update_door_seal_state>(
                context.vehicle_id, unique_id, static_cast<int32_t>(i), opening.docked, opening.open);
    }
}

void c_scene_vehicle_body::release_door_openings(mm_physics_scene& physics)
{
    for (const std::unique_ptr<c_vehicle_door_opening>& opening : door_openings)
        if (opening->constraint)
            physics.destroy_constraint_fixed(opening->constraint);
    door_openings.clear();
}

// Spreads particles over the part of each open doorway that lies between the water levels on its two sides.
void c_scene_vehicle_body::emit_opening_flow_particles(const c_component_tick& context)
{
    constexpr uint32_t flow_definition = 15;
    if (g_is_dedicated_server || context.particles.particles_suppressed)
        return;
    for (const std::unique_ptr<c_vehicle_door_link>& link : simulation.door_links)
    {
        const c_vehicle_door_opening& opening = *link->opening;
        if (!opening.open)
            continue;
        const c_vehicle_compartment* compartments[] = {link->compartment_a, link->compartment_b};
        if (const c_vehicle_door_opening* const other = opening.is_docking ? opening.linked_opening : nullptr)
        {
            if (!other->open || !other->link)
                continue;
            compartments[0] = link->compartment_a ? link->compartment_a : link->compartment_b;
            compartments[1] = other->link->compartment_a ? other->link->compartment_a : other->link->compartment_b;
        }
        if (compartments[0] == compartments[1])
            continue;

        std::vector<mm_vec3d> doorway;
        for (const uint32_t corner : {0, 1, 3, 2})
            doorway.push_back(grid_point_to_world(*this, link->corner[corner]));
        const mm_vec3d center = (doorway[0] + doorway[2]) / 2;
        doorway_side high = get_doorway_side(*this, compartments[0], context.ocean, center);
        doorway_side low = get_doorway_side(*this, compartments[1], context.ocean, center);
        const bool is_reversed = high.level < low.level;
        if (is_reversed)
            std::swap(high, low);
        if (!(high.level - low.level > 0.1f) || !high.has_water || !low.has_space)
            continue;
        clip_polygon_by_plane(doorway, {high.level, {0, 1, 0}});
        clip_polygon_by_plane(doorway, {-low.level, {0, -1, 0}});
        const float area = polygon_area(doorway);
        if (!(area > 0.001f))
            continue;

        context.particles.renew_emitter(flow_effect, flow_definition);
        c_particle_source source;
        source.axis_x = grid_axis_to_world(*this, opening.axis_a);
        source.axis_y = grid_axis_to_world(*this, opening.normal) * (is_reversed ? -1 : 1);
        source.axis_z = grid_axis_to_world(*this, opening.axis_b);
        constexpr float max_particles = 1000; // a custom door can be as large as the vehicle
        const float count = min(area * flow_effect->definition.spawn_magnitude * 100 / ticks_per_second, max_particles);
        for (float emitted = 0; emitted < count && random_point_in_polygon(doorway, source.position); ++emitted)
            flow_effect->emit_single(source);
    }
}
