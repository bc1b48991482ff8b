// The kinds of logic block: a definition's logic_gate_type, the kind's name, its list in c_component_update_lists, and
// its per-tick function. Those in `logic` use only their own slots and fields.
#pragma once

#include <cstdint>

// clang-format off
#define LOGIC_GATE_TYPES(row) \
    row(0, logic_gate_and, logic, update_stateless) \
    row(1, logic_gate_or, logic, update_stateless) \
    row(2, logic_gate_xor, logic, update_stateless) \
    row(3, logic_gate_not, logic, update_stateless) \
    row(4, logic_gate_up_down_number, logic, update_up_down_number) \
    row(5, logic_gate_numerical_junction, logic, update_stateless) \
    row(6, logic_gate_add, logic, update_stateless) \
    row(7, logic_gate_subtract, logic, update_stateless) \
    row(8, logic_gate_negate, logic, update_stateless) \
    row(9, logic_gate_push_to_toggle, logic, update_push_to_toggle) \
    row(10, logic_gate_numerical_switchbox, logic, update_stateless) \
    row(11, logic_gate_blinker, logic, update_blinker) \
    row(12, logic_gate_delay, logic, update_delay) \
    row(13, logic_gate_threshold, logic, update_stateless) \
    row(14, logic_gate_constant_number, logic, update_without_inputs) \
    row(15, logic_gate_multiply, logic, update_stateless) \
    row(16, logic_gate_clamp, logic, update_stateless) \
    row(17, logic_gate_constant_on, logic, update_without_inputs) \
    row(18, logic_gate_altimeter, update, update_altimeter) \
    row(19, logic_gate_linear_speed_sensor, update, update_linear_speed_sensor) \
    row(20, logic_gate_tilt_sensor, update, update_tilt_sensor) \
    row(21, logic_gate_number_pass_through, logic, update_without_inputs) \
    row(22, logic_gate_less_than, logic, update_stateless) \
    row(23, logic_gate_laser_distance_sensor, update, update_laser_distance_sensor) \
    row(24, logic_gate_inert_24, logic, update_inert) \
    row(25, logic_gate_inert_25, logic, update_inert) \
    row(26, logic_gate_modulo, logic, update_stateless) \
    row(27, logic_gate_accumulator, logic, update_accumulator) \
    row(28, logic_gate_triangle_wave, logic, update_triangle_wave) \
    row(29, logic_gate_pid_controller, logic, update_pid_controller) \
    row(30, logic_gate_gps_sensor, update, update_gps_sensor) \
    row(31, logic_gate_compass_sensor, update, update_compass_sensor) \
    row(32, logic_gate_number_memory, logic, update_number_memory) \
    row(33, logic_gate_greater_than, logic, update_stateless) \
    row(34, logic_gate_sr_latch, logic, update_sr_latch) \
    row(35, logic_gate_jk_flip_flop, logic, update_jk_flip_flop) \
    row(36, logic_gate_capacitor, logic, update_capacitor) \
    row(37, logic_gate_divide, logic, update_stateless) \
    row(38, logic_gate_absolute, logic, update_stateless) \
    row(39, logic_gate_fog_sensor, update, update_fog_sensor) \
    row(40, logic_gate_rain_sensor, update, update_rain_sensor) \
    row(41, logic_gate_wind_sensor, update, update_wind_sensor) \
    row(42, logic_gate_clock, update, update_clock) \
    row(43, logic_gate_trigonometry, logic, update_on_number_change) \
    row(44, logic_gate_exponent, logic, update_on_number_change) \
    row(45, logic_gate_expression_function, logic, update_expression_function) \
    row(46, logic_gate_rail_switch, update, update_rail_switch) \
    row(47, logic_gate_player_sensor, update, update_player_sensor) \
    row(48, logic_gate_laser_point_sensor, logic, update_stateless) \
    row(49, logic_gate_angular_speed_sensor, update, update_angular_speed_sensor) \
    row(50, logic_gate_radar_sensor, update, update_radar_sensor) \
    row(51, logic_gate_microphone, update, update_microphone) \
    row(52, logic_gate_speaker, update, update_speaker) \
    row(53, logic_gate_temperature_sensor, update, update_temperature_sensor) \
    row(54, logic_gate_transponder, update, update_transponder) \
    row(55, logic_gate_transponder_locator, update, update_transponder_locator) \
    row(56, logic_gate_radar_detector, update, update_radar_detector) \
    row(57, logic_gate_impact_sensor, update, update_impact_sensor) \
    row(58, logic_gate_pressure_sensor, update, update_pressure_sensor) \
    row(59, logic_gate_radiation_sensor, update, update_radiation_sensor) \
    row(60, logic_gate_active_physics_sensor, update, update_active_physics_sensor) \
    row(61, logic_gate_physics_sensor, update, update_physics_sensor)
// clang-format on

#define LOGIC_GATE_ID(id, name, list, update) name = id,
enum class e_logic_gate_type : uint32_t
{
    LOGIC_GATE_TYPES(LOGIC_GATE_ID) count
};
#undef LOGIC_GATE_ID
