// The body of the kraken: a ragdoll that floats, and whose eight tentacles are driven by forces.
#pragma once

#include "characters/ragdoll.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"

class c_animal_wake;
class c_scene_ocean;

enum class e_tentacle_mode : int32_t
{
    idle = 0,    // swimming strokes
    pursuit = 1, // spread out
    attack = 2   // reaching for the target
};

class c_animal_ragdoll
{
public:
    static constexpr size_t tentacle_count = 8;

    // Builds the capsules in the rest pose. Returns the one of the bone "body", or null, with nothing built, if the
    // skeleton lacks a physical "body" or "head".
    mm_physics_scene_object_capsule* build(mm_physics_scene& physics, const c_skeletal_animation& skeleton,
                                           c_physics_user_record& owner, const mm_mat4d& mesh_transform, float scale);
    void destroy(mm_physics_scene& physics);

    // Applies buoyancy and drag to every capsule. `wake` is null where nothing is drawn.
    void update(mm_physics_scene& physics, const c_scene_ocean& ocean, c_animal_wake* wake, bool is_alive);
    void update_tentacles(mm_physics_scene& physics, uint32_t tick, const mm_vec3d& target);

    c_ragdoll parts;
    mm_physics_scene_object_capsule* body_capsule = nullptr; // its y axis points towards the tentacles
    mm_physics_scene_object_capsule* head_capsule = nullptr; // its y axis points in the swimming direction
    float root_submersion = 0;
    float head_submersion = 0;
    e_tentacle_mode tentacle_mode = e_tentacle_mode::idle;
    float stroke = 0;               // -1 to 1 over the swimming cycle
    mm_vec3 stroke_reaction;        // the sum of this tick's tentacle forces
    bool idle_flag = false;         // set whenever the kraken is not striking; the strike sound clears it
    mm_ring_queue<mm_ray> segments; // this tick's tentacle forces, for the debug view

private:
    void push_tip(mm_physics_scene& physics, mm_physics_scene_object_capsule& segment, const mm_vec3& force);
    void reach_for(mm_physics_scene& physics, const std::vector<mm_physics_scene_object_capsule*>& tentacle,
                   const mm_vec3d& target);

    std::vector<mm_physics_scene_object_capsule*> tentacles[tentacle_count]; // each from its root to its tip
    float size = 1;                                                          // the animal's scale
};
