// The list of vehicle component types: the id used in definition files, the class, and the meshes that its definitions
// use: D is mesh_data, 0 to 2 are mesh_0 to mesh_2, E is mesh_editor_only.
//
// Each row needs its class's header in component_factory.cpp.
#pragma once

#include <cstdint>

#include "foundation/class_row.h"

// clang-format off
#define COMPONENT_TYPES(row) \
    row(0, c_scene_vehicle_component_block, "") \
    row(3, c_scene_vehicle_component_buoyancy, "") \
    row(6, c_scene_vehicle_component_transmission_line, "DE") \
    row(9, c_scene_vehicle_component_basic, "D") \
    row(12, c_scene_vehicle_component_basic_dynamic, "D0E") \
    row(19, c_scene_vehicle_component_ladder, "D0") \
    row(26, c_scene_vehicle_component_fire, "") \
    row(46, c_scene_vehicle_component_no_sleep, "D0E") \
    /* logic */ \
    row(16, c_scene_vehicle_component_logic_gate, "D01E") \
    row(37, c_scene_vehicle_component_microprocessor, "") \
    /* propulsion */ \
    row(2, c_scene_vehicle_component_force_emitter, "D01E") \
    row(4, c_scene_vehicle_component_wheel, "D0E") \
    row(5, c_scene_vehicle_component_engine, "D0") \
    row(7, c_scene_vehicle_component_multibody, "D01E") \
    row(13, c_scene_vehicle_component_door, "D0E") \
    row(14, c_scene_vehicle_component_gyro, "D") \
    row(17, c_scene_vehicle_component_connector, "D0") \
    row(18, c_scene_vehicle_component_rudder, "D0E") \
    row(20, c_scene_vehicle_component_winch, "D0E") \
    row(22, c_scene_vehicle_component_handle, "D") \
    row(27, c_scene_vehicle_component_magall, "D0") \
    row(29, c_scene_vehicle_component_door_dock, "D01E") \
    row(30, c_scene_vehicle_component_door_custom, "D0E") \
    row(34, c_scene_vehicle_component_jet_engine, "D01E") \
    row(35, c_scene_vehicle_component_parachute, "D01E") \
    row(41, c_scene_vehicle_component_wheel_advanced, "DE") \
    row(48, c_scene_vehicle_component_rope_hook, "D0E") \
    row(50, c_scene_vehicle_component_door_manual, "D01E") \
    row(51, c_scene_vehicle_component_door_manual_sliding, "D01E") \
    row(55, c_scene_vehicle_component_friction_block, "D0") \
    /* machinery */ \
    row(24, c_scene_vehicle_component_water, "D01E") \
    row(25, c_scene_vehicle_component_pump, "D") \
    row(28, c_scene_vehicle_component_sign, "0E") \
    row(31, c_scene_vehicle_component_electric, "D01E") \
    row(33, c_scene_vehicle_component_torque, "D01E") \
    row(36, c_scene_vehicle_component_train, "D01E") \
    row(40, c_scene_vehicle_component_ski, "D01E") \
    row(44, c_scene_vehicle_component_weapon, "D01E") \
    row(45, c_scene_vehicle_component_rx, "D0E") \
    row(47, c_scene_vehicle_component_solid_rocket, "D0E") \
    row(49, c_scene_vehicle_component_flare_launcher, "D0E") \
    row(52, c_scene_vehicle_component_modular_engine, "D01E") \
    row(53, c_scene_vehicle_component_steam, "D012E") \
    row(54, c_scene_vehicle_component_nuclear, "D01E") \
    row(58, c_scene_vehicle_component_tool, "D01E") \
    row(59, c_scene_vehicle_component_oil_rig, "D01E") \
    /* crew */ \
    row(1, c_scene_vehicle_component_seat, "D012E") \
    row(8, c_scene_vehicle_component_button, "D01E") \
    row(10, c_scene_vehicle_component_light, "D0E") \
    row(11, c_scene_vehicle_component_light_dynamic, "D0E") \
    row(21, c_scene_vehicle_component_indicator, "D01E") \
    row(32, c_scene_vehicle_component_inventory, "D0E") \
    row(38, c_scene_vehicle_component_composite, "D01E") \
    row(39, c_scene_vehicle_component_heater, "D0E") \
    row(42, c_scene_vehicle_component_camera, "D01E") \
    row(43, c_scene_vehicle_component_monitor, "D0E") \
    row(56, c_scene_vehicle_component_radar, "D01E") \
    row(57, c_scene_vehicle_component_sonar, "D01E")
// clang-format on

enum class e_component_type : uint32_t
{
#define COMPONENT_ID(id, type, meshes) type = id,
    COMPONENT_TYPES(COMPONENT_ID)
#undef COMPONENT_ID
};

// Returns the letters of the meshes that a type uses; none for an unknown type.
constexpr const char* get_component_meshes(e_component_type type)
{
    switch (type)
    {
#define COMPONENT_MESHES(id, type, meshes)                                                                             \
    case e_component_type::type:                                                                                       \
        return meshes;
        COMPONENT_TYPES(COMPONENT_MESHES)
#undef COMPONENT_MESHES
    }
    return "";
}
