// Sensors of motion and of the environment.
#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/weather/scene_weather.h"
#include "logic/blocks/logic_gate_updates.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene_object.h"
#include "scene/world_clock.h"
#include "vehicle/body/hull/vehicle_compartment.h"
#include "vehicle/framework/component_tick.h"

namespace logic_block
{
namespace
{
mm_vec3 get_point_velocity(const block& gate, const c_component_tick& context)
{
    const mm_physics_scene_object& body = context.body_object;
    return body.get_point_velocity(mat4d_get_rotation(body.transform) * gate.get_body_position());
}

// Returns the angle between a unit vector and the horizon, in turns.
float get_tilt(const mm_vec3& axis)
{
    return std::asin(clamped(axis.y, -1.0f, 1.0f)) / turn;
}

// Returns the angle from north to a direction, in turns. A vertical direction gives 0.
float get_heading(const mm_vec3& axis)
{
    constexpr mm_vec2 north = {0, 1};
    mm_vec2 horizontal = vec3_get_xz(axis);
    return vec2_length_squared(horizontal) < 0.001f ? 0 : vec2_signed_angle(north, vec2_normalize(horizontal)) / turn;
}

// Brings an angle that is less than a turn out of range back to -0.5 to 0.5.
float wrap_turns(float angle)
{
    return angle < -0.5f ? angle + 1 : angle > 0.5f ? angle - 1 : angle;
}

void power_backlight(block& gate)
{
    gate.input_bool_1_val = gate.input_bool_1.value;
    if (gate.input_bool_1_val)
        gate.input_electric.draw_power(sensor_consumption);
}

c_weather_sample sample_weather(const c_component_tick& context)
{
    return context.weather.sample(mat4d_get_translation(context.body_object.transform));
}
} // namespace

// ---- Position and motion ----

void update_altimeter(block& gate, const c_component_tick&)
{
    if (latch(gate.input_float_1_val, static_cast<float>(gate.get_world_position().y)))
        set_number(gate.output_float_1, gate.input_float_1_val);
}

void update_linear_speed_sensor(block& gate, const c_component_tick& context)
{
    const mm_vec3 velocity = get_point_velocity(gate, context);
    float speed = 0;
    switch (gate.lss_mode)
    {
    case e_linear_speed_sensor_mode::absolute:
        speed = vec3_length(velocity);
        break;
    case e_linear_speed_sensor_mode::directional:
        speed = vec3_dot(velocity, gate.get_world_axis(up_axis));
        break;
    case e_linear_speed_sensor_mode::horizontal:
        speed = std::sqrt(vec2_length_squared(vec3_get_xz(velocity)));
        break;
    case e_linear_speed_sensor_mode::vertical:
        speed = velocity.y;
        break;
    }
    if (latch(gate.input_float_1_val, speed))
        set_number(gate.output_float_1, speed);
}

void update_angular_speed_sensor(block& gate, const c_component_tick& context)
{
    if (latch(gate.input_float_1_val, vec3_dot(context.body_object.angular_velocity, gate.get_world_axis(up_axis))))
        set_number(gate.output_float_1, gate.input_float_1_val / turn);
}

void update_tilt_sensor(block& gate, const c_component_tick&)
{
    set_number(gate.output_float_1, get_tilt(gate.get_world_axis(up_axis)));
}

void update_gps_sensor(block& gate, const c_component_tick&)
{
    const mm_vec3 position = draw_sensor_power(gate) ? vec3_init_from_vec3d(gate.get_world_position()) : mm_vec3();
    set_number(gate.output_float_1, position.x);
    set_number(gate.output_float_2, position.z);
}

void update_compass_sensor(block& gate, const c_component_tick&)
{
    power_backlight(gate);
    set_number(gate.output_float_1, get_heading(gate.get_world_axis(right_axis)));
}

void update_impact_sensor(block& gate, const c_component_tick& context)
{
    constexpr uint32_t settling_ticks = 60; // a spawn or a load changes the velocity at once
    const mm_vec3 velocity = get_point_velocity(gate, context);
    const float change = vec3_length(velocity - std::exchange(gate.previous_point_velocity, velocity));
    gate.output_bool.value = gate.ticks_alive > settling_ticks && change > gate.impact_sensor_threshold.value;
}

void update_pressure_sensor(block& gate, const c_component_tick&)
{
    constexpr float pressed_position = -0.1f;
    gate.output_bool.value = gate.pressure_slider && gate.pressure_slider->get_value() < pressed_position;
}

void update_physics_sensor(block& gate, const c_component_tick& context)
{
    const mm_mat4d transform = gate.get_world_transform();
    const mm_vec3 position =
        draw_sensor_power(gate) ? vec3_init_from_vec3d(mat4d_get_translation(transform)) : mm_vec3();
    mm_vec3d angles;
    mat4d_get_euler(transform, angles.y, angles.x, angles.z);
    const mm_vec3 euler = vec3_init_from_vec3d(angles);
    const mm_vec3 right = gate.get_world_axis(right_axis), up = gate.get_world_axis(up_axis);
    const mm_vec3 forward = gate.get_world_axis(forward_axis);
    const mm_vec3 velocity = get_point_velocity(gate, context);
    const mm_vec3 spin = context.body_object.angular_velocity / turn;

    // clang-format off
    const float values[] = {position.x, position.y, position.z,
                            euler.x, euler.y, euler.z,
                            vec3_dot(velocity, right), vec3_dot(velocity, up), vec3_dot(velocity, forward),
                            spin.x, spin.y, spin.z,
                            vec3_length(velocity), vec3_length(spin),
                            get_tilt(forward), get_tilt(right), get_heading(forward)};
    // clang-format on
    std::ranges::transform(values, gate.output_composite.value.channels, finite_or_zero);
}

void update_active_physics_sensor(block& gate, const c_component_tick& context)
{
    constexpr float ping_consumption = 0.01f;
    gate.input_bool_1_val = gate.input_bool_1.value;
    gate.active = gate.damage == 0 && gate.input_bool_1_val && gate.input_electric.get_power_factor() >= 0;
    if (gate.active)
        gate.input_electric.draw_power(ping_consumption);
    update_physics_sensor(gate, context);
}

// ---- Environment ----

void update_clock(block& gate, const c_component_tick& context)
{
    set_number(gate.output_float_1,
               1 / static_cast<float>(context.clock.day_length) * static_cast<float>(context.clock.time));
    power_backlight(gate);
}

void update_fog_sensor(block& gate, const c_component_tick& context)
{
    set_number(gate.output_float_1, sample_weather(context).fog);
}

void update_rain_sensor(block& gate, const c_component_tick& context)
{
    set_number(gate.output_float_1, sample_weather(context).rain);
}

void update_wind_sensor(block& gate, const c_component_tick& context)
{
    const mm_vec3 up = gate.get_world_direction(up_axis);
    const mm_vec3 air = context.wind - get_point_velocity(gate, context);
    const mm_vec3 across = air - up * vec3_dot(up, air);
    const float speed = vec3_length(across);
    set_number(gate.output_float_1, speed);
    if (!(speed > 0.01f))
        return;

    float& cups_angle = gate.output_float_val;
    cups_angle += speed * 0.02f;
    if (cups_angle > turn)
        cups_angle -= turn;

    // The vane follows faster in a stronger wind.
    const float bearing = std::atan2(vec3_dot(across, gate.get_world_direction(right_axis)),
                                     vec3_dot(across, gate.get_world_direction(forward_axis))) /
                          turn;
    const float shown = gate.output_float_2.value;
    set_number(gate.output_float_2, wrap_turns(shown + wrap_turns(bearing - shown) * min(speed / 100, 1.0f)));
}

void update_temperature_sensor(block& gate, const c_component_tick& context)
{
    constexpr uint32_t sample_interval = 16; // ticks
    gate.output_float_1.value = 0;
    if (gate.damage != 0)
        return;
    if (context.tick % sample_interval == 0 &&
        (gate.compartment || context.emitters.may_sample_heat(context.owner_key)))
    {
        const float sample = gate.compartment ? gate.compartment->contents.temp
                                              : get_local_temperature(gate.get_world_position(), context.emitters,
                                                                      context.ocean, context.weather, true);
        if (sample != gate.temperature_blend.target)
            gate.temperature_blend.set_target(sample);
    }
    gate.temperature_blend.update();
    set_number(gate.output_float_1, gate.temperature_blend.get());
}

void update_radiation_sensor(block& gate, const c_component_tick& context)
{
    if (gate.damage != 0 || context.emitters.may_sample_radiation(context.owner_key))
        gate.output_float_1.value =
            gate.damage != 0 ? 0
                             : get_radiation_level(gate.get_world_position(), context.emitters, gate.compartment,
                                                   gate.compartment ? gate.compartment->contents.rad : 0);
}
} // namespace logic_block
