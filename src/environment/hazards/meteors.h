// Meteors: the layout of a shower, and the flight of each meteor until it hits the ground or the sea.
#pragma once

#include "environment/particles/particle_emitter.h"
#include "foundation/containers/shared_ptr.h"
#include "serialisation/world/environment_records.h"

class c_particle_manager;
class c_scene_ocean;
class mm_physics_scene;

struct c_scene_meteor : c_env_meteor
{
    mm_shared_ptr<c_particle_emitter> smoke_trail; // only the main meteor of a shower has trails
    mm_shared_ptr<c_particle_emitter> smoke_puffs;
};

// Returns the meteors of a shower aimed at `target`, the main one first. The magnitude is limited to 0 to 1.
mm_ring_queue<c_env_meteor> plan_meteor_shower(const mm_vec3d& target, float magnitude);

// Moves the meteors by one tick. Those that hit something are removed and returned.
mm_ring_queue<c_env_meteor> update_meteors(mm_ring_queue<c_scene_meteor>& meteors, mm_physics_scene& physics,
                                           const c_scene_ocean& ocean, c_particle_manager& particles);
