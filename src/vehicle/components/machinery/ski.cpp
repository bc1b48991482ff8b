#include "vehicle/components/machinery/ski.h"

#include "physics/physics_scene.h"
#include "physics/physics_state.h"
#include "platform/role.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/definition/component_definition.h"

mm_vec3 c_scene_vehicle_component_ski::get_sphere_offset() const
{
    return voxel_to_position(definition->dynamic_body_position);
}

mm_mat4d c_scene_vehicle_component_ski::get_moving_part_pose() const
{
    return propulsion::make_frame({}, get_sphere_offset());
}

float* c_scene_vehicle_component_ski::get_vehicle_link_value()
{
    sphere_mass = get_moving_mass();
    return &sphere_mass;
}

void c_scene_vehicle_component_ski::create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                                   const mm_vec3&)
{
    constexpr float min_radius = 0.05f;
    if (!g_is_server)
        return;
    const mm_mat4d frame = propulsion::make_frame({}, get_body_position(get_sphere_offset()));
    const mm_mat4d transform = body_object.transform * frame;
    sphere = physics.create_sphere(transform.columns[3].xyz, max(get_settings().wheel_radius, min_radius), sphere_mass,
                                   0, 0, false);
    owner_record = propulsion::make_part_record(*this, body_object);
    sphere->owner = &owner_record;
    physics.set_transform(sphere, transform);
    physics.set_friction(sphere, 0);
    physics.set_gravity(sphere_gravity, sphere);
    joint = physics.create_constraint_fixed(&body_object, sphere, frame, {}, true);
}

void c_scene_vehicle_component_ski::destroy_physics(mm_physics_scene& physics)
{
    if (!sphere)
        return;
    physics.destroy_constraint_fixed(std::exchange(joint, nullptr));
    physics.destroy_sphere(std::exchange(sphere, nullptr));
}

void c_scene_vehicle_component_ski::move_physics_parts(mm_physics_scene& physics, const mm_mat4d&)
{
    if (joint)
        carry_second_body(physics, *joint);
}
