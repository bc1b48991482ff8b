// The services that vehicles, their components and their microcontrollers get from the world.
//
// Each struct extends the one above it. To add a member of the scene, add a field to c_vehicle_build_services and to
// get_vehicle_build_services (scene/streaming/vehicle_streaming.cpp).
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

#include <memory>

class c_audio_positional_manager;
class c_mineral_manager;
class c_particle_manager;
class c_particle_water_trail_list;
class c_pseudo_object_table;
class c_resource_manager_deferred;
class c_scene_emitter_registry;
class c_scene_flares_and_lights;
class c_scene_ladder_list;
class c_scene_ocean;
class c_scene_oil_spill;
class c_scene_projectiles;
class c_scene_ropes;
class c_scene_track_graph;
class c_scene_vehicle_component_base;
class c_scene_weather;
class c_script_account;
class c_sound_bank;
class c_tile_streaming_manager;
class c_vehicle_local_container;
class c_world_clock;
class mm_network_api;
class mm_physics_scene;
class mm_platform;
struct c_game_data;
struct c_machinery_registry;
struct c_particle_droplet;
struct mm_physics_scene_object;

// The parts of the world that a vehicle is built into. They all outlive the vehicle.
struct c_vehicle_build_services
{
    mm_physics_scene& physics;
    const c_scene_ocean& ocean;
    const c_scene_weather& weather;
    c_scene_oil_spill& oil_spill;
    const c_world_clock& clock;
    c_scene_emitter_registry& emitters;
    c_particle_manager& particles;

    c_sound_bank& sounds;
    c_audio_positional_manager& positional_audio;

    c_scene_ropes& ropes;
    c_scene_projectiles& projectiles;
    c_scene_flares_and_lights& flares_and_lights;
    c_pseudo_object_table& objects;

    c_tile_streaming_manager& tiles;
    c_mineral_manager& minerals;
    c_scene_track_graph& track_graph;
    c_scene_ladder_list& ladders;

    c_game_data& game_data;
    c_vehicle_local_container& vehicles;
    // Components to set on fire once all vehicles have been updated.
    mm_ring_queue<c_scene_vehicle_component_base*>& ignition_requests;
    mm_network_api& network;
    c_machinery_registry& machinery;
    c_resource_manager_deferred* resources = nullptr; // null on a dedicated server
};

struct c_vehicle_tick_services : c_vehicle_build_services
{
    mm_platform& platform;
    uint32_t tick = 0; // the network tick
};

// The context of one body's components during one tick.
struct c_component_tick : c_vehicle_tick_services
{
    mm_physics_scene_object& body_object;
    mm_vec3 center_of_mass; // in the body, meters; voxel_to_position(voxel, center_of_mass) is a point in body_object
    float group_mass = 1;   // of all bodies that joints connect to this one
    mm_vec3 wind;           // at the body, m/s
    mm_ring_queue<c_particle_droplet>& droplets; // the body's
    c_particle_water_trail_list& water_trails;   // the body's
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0; // the body's unique_id
    bool is_invulnerable = false;
    bool is_no_sleep = false;                         // the vehicle stays loaded without players nearby
    bool is_static = false;                           // the vehicle's first body is fixed
    std::shared_ptr<c_script_account> script_account; // the time and memory budget of the vehicle's scripts
    uint64_t owner_key = 0;                           // of the vehicle, see c_search_turns
};
