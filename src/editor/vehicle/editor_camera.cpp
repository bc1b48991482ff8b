#include "editor/vehicle/editor_camera.h"

#include "foundation/math/values.h"

void c_editor_camera::set_free(bool is_now_free)
{
    if (is_now_free == is_free())
        return;
    options.view_mode = is_now_free;
    std::ranges::fill(move_keys, false);
    current.focus = target.focus =
        is_now_free ? get_position() : target.focus - vec3d_init_from_vec3(camera.forward * current.distance);
}

void c_editor_camera::frame_vehicle(c_scene_vehicle& vehicle)
{
    const mm_aabb bounds = editing::get_bounds(vehicle);
    const auto size = static_cast<float>(vec3d_length({bounds.min.x, bounds.max.y, bounds.max.z}));
    current = {3 * pi / 4, pi / 4, (bounds.min + bounds.max) / 2 + mat4d_get_translation(vehicle.transform),
               min(-2.4f * size, -2.5f)};
    if (is_free())
        current.focus += vec3d_init_from_vec3(get_rotation() * mm_vec3{0, 0, current.distance});
    target = current;
}

float c_editor_camera::get_reference_distance() const
{
    return is_free() ? 10 : static_cast<float>(vec3d_distance(get_position(), current.focus));
}

void c_editor_camera::look(mm_vec2 delta, float free_look_speed, float horizontal_factor)
{
    const float speed = is_free() ? (free_look_speed + 0.2f) * 8 : 2.5f;
    target.pitch = std::clamp(target.pitch + speed * delta.y, -pi / 2, pi / 2); // Beyond, the view is upside down.
    target.yaw += speed * delta.x * horizontal_factor;
}

void c_editor_camera::pan(mm_vec2 delta)
{
    const float scale = max(1.0f, get_reference_distance()) * 0.65f;
    target.focus += vec3d_init_from_vec3((camera.up * delta.y - camera.right * delta.x) * scale);
}

void c_editor_camera::zoom(int32_t steps)
{
    const float distance = get_reference_distance();
    if (is_free())
        target.focus += vec3d_init_from_vec3(camera.forward * (steps * 0.5f));
    else if (distance >= 1 || steps < 0)
        target.distance += steps * max(1.0f, distance) * 0.08f;
}

void c_editor_camera::update(const c_edit_grid& edit_grid, float aspect, bool is_slow)
{
    const mm_vec3 directions[] = {camera.forward, -camera.forward, -camera.right, camera.right, camera.up, -camera.up};
    for (uint32_t i = 0; i < 6; ++i)
        if (is_free() && move_keys[i])
            target.focus += vec3d_init_from_vec3(directions[i] * (is_slow ? 0.02f : 0.1f));

    current.focus += (target.focus - current.focus) * 0.55;
    current.yaw = lerp(current.yaw, target.yaw, 0.4f);
    current.pitch = lerp(current.pitch, target.pitch, 0.4f);
    current.distance = lerp(current.distance, target.distance, 0.28f);
    const mm_vec3d range = vec3d_init_from_vec3(edit_grid.size * (is_free() ? 1.5f : 0.5f));
    for (pose* const limited : {&current, &target})
    {
        clamp(limited->distance, -50.0f, -1.0f);
        limited->focus =
            vec3d_min(vec3d_max(limited->focus, edit_grid.get_position() - range), edit_grid.get_position() + range);
    }
    mat4d_set_rotation(camera.transform, get_rotation());
    mat4d_get_translation(camera.transform) =
        current.focus + vec3d_init_from_vec3(get_rotation() * mm_vec3{0, 0, is_free() ? 0 : current.distance});
    camera.update(aspect);
}

mm_plane get_section_plane(const c_editor_document& document, const mm_camera& camera)
{
    mm_vec3 normal;
    normal[document.section ? document.section.get_axis() : 1] = 1;
    if (vec3_dot(normal, camera.forward) < 0)
        normal = -normal;
    const mm_vec3d point = document.vehicle->transform * editing::to_meters(document.section.get_voxel());
    return plane_init(point - vec3d_init_from_vec3(normal * 0.1f), normal);
}

c_editor_pick::c_editor_pick(const c_editor_document& document, const mm_camera& camera, const mm_ray_dir& ray,
                             bool is_clipped)
    : camera(camera), ray(ray)
{
    double start = 0, end = max_distance;
    if (is_clipped && document.section)
    {
        const mm_plane plane = get_section_plane(document, camera);
        const double height = vec3d_dot(vec3d_init_from_vec3(plane.normal), ray.origin) - plane.distance;
        const double slope = vec3_dot(plane.normal, ray.direction);
        if (height <= 0 && slope <= 0)
            return;
        if (height <= 0)
            start = -height / slope;
        else if (slope < 0)
            end = min(end, -height / slope);
    }
    start += voxel_size;
    const mm_vec3d direction = vec3d_init_from_vec3(ray.direction);
    if (start < end)
        document.vehicle->raycast_voxels({ray.origin + direction * start, ray.origin + direction * end}, hits,
                                         /*include_flagged*/ true);
}
