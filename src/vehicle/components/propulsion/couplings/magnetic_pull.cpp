#include "vehicle/components/propulsion/couplings/magnetic_pull.h"

#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

mm_vec3 get_magnet_body_point(const component& part)
{
    return part.get_body_position(part.definition->magnet_offset * voxel_size);
}

mm_vec3d get_magnet_point(const component& part, const mm_vec3& offset)
{
    return part.get_world_position((part.definition->magnet_offset + offset) * voxel_size);
}

void c_magnetic_pull::apply(mm_physics_scene& physics, const component& part, float force,
                            std::span<const mm_vec3> corners) const
{
    if (!g_is_server)
        return;
    mm_physics_scene_object& object = *part.body->physics_object;
    // The targets lie where they were during the matching. Measured from where the part is now, two ships that sail
    // side by side would hold each other back.
    const mm_vec3d moved = get_magnet_point(part) - point;
    const auto pull = [&](const std::vector<c_attraction_target>& targets, const mm_vec3& offset, float factor)
    {
        if (targets.empty())
            return;
        const mm_vec3d from = get_magnet_point(part, offset);
        mm_vec3 sum;
        for (const c_attraction_target& target : targets)
        {
            const mm_vec3 way = to_f32(target.point - (from - moved));
            if (const float distance_squared = vec3_length_squared(way); distance_squared < 1)
                sum += way * (target.strength * force * factor / (distance_squared + 1));
        }
        physics.set_impulse(&object, sum, offset_from(object, from), true);
    };
    pull(center_targets, {}, 1);
    for (const mm_vec3& corner : corners)
        pull(corner_targets, corner, 0.15f);
}

mm_mat4d get_snapped_frame(const component& first, const c_coupling_axes& first_axes, const component& second,
                           const c_coupling_axes& second_axes)
{
    const auto make_basis = [](const mm_vec3& normal, const mm_vec3& up) {
        return mm_mat3{{vec3_normalized(normal), vec3_normalized(up), vec3_normalized(vec3_cross(normal, up))}};
    };

    const mm_mat3 second_rotation = rigid_rotation(second);
    const mm_vec3 first_up = rotation_of(*first.body->physics_object) * (rigid_rotation(first) * first_axes.up);
    const mm_vec3 seen_up = transposed(rotation_of(*second.body->physics_object) * second_rotation) * first_up;
    const mm_vec3 side = vec3_cross(second_axes.normal, second_axes.up);
    const float along_up = vec3_dot(seen_up, second_axes.up);
    const mm_vec3 snapped_up =
        std::abs(along_up) > 0.7f ? second_axes.up * along_up : side * (vec3_dot(seen_up, side) > 0 ? 1 : -1);
    return make_frame(second_rotation * make_basis(second_axes.normal, snapped_up) *
                          transposed(make_basis(first_axes.normal, first_axes.up)),
                      get_magnet_body_point(second));
}
