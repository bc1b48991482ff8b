#include "vehicle/components/propulsion/ground/friction_block.h"

#include "environment/particles/particle_manager.h"
#include "platform/text/text_ids.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/ground/tire_effects.h"

using namespace propulsion;

c_scene_vehicle_component_friction_block::c_scene_vehicle_component_friction_block() = default;
c_scene_vehicle_component_friction_block::~c_scene_vehicle_component_friction_block() = default;

void c_scene_vehicle_component_friction_block::serialize(mm_archive& archive,
                                                         const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("grip_factor", grip_factor, 1);
        clamp(grip_factor, 0.0f, 1.0f);
    }
}

void c_scene_vehicle_component_friction_block::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
}

void c_scene_vehicle_component_friction_block::update(const c_component_tick& context)
{
    constexpr float reach = 0.25f, max_stretch = 0.2f; // meters
    const auto is_own_body = [&](const mm_physics_scene_object& object)
    { return is_part_of_vehicle(object, context.vehicle_id) && object.owner->index == body->physics_user.index; };
    mm_raycast_hit hit;
    if (!cast_ground_ray(context.physics, get_world_position(),
                         get_world_direction({0, reach * mirror_signs(*this).y, 0}), is_own_body, hit))
    {
        anchor_object = nullptr;
        return;
    }
    mm_physics_scene_object& ground = *hit.object;
    if (std::exchange(anchor_object, &ground) != &ground)
    {
        anchor_local = to_object_space(ground, hit.point);
        return;
    }

    mm_vec3 stretch = to_f32(ground.transform * anchor_local - hit.point);
    const float slid = vec3_length(stretch) - max_stretch;
    if (slid > 0)
    {
        stretch = limit_length(stretch, max_stretch);
        anchor_local = to_object_space(ground, hit.point + to_f64(stretch));
    }
    if (g_is_server)
    {
        constexpr float max_acceleration = 7.5000005f;
        mm_physics_scene_object& object = context.body_object;
        const float closeness = 1 - std::sqrt(hit.distance_squared) / reach;
        const mm_vec3 slip = velocity_at(object, hit.point) - velocity_at(ground, hit.point);
        const float mass = ground.mass > 0 ? min(ground.mass, object.mass) : object.mass;
        const mm_vec3 force = (stretch * (800 * closeness) - slip * 80) * (grip_factor * mass);
        context.physics.set_impulse_threshold(&object, force, impulse_memory, offset_from(object, hit.point),
                                              max_acceleration, context.group_mass);
        context.physics.set_impulse_clamped(&ground, -force, offset_from(ground, hit.point), false, max_acceleration,
                                            context.group_mass);
    }
    if (slid > 0.1f && !g_is_dedicated_server)
    {
        context.particles.renew_emitter(smoke_emitter, c_tire_effects::smoke_definition);
        smoke_emitter->emit({hit.point, {}, {0.1f, 0.1f, 0.1f}}, 0.5f);
    }
}

void c_scene_vehicle_component_friction_block::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    add_percent_slider(rows, get_localized_text(e_text::grip), grip_factor, 1);
}
