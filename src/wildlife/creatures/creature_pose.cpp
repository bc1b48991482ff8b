// The head look and the pose of a creature, and its debug view.
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene_object.h"
#include "render/base/immediate_drawing.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/wildlife_math.h"

void c_scene_object_creature::head_look_step()
{
    constexpr float max_yaw = 1.2566371f, max_pitch = 0.7853982f, rate = 0.06f;
    const mm_mat4d mesh_frame = get_transform();
    const mm_vec3 to_point =
        get_offset(mesh_frame * vec3d_init_from_vec3(mat4_get_translation(head_matrix)), look_point);
    if (carrier)
        look_timer = 0;
    else if (vec3_dot(to_point, get_axis(mesh_frame, 2)) < 0 && vec3_length_squared(to_point) < 20 * 20)
    {
        if (vec3d_distance_squared(look_point, last_look_point) > 0.25 || random_lcg_next(random_state) % 501 == 0)
        {
            last_look_point = look_point;
            looking = true;
            look_timer = 180;
        }
        look_direction = vec3_normalized(to_point);
    }
    else
        look_timer = min(look_timer, 60u);

    if (look_timer > 0)
    {
        --look_timer;
        const float ahead = -vec3_dot(look_direction, get_axis(mesh_frame, 2));
        const float left = -vec3_dot(look_direction, get_axis(mesh_frame, 0));
        const float pitch = std::atan2(vec3_dot(look_direction, get_axis(mesh_frame, 1)), std::hypot(ahead, left));
        head_yaw = lerp(head_yaw, clamped(std::atan2(left, ahead), -max_yaw, max_yaw), rate);
        head_pitch = lerp(head_pitch, clamped(pitch, -max_pitch, max_pitch), rate);
    }
    else
    {
        head_yaw *= 1 - rate;
        head_pitch *= 1 - rate;
        if (head_yaw * head_yaw + head_pitch * head_pitch < 0.0001f)
        {
            looking = false;
            head_yaw = head_pitch = 0;
        }
    }
}

// The clips come from another type's skeleton, which has the same bones but other proportions.
void c_scene_object_creature::evaluate_clips(c_bone_matrices& local) const
{
    const c_creature_animation_clip& previous = animation_set.get(animation_set.previous_clip);
    const c_creature_animation_clip& current = animation_set.get(animation_set.current_clip);
    animation_source->evaluate_pose(previous.clip_index, current.clip_index, previous.phase, current.phase,
                                    animation_set.blend, local);
}

void c_scene_object_creature::evaluate_pose(c_bone_matrices& local) const
{
    if (!ragdoll.empty())
    {
        mm_mat4d scaling;
        mat4d_set_scale_uniform(scaling, scale);
        return ragdoll.get_pose(*skeleton, get_transform() * scaling, local);
    }
    evaluate_clips(local);
    if (looking)
    {
        mm_mat3 yaw, pitch;
        mat3_set_rotation_y(yaw, head_yaw / 2);
        mat3_set_rotation_x(pitch, head_pitch / 2);
        for (const int32_t bone : {neck_bone, head_bone})
        {
            if (bone < 0)
                continue;
            mm_mat4& matrix = local[static_cast<size_t>(bone)];
            mat4_set_rotation(matrix, mat4_get_rotation(matrix) * yaw * pitch);
        }
    }
    if (held_object && jaw_bone > 0)
        mat4_set_rotation(local[static_cast<size_t>(jaw_bone)], {});
}

uint32_t c_scene_object_creature::compute_skin_matrices(const c_bone_matrices& local, c_bone_matrices& palette)
{
    c_bone_matrices model;
    const uint32_t count = skeleton->compute_bone_matrices(local, &palette, model);
    for (const auto& [bone, matrix] : {std::pair(head_bone, &head_matrix), {jaw_bone, &jaw_matrix}})
    {
        if (bone < 0)
            continue;
        *matrix = model[static_cast<size_t>(bone)];
        mat4_get_translation(*matrix) *= scale;
    }
    return count;
}

void c_scene_object_creature::debug_draw(const mm_camera& camera, mm_immediate_drawing& drawing) const
{
    const mm_vec3d& position = get_position();
    const auto draw_marker = [&](const mm_vec3d& point, double side, mm_color8 color) {
        drawing.draw_box_sized(camera, make_rigid_transform(point, {}), {side, side, side}, color);
    };
    drawing.draw_line(camera, position, move_target, {0, 128, 128, 255});
    drawing.draw_line(camera, position, position + vec3d_init_from_vec3(velocity), {0, 255, 255, 255});
    drawing.draw_line_transformed(camera, transform, {}, {0, 0, -1}, {0, 0, 255, 255});
    drawing.draw_line_transformed(camera, transform, {}, {0, 0.5, 0}, {0, 255, 0, 255});
    drawing.draw_line_transformed(camera, transform, {}, {0.5, 0, 0}, {255, 0, 0, 255});
    for (const c_ragdoll::link& link : ragdoll.links)
    {
        if (!link.joint || !link.joint->object_a || !link.joint->object_b)
            continue;
        for (const mm_vec3d& axis : {mm_vec3d{0.01, 0, 0}, {0, 0.01, 0}, {0, 0, 0.01}})
        {
            drawing.draw_line_transformed(camera, link.joint->object_a->transform * link.joint->frame_a, {}, axis,
                                          {0, 255, 0, 255});
            drawing.draw_line_transformed(camera, link.joint->object_b->transform * link.joint->frame_b, {}, axis,
                                          {255, 0, 0, 255});
        }
    }
    if (looking)
    {
        const mm_mat4d head = get_transform() * mat4d_init_from_mat4(head_matrix);
        drawing.draw_line_transformed(camera, head, {}, {0, 0, -1}, {255, 0, 255, 255});
        drawing.draw_line(camera, mat4d_get_translation(head), look_point, {128, 0, 128, 255});
    }
    mm_vec3d previous = position;
    for (const c_creature_waypoint& waypoint : waypoints)
    {
        const uint8_t jump = waypoint.is_jump ? 128 : 0;
        const mm_color8 color = waypoint.vehicle_id ? mm_color8{255, jump, 255, 50} : mm_color8{255, 255, jump, 50};
        draw_marker(waypoint.position, 0.25, color);
        drawing.draw_line(camera, std::exchange(previous, waypoint.position), waypoint.position, color);
    }
    if (waypoints.empty() && behaviour_mode == e_creature_mode::follow)
    {
        draw_marker(move_target, 0.25, {0, 0, 255, 50});
        drawing.draw_line(camera, position, move_target, {0, 0, 255, 50});
    }
    draw_marker(position, 0.2, color8_from_palette_index(static_cast<uint32_t>(behaviour_mode)));
}
