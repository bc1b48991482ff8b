// A fire in the world: on an island, on a character, or spawned by a script. It is shared between its owner and the
// emitter registry.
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

    float magnitude = 0;     // 0 to 1
    float size = 0;          // Radius in meters.
    float ignition = 0;      // The fire ignites when this reaches 1.
    float lost_to_water = 0; // magnitude that water has taken; a tile's fire object collects it
    c_particle_effect_fire_object fire_effect;
    c_particle_effect_flare_object smoke_effect; // Dark smoke shortly before an explosion.
    mm_vec3d position;
    bool is_placed = false; // True once it has ignited its parent vehicle.
    bool is_lit = true;
    bool spreads = true; // Whether it ignites, and is ignited by, other fires.
    bool emits = true;
    bool is_explosion_node = false;
    bool is_explosion_detonated = false;
    float explosion_ignition_point = 1; // the magnitude at which it explodes
    float explosion_magnitude = 1;
    uint32_t parent_id = 0; // The vehicle that it is attached to; 0 for none.
    mm_mat4 relative_transform;
    int32_t owner_id = -1; // The id of the pseudo object that owns it.
};

using c_scene_fire_list = mm_ring_queue<mm_shared_ptr<c_scene_fire_source>>;

// Fire operations used by scripts and events. They ignore an empty handle.
void set_fire_lit(const mm_shared_ptr<c_scene_fire_source>& fire, bool is_lit);
void explode_fire(const mm_shared_ptr<c_scene_fire_source>& fire);
void set_fire_magnitude(const mm_shared_ptr<c_scene_fire_source>& fire, float magnitude);

// Advances all fires by one tick: large fires grow and ignite small ones nearby, isolated small fires die. If
// `checks_water` is set, submerged fires are weakened.
void update_fires(c_scene_fire_list& fires, c_particle_manager& particles, const c_scene_ocean& ocean,
                  const mm_ring_queue<const c_vehicle_hull*>& hulls, bool checks_water);

// Moves a fire with its parent vehicle, and ignites the deck below it once per lighting. Its owner calls this every
// tick.
void update_fire_attachment(c_scene_fire_source& fire, const c_vehicle_local_container& vehicles);
