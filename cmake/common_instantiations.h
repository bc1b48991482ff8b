// Part of the precompiled header: instantiates the owning pointers that the most widely included headers hold.
//
// One std::unique_ptr takes about 25 ms to instantiate, which added up to a fifth of the compile time. The list only
// affects the build's speed; a missing or obsolete entry does no harm.
#pragma once

#include <memory>

static_assert(sizeof(std::unique_ptr<class c_addon_manager>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_addon_spawned_component>) > 0);
static_assert(sizeof(std::unique_ptr<class c_audio_environment_manager>) > 0);
static_assert(sizeof(std::unique_ptr<class c_audio_positional_manager>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_client_to_server_request>) > 0);
static_assert(sizeof(std::unique_ptr<class c_component_resources>) > 0);
static_assert(sizeof(std::unique_ptr<class c_contact_log>) > 0);
static_assert(sizeof(std::unique_ptr<class c_environment_resources>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_game_data>) > 0);
static_assert(sizeof(std::unique_ptr<class c_map_data>) > 0);
static_assert(sizeof(std::unique_ptr<class c_microprocessor_definition_store>) > 0);
static_assert(sizeof(std::unique_ptr<class c_mineral_manager>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_movable_resources>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_network_message>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_network_packet_logger>) > 0);
static_assert(sizeof(std::unique_ptr<class c_particle_ambient_field>) > 0);
static_assert(sizeof(std::unique_ptr<class c_particle_group_list>) > 0);
static_assert(sizeof(std::unique_ptr<class c_particle_manager>) > 0);
static_assert(sizeof(std::unique_ptr<class c_particle_water_trail_list>) > 0);
static_assert(sizeof(std::unique_ptr<class c_playlist_script_host>) > 0);
static_assert(sizeof(std::unique_ptr<class c_pseudo_object>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_pseudo_object_live>) > 0);
static_assert(sizeof(std::unique_ptr<class c_pseudo_object_table>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_clouds>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_emitter_registry>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_flares_and_lights>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_ladder_list>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_lightning>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_ocean>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_oil_spill>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_projectiles>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_ropes>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_sky>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_track_graph>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_vehicle>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_vehicle_body>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_vehicle_component_base>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_weather>) > 0);
static_assert(sizeof(std::unique_ptr<class c_scene_weather_particles>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_server_to_client_event>) > 0);
static_assert(sizeof(std::unique_ptr<class c_skeleton_library>) > 0);
static_assert(sizeof(std::unique_ptr<class c_sky_state>) > 0);
static_assert(sizeof(std::unique_ptr<class c_sound_bank>) > 0);
static_assert(sizeof(std::unique_ptr<class c_tile_streaming_manager>) > 0);
static_assert(sizeof(std::unique_ptr<class c_tree_manager>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_vehicle_body_meshes>) > 0);
static_assert(sizeof(std::unique_ptr<class c_vehicle_body_physics_cells>) > 0);
static_assert(sizeof(std::unique_ptr<class c_vehicle_component_definition_library>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_vehicle_door_opening>) > 0);
static_assert(sizeof(std::unique_ptr<class c_vehicle_local_container>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_vehicle_local_container_entry>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_vehicle_opening_end>) > 0);
static_assert(sizeof(std::unique_ptr<struct c_vehicle_record>) > 0);
static_assert(sizeof(std::unique_ptr<class c_vehicle_record_list>) > 0);
static_assert(sizeof(std::unique_ptr<class c_volcano_manager>) > 0);
static_assert(sizeof(std::unique_ptr<class c_wildlife_manager>) > 0);
static_assert(sizeof(std::unique_ptr<class c_world_clock>) > 0);
static_assert(sizeof(std::unique_ptr<class c_world_sync>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_network_peer>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_network_peer_info>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_constraint>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_constraint_ball_socket>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_ghost_object>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_joint>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_mesh_data>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_rope>) > 0);
static_assert(sizeof(std::unique_ptr<class mm_physics_scene>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_scene_object>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_scene_object_box>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_scene_object_capsule>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_scene_object_compound_shape>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_scene_object_convex_mesh>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_scene_object_cylinder>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_scene_object_sphere>) > 0);
static_assert(sizeof(std::unique_ptr<struct mm_physics_scene_object_triangle_mesh>) > 0);
static_assert(sizeof(std::unique_ptr<class mm_thread_task_set_priority>) > 0);
