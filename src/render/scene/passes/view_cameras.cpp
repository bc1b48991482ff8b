#include "render/scene/passes/view_cameras.h"

#include <algorithm>
#include <numbers>

#include "platform/platform.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/renderer.h"

static mm_camera_orthographic make_box_camera(const mm_mat3& rotation, const mm_vec3d& position, float half_width,
                                              float half_height, float near_distance, float far_distance)
{
    mm_camera_orthographic camera;
    mat4d_set_rotation(camera.transform, rotation);
    mat4d_get_translation(camera.transform) = position;
    camera.set_bounds(-half_width, half_width, -half_height, half_height);
    camera.near_distance = near_distance;
    camera.far_distance = far_distance;
    camera.update();
    return camera;
}

static constexpr mm_mat3 looking_down = {{{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}};

float get_view_aspect(const mm_platform& platform, const c_draw_list_set& set)
{
    return set.aspect_override_on ? set.aspect_override : platform.aspect_ratio;
}

mm_camera_perspective make_view_camera(const c_draw_list_set& set, const mm_camera_perspective& source, float aspect,
                                       bool is_lifted)
{
    mm_camera_perspective camera;
    camera.transform = source.transform;
    mat4d_get_translation(camera.transform) += set.render_offset + mm_vec3d{0, is_lifted ? 2000.0 : 0.0, 0};
    camera.field_of_view = source.field_of_view;
    camera.near_distance = 0.025f;
    camera.far_distance = 20100;
    camera.update(aspect);
    return camera;
}

mm_camera_orthographic make_sun_camera(const c_draw_list_set& set, const mm_vec3d& eye)
{
    mm_mat3 rotation = set.sun_orientation;
    if (!set.has_flag(render_flag_world_view))
        rotation = set.has_flag(render_flag_draw_local_character) ? mat3_from_euler(1.2f, 0.4f, 0)
                                                                  : mat3_from_euler(2, 0.2f, 0);
    return make_box_camera(rotation, eye - vec3d_init_from_vec3(rotation.columns[2] * 200), 128, 128, 30, 250);
}

mm_camera_orthographic make_rain_camera(const c_draw_list_set& set, const mm_vec3d& eye)
{
    const float half = set.rain_area_size / 2;
    return make_box_camera(set.rain_orientation, eye - vec3d_init_from_vec3(set.rain_orientation.columns[2] * 100),
                           half, half, 0.1f, 150);
}

mm_camera_orthographic make_water_height_camera(const c_draw_list_set& set, const mm_vec3d& eye)
{
    return make_box_camera(looking_down, {eye.x, set.render_offset.y + 100, eye.z}, 128, 128, 20, 200);
}

mm_camera_orthographic make_heat_camera(const c_draw_list_set& set, const mm_vec3d& eye)
{
    mm_vec3d center = eye;
    mm_vec3 half = {256, 0, 256};
    if (set.heat_box_valid)
    {
        center = (set.heat_box.min + set.heat_box.max) * 0.5;
        half = vec3_init_from_vec3d(set.heat_box.max - center) + mm_vec3{100, 0, 100};
    }
    return make_box_camera(looking_down, {center.x, set.render_offset.y + 250, center.z}, half.x, half.z, 1, 500);
}

void setup_cascades(c_shadow_cascade (&cascades)[4], const mm_camera_perspective& view, const mm_camera& sun,
                    const uint32_t (&resolutions)[4], float aspect)
{
    const float first = view.near_distance, last = std::min(view.far_distance, 350.0f);
    const mm_mat3 rotation = mat4d_get_rotation(sun.transform);
    for (uint32_t i = 0; i < 4; ++i)
    {
        c_shadow_cascade& cascade = cascades[i];
        const float share = static_cast<float>(i + 1) / 4, even = (last - first) * share + first;
        cascade.near_distance = i == 0 ? first : cascades[i - 1].far_distance;
        cascade.far_distance = i == 3 ? last : (first * std::pow(last / first, share) - even) * 0.9f + even;

        mm_vec3d corners[8];
        for (uint32_t k = 0; k < 8; ++k)
        {
            const float distance = k & 4 ? cascade.far_distance : cascade.near_distance;
            const float half = std::tan(view.field_of_view / 2) * distance;
            corners[k] = mat4d_get_translation(view.transform) +
                         vec3d_init_from_vec3(view.forward * distance + view.up * (k & 2 ? half : -half) +
                                              view.right * ((k & 1 ? half : -half) * aspect));
        }
        mm_sphere sphere;
        bounding_sphere_of_corners(corners, sphere);
        const float reach = 1.1f * sphere.radius;
        const double texel = 2.0 * reach / resolutions[i];
        mm_vec3d position;
        for (uint32_t k = 0; k < 3; ++k)
        {
            const mm_vec3d axis = vec3d_init_from_vec3(rotation.columns[k]);
            position += axis * (std::floor(vec3d_dot(axis, sphere.center) / texel + 0.5) * texel - (k == 2 ? 300 : 0));
        }
        cascade.camera = make_box_camera(rotation, position, reach, reach, 0.1f, 2 * sphere.radius + 300);
    }
}

c_view_planes build_view_frustum(const mm_camera_perspective& camera, float aspect)
{
    const mm_vec3d eye = mat4d_get_translation(camera.transform);
    const mm_vec3 &x = camera.right, &y = camera.up, &z = camera.forward;
    const float up = std::tan(camera.field_of_view / 2), across = up * aspect;
    const auto plane = [&](const mm_vec3& normal, float ahead = 0)
    { return plane_init(eye + vec3d_init_from_vec3(z * ahead), vec3_normalized(normal)); };
    return {plane(z, camera.near_distance),
            plane(-z, camera.far_distance),
            plane(z * up - y),
            plane(z * across + x),
            plane(z * up + y),
            plane(z * across - x)};
}

bool point_in_spot_cone(const mm_vec3d& point, const mm_vec3d& light_position, float cone_angle,
                        const mm_vec3& direction, float range)
{
    const mm_vec3 from_apex = vec3_init_from_vec3d(point - light_position) + direction * 0.5f;
    const float along = vec3_dot(from_apex, direction);
    return along > 0 && along <= range && std::cos(cone_angle) <= vec3_dot(direction, vec3_normalized(from_apex));
}

// Hides all visible lights but the `max_count` that are the nearest in relation to their reach. Returns these, the most
// prominent first.
template <class light_type, class function>
static std::vector<light_type*> keep_prominent_lights(mm_ring_queue<light_type>& lights, size_t max_count,
                                                      function get_relative_distance)
{
    std::vector<std::pair<float, light_type*>> ranked;
    for (light_type& light : lights)
        if (light.visible)
            ranked.emplace_back(get_relative_distance(light), &light);
    std::ranges::stable_sort(ranked, {}, [](const auto& entry) { return entry.first; });
    std::vector<light_type*> kept;
    for (const auto& [distance, light] : ranked)
        if (kept.size() < max_count)
            kept.push_back(light);
        else
            light->visible = false;
    return kept;
}

// Dims the light in the air of lamps that are close together and shine the same way to that of a few. Otherwise players
// could hide a whole island in white when it is foggy.
template <class light_type, class function>
static void limit_light_in_air(const std::vector<light_type*>& lights, function get_overlap)
{
    constexpr float max_bright = 3;
    const auto get_brightness = [](const light_type& light) {
        return std::max({light.color.x, light.color.y, light.color.z, 0.001f});
    };
    for (light_type* const light : lights)
    {
        float count = 0; // of lamps as bright as this one
        for (const light_type* const other : lights)
            count += std::max(get_overlap(*light, *other), 0.0f) *
                     std::min(get_brightness(*other) / get_brightness(*light), 1.0f);
        light->air_share = std::min(max_bright / std::max(count, 1.0f), 1.0f);
    }
}

void c_renderer::cull_draw_list_set(const mm_platform& platform, c_draw_list_set& set,
                                    const mm_camera_perspective& camera) const
{
    const float aspect = get_view_aspect(platform, set);
    const c_view_planes planes = build_view_frustum(make_view_camera(set, camera, aspect, debug_lift_view), aspect);
    const auto mark = [&](bool& visible, bool result)
    {
        visible = result;
        ++set.cull_tested;
        set.cull_visible += result;
    };
    const auto cull_list = [&](auto& list)
    {
        for (auto& record : list)
            mark(record.visible, box_intersects_view_planes(planes, record.bounds));
    };
    const auto cull_boxes = [&](auto&... lists) { (cull_list(lists), ...); };
    const auto cull_sphere = [&](bool& visible, const mm_vec3& center, float radius)
    {
        mark(visible, std::ranges::all_of(planes, [&](const mm_plane& plane)
                                          { return plane.distance <= vec3_dot(plane.normal, center) + radius; }));
    };

    cull_boxes(set.opaque_items, set.dither_items, set.clip_items, set.skinned_items, set.opaque_items_late,
               set.tornadoes, set.ash_clouds, set.fish_items, set.fish_items_glow, set.ocean_patches, set.glass_items,
               set.glass_skinned_items, set.additive_items, set.lava_items, set.foliage_batches,
               set.foliage_batches_still, set.water_exclusion_volumes, set.water_volumes,
               set.water_exclusion_volumes_stencil, set.spot_lights);
    for (c_draw_shockwave& wave : set.shockwaves)
        cull_sphere(wave.visible, wave.center, wave.radius);
    for (c_draw_omni_light& light : set.omni_lights)
        cull_sphere(light.visible, light.position, light.radius);
    for (c_draw_tube_light& light : set.tube_lights)
        cull_sphere(light.visible, mat4_get_translation(light.transform), light.length / 2 + light.radius);

    const mm_vec3 eye = vec3_init_from_vec3d(mat4d_get_translation(camera.transform) + set.render_offset);
    const auto get_nearness = [](const mm_vec3& position, const mm_vec3& other, float range)
    { return 1 - 2 * vec3_distance(position, other) / std::max(range, 0.01f); };
    const std::vector<c_draw_omni_light*> omni_lights =
        keep_prominent_lights(set.omni_lights, max_omni_lights,
                              [&](const c_draw_omni_light& light)
                              { return vec3_distance(light.position, eye) / std::max(light.radius, 0.01f); });
    limit_light_in_air(omni_lights,
                       [&](const c_draw_omni_light& light, const c_draw_omni_light& other)
                       {
                           return light.crowd == e_light_crowd::none && other.crowd == e_light_crowd::none
                                      ? get_nearness(light.position, other.position, light.radius)
                                      : 0;
                       });
    const std::vector<c_draw_spot_light*> spot_lights =
        keep_prominent_lights(set.spot_lights, max_spot_lights,
                              [&](const c_draw_spot_light& light)
                              { return vec3_distance(light.position, eye) / std::max(light.range, 0.01f); });
    limit_light_in_air(spot_lights,
                       [&](const c_draw_spot_light& light, const c_draw_spot_light& other)
                       {
                           return get_nearness(light.position, other.position, light.range) *
                                  std::max(vec3_dot(light.direction, other.direction), 0.0f);
                       });
    uint32_t shadow_map = 0;
    for (c_draw_spot_light* const light : spot_lights)
        light->shadow_map = shadow_map++;

    constexpr double largest = std::numeric_limits<double>::max();
    set.heat_box = {{largest, largest, largest}, {-largest, -largest, -largest}};
    set.heat_box_valid = false;
    const auto grow_heat_box = [&](const mm_aabb& box)
    {
        set.heat_box = {vec3d_min(set.heat_box.min, box.min), vec3d_max(set.heat_box.max, box.max)};
        set.heat_box_valid = true;
    };
    for (c_draw_heat_source& source : set.heat_sources)
    {
        cull_sphere(source.visible, source.position, source.radius);
        if (source.visible)
            grow_heat_box({vec3d_init_from_vec3(source.position), vec3d_init_from_vec3(source.position)});
    }
    for (const c_draw_list_item& lava : set.lava_items)
    {
        if (lava.visible)
            grow_heat_box(lava.bounds);
    }
}
