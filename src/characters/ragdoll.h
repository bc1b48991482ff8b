// The limp body of a character or creature: one capsule per physical bone, joined by cone-twist constraints.
#pragma once

#include <array>
#include <vector>

#include "foundation/math/matrix.h"
#include "physics/collision_groups.h"

class c_skeletal_animation;
class mm_physics_scene;
struct c_physics_user_record;
struct mm_physics_constraint;
struct mm_physics_scene_object_capsule;

struct c_ragdoll_options
{
    float scale = 1; // of the skeleton
    int32_t group = collision::ragdoll | collision::living;
    int32_t mask = ~(collision::ragdoll | collision::living);
    bool is_root_driven = false;
};

class c_ragdoll
{
public:
    static constexpr float min_radius = 0.125f; // of a limb's capsule, in meters

    struct link
    {
        int32_t bone = 0;
        int32_t parent_link = -1; // -1 for the root
        mm_physics_scene_object_capsule* body = nullptr;
        mm_physics_constraint* joint = nullptr; // to the parent; null for the root
    };

    // Builds the links in the pose of the model-space bone matrices, replacing any existing ones. Returns false, and
    // stays empty, if the first bone isn't physical.
    bool build(mm_physics_scene& physics, const c_skeletal_animation& skeleton, const std::array<mm_mat4, 64>& model,
               const mm_mat4d& transform, c_physics_user_record& owner, const c_ragdoll_options& options = {});
    void destroy(mm_physics_scene& physics);

    void move_by(mm_physics_scene& physics, const mm_vec3d& offset);
    void set_velocity(mm_physics_scene& physics, const mm_vec3& velocity);
    // Lifts a body whose limbs are under the ground or a deck, where they would tremble forever. A hard fall pushes
    // them through, and somebody who lies already is built standing.
    void free_stuck_limbs(mm_physics_scene& physics);

    // Drags the first link to the position and holds it there, whatever pushes it, until it is released.
    void hold_at(mm_physics_scene& physics, const mm_vec3d& position);
    void release(mm_physics_scene& physics);

    // Applies one tick of buoyancy and drag, given the radius and mass of the whole body. Returns the strength of the
    // splash at the first link.
    float float_in_water(mm_physics_scene& physics, float water_level, const mm_vec3& water_velocity, float radius,
                         float mass);

    // Writes the present pose as matrices relative to each bone's parent, for a mesh that is drawn with `transform`.
    void get_pose(const c_skeletal_animation& skeleton, const mm_mat4d& transform,
                  std::array<mm_mat4, 64>& local) const;

    bool empty() const { return links.empty(); }
    const mm_vec3d& get_position() const; // of the first link, which must exist

    std::vector<link> links; // parents come first
};
