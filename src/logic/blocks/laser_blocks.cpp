// The laser distance sensor and the laser point sensor.
#include "environment/hazards/scene_emitter_registry.h"
#include "logic/blocks/logic_gate_updates.h"
#include "logic/blocks/sensor_contacts.h"
#include "physics/physics_scene.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

mm_mat4d c_scene_vehicle_component_logic_gate::get_laser_frame() const
{
    mm_mat4d frame = mat4d_init_from_mat4(definition->mirror_matrix());
    mat4d_get_translation(frame) = vec3d_init_from_vec3(definition->constraint_pos_parent);
    if (!(definition->flags & component_flag_aimed_laser))
        return frame;
    mm_mat4d aim;
    mat4d_set_rotation(aim, mat3_from_euler(pivot.y * -pi / 4, 0, pivot.x * -pi / 4));
    return frame * aim;
}

bool c_scene_vehicle_component_logic_gate::is_laser_emitting() const
{
    return gate_type == e_logic_gate_type::logic_gate_laser_distance_sensor &&
           definition->flags & component_flag_emitting_laser && input_bool_1_val;
}

mm_aabb c_scene_vehicle_component_logic_gate::get_bounds() const
{
    constexpr mm_vec3d extent = {5, 5, 5};
    return {sensor_position - extent, sensor_position + extent};
}

void logic_block::update_laser_distance_sensor(block& gate, const c_component_tick& context)
{
    constexpr double surface_clearance = 0.1; // keeps the surface from hiding its own laser point
    const bool emits = gate.definition->flags & component_flag_emitting_laser;
    if (gate.definition->flags & component_flag_aimed_laser && gate.input_composite.node && gate.damage == 0)
        for (uint32_t i = 0; i < 2; ++i)
            gate.pivot[i] = clamped(gate.input_composite.value.get_number(i), -1.0f, 1.0f);

    gate.sensor_position_previous = gate.sensor_position;
    gate.input_bool_1_val = (!emits || gate.input_bool_1.value) && draw_sensor_power(gate) && gate.damage == 0;
    if (!gate.input_bool_1_val)
    {
        gate.input_bool_2_val = false;
        gate.output_float_1.value = 0;
        return;
    }

    constexpr size_t cost = max_pair_tests / 2500; // which is how many lasers a tick updates
    if (context.emitters.get_turns(e_emitter_search::lasers).take(context.owner_key, cost))
    {
        gate.output_float_1.value = emits ? 4000 : 500;
        const mm_mat4d frame = gate.get_world_transform() * gate.get_laser_frame();
        const mm_ray beam = {mat4d_get_translation(frame), frame * mm_vec3d{0, gate.output_float_1.value, 0}};
        mm_ring_queue<mm_raycast_hit> hits;
        gate.input_bool_2_val = context.physics.raycast_all_solid(beam, hits) && !hits.empty();
        if (gate.input_bool_2_val)
        {
            const mm_vec3d& point = hits.front().point;
            set_number(gate.output_float_1, static_cast<float>(vec3d_distance(beam.from, point)));
            gate.sensor_position = point - frame.columns[1].xyz * surface_clearance;
        }
    }
    if (emits && gate.input_bool_2_val)
        context.emitters.laser_points.push_back(
            {gate.sensor_position, round_to_int_f32(gate.input_float_1.value), gate.is_infrared});
}

// Runs after every emitter of the tick has written its point.
void c_scene_vehicle_component_logic_gate::post_update(const c_component_tick& context)
{
    using namespace logic_block;
    constexpr float full_range = 2000, widest_cosine = 0.5f, offset_scale = 0.87758255f; // the scale is cos 0.5
    if (gate_type != e_logic_gate_type::logic_gate_laser_point_sensor || damage > 1)
        return;
    c_search_turns& turns = context.emitters.get_turns(e_emitter_search::laser_points);
    if (!turns.take(context.owner_key, context.emitters.laser_points.size()))
        return;
    const float range = full_range * input_electric.draw_power(sensor_consumption);
    const mm_vec3 axis = get_world_axis(up_axis);
    const mm_vec3d eye = get_world_position() + vec3d_init_from_vec3(axis * 0.5f);
    const int32_t channel = round_to_int_f32(input_float_1.value);

    struct visible_point
    {
        float cosine;
        mm_vec3 direction;
        const c_scene_laser_point* point;
    };
    std::vector<visible_point> points;
    for (const c_scene_laser_point& point : context.emitters.laser_points)
    {
        if (damage != 0 || point.is_infrared != is_infrared || point.channel != channel)
            continue;
        const mm_vec3 offset = vec3_init_from_vec3d(point.position - eye);
        const float distance = vec3_length(offset), cosine = vec3_dot(offset, axis) / distance;
        if (distance < range && cosine > widest_cosine)
            points.push_back({cosine, offset / distance, &point});
    }

    // The one nearest to the axis that nothing hides.
    float best_cosine = widest_cosine;
    mm_vec3 best_direction;
    std::ranges::stable_sort(points, std::greater(), &visible_point::cosine);
    for (const auto& [cosine, direction, point] : std::span(points).first(min<size_t>(points.size(), max_sensor_rays)))
    {
        turns.add_tests(c_search_turns::tests_per_ray);
        mm_physics_scene_object* obstacle;
        if (context.physics.raycast_closest({eye, point->position}, sensor_position, obstacle))
            continue;
        best_cosine = cosine;
        best_direction = direction;
        break;
    }

    c_vehicle_logic_data_composite& out = output_composite.value;
    out.set_bool(0, best_cosine > widest_cosine);
    out.channels[0] = vec3_dot(best_direction, get_world_direction(right_axis)) / offset_scale;
    out.channels[1] = vec3_dot(best_direction, get_world_direction(forward_axis)) / offset_scale;
}
