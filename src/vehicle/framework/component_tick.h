// The per-tick context of vehicle components and microcontroller components.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

#include <memory>

class c_particle_water_trail_list;
class c_scene_emitter_registry;
class c_scene_ocean;
class c_scene_oil_spill;
class c_scene_vehicle_body;
class c_scene_weather;
class c_script_account;
class c_world_clock;
class mm_network_api;
class mm_physics_scene;
class mm_platform;
struct c_particle_droplet;
struct mm_physics_scene_object;

struct c_component_tick
{
    mm_physics_scene& physics;
    mm_physics_scene_object& body_object; // physics object of the component's body
    mm_vec3 center_of_mass; // body space, meters; voxel_to_position(voxel, center_of_mass) is local to body_object
    float group_mass = 1;   // total mass of the bodies joined to this one
    mm_vec3 wind;           // at the body, m/s
    mm_ring_queue<c_particle_droplet>& droplets; // the body's droplets and water trails
    c_particle_water_trail_list& water_trails;
    const c_scene_ocean& ocean;
    const c_scene_weather& weather;
    const c_world_clock& clock;
    c_scene_emitter_registry& emitters;
    mm_network_api& network; // for sending events to peers
    mm_platform& platform;
    uint32_t vehicle_id = 0;
    bool is_invulnerable = false;
    std::shared_ptr<c_script_account> script_account; // time and memory budget shared by the vehicle's scripts
};
