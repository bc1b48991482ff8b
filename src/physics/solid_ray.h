// Rays for special cases: those that ignore some objects, one that starts inside the ground, and one as wide as a body.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "foundation/math/geometry.h"
#include "foundation/math/matrix.h"
#include "physics/physics_scene.h"

struct c_physics_user_record;

// The last result of a ray that is cast in each tick. It stays valid while neither the ray nor anything near it
// changes, such as below somebody who stands on the ground.
struct mm_ray_memory
{
    mm_ray ray;
    std::optional<mm_raycast_hit> hit;
    std::optional<uint64_t> change_count; // of the broadphase at the cast; nothing if a moving object was near
};

// Finds the nearest hit of mm_physics_scene::raycast_all_solid past the owner's objects, whose shapes aren't tested.
// Returns false and leaves `hit` unchanged if there is none.
bool raycast_solid_past(mm_physics_scene& physics, const mm_ray& ray, const c_physics_user_record* owner,
                        mm_raycast_hit& hit);

// The same for a ray that always has the same owner.
bool raycast_solid_past(mm_physics_scene& physics, const mm_ray& ray, const c_physics_user_record* owner,
                        mm_raycast_hit& hit, mm_ray_memory& last);

// The same for rigid bodies for which `is_skipped` returns false.
bool raycast_body(mm_physics_scene& physics, const mm_ray& ray,
                  const std::function<bool(const mm_physics_scene_object&)>& is_skipped, mm_raycast_hit& hit);

// Returns where an object from `position` gets to on its way by `offset` until it strikes something solid of
// another owner. The object has a convex shape, and keeps its orientation.
mm_vec3d sweep_body(mm_physics_scene& physics, const mm_physics_scene_object& object, const mm_vec3d& position,
                    const mm_vec3d& offset);

// The same for an upright capsule that passes those for which `is_skipped` returns true.
mm_vec3d sweep_capsule(mm_physics_scene& physics, float radius, float height, const mm_vec3d& position,
                       const mm_vec3d& offset, const std::function<bool(const mm_physics_scene_object&)>& is_skipped);

// Returns how deep an upright capsule at the position would be inside something solid, in meters. It passes those for
// which `is_skipped` returns true.
double get_capsule_overlap(mm_physics_scene& physics, float radius, float height, const mm_vec3d& position,
                           const std::function<bool(const mm_physics_scene_object&)>& is_skipped);

// The same for an object's body at another place.
double get_body_overlap(mm_physics_scene& physics, const mm_physics_scene_object& object, const mm_mat4d& transform,
                        const std::function<bool(const mm_physics_scene_object&)>& is_skipped);

// Returns the height of the ground above the position, or nothing if the position isn't inside the ground. Ground is a
// static mesh that reaches below `sea_floor`. Other meshes, such as railways, are thin, with space below them.
std::optional<double> find_ground_above(mm_physics_scene& physics, const mm_vec3d& position, double sea_floor);
