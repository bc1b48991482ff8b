#include "vehicle/components/propulsion/joints/winch.h"

#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "physics/joints/physics_rope.h"
#include "platform/text/text_ids.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

static constexpr float min_cable_length = 0.25f;

void c_scene_vehicle_component_winch::bind_definition_nodes()
{
    bind_slot(*this, down_input, 0);
    bind_slot(*this, up_input, 1);
    bind_slot(*this, length_output);
    bind_slot(*this, fluid_slot);
    bind_slot(*this, electric_slot);
}

void c_scene_vehicle_component_winch::register_slots()
{
    clear_slot_lists();
    register_fluid_slot(fluid_slot);
    register_logic_slot(down_input);
    register_logic_slot(up_input);
    register_logic_slot(length_output);
    register_electric_slot(electric_slot, false);
}

void c_scene_vehicle_component_winch::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_multibody::serialize(archive, context);
    if (context.has_flag(context.running))
    {
        archive.serialize("input_bool_down", down_input);
        archive.serialize("input_bool_up", up_input);
        archive.serialize("output_float", length_output);
        // The format repeats these two.
        archive.serialize("fluid", fluid_slot);
        archive.serialize("electric", electric_slot);
    }
    if (!context.has_flag(context.physics))
        return;
    archive.serialize("cable_position", cable_position);
    if (rope)
        serialize_rope_state(archive, "rope", *context.physics_scene, *rope);
}

void c_scene_vehicle_component_winch::reset()
{
    c_scene_vehicle_component_multibody::reset();
    cable_position = 0;
}

void c_scene_vehicle_component_winch::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, sound, vehicle_id, "winch");
}

void c_scene_vehicle_component_winch::register_update_lists(c_component_update_lists& lists)
{
    c_scene_vehicle_component_multibody::register_update_lists(lists);
    lists.after_body_tick.push_back(this);
}

// ---- The cable ----

mm_vec3d c_scene_vehicle_component_winch::get_winch_anchor() const
{
    return body->physics_object->transform * to_f64(winch_anchor);
}

mm_vec3d c_scene_vehicle_component_winch::get_hook_anchor() const
{
    return get_secondary_component()->body->physics_object->transform * to_f64(hook_anchor);
}

float c_scene_vehicle_component_winch::get_moving_mass() const
{
    return definition->flags & component_flag_is_second_half ? 0 : 20; // the cable belongs to the first half
}

void c_scene_vehicle_component_winch::create_constraint(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                                        mm_physics_scene_object& secondary_object, const mm_vec3&,
                                                        const mm_vec3&)
{
    constexpr int32_t inner_nodes = 8;
    const mm_mat3 turn = rigid_rotation(*this);
    winch_anchor = get_body_position() + turn * definition->constraint_pos_parent;
    hook_anchor = get_secondary_component()->get_body_position() + turn * definition->constraint_pos_child;
    const mm_vec3d from = get_winch_anchor();
    const mm_vec3d to =
        body_object.transform * to_f64(winch_anchor + turn.columns[2] * (mirror_signs(*this).z * min_cable_length));
    mm_ring_queue<mm_physics_rope_anchor> anchors;
    anchors.push_back({0, &body_object, winch_anchor});
    anchors.push_back({inner_nodes + 1, &secondary_object, hook_anchor});
    rope = physics.create_rope(from, velocity_at(body_object, from), to, velocity_at(body_object, to), inner_nodes,
                               get_moving_mass(), std::move(anchors), min_cable_length);
}

void c_scene_vehicle_component_winch::destroy_constraint(mm_physics_scene& physics)
{
    if (rope)
        physics.destroy_rope(std::exchange(rope, nullptr));
}

// The hook's body may not have been moved yet, so the cable is laid between the anchors in the next post_update. Until
// then the nodes move along, in case a physics step comes first.
void c_scene_vehicle_component_winch::move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta)
{
    const mm_vec3d anchor = get_winch_anchor();
    if (!rope || !(vec3d_distance(delta * anchor, anchor) > 1))
        return;
    was_teleported = true;
    for (mm_physics_rope_node& node : rope->nodes)
        node = {delta * node.position, delta * node.position, node.normal, node.velocity};
    physics.set_object_rope_node_link_data(rope, rope->nodes, {});
}

void c_scene_vehicle_component_winch::straighten_cable(mm_physics_scene& physics)
{
    const mm_vec3d from = get_winch_anchor(), to = get_hook_anchor();
    const mm_vec3 from_velocity = velocity_at(*body->physics_object, from);
    const mm_vec3 to_velocity = velocity_at(*get_secondary_component()->body->physics_object, to);
    for (uint32_t i = 0; i < rope->nodes.count(); ++i)
    {
        const float share = static_cast<float>(i) / static_cast<float>(rope->nodes.count() - 1);
        const mm_vec3d position = lerp(from, to, share);
        rope->nodes[i] = {position, position, {0, 1, 0}, lerp(from_velocity, to_velocity, share)};
    }
    physics.set_object_rope_node_link_data(rope, rope->nodes, {});
}

void c_scene_vehicle_component_winch::update(const c_component_tick& context)
{
    if (c_scene_vehicle_component_multibody* const hook = get_secondary())
        pass_fluid(fluid_slot, hook->fluid_slot, get_world_position(), 1);
}

void c_scene_vehicle_component_winch::post_update(const c_component_tick& context)
{
    const bool is_running = rope && reel_cable(context);
    const float level = inverse_lerp_clamped(input_velocity, min_speed, max_speed) * 0.5f;
    sound.update(is_running ? level + 0.5f : 0, is_running, get_world_position(),
                 is_running ? level * electric_slot.get_power_factor() + 0.5f : 0, 0);
    context.emitters.add_audible_emitter(sound);
}

// Returns whether the drum is turning.
bool c_scene_vehicle_component_winch::reel_cable(const c_component_tick& context)
{
    mm_physics_scene& physics = context.physics;
    if (std::exchange(was_teleported, false))
        straighten_cable(physics);

    const float old_position = cable_position;
    float power = 0;
    const auto reel = [&](bool is_requested, float direction)
    {
        if (!is_requested || damage != 0)
            return;
        power = electric_slot.draw_power(0.01f);
        cable_position += direction * input_velocity * 0.004f * power;
    };
    reel(down_input.value, -1);
    reel(up_input.value, 1);

    const float max_length = definition->settings->cable_length;
    const float extension =
        clamped(static_cast<float>(vec3d_distance(get_winch_anchor(), get_hook_anchor())) / max_length, 0.0f, 1.0f);
    cable_position =
        clamped(max(cable_position, extension - (damage <= 1 ? 0.1f : 0.01f)), min_cable_length, max_length);
    physics.set_object_rope_rest_length(cable_position, rope);
    length_output.value = cable_position;
    // A cable doesn't wake the bodies that it holds.
    if (cable_position != old_position)
    {
        physics.set_activate(&context.body_object);
        physics.set_activate(get_secondary_component()->body->physics_object);
    }

    // Searching all hulls takes long, so only nodes below the sea's surface do it.
    const auto is_in_water = [&](const mm_vec3d& node)
    {
        c_water_at_point hold;
        return context.ocean.get_surface_height(node) > node.y &&
               (!find_compartment_water(node, context.vehicles.hulls, hold) || hold.level > node.y);
    };
    // Slightly less than the cable's weight, so that it sinks with an empty hook.
    const mm_vec3 lift = {0, 166.66667f / static_cast<float>(rope->nodes.count()), 0};
    for (uint32_t i = 0; i < rope->nodes.count(); ++i)
        if (is_in_water(rope->nodes[i].position))
            physics.set_object_rope_node_impulse(rope, static_cast<int32_t>(i), lift);
    return power > 0 && cable_position > min_cable_length && cable_position < max_length;
}

// ---- Presentation ----

namespace
{
struct c_cable_vertex
{
    mm_vec3 position;
    mm_color8 color;
    mm_vec3 normal;
    mm_vec3 motion; // since the previous tick
};
static_assert(sizeof(c_cable_vertex) == 40);

constexpr uint32_t cable_segment_count = 9;
constexpr uint32_t cable_quad_count = 4 * cable_segment_count;
} // namespace

void c_scene_vehicle_component_winch::create_resources(c_resource_manager_deferred& manager)
{
    if (!rope)
        return;
    resources = &manager;
    manager.create_geometry(cable_geometry.bind(manager));
    mm_geometry_data<c_cable_vertex> data(0, 6 * cable_quad_count);
    data.fill_quad_indices(cable_quad_count);
    after_body_tick();
    manager.update_object_geometry_indices(cable_geometry.get(), data);
}

void c_scene_vehicle_component_winch::release_resources(c_resource_manager_deferred&)
{
    cable_geometry = {};
    previous_vertices.clear();
    resources = nullptr;
}

// Rebuilds the cable as a square tube around each segment.
void c_scene_vehicle_component_winch::after_body_tick()
{
    if (!resources || !rope)
        return;
    mm_geometry_data<c_cable_vertex> data(4 * cable_quad_count, 0);
    const bool has_previous = !previous_vertices.empty();
    previous_vertices.resize(data.vertex_count);
    cable_origin = rope->nodes[0].position;
    uint32_t next = 0;
    for (uint32_t i = 0; i < cable_segment_count; ++i)
    {
        const mm_vec3d ends[] = {rope->nodes[i].position, rope->nodes[i + 1].position};
        const mm_vec3 along = vec3_normalized(to_f32(ends[1] - ends[0]));
        mm_vec3 normal = vec3_normalized(vec3_cross(along, unit_axis(std::abs(along.y) >= 0.9f ? 0 : 1)));
        for (uint32_t side = 0; side < 4; ++side)
        {
            const mm_vec3 across = vec3_cross(along, normal);
            for (const auto& [end, edge] : {std::pair{0, -1.0f}, {0, 1.0f}, {1, 1.0f}, {1, -1.0f}})
            {
                const mm_vec3d point =
                    ends[end] + to_f64((normal + across * edge) * definition->settings->cable_radius);
                const mm_vec3d previous = std::exchange(previous_vertices[next], point);
                data.get_vertices()[next++] = {to_f32(point - cable_origin),
                                               {0, 0, 0, 255},
                                               normal,
                                               has_previous ? to_f32(point - previous) : mm_vec3()};
            }
            normal = across;
        }
    }
    resources->update_object_geometry_vertices(cable_geometry.get(), data);
}

mm_aabb c_scene_vehicle_component_winch::get_bounds() const
{
    const mm_vec3d reach = mm_vec3d{1, 1, 1} * definition->settings->cable_length;
    return {get_world_position() - reach, get_world_position() + reach};
}

void c_scene_vehicle_component_winch::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    rows.add_slider(get_localized_text(e_text::speed), "%.1f", min_speed, max_speed, 0.1f, &input_velocity);
}

void c_scene_vehicle_component_winch::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                             const mm_mat4d& previous_transform,
                                             const c_component_render_options& options)
{
    if (!resources)
        return;
    c_mesh_render_instance& instance = list.emplace_back();
    instance.own_geometry = &cable_geometry.get();
    instance.has_motion_vectors = true;
    instance.index_count = 6 * cable_quad_count;
    mat4d_get_translation(instance.world_transform) = cable_origin;
    instance.second_transform = instance.world_transform;
    instance.bounds = get_bounds();
}
