#include "logic/blocks/logic_gate.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "logic/blocks/logic_gate_updates.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_state.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/slot_binding.h"

// ---- Setup ----

void c_scene_vehicle_component_logic_gate::set_definition(const c_vehicle_component_definition* new_definition)
{
    definition = new_definition;
    const auto type = static_cast<e_logic_gate_type>(definition->settings->logic_gate_type);
    gate_type = type < e_logic_gate_type::count ? type : e_logic_gate_type::logic_gate_and;
}

void c_scene_vehicle_component_logic_gate::register_slots()
{
    clear_slot_lists();
    for (c_vehicle_logic_slot* slot : std::initializer_list<c_vehicle_logic_slot*>{
             &input_bool_1, &input_bool_2, &input_float_1, &input_float_2, &input_float_3, &input_composite,
             &output_bool, &output_bool_2, &output_float_1, &output_float_2, &output_float_3, &output_float_4,
             &output_composite, &input_audio, &output_audio})
        register_logic_slot(*slot);
    for (c_vehicle_torque_slot* slot : {&power_input_1, &power_input_2, &output_torque})
        register_torque_slot(*slot);
    register_electric_slot(input_electric, false);
}

void c_scene_vehicle_component_logic_gate::bind_definition_nodes()
{
    bind_slots_in_node_order(*this);
    set_initial_outputs();
    damage_cycle.set_phase(voxel_position);
}

// Lets a loaded vehicle show its state before its first tick.
void c_scene_vehicle_component_logic_gate::set_initial_outputs()
{
    using namespace logic_block;
    using enum e_logic_gate_type;
    const auto put_in_order = [](c_float_text& low, c_float_text& high)
    {
        if (low.value > high.value)
            std::swap(low, high);
    };
    if (gate_type == logic_gate_threshold || gate_type == logic_gate_clamp)
        put_in_order(min_threshold, max_threshold);
    if (compute_from_latched_inputs(*this))
        return;

    switch (gate_type)
    {
    case logic_gate_up_down_number:
        put_in_order(min_lever_value, max_lever_value);
        starting_lever_value = clamped(starting_lever_value.value, min_lever_value.value, max_lever_value.value);
        set_number(output_float_1, output_float_val = starting_lever_value.value);
        break;
    case logic_gate_number_memory:
        set_number(output_float_1, output_float_val = property_output_float_val.value);
        break;
    case logic_gate_expression_function:
        compile_expression(*this);
        break;
    case logic_gate_push_to_toggle:
        output_bool.value = input_bool_1_val;
        break;
    case logic_gate_blinker:
        output_bool.value = input_bool_1_val && timer < to_ticks(timer_scalar_2);
        break;
    case logic_gate_delay:
        if (timer == to_ticks(timer_scalar_1))
            output_bool.value = input_bool_1_val;
        break;
    case logic_gate_sr_latch:
    case logic_gate_jk_flip_flop:
        output_bool.value = output_bool_val;
        output_bool_2.value = !output_bool_val;
        break;
    case logic_gate_altimeter:
    case logic_gate_linear_speed_sensor:
    case logic_gate_angular_speed_sensor:
        set_number(output_float_1, input_float_1_val);
        break;
    case logic_gate_gps_sensor:
    case logic_gate_wind_sensor:
    case logic_gate_radar_sensor:
        output_float_2.value = 0;
        [[fallthrough]];
    case logic_gate_tilt_sensor:
    case logic_gate_laser_distance_sensor:
    case logic_gate_accumulator:
    case logic_gate_triangle_wave:
    case logic_gate_pid_controller:
    case logic_gate_compass_sensor:
    case logic_gate_fog_sensor:
    case logic_gate_rain_sensor:
    case logic_gate_clock:
    case logic_gate_transponder_locator:
        output_float_1.value = 0;
        break;
    case logic_gate_capacitor:
    case logic_gate_impact_sensor:
    case logic_gate_pressure_sensor:
        output_bool.value = false;
        break;
    case logic_gate_microphone:
        output_audio.value.samples.clear();
        break;
    case logic_gate_speaker:
        input_audio.value.samples.clear();
        break;
    case logic_gate_inert_24:
    case logic_gate_inert_25:
    case logic_gate_temperature_sensor:
    case logic_gate_transponder:
        break;
    default:
        output_bool.value = input_bool_1_val && input_bool_2_val;
        break;
    }
}

void c_scene_vehicle_component_logic_gate::reset()
{
    input_bool_1_val = input_bool_2_val = output_bool_val = false;
    input_float_1_val = input_float_2_val = input_float_3_val = 0;
    pid_controller_error = pid_controller_prev_error = 0;
    if (gate_type != e_logic_gate_type::logic_gate_constant_number)
        output_float_val = 0;
    timer = timer_2 = 0;
    rail_node = no_rail_node;
    previous_point_velocity = {};
    pivot = {};
}

// ---- Files ----

void c_scene_vehicle_component_logic_gate::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
        serialize_settings(archive);
    if (context.has_flag(context.running))
        serialize_state(archive);
}

void c_scene_vehicle_component_logic_gate::serialize_settings(mm_archive& archive)
{
    using enum e_logic_gate_type;
    archive.serialize("property_output_float_val", property_output_float_val);
    archive.serialize("sensitivity", sensitivity, 0.2f);
    archive.serialize("timer_scalar_1", timer_scalar_1);
    archive.serialize("timer_scalar_2", timer_scalar_2);
    archive.serialize("min_threshold", min_threshold);
    archive.serialize("max_threshold", max_threshold);
    archive.serialize("pid_controller_ki", pid_controller_ki);
    archive.serialize("pid_controller_kp", pid_controller_kp);
    archive.serialize("pid_controller_kd", pid_controller_kd);
    archive.serialize("pid_controller_max_error", pid_controller_max_error);
    archive.serialize("lss_mode", lss_mode);
    archive.serialize("func_type", func_type);
    archive.serialize("exp", exp);
    archive.serialize("property_text", property_text);
    archive.serialize("min_lever_value", min_lever_value);
    archive.serialize("max_lever_value", max_lever_value);
    archive.serialize("starting_lever_value", starting_lever_value);
    switch (gate_type)
    {
    case logic_gate_laser_distance_sensor:
    case logic_gate_laser_point_sensor:
        archive.serialize("is_infrared", is_infrared);
        break;
    case logic_gate_microphone:
    case logic_gate_temperature_sensor:
        archive.serialize("is_inverted", is_inverted);
        break;
    case logic_gate_player_sensor:
        archive.serialize("sensor_radius", sensor_radius, default_sensor_radius);
        archive.serialize("sensor_type", sensor_type);
        archive.serialize("sensor_mode", sensor_mode, e_player_sensor_mode::hemisphere);
        break;
    case logic_gate_radar_sensor:
        archive.serialize("radar_fov", radar_fov);
        archive.serialize("radar_rotation", radar_rotation);
        break;
    case logic_gate_impact_sensor:
        archive.serialize("impact_sensor_threshold", impact_sensor_threshold);
        break;
    case logic_gate_pressure_sensor:
        archive.serialize("pressure_sensor_resistance", pressure_sensor_resistance);
        break;
    default:
        break;
    }
}

void c_scene_vehicle_component_logic_gate::serialize_state(mm_archive& archive)
{
    // A slot at rest has no element in XML, and must not keep the initial output that binding gave it.
    const auto serialize_slot = [&](const char* name, c_vehicle_logic_slot& slot)
    {
        if (!archive.is_writing())
            slot.reset_value();
        archive.serialize(name, slot);
    };
    serialize_slot("input_bool_1", input_bool_1);
    serialize_slot("input_bool_2", input_bool_2);
    serialize_slot("input_float_1", input_float_1);
    serialize_slot("input_float_2", input_float_2);
    serialize_slot("input_float_3", input_float_3);
    serialize_slot("output_float_1", output_float_1);
    serialize_slot("output_float_2", output_float_2);
    serialize_slot("output_float_3", output_float_3);
    serialize_slot("output_float_4", output_float_4);
    serialize_slot("output_bool", output_bool);
    serialize_slot("output_bool_2", output_bool_2);
    archive.serialize("output_torque", output_torque);
    archive.serialize("input_electric", input_electric);
    serialize_slot("input_audio", input_audio);
    serialize_slot("output_audio", output_audio);
    if (definition->flags & component_flag_aimed_laser)
    {
        serialize_slot("input_composite", input_composite);
        archive.serialize("pivot", pivot);
    }
    if (gate_type == e_logic_gate_type::logic_gate_laser_point_sensor)
        serialize_slot("output_composite", output_composite);
    if (gate_type == e_logic_gate_type::logic_gate_rail_switch)
        archive.serialize("rail_node_state", rail_node_state);
    archive.serialize("input_bool_1_val", input_bool_1_val);
    archive.serialize("input_bool_2_val", input_bool_2_val);
    archive.serialize("input_float_1_val", input_float_1_val);
    archive.serialize("input_float_2_val", input_float_2_val);
    archive.serialize("input_float_3_val", input_float_3_val);
    archive.serialize("output_float_val", output_float_val);
    archive.serialize("output_bool_val", output_bool_val);
    archive.serialize("pid_controller_error", pid_controller_error);
    archive.serialize("pid_controller_prev_error", pid_controller_prev_error);
    archive.serialize("timer", timer);
    archive.serialize("timer_2", timer_2);
    archive.serialize("damage_counter", damage_cycle.counter);
}

// ---- In the world ----

mm_vec3 c_scene_vehicle_component_logic_gate::get_world_axis(const mm_vec3& axis) const
{
    return get_world_direction(axis * vec3i_to_vec3(definition->get_mirror_signs()));
}

// The pressure sensor's plate is a sphere on a slider whose motor pushes it outwards.
void c_scene_vehicle_component_logic_gate::create_physics(mm_physics_scene& physics,
                                                          mm_physics_scene_object& body_object, const mm_vec3&)
{
    if (gate_type != e_logic_gate_type::logic_gate_pressure_sensor)
        return;
    // Pushed in all the way, the plate is flush with the block, which then bears the load. At a stop of the slider the
    // motor would push with any force and throw the vehicle into the air.
    constexpr float radius = 0.125f, travel = 0.3f, return_speed = 10;
    const auto up = static_cast<float>(definition->get_mirror_signs().y);
    mm_mat4d rest;
    if (has_valid_rotation()) // any other would make the slider's bodies NaN
        mat4d_set_rotation(rest, mat3i_to_mat3(rotation));
    mat4d_get_translation(rest) = vec3d_init_from_vec3(get_body_position({0, 0.25f * up, 0}));
    const mm_mat4d world = body_object.transform * rest;

    pressure_sphere = physics.create_sphere(mat4d_get_translation(world), radius, get_moving_mass(),
                                            collision::moving | collision::loose, collision::everything, false);
    pressure_contact = {.kind = e_physics_user::component,
                        .id = body->physics_user.id,
                        .index = body->physics_user.index,
                        .owner = static_cast<c_scene_vehicle_component_dynamic_base*>(this)};
    pressure_sphere->owner = &pressure_contact;
    physics.set_transform(pressure_sphere, world);

    mm_mat4d x_to_up;
    mat4d_set_rotation_z(x_to_up, up * pi_f64 / 2);
    pressure_slider = physics.create_constraint_slider(&body_object, pressure_sphere, rest * x_to_up, x_to_up, true);
    physics.set_constraint_slider_linear_limits(-travel, 0, pressure_slider);
    physics.set_constraint_slider_angular_limits(0, 0, pressure_slider);
    physics.set_constraint_slider_power(
        pressure_slider, true, return_speed,
        logic_block::limit_setting(pressure_sensor_resistance.value, 100, 5000, default_resistance));
}

void c_scene_vehicle_component_logic_gate::destroy_physics(mm_physics_scene& physics)
{
    if (!pressure_sphere)
        return;
    pressure_sphere->owner = nullptr;
    physics.destroy_constraint_slider(std::exchange(pressure_slider, nullptr));
    physics.destroy_sphere(std::exchange(pressure_sphere, nullptr));
}

void c_scene_vehicle_component_logic_gate::move_physics_parts(mm_physics_scene& physics, const mm_mat4d&)
{
    if (pressure_slider)
        carry_second_body(physics, *pressure_slider);
}

void c_scene_vehicle_component_logic_gate::bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id,
                                                           uint32_t owner_body_id)
{
    using enum e_logic_gate_type;
    if (gate_type != logic_gate_player_sensor && gate_type != logic_gate_temperature_sensor &&
        gate_type != logic_gate_radiation_sensor)
        return;
    const uint32_t index = find_neighbour_at_offset(hull, definition->settings->compartment_sample_pos);
    compartment = index < hull.compartments.size() ? hull.compartments[index].get() : nullptr;
    compartment_index = compartment ? index : 0;
    compartment_vehicle_id = vehicle_id;
    compartment_body_id = owner_body_id;
}

// ---- The tick ----

#define LOGIC_GATE_LIST(id, name, list, update) &c_component_update_lists::list,
static constexpr c_component_update_lists::list c_component_update_lists::*lists_by_type[] = {
    LOGIC_GATE_TYPES(LOGIC_GATE_LIST)};
#undef LOGIC_GATE_LIST

bool c_scene_vehicle_component_logic_gate::computes_from_inputs() const
{
    return lists_by_type[static_cast<uint32_t>(gate_type)] == &c_component_update_lists::logic &&
           gate_type != e_logic_gate_type::logic_gate_laser_point_sensor; // which works in post_update
}

void c_scene_vehicle_component_logic_gate::register_update_lists(c_component_update_lists& lists)
{
    (lists.*lists_by_type[static_cast<uint32_t>(gate_type)]).push_back(this);
    if (gate_type == e_logic_gate_type::logic_gate_active_physics_sensor)
        lists.emitters.push_back(this);
    if (gate_type == e_logic_gate_type::logic_gate_laser_point_sensor)
        lists.post_update.push_back(this);
}

void c_scene_vehicle_component_logic_gate::register_emitters(const c_component_tick& context)
{
    constexpr float ping_level = 170;
    if (active && damage == 0)
        context.emitters.engine_noises.push_back({get_world_position(), ping_level, context.vehicle_id});
}

void c_scene_vehicle_component_logic_gate::update(const c_component_tick& context)
{
#define LOGIC_GATE_UPDATE(id, name, list, update) logic_block::update,
    static constexpr void (*updates[])(logic_block::block&,
                                       const c_component_tick&) = {LOGIC_GATE_TYPES(LOGIC_GATE_UPDATE)};
#undef LOGIC_GATE_UPDATE
    constexpr uint32_t max_ticks_alive = 36000;

    ticks_alive += ticks_alive < max_ticks_alive;
    if (damage == 0 || (damage == 1 && damage_cycle.step()))
    {
        if (std::exchange(has_rested, false))
            logic_block::restore_outputs(*this);
        return updates[static_cast<uint32_t>(gate_type)](*this, context);
    }
    has_rested = true;
    output_bool.value = output_bool_2.value = false;
    output_float_1.value = output_float_2.value = output_float_3.value = output_float_4.value = 0;
    output_audio.value.samples.clear();
    if (audio_source)
        audio_source->samples.clear();
}
