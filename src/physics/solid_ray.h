// A ray that ignores the object it starts in.
#pragma once

#include <cstdint>

class mm_physics_scene;
struct c_physics_user_record;
struct mm_ray;
struct mm_raycast_hit;
template <class T> class mm_ring_queue;

// Like mm_physics_scene::raycast_all_solid, but skips the owner's objects without testing their shapes.
bool raycast_all_solid_past(mm_physics_scene& physics, const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits,
                            const c_physics_user_record* owner);
