// The operations through which the vehicle code keeps the scene's ropes in step with its vehicles.
#pragma once

#include <cstdint>

class c_scene_vehicle;
class mm_physics_scene;
struct mm_aabb;

class c_scene_ropes_base
{
public:
    // Call at the vehicle's first spawn. Replaces its ropes by those of its design, which are inactive at first. Ropes
    // that were added while the vehicle was loading are kept.
    virtual void create_vehicle_link_ropes(mm_physics_scene& physics, uint32_t vehicle_id,
                                           c_scene_vehicle& vehicle) = 0;
    // Has the vehicle's inactive ropes attached in the next update, when its bodies are at their final positions.
    virtual void activate_vehicle_ropes(uint32_t vehicle_id) = 0;
    // Call before the vehicle's bodies are released. Held ropes are destroyed; the others wait for its return.
    virtual void deactivate_vehicle_ropes(mm_physics_scene& physics, uint32_t vehicle_id) = 0;
    virtual void destroy_vehicle_ropes(mm_physics_scene& physics, uint32_t vehicle_id) = 0;
    // Gives the box around the ropes that lead from the vehicle to something else. Returns false if there are none.
    virtual bool get_vehicle_rope_bounds(mm_aabb& bounds, uint32_t vehicle_id) const = 0;
    // Call before a teleport. Ropes within the vehicle are rebuilt at the new position; the others are destroyed.
    virtual void release_vehicle_ropes_for_move(mm_physics_scene& physics, uint32_t vehicle_id) = 0;

protected:
    ~c_scene_ropes_base() = default;
};
