#include "scene/drifting_latcher_swarm.h"

#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"

void c_drifting_latcher_swarm::step(mm_physics_scene& physics, const mm_vec3d& center)
{
    constexpr uint32_t steps_between_arrivals = 241;
    if (++step_count % steps_between_arrivals == 0)
    {
        const double bearing = random_range_f32(0, 2 * pi);
        latchers.emplace_back().transform.columns[3].xyz =
            center + mm_vec3d{500 * std::sin(bearing), -100, 500 * std::cos(bearing)};
    }
    for (latcher& each : latchers)
    {
        each.phase += 8192;
        if (!each.body)
        {
            swim(physics, each, center);
            continue;
        }
        each.transform = each.body->transform * each.latched_transform;
        const mm_vec3d lever = each.transform.columns[3].xyz - each.body->transform.columns[3].xyz;
        physics.set_impulse(each.body, {0, -6000, 0}, vec3_init_from_vec3d(lever), /*wake*/ true);
    }
}

void c_drifting_latcher_swarm::swim(mm_physics_scene& physics, latcher& swimmer, const mm_vec3d& center)
{
    mm_vec3d& position = swimmer.transform.columns[3].xyz;
    const mm_vec3 to_center = vec3_init_from_vec3d(center - position);
    swimmer.velocity = swimmer.velocity * 0.995f + vec3_normalized(to_center) * 0.05f;
    swimmer.velocity.y += to_center.y / 250;

    mm_ring_queue<mm_raycast_hit> hits;
    physics.raycast_all({position, position + vec3d_init_from_vec3(swimmer.velocity)}, hits);
    position += vec3d_init_from_vec3(swimmer.velocity) * 0.1;
    mm_vec2 heading = vec3_get_xz(to_center);
    mat4d_set_rotation_y(swimmer.transform, -vec2_signed_angle({-1, 0}, vec2_normalize(heading)));

    for (const mm_raycast_hit& hit : hits)
    {
        if (!hit.object || !hit.object->owner || hit.object->owner->id == 0)
            continue;
        mm_mat4d tilt, spin;
        const mm_vec3d axis = vec3d_normalized(vec3d_cross({0, 1, 0}, vec3d_init_from_vec3(hit.normal)));
        mat4d_set_rotation_axis_angle(tilt, axis, std::acos(clamped(hit.normal.y, -1.0f, 1.0f)));
        mat4d_set_rotation_y(spin, random_range_f32(0, 2 * pi));
        swimmer.transform = tilt * spin;
        position = hit.point;
        swimmer.body = hit.object;
        swimmer.latched_transform = mat4d_inverse(hit.object->transform) * swimmer.transform;
    }
    if (swimmer.body)
        swimmer.body->add_removal_callback(on_body_removed, this);
}

void c_drifting_latcher_swarm::on_body_removed(void* swarm, mm_physics_scene&, mm_physics_scene_object* body)
{
    for (latcher& each : static_cast<c_drifting_latcher_swarm*>(swarm)->latchers)
    {
        if (each.body == body)
            each.body = nullptr;
    }
}
