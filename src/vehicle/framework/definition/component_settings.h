// The settings of a component definition that are the same for all mirror variants.
//
// It has the settings of every component family; the definition's `type` selects which apply. Lengths are in meters.
// The library owns the strings.
#pragma once

#include <string_view>

#include "foundation/math/vector.h"

struct c_component_settings
{
    // Untranslated texts; see get_display_name.
    std::string_view name_attribute;
    std::string_view short_description;
    std::string_view description;

    std::string_view tags_text; // separated by commas
    std::string_view mesh_data_name;
    std::string_view mesh_0_name;
    std::string_view mesh_1_name;
    std::string_view mesh_2_name;
    std::string_view mesh_editor_only_name;

    float phys_collision_dampen = 0;

    // The voxel at which the component looks up its compartment.
    mm_vec3i compartment_sample_pos;

    // Two sets of looped sounds.
    std::string_view audio_filename_start;
    std::string_view audio_filename_loop;
    std::string_view audio_filename_end;
    std::string_view audio_filename_start_b;
    std::string_view audio_filename_loop_b;
    std::string_view audio_filename_end_b;
    float audio_gain = 0;

    // Blocks: 0 cube; wedges 1, 4, 7, corners 2, 5, 8 and inner corners 3, 6, 9 that are 1, 2 and 4 voxels long.
    uint32_t block_type = 0;

    // The definition of the secondary component, with component_flag_has_second_half.
    std::string_view child_name;
    std::string_view extender_name; // the definition whose pieces extend a slider's travel

    // Joints, motors, winches and wheels.
    uint32_t constraint_type = 0;
    uint32_t constraint_axis = 0;
    float constraint_range_of_motion = 0;
    float max_motor_force = 0;
    float max_motor_speed = 5;
    float cable_radius = 0.02f;
    float cable_length = 0;

    // Seats.
    uint32_t seat_pose = 0;
    float seat_health_per_sec = 0;
    mm_vec3 seat_camera;
    mm_vec3 seat_render;

    // Buoyancy.
    float buoy_radius = 0;
    float buoy_factor = 0;
    float buoy_force = 0;

    // Propellers and rotors.
    float force_emitter_max_force = 0;
    float force_emitter_max_vector = 0;
    int32_t force_emitter_default_pitch = 0;
    float force_emitter_rotation_speed = 1;
    float force_emitter_blade_physics_length = 4;
    float force_emitter_blade_efficiency = 0.01f;
    float force_emitter_efficiency = 1;

    // Engines.
    float engine_max_force = 0;
    float engine_frictionless_force = 0;

    // Transmission lines.
    uint32_t trans_conn_type = 0;

    // Wheels, trains and skis.
    float wheel_radius = 0;
    float wheel_wishbone_length = 1.25f; // meters
    float wheel_suspension_height = 1;
    float wheel_wishbone_margin = 0.085f;
    float wheel_suspension_offset = 0.25f;
    float wheel_wishbone_offset = 0;
    uint32_t wheel_type = 0; // 0 for a tire, 1 to 4 for a track wheel

    // Buttons, levers and keypads.
    uint32_t button_type = 0;

    // Lights.
    mm_vec3 light_color;
    float light_intensity = 0;
    float light_range = 0;
    std::string_view light_ies_map; // texture with the light's intensity profile
    float light_fov = 0;
    uint32_t light_type = 0;

    // Doors, and the frames that custom doors are made of.
    mm_vec3 door_size;
    uint32_t custom_door_type = 0;
    mm_vec3i door_normal = {0, 0, 1};
    mm_vec3i door_side = {1, 0, 0};
    mm_vec3i door_up = {0, 1, 0};
    uint32_t door_side_dist = 1;
    uint32_t door_up_dist = 1;
    mm_vec3i door_base_pos;

    // Moving parts of rudders, rotating lights, fluid parts and engines.
    mm_vec3 dynamic_rotation_axes;
    float dynamic_min_rotation = 0; // radians
    float dynamic_max_rotation = 0;

    // Logic blocks and indicators.
    uint32_t logic_gate_type = 0;
    uint32_t logic_gate_subtype = 0;
    uint32_t indicator_type = 0;

    // Connectors and magnets.
    uint32_t connector_type = 0;
    float magnet_force = 0;

    uint32_t gyro_type = 0;

    uint32_t revision = 0;

    float rudder_surface_area = 1;

    // Fluid, torque and jet engine parts.
    float pump_pressure = 0;
    uint32_t water_component_type = 0;
    uint32_t torque_component_type = 0;
    uint32_t jet_engine_component_type = 0;

    // Propeller spray.
    mm_vec3i particle_direction = {0, 1, 0};
    mm_vec3 particle_offset;
    mm_vec3 particle_bounds = {0.2f, 0.2f, 0.2f};
    float particle_speed = 0.05f;

    // Inventories.
    uint32_t inventory_class = 0;
    int32_t inventory_default_item = 0; // the item that a newly placed inventory holds

    // Electric parts.
    uint32_t electric_type = 0;
    float electric_charge_capacity = 0;
    float electric_magnitude = 0;

    // Instrument panels, cameras and monitors.
    uint32_t composite_type = 0;
    float camera_fov_min = 1.22f;
    float camera_fov_max = 0.5f;
    float monitor_border = 0;
    float monitor_inset = 0;

    // Weapons and their ammunition.
    uint32_t weapon_type = 0;
    uint32_t weapon_class = 1;
    uint32_t weapon_belt_type = 0;
    uint32_t weapon_ammo_capacity = 0;
    bool weapon_ammo_feed = false;
    uint32_t weapon_barrel_length_voxels = 8;
    mm_vec3i weapon_breech_position;
    mm_vec3i weapon_breech_normal = {0, 0, -1};
    mm_vec3 weapon_cart_position = {0.4f, 0, 0};
    mm_vec3 weapon_cart_velocity = {4, 0, 0};

    // Receivers, rockets, radars and sonars.
    float rx_range = 10;
    float rx_length = 1;
    uint32_t rocket_type = 1;
    float radar_range = 20000;
    float radar_speed = 0.05f;

    mm_vec3 rope_hook_offset;

    // Engine modules, steam, nuclear and oil parts, tools.
    uint32_t engine_module_type = 0;
    uint32_t steam_component_type = 0;
    uint32_t nuclear_component_type = 0;
    uint32_t radar_type = 0;
    uint32_t tool_type = 0;
    uint32_t oil_component_type = 0;
    float piston_len = 0.44f;
    float piston_cam = 0.075f;
};
