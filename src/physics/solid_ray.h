// Rays for special cases: one that ignores the object it starts in, and one that starts inside the ground.
#pragma once

#include <cstdint>
#include <optional>

class mm_physics_scene;
struct c_physics_user_record;
struct mm_ray;
struct mm_raycast_hit;
struct mm_vec3d;
template <class T> class mm_ring_queue;

// Like mm_physics_scene::raycast_all_solid, but skips the owner's objects without testing their shapes.
bool raycast_all_solid_past(mm_physics_scene& physics, const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits,
                            const c_physics_user_record* owner);

// Returns the height of the ground above the position, or nothing if the position isn't inside the ground. Ground is a
// static mesh that reaches below `sea_floor`. Other meshes, such as railways, are thin, with space below them.
std::optional<double> find_ground_above(mm_physics_scene& physics, const mm_vec3d& position, double sea_floor);
