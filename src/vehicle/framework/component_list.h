// The list of vehicle component types: the id used in definition files, and the class.
//
// Each row needs its class's header in component_factory.cpp.
#pragma once

#include <cstdint>

#include "foundation/class_row.h"

// clang-format off
#define COMPONENT_TYPES(row) \
    row(0, c_scene_vehicle_component_block) \
    row(3, c_scene_vehicle_component_buoyancy) \
    row(6, c_scene_vehicle_component_transmission_line) \
    row(9, c_scene_vehicle_component_basic) \
    row(12, c_scene_vehicle_component_basic_dynamic) \
    row(19, c_scene_vehicle_component_ladder) \
    row(26, c_scene_vehicle_component_fire) \
    row(46, c_scene_vehicle_component_no_sleep) \
    /* logic */ \
    row(16, c_scene_vehicle_component_logic_gate) \
    row(37, c_scene_vehicle_component_microprocessor) \
    /* propulsion */ \
    row(2, c_scene_vehicle_component_force_emitter) \
    row(4, c_scene_vehicle_component_wheel) \
    row(5, c_scene_vehicle_component_engine) \
    row(7, c_scene_vehicle_component_multibody) \
    row(13, c_scene_vehicle_component_door) \
    row(14, c_scene_vehicle_component_gyro) \
    row(17, c_scene_vehicle_component_connector) \
    row(18, c_scene_vehicle_component_rudder) \
    row(20, c_scene_vehicle_component_winch) \
    row(22, c_scene_vehicle_component_handle) \
    row(27, c_scene_vehicle_component_magall) \
    row(29, c_scene_vehicle_component_door_dock) \
    row(30, c_scene_vehicle_component_door_custom) \
    row(34, c_scene_vehicle_component_jet_engine) \
    row(35, c_scene_vehicle_component_parachute) \
    row(41, c_scene_vehicle_component_wheel_advanced) \
    row(48, c_scene_vehicle_component_rope_hook) \
    row(50, c_scene_vehicle_component_door_manual) \
    row(51, c_scene_vehicle_component_door_manual_sliding) \
    row(55, c_scene_vehicle_component_friction_block) \
    /* machinery */ \
    row(24, c_scene_vehicle_component_water) \
    row(25, c_scene_vehicle_component_pump) \
    row(28, c_scene_vehicle_component_sign) \
    row(31, c_scene_vehicle_component_electric) \
    row(33, c_scene_vehicle_component_torque) \
    row(36, c_scene_vehicle_component_train) \
    row(40, c_scene_vehicle_component_ski) \
    row(44, c_scene_vehicle_component_weapon) \
    row(45, c_scene_vehicle_component_rx) \
    row(47, c_scene_vehicle_component_solid_rocket) \
    row(49, c_scene_vehicle_component_flare_launcher) \
    row(52, c_scene_vehicle_component_modular_engine) \
    row(53, c_scene_vehicle_component_steam) \
    row(54, c_scene_vehicle_component_nuclear) \
    row(58, c_scene_vehicle_component_tool) \
    row(59, c_scene_vehicle_component_oil_rig) \
    /* crew */ \
    row(1, c_scene_vehicle_component_seat) \
    row(8, c_scene_vehicle_component_button) \
    row(10, c_scene_vehicle_component_light) \
    row(11, c_scene_vehicle_component_light_dynamic) \
    row(21, c_scene_vehicle_component_indicator) \
    row(32, c_scene_vehicle_component_inventory) \
    row(38, c_scene_vehicle_component_composite) \
    row(39, c_scene_vehicle_component_heater) \
    row(42, c_scene_vehicle_component_camera) \
    row(43, c_scene_vehicle_component_monitor) \
    row(56, c_scene_vehicle_component_radar) \
    row(57, c_scene_vehicle_component_sonar)
// clang-format on

enum class e_component_type : uint32_t
{
    COMPONENT_TYPES(MM_CLASS_ID)
};
