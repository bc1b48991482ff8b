// A fire of the world: on an island, on a character, or set by a script. Its owner keeps one share and the emitter
// registry another.
#pragma once

#include "environment/particles/particle_effects.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/matrix.h"

class c_particle_manager;
class c_scene_ocean;
class c_vehicle_hull;
class c_vehicle_local_container;

struct c_scene_fire_source
{
    explicit c_scene_fire_source(c_particle_manager& particles);

    float magnitude = 0; // 0 to 1
    float size = 0;      // its reach in metres
    float ignition = 0;  // at 1 it is lit
    c_particle_effect_fire_object fire_effect;
    c_particle_effect_flare_object smoke_effect; // dark, before it explodes
    mm_vec3d position;
    bool is_placed = false; // has set fire to the vehicle that it's on
    bool is_lit = true;
    bool spreads = true; // to other fires, and from them
    bool emits = true;
    bool is_explosion_node = false;
    bool is_explosion_detonated = false;
    float explosion_ignition_point = 1; // the magnitude at which it explodes
    float explosion_magnitude = 1;
    uint32_t parent_id = 0; // of the vehicle that it's on; 0: none
    mm_mat4 relative_transform;
    int32_t owner_id = -1; // of the world object that it belongs to
};

using c_scene_fire_list = mm_ring_queue<mm_shared_ptr<c_scene_fire_source>>;

// What a script or the server does to a fire. Nothing for an empty handle.
void set_fire_lit(const mm_shared_ptr<c_scene_fire_source>& fire, bool is_lit);
void explode_fire(const mm_shared_ptr<c_scene_fire_source>& fire);
void set_fire_magnitude(const mm_shared_ptr<c_scene_fire_source>& fire, float magnitude);

// One tick: small fires near big ones catch, others go out, big ones grow, and water weakens them when it is looked
// for.
void update_fires(c_scene_fire_list& fires, c_particle_manager& particles, const c_scene_ocean& ocean,
                  const mm_ring_queue<const c_vehicle_hull*>& hulls, bool checks_water);

// Once a tick, by its owner: a fire on a vehicle moves with it, and when it's lit the deck below it catches, once.
void update_fire_attachment(c_scene_fire_source& fire, const c_vehicle_local_container& vehicles);
