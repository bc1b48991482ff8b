#include "vehicle/framework/research/research_list.h"

#include "platform/text/text_ids.h"

// clang-format off
const char* const unresearched_components =
    "01_block 01_block_static 01_block_weight 02_wedge 03_pyramid 04_invpyramid 05_wedge_2 06_pyramid_2 "
    "07_invpyramid_2 08_wedge_4 09_pyramid_4 10_invpyramid_4 11_pyramid_2x2 12_pyramid_2x4 13_pyramid_4x4 "
    "14_invpyramid_2x2 15_invpyramid_2x4 16_invpyramid_4x4 button_push button_toggle dial digital_display "
    "inventory_outfit gate_float_constant gate_bool_constant gate_bool_or gate_bool_not gate_bool_and microprocessor "
    "seat_bed window_corner window_corner_2 window_large window_large_angle window_narrow window_narrow_angle "
    "window_small_angle window_1x1 window_1x1_pyramid window_1x1_inv_pyramid window_1x1_wedge window_2x1 window_2x2 "
    "window_3x2 window_angle_l_2x3x3 window_angle_m_1x2x2 window_angle_m_2x2x2 window_angle_m_3x2x2 "
    "window_angle_s_1x2 window_angle_xl_1x4x4 window_angle_xl_2x4x4 window_angle_xl_3x4x4 window_corner_full_1x1 "
    "window_corner_full_large window_corner_full_medium window_corner_full_small window_corner_small "
    "window_diamond_l_1x3x4 window_diamond_l_2x3x4 window_diamond_l_3x3x4 window_diamond_m_1x2x3 "
    "window_diamond_m_2x2x3 window_diamond_m_3x2x3 window_diamond_s_1x1 window_diamond_xl_1x4x5 "
    "window_diamond_xl_2x4x5 window_diamond_xl_3x4x5 trans_angle trans_straight trans_omni trans_cross "
    "trans_cross_corner trans_t_corner trans_t trans_block_angle trans_block_straight trans_block_omni "
    "trans_block_cross trans_block_cross_corner trans_block_t_corner trans_block_t small_light searchlight rudder "
    "rudder_surface propeller passenger_seat ladder_small indicator engine seat wheel_coaster connector_small handle "
    "battery_small generator_small electric_curcuit_breaker motor_small water_inlet fluid_tank_small "
    "fluid_tank_medium fluid_radiator button_throttle_lever torque_clutch torque_gearbox torque_gearbox_2 "
    "modular_engine_gearbox_1x1 connector_water connector_electric torque_meter fluid_exhaust catalytic_converter "
    "gate_torque_multimeter seat_hotas seat_racing seat_compact seat_padded seat_passenger rope_hook "
    "rope_hook_composite rope_hook_fluid inventory_small inventory_medium inventory_equipment_binoculars "
    "inventory_equipment_compass inventory_equipment_defibrillator inventory_equipment_fire_extinguisher "
    "inventory_equipment_first_aid inventory_equipment_flare inventory_equipment_flaregun "
    "inventory_equipment_flaregun_ammo inventory_equipment_flashlight inventory_equipment_hose "
    "inventory_equipment_night_vision_binoculars inventory_equipment_oxygen_mask inventory_equipment_radio "
    "inventory_equipment_radio_signal_locator inventory_equipment_remote_control inventory_equipment_rope "
    "inventory_equipment_cable inventory_equipment_strobe_light inventory_equipment_strobe_light_infrared "
    "inventory_equipment_transponder inventory_equipment_underwater_welding_torch inventory_equipment_welding_torch "
    "trans_block_corner trans_corner physics_flooder connector_hardpoint_a connector_hardpoint_b friction_block "
    "seat_handle multibody_turret_small_a fluid_valve_on_off_manual water_pump_manual torque_crank";

const c_research_row research_list[] = {
    {0, -1, e_text::helicopters, "research_helicopters", 15,
    "large_rotor tail_rotor rotor_coaxial_small rotor_coaxial_light rotor_coaxial_light_end rotor_coaxial_prop_small "
    "rotor_coaxial_prop_small_end gyro landing_float control_surface_small"},
    {1, 0, e_text::planes, "research_planes", -1,
    "aircraft_engine aircraft_propeller inventory_outfit_parachute wing_small_front wing_small wing_medium "
    "control_surface_medium wheel_coaster_large"},
    {2, 1, e_text::heavy_aircraft, "research_heavy_aircraft", -1,
    "wing_large wing_xl wing_xxl parachute heavy_rotor heavy_rotor_large control_surface_large huge_rotor "
    "rotor_coaxial_large rotor_coaxial_prop rotor_coaxial_prop_end"},
    {3, 1, e_text::jets, "research_jets", -1,
    "turbine fan_large fan_small jet_engine_combustion_chamber jet_engine_compressor jet_engine_intake_small "
    "jet_engine_turbine_small jet_engine_exhaust_basic"},
    {43, 3, e_text::afterburner, "research_jet_afterburner", -1,
    "jet_engine_exhaust_afterburner"},
    {44, 3, e_text::vtol, "research_vtol_jet", -1,
    "jet_engine_exhaust_rotating"},
    {45, 3, e_text::large_jets, "research_large_jets", -1,
    "jet_engine_intake_large jet_engine_turbine_medium"},
    {4, 3, e_text::jet_ducting, "research_jet_ducting", -1,
    "jet_engine_duct_angle jet_engine_duct_cross jet_engine_duct_diagonal jet_engine_duct_straight jet_engine_duct_t"},
    {50, 3, e_text::solid_rockets, "research_solid_rockets", -1,
    "solid_rocket_small solid_rocket_medium solid_rocket_large solid_rocket_huge solid_rocket_small_fins "
    "solid_rocket_medium_fins solid_rocket_large_fins solid_rocket_huge_fins solid_rocket_nozzle_small "
    "solid_rocket_nozzle_medium solid_rocket_nozzle_large solid_rocket_nozzle_huge control_fin_small "
    "control_fin_medium control_fin_large"},
    {5, -1, e_text::doors, "research_doors", -1,
    "door hatch door_manual door_manual_large door_manual_sliding_small door_manual_small"},
    {6, 5, e_text::docking_doors, "research_docking_doors", 15,
    "door_dock_large door_dock_small"},
    {7, 5, e_text::custom_doors, "research_custom_doors", 10,
    "door_panel_straight door_panel_corner door_frame_controller door_frame_corner door_frame_straight "
    "multibody_door_hinge_a"},
    {8, -1, e_text::large_boats, "research_large_boats", -1,
    "seat_helm window_porthole window_port foghorn azimuth_thruster large_propeller stair_segment stair_top"},
    {9, 8, e_text::shipping, "research_shipping", -1,
    "giga_prop giga_prop_small engine_diesel connector_large connector_hinge"},
    {11, -1, e_text::navigation, "research_navigation", -1,
    "artificial_horizon compass altimeter gps_sensor compass_sensor clock temperature_probe"},
    {51, 11, e_text::radar_and_sonar, "research_navigation", -1,
    "radar radar_sonar radar_large radar_dish radar_huge radar_detector radar_sonar_small radar_advanced "
    "radar_advanced_missile radar_advanced_awacs radar_advanced_phalanx radar_advanced_dish sonar_advanced "
    "sonar_advanced_5 sonar_advanced_7 sonar_jammer"},
    {12, -1, e_text::rescue_equipment, "research_rescue_equipment", -1,
    "seat_harness seat_stretcher seat_medical winch_a winch_electric flare_launcher rope_hook_winch "
    "rope_hook_winch_small"},
    {41, 12, e_text::diving_equipment, "research_diving_equipment", -1,
    "inventory_outfit_scuba"},
    {42, 41, e_text::deep_sea_diving, "research_deep_sea_diving", -1,
    "inventory_outfit_diving winch_huge_a rope_hook_winch_huge"},
    {13, 12, e_text::firefighting_equipment, "research_firefighting_equipment", -1,
    "inventory_outfit_firefighter watercannon water_nozzle"},
    {14, 12, e_text::advanced_rescue_equipment, "research_advanced_rescue_equipment", -1,
    "winch_large_a rope_hook_winch_large magall siren vehicle_tool_interact vehicle_tool_welder"},
    {15, 12, e_text::arctic_rescue, "research_arctic_rescue", -1,
    "heater inventory_outfit_arctic"},
    {16, -1, e_text::sensors, "research_sensors", -1,
    "rotation_sensor distance_sensor linear_speed_sensor angular_speed_sensor impact_sensor pressure_sensor"},
    {17, 16, e_text::advanced_sensors, "research_advanced_sensors", -1,
    "player_sensor laser_distance_sensor laser_point_sensor laser_beacon transponder transponder_locator "
    "physics_sensor"},
    {18, 16, e_text::weather_sensors, "research_weather_sensors", -1,
    "humidity_sensor rain_sensor wind_sensor"},
    {19, -1, e_text::buttons, "research_buttons", -1,
    "button_key button_lock button_push_2side button_toggle_2side"},
    {20, 19, e_text::keypads, "research_keypads", -1,
    "button_keypad_small button_keypad_large"},
    {21, -1, e_text::displays, "research_displays", -1,
    "buzzer gauge_display sign sign_na"},
    {22, 21, e_text::advanced_displays, "research_advanced_displays", -1,
    "indicator_rgb small_light_rgb instrument_display"},
    {23, 22, e_text::video_equipment, "video_logic", -1,
    "monitor_1 monitor_2 monitor_5 monitor_9 monitor_1x2 monitor_1x3 monitor_2x3 monitor_3 camera_small camera_gimbal "
    "camera_med camera_gimbal_laser monitor_hud_1 monitor_hud_3"},
    {24, -1, e_text::basic_mechanics, "research_basic_mechanics", -1,
    "linear_matic_a linear_module linear_base multibody_pivot_a multibody_suspension_a multibody_robotic_hinge_01_a "
    "multibody_robotic_pivot_01_a multibody_robotic_pivot_01_a_fluid multibody_velocity_pivot_a "
    "multibody_turret_large_a multibody_turret_medium_a"},
    {25, 24, e_text::compact_mechanics, "research_compact_mechanics", 20,
    "linear_compact_base linear_compact_module multibody_compact_pivot_robotic_a multibody_compact_pivot_velocity_a "
    "multibody_piston_suspension_a connector_slider_gripper connector_slider_track"},
    {26, -1, e_text::land_vehicles, "research_land_vehicles", -1,
    "wheel_advanced_3 wheel_advanced_5 wheel_advanced_3_sus wheel_advanced_5_sus searchlight_small "
    "searchlight_small_2 wheel_medium wheel_small"},
    {27, 26, e_text::heavy_land_vehicles, "research_heavy_land_vehicles", -1,
    "wheel_advanced_7 wheel_advanced_9 wheel_advanced_7_sus wheel_advanced_9_sus"},
    {10, 27, e_text::trains, "research_trains", -1,
    "train_wheels train_wheels_dynamic_flanged train_wheels_dynamic_flanged_b train_wheels_dynamic_flanged_c "
    "train_wheels_dynamic_flanged_d train_wheels_dynamic_steam_basic_mid train_wheels_dynamic_steam_large "
    "train_wheels_dynamic_steam_large_b train_wheels_dynamic_steam_mid train_wheels_dynamic_steam_mid_b "
    "train_wheels_dynamic_steam_small train_wheels_dynamic_steam_small_b train_wheels_dynamic_steam_small_basic "
    "train_wheels_dynamic_x1 train_wheels_dynamic_x1_small train_wheels_dynamic_x2 train_wheels_dynamic_x3 "
    "train_wheels_piston train_wheels_piston_large train_wheels_piston_mid"},
    {46, 27, e_text::tank_tracks_small, "research_tank_tracks", -1,
    "wheel_tank_1 wheel_tank_drive_1"},
    {47, 46, e_text::tank_tracks_medium, "research_tank_tracks_medium", -1,
    "wheel_tank_5 wheel_tank_drive_5 wheel_tank_5_2 wheel_tank_drive_5_2"},
    {48, 47, e_text::tank_tracks_large, "research_tank_tracks_large", -1,
    "wheel_tank_7 wheel_tank_drive_7"},
    {28, 26, e_text::arctic_land_vehicles, "research_arctic_land_vehicles", -1,
    "ski ski_small"},
    {29, -1, e_text::decorations, "research_decorations", -1,
    "tyre_large tyre_small"},
    {30, 29, e_text::railings, "research_railings", -1,
    "railing_segment_end railing_segment_corner railing_segment_middle railing_segment_extension "
    "railing_segment_corner_diag railing_segment_middle_diag railing_extension_angle railing_segment_end_diag "
    "railing_segment_extension_diag railing_segment_curve railing_segment_angle railing_segment_angle_end"},
    {31, -1, e_text::basic_logic, "research_basic_logic", -1,
    "gate_float_add gate_float_subtract gate_float_multiply gate_float_divide gate_float_clamp gate_float_threshold "
    "gate_push_to_toggle gate_float_greater_than gate_float_invert gate_float_abs gate_float_switch_input "
    "gate_float_switch gate_float_modulo gate_float_less_than gate_torque_add"},
    {32, 31, e_text::functions, "research_functions", -1,
    "gate_function_large gate_function_small gate_float_sin gate_float_exponent"},
    {33, 31, e_text::behavior, "research_behaviour", -1,
    "gate_bool_blink gate_float_counter gate_bool_delay gate_float_counter_ping_pong gate_bool_capacitor"},
    {34, 31, e_text::advanced_logic, "research_advanced_logic", -1,
    "gate_float_register gate_pid_controller gate_up_down gate_bool_xor gate_jk_flipflop gate_sr_latch"},
    {35, -1, e_text::electrics, "research_electrics", -1,
    "generator_medium motor_medium battery_medium electric_relay electric_diode"},
    {36, 35, e_text::high_capacity_electrics, "research_high_capacity_electrics", -1,
    "battery_large generator_large motor_large solar"},
    {49, 35, e_text::radio_rx, "research_high_capacity_electrics", -1,
    "rx_small rx_med rx_large rx_huge rx_small_v2 rx_med_v2 rx_large_v2 rx_huge_v2 rx_video_r rx_video_x mic speaker "
    "speaker_medium speaker_large no_sleep"},
    {52, -1, e_text::modular_engines, "research", -1,
    "modular_engine_air_manifold modular_engine_air_ram modular_engine_alternator modular_engine_clutch "
    "modular_engine_coolant_manifold modular_engine_crankshaft modular_engine_cylinder_straight "
    "modular_engine_drive_belt modular_engine_exhaust_manifold_corner modular_engine_exhaust_manifold_straight "
    "modular_engine_fluid_pump modular_engine_flywheel modular_engine_intake_manifold modular_engine_manifold_corner "
    "modular_engine_manifold_straight modular_engine_manifold_t modular_engine_sensor_temperature "
    "modular_engine_starter air_exchanger air_filter fluid_radiator_electric heat_exchanger_2_2 intercooler "
    "scoop_intake_2 turbocharger turbocharger_small"},
    {53, 52, e_text::medium_modular_engines, "research", -1,
    "modular_engine_clutch_3x3 modular_engine_crankshaft_3x1 modular_engine_crankshaft_3x3 "
    "modular_engine_crankshaft_converter_3x3 modular_engine_flywheel_3x3 modular_engine_gearbox_3x3 "
    "modular_engine_piston_3x3 modular_engine_power_manifold_3x3 air_exchanger_5_2 air_exchanger_5_3 "
    "heat_exchanger_5_5 fluid_radiator_electric_5 intercooler_large"},
    {54, 53, e_text::heavy_modular_engines, "research", -1,
    "modular_engine_clutch_5x5 modular_engine_crankshaft_5x5 modular_engine_crankshaft_converter_5x5 "
    "modular_engine_flywheel_5x5 modular_engine_gearbox_5x5 modular_engine_piston_5x5 "
    "modular_engine_power_manifold_5x5 air_exchanger_9_3 air_exchanger_9_5 heat_exchanger_9_9"},
    {40, -1, e_text::weapons, "research", -1,
    "gun_xs gun_s gun_s_barrel gun_v gun_v_barrel gun_m gun_m_barrel gun_l gun_l_barrel gun_xl gun_xl_barrel gun_xxl "
    "gun_xxl_barrel gun_rocket_launcher gun_belt_straight gun_belt_corner gun_belt_corner_flat gun_belt_junction "
    "gun_belt_loader gun_belt_receiver gun_belt_straight_l gun_belt_corner_l gun_belt_corner_flat_l "
    "gun_belt_corner_flat_reverse_l gun_belt_junction_l gun_belt_loader_l gun_belt_receiver_l gun_belt_straight_xl "
    "gun_belt_corner_xl gun_belt_corner_flat_xl gun_belt_corner_flat_reverse_xl gun_belt_junction_xl "
    "gun_belt_loader_xl gun_belt_receiver_xl gun_belt_straight_xxl gun_belt_corner_xxl gun_belt_corner_flat_xxl "
    "gun_belt_corner_flat_reverse_xxl gun_belt_junction_xxl gun_belt_loader_xxl gun_belt_receiver_xxl gun_drum_large "
    "gun_drum_medium gun_drum_small gun_drum_xsmall warhead_body_small warhead_small warhead_body_medium "
    "warhead_medium warhead_body_large warhead_large warhead_emp inventory_equipment_c4 "
    "inventory_equipment_c4_detonator inventory_equipment_grenade inventory_equipment_pistol "
    "inventory_equipment_pistol_ammo inventory_equipment_speargun inventory_equipment_speargun_ammo "
    "inventory_equipment_smg inventory_equipment_smg_ammo inventory_equipment_rifle inventory_equipment_rifle_ammo "
    "inventory_outfit_wep_armor_vest inventory_outfit_wep_black_hawk_vest inventory_outfit_wep_bomb_disposal "
    "inventory_outfit_wep_chest_rig inventory_outfit_wep_plate_vest gun_s_muzzle gun_s_muzzle_1 gun_s_muzzle_2 "
    "gun_s_muzzle_3 gun_m_barrel_1 gun_m_barrel_2 gun_m_barrel_3 gun_m_muzzle gun_m_muzzle_1 gun_m_muzzle_2 "
    "gun_l_barrel_1 gun_l_barrel_2 gun_l_barrel_3 gun_l_muzzle gun_l_muzzle_1 gun_l_muzzle_2 gun_xl_barrel_1 "
    "gun_xl_barrel_2 gun_xl_barrel_3 gun_xl_muzzle gun_xl_muzzle_1 gun_xl_muzzle_2"},
    {57, -1, e_text::industrial_equipment, "research", -1,
    "mineral_drill steam_coal_hopper steam_coal_hopper_m steam_coal_hopper_l steam_coal_duct steam_coal_duct_m "
    "steam_coal_duct_l steam_coal_funnel"},
    {55, 57, e_text::steam_power, "research", -1,
    "steam_coal_firebox steam_coal_firebox_l steam_boiler steam_condenser steam_turbine steam_piston steam_piston_3x3 "
    "steam_piston_5x5 steam_whistle"},
    {56, 55, e_text::nuclear_power, "research", -1,
    "steam_nuclear_control_rod steam_nuclear_fuel_assembly steam_nuclear_fuel_rod radiation_detector "
    "inventory_equipment_geiger_counter inventory_outfit_hazmat"},
    {58, -1, e_text::oil_industry, "research", -1,
    "furnace_electric furnace_industrial separator distillation_tray slurry_filter oil_rig_drill_connector "
    "oil_rig_drill_driver oil_rig_drill_grabber oil_rig_drill_storage oil_rig_drill_swivel oil_rig_well_head "
    "oil_rig_pumpjack"},
    {37, -1, e_text::fluid_management, "research_fluid_management", -1,
    "fluid_valve_on_off fluid_valve_flow water_spawner fluid_filter fluid_filter_v2 fluid_intake water_measure "
    "water_pump water_hose water_outlet"},
    {38, 37, e_text::advanced_fluid_management, "research_advanced_fluid_management", -1,
    "fluid_tank_large water_pump_large fluid_heat_sink fluid_pressure fluid_valve_variable desalinator"},
    {39, 37, e_text::water_jets, "research_water_jets", -1,
    "water_jet water_suction_duct"},
};
// clang-format on

const size_t research_list_size = std::size(research_list);
