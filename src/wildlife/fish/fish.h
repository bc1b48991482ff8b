// An ambient fish: a small capsule that swims, flees from disturbances and flops when it is stranded.
//
// The server simulates it; on a client the capsule follows the server's snapshots.
#pragma once

#include "foundation/math/blend_value.h"
#include "physics/physics_user_record.h"
#include "wildlife/disturbance.h"
#include "world_objects/pseudo_objects/object_motion.h"

class c_scene;
class mm_archive;
struct mm_physics_scene_object_capsule;

enum class e_fish_state : int32_t
{
    swimming = 0,
    fleeing = 1,
    stranded = 2,
    dead = 3
};

class c_fish
{
public:
    static constexpr float min_scale = 0.01f, max_scale = 100;
    static constexpr int32_t flee_ticks = 300, flop_ticks = 180, survival_ticks = 2000;

    c_fish() = default;
    c_fish(const c_fish&) = delete;
    c_fish& operator=(const c_fish&) = delete;

    void serialize(mm_archive& archive);
    void create_body(mm_physics_scene& physics);
    void destroy_body(mm_physics_scene& physics); // does nothing without one

    void set_state(e_fish_state new_state, bool force = false);
    void update(c_scene& scene, const c_wildlife_disturbances& disturbances);
    // Casts two rays ahead and turns the fish away from what they hit.
    void probe_walls(mm_physics_scene& physics);

    const mm_vec3d& get_position() const { return mat4d_get_translation(transform); }
    float get_length() const;

    int32_t species = 0;
    e_fish_state state = e_fish_state::swimming;
    mm_mat4d transform; // y points forwards and z up
    uint32_t uid = 0;
    int32_t scare_timer = flee_ticks;
    int32_t jump_timer = flop_ticks;
    int32_t out_of_water_timer = survival_ticks;
    float scale = 1;
    float turn_factor = 0; // radians per tick away from a wall
    float door_stuck = 0;  // a further turn that builds up while it is boxed in
    mm_vec3 target_heading = {0, 0, 1};
    mm_vec3 flee_heading = {0, 0, 1};
    uint32_t despawn_ticks = 0; // total ticks spent far from all players

    mm_physics_scene_object_capsule* body = nullptr; // created by the next population step
    c_animated_mesh_state mesh_state;
    c_math_blend_value<float> animation_rate{20};
    float animation_phase = 0;
    float speed_factor = 1;
    float submersion = 1;

private:
    float update_water_forces(c_scene& scene);
    void flop(mm_physics_scene& physics);
    void swim(mm_physics_scene& physics);

    c_physics_user_record user_record;
    uint32_t ticks_out_of_water = 0;
};
