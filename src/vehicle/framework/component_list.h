// The list of vehicle component types: the id used in definition files, and the class.
#pragma once

#include <cstdint>

#include "foundation/class_row.h"

// clang-format off
#define COMPONENT_TYPES(row) \
    row(0, c_scene_vehicle_component_block) \
    row(1, c_scene_vehicle_component_seat) \
    row(2, c_scene_vehicle_component_force_emitter) \
    row(3, c_scene_vehicle_component_buoyancy) \
    row(4, c_scene_vehicle_component_wheel) \
    row(5, c_scene_vehicle_component_engine) \
    row(6, c_scene_vehicle_component_transmission_line) \
    row(7, c_scene_vehicle_component_multibody) \
    row(8, c_scene_vehicle_component_button) \
    row(9, c_scene_vehicle_component_basic) \
    row(10, c_scene_vehicle_component_light) \
    row(11, c_scene_vehicle_component_light_dynamic) \
    row(12, c_scene_vehicle_component_basic_dynamic) \
    row(13, c_scene_vehicle_component_door) \
    row(14, c_scene_vehicle_component_gyro) \
    row(16, c_scene_vehicle_component_logic_gate) \
    row(17, c_scene_vehicle_component_connector) \
    row(18, c_scene_vehicle_component_rudder) \
    row(19, c_scene_vehicle_component_ladder) \
    row(20, c_scene_vehicle_component_winch) \
    row(21, c_scene_vehicle_component_indicator) \
    row(22, c_scene_vehicle_component_handle) \
    row(24, c_scene_vehicle_component_water) \
    row(25, c_scene_vehicle_component_pump) \
    row(26, c_scene_vehicle_component_fire) \
    row(27, c_scene_vehicle_component_magall) \
    row(28, c_scene_vehicle_component_sign) \
    row(29, c_scene_vehicle_component_door_dock) \
    row(30, c_scene_vehicle_component_door_custom) \
    row(31, c_scene_vehicle_component_electric) \
    row(32, c_scene_vehicle_component_inventory) \
    row(33, c_scene_vehicle_component_torque) \
    row(34, c_scene_vehicle_component_jet_engine) \
    row(35, c_scene_vehicle_component_parachute) \
    row(36, c_scene_vehicle_component_train) \
    row(37, c_scene_vehicle_component_microprocessor) \
    row(38, c_scene_vehicle_component_composite) \
    row(39, c_scene_vehicle_component_heater) \
    row(40, c_scene_vehicle_component_ski) \
    row(41, c_scene_vehicle_component_wheel_advanced) \
    row(42, c_scene_vehicle_component_camera) \
    row(43, c_scene_vehicle_component_monitor) \
    row(44, c_scene_vehicle_component_weapon) \
    row(45, c_scene_vehicle_component_rx) \
    row(46, c_scene_vehicle_component_no_sleep) \
    row(47, c_scene_vehicle_component_solid_rocket) \
    row(48, c_scene_vehicle_component_rope_hook) \
    row(49, c_scene_vehicle_component_flare_launcher) \
    row(50, c_scene_vehicle_component_door_manual) \
    row(51, c_scene_vehicle_component_door_manual_sliding) \
    row(52, c_scene_vehicle_component_modular_engine) \
    row(53, c_scene_vehicle_component_steam) \
    row(54, c_scene_vehicle_component_nuclear) \
    row(55, c_scene_vehicle_component_friction_block) \
    row(56, c_scene_vehicle_component_radar) \
    row(57, c_scene_vehicle_component_sonar) \
    row(58, c_scene_vehicle_component_tool) \
    row(59, c_scene_vehicle_component_oil_rig)
// clang-format on

enum class e_component_type : uint32_t
{
    COMPONENT_TYPES(MM_CLASS_ID)
};
