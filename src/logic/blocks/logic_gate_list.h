// The kinds of logic block: a definition's logic_gate_type, the kind's name, and its per-tick function.
#pragma once

#include <cstdint>

// clang-format off
#define LOGIC_GATE_TYPES(row) \
    row(0, logic_gate_and, update_stateless) \
    row(1, logic_gate_or, update_stateless) \
    row(2, logic_gate_xor, update_stateless) \
    row(3, logic_gate_not, update_stateless) \
    row(4, logic_gate_up_down_number, update_up_down_number) \
    row(5, logic_gate_numerical_junction, update_stateless) \
    row(6, logic_gate_add, update_stateless) \
    row(7, logic_gate_subtract, update_stateless) \
    row(8, logic_gate_negate, update_stateless) \
    row(9, logic_gate_push_to_toggle, update_push_to_toggle) \
    row(10, logic_gate_numerical_switchbox, update_stateless) \
    row(11, logic_gate_blinker, update_blinker) \
    row(12, logic_gate_delay, update_delay) \
    row(13, logic_gate_threshold, update_stateless) \
    row(14, logic_gate_constant_number, update_without_inputs) \
    row(15, logic_gate_multiply, update_stateless) \
    row(16, logic_gate_clamp, update_stateless) \
    row(17, logic_gate_constant_on, update_without_inputs) \
    row(18, logic_gate_altimeter, update_altimeter) \
    row(19, logic_gate_linear_speed_sensor, update_linear_speed_sensor) \
    row(20, logic_gate_tilt_sensor, update_tilt_sensor) \
    row(21, logic_gate_number_pass_through, update_without_inputs) \
    row(22, logic_gate_less_than, update_stateless) \
    row(23, logic_gate_laser_distance_sensor, update_laser_distance_sensor) \
    row(24, logic_gate_inert_24, update_inert) \
    row(25, logic_gate_inert_25, update_inert) \
    row(26, logic_gate_modulo, update_stateless) \
    row(27, logic_gate_accumulator, update_accumulator) \
    row(28, logic_gate_triangle_wave, update_triangle_wave) \
    row(29, logic_gate_pid_controller, update_pid_controller) \
    row(30, logic_gate_gps_sensor, update_gps_sensor) \
    row(31, logic_gate_compass_sensor, update_compass_sensor) \
    row(32, logic_gate_number_memory, update_number_memory) \
    row(33, logic_gate_greater_than, update_stateless) \
    row(34, logic_gate_sr_latch, update_sr_latch) \
    row(35, logic_gate_jk_flip_flop, update_jk_flip_flop) \
    row(36, logic_gate_capacitor, update_capacitor) \
    row(37, logic_gate_divide, update_stateless) \
    row(38, logic_gate_absolute, update_stateless) \
    row(39, logic_gate_fog_sensor, update_fog_sensor) \
    row(40, logic_gate_rain_sensor, update_rain_sensor) \
    row(41, logic_gate_wind_sensor, update_wind_sensor) \
    row(42, logic_gate_clock, update_clock) \
    row(43, logic_gate_trigonometry, update_on_number_change) \
    row(44, logic_gate_exponent, update_on_number_change) \
    row(45, logic_gate_expression_function, update_expression_function) \
    row(46, logic_gate_rail_switch, update_rail_switch) \
    row(47, logic_gate_player_sensor, update_player_sensor) \
    row(48, logic_gate_laser_point_sensor, update_stateless) \
    row(49, logic_gate_angular_speed_sensor, update_angular_speed_sensor) \
    row(50, logic_gate_radar_sensor, update_radar_sensor) \
    row(51, logic_gate_microphone, update_microphone) \
    row(52, logic_gate_speaker, update_speaker) \
    row(53, logic_gate_temperature_sensor, update_temperature_sensor) \
    row(54, logic_gate_transponder, update_transponder) \
    row(55, logic_gate_transponder_locator, update_transponder_locator) \
    row(56, logic_gate_radar_detector, update_radar_detector) \
    row(57, logic_gate_impact_sensor, update_impact_sensor) \
    row(58, logic_gate_pressure_sensor, update_pressure_sensor) \
    row(59, logic_gate_radiation_sensor, update_radiation_sensor) \
    row(60, logic_gate_active_physics_sensor, update_active_physics_sensor) \
    row(61, logic_gate_physics_sensor, update_physics_sensor)
// clang-format on

#define LOGIC_GATE_ID(id, name, update) name = id,
enum class e_logic_gate_type : uint32_t
{
    LOGIC_GATE_TYPES(LOGIC_GATE_ID) count
};
#undef LOGIC_GATE_ID
