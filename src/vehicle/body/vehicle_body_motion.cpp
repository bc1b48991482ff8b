#include "vehicle/body/vehicle_body_motion.h"

#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"

void c_vehicle_body_motion::set_motion_target(uint32_t tick, const mm_mat4d& transform)
{
    target_tick = tick;
    target_transform = transform;
    if (!std::exchange(has_target, true))
        shown_transform = transform;
}

void c_vehicle_body_motion::smooth_vehicle_body(mm_physics_scene& physics, mm_physics_scene_object& object,
                                                uint32_t tick)
{
    if (tick >= target_tick)
        shown_transform = target_transform;
    else
    {
        const float share = 1 / static_cast<float>(target_tick - tick);
        quat_to_mat4d_rotation(quat_slerp(quat_from_mat4d(shown_transform), quat_from_mat4d(target_transform), share),
                               shown_transform);
        mm_vec3d& position = mat4d_get_translation(shown_transform);
        position += (mat4d_get_translation(target_transform) - position) * share;
    }
    if (object.mass > 0)
        physics.set_transform_kinematic(&object, shown_transform);
    else if (object.transform != shown_transform) // a static body can't be driven
        physics.set_transform(&object, shown_transform);
}
