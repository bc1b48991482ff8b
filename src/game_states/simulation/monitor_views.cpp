#include "game_states/simulation/monitor_views.h"

#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "foundation/clock.h"
#include "foundation/log.h"
#include "logic/links/logic_data.h"
#include "logic/microprocessor/microprocessor_lua_script.h"
#include "physics/physics_scene_object.h"
#include "platform/platform.h"
#include "render/base/render_state.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/view_volume.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "render/scene/renderer.h"
#include "render/scene/screen_draw_renderer.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/camera.h"

struct c_video_surface_renderer::screen
{
    c_target_handle video, overlay;
    c_vehicle_logic_data_video source;
    const c_scene_vehicle_component_camera* camera = nullptr; // Not dereferenced after collect.
    c_screen_draw_list drawings;
    std::optional<c_map_view_settings> map;
};

c_video_surface_renderer::c_video_surface_renderer(mm_file_system& files, mm_resource_manager& resources)
    : resources(resources),
      font(std::make_shared<mm_bitmap_font>(), resources.create_texture(mm_file_root::rom, "graphics/fonts/tiny_0.txtr",
                                                                        {.magnification = e_texture_filter::nearest,
                                                                         .minification = e_texture_filter::nearest})),
      drawer(std::make_unique<c_screen_draw_renderer>(resources))
{
    if (!font.font->load(files, "graphics/fonts/tiny.xml"))
        log_line("Can't read the font rom/graphics/fonts/tiny.xml");
}

c_video_surface_renderer::~c_video_surface_renderer()
{
    resources.textures.release_resource(font.texture);
}

// ---- Collecting, under the world lock ----

static c_map_view_settings make_map_view(const c_screen_map& map, uint32_t pixel_height)
{
    using enum e_screen_map_color;
    constexpr e_screen_map_color tinted_parts[] = {grass, sand,     gravel,   rock,     land,
                                                   snow,  shallows, shallows, shallows, shallows};
    c_map_view_settings view;
    view.camera.centre = {map.x, 0, map.y};
    view.camera.aspect = map.aspect;
    view.camera.height = map.zoom * 1000 / map.aspect;
    view.pixel_height = static_cast<float>(pixel_height);
    view.show_grid = view.show_labels = false;
    view.show_detail_layers = true;
    view.tints[0] = {}; // No contours.
    for (size_t i = 0; i < std::size(tinted_parts); ++i)
        view.tints[2 + i] = map.colors[static_cast<uint32_t>(tinted_parts[i])];
    return view;
}

void c_video_surface_renderer::run_scripts(screen& shown) const
{
    const mm_resource_target* const target = get_handle_resource(shown.overlay);
    if (!target)
        return;
    for (uint32_t i = 0; i < shown.source.draw_source_count; ++i)
    {
        if (c_microprocessor_lua_script* const script =
                c_microprocessor_lua_script::find(shown.source.draw_sources[i].script))
            script->draw(shown.drawings, target->width, target->height, *font.font,
                         [&](const c_screen_map& map) { shown.map = make_map_view(map, target->height); });
    }
}

// Monitors wait until the time is made up for, but not longer than after the longest script.
void c_video_surface_renderer::spend_script_time(int64_t nanoseconds)
{
    constexpr int64_t max_debt = 100'000'000;
    script_time_left = std::max(script_time_left - nanoseconds, -max_debt);
}

// Returns null if the camera is on a vehicle that this player hasn't loaded.
static const c_scene_vehicle_component_camera* find_camera(const c_scene& scene,
                                                           const c_vehicle_logic_data_video& source)
{
    const c_scene_vehicle* const vehicle =
        source.signal > 0 && source.picture_source_flags & c_scene_vehicle_component_camera::source_flag_placed
            ? scene.local_vehicles->find_vehicle(source.picture_source[0])
            : nullptr;
    const c_scene_vehicle_body* const body = vehicle ? vehicle->find_body_by_id(source.picture_source[1]) : nullptr;
    c_scene_vehicle_component_base* const component =
        body ? body->find_component_at_voxel(
                   c_scene_vehicle_component_camera::unpack_source_voxel(source.picture_source_object))
             : nullptr;
    return component ? component->as_camera() : nullptr;
}

void c_video_surface_renderer::collect(c_scene& scene, const c_draw_list_set& frame,
                                       const mm_camera_perspective& player, const c_render_resource_set& shared)
{
    constexpr double max_distance = 40;                  // Monitors farther away keep their last image.
    constexpr int64_t script_time_per_frame = 4'000'000; // nanoseconds
    screens.clear();
    view.reset();
    ++frame_count;
    std::vector<size_t> filmed;
    script_time_left = std::min(script_time_left + script_time_per_frame, script_time_per_frame);
    const uint32_t count = frame.monitor_items.size();
    const uint32_t first = first_monitor;
    std::optional<uint32_t> waiting;
    for (uint32_t turn = 0; turn < count; ++turn)
    {
        const uint32_t i = (first + turn) % count;
        const c_draw_monitor& monitor = frame.monitor_items[i];
        const mm_vec3d position = vec3d_init_from_vec3(mat4_get_translation(monitor.transform)) - frame.render_offset;
        const mm_vec3d offset = position - mat4d_get_translation(player.transform);
        const bool is_behind = vec3d_dot(offset, player.transform.columns[2].xyz) < -1;
        if (!monitor.video_on || is_behind || vec3d_length(offset) > max_distance)
            continue;
        const bool has_scripts = frame.monitor_sources[i].draw_source_count > 0;
        if (has_scripts && script_time_left <= 0)
        {
            waiting = waiting.value_or(i);
            continue;
        }
        screen& shown = screens.emplace_back();
        shown.video = monitor.video;
        shown.overlay = monitor.overlay;
        shown.source = frame.monitor_sources[i];
        shown.camera = find_camera(scene, shown.source);
        if (has_scripts)
        {
            const uint64_t start = get_thread_time_nanoseconds();
            run_scripts(shown);
            constexpr float pixels_per_nanosecond = 4; // of a slow graphics processor
            spend_script_time(static_cast<int64_t>(get_thread_time_nanoseconds() - start) +
                              static_cast<int64_t>(shown.drawings.covered_pixels / pixels_per_nanosecond));
        }
        if (shown.camera)
            filmed.push_back(screens.size() - 1);
    }
    first_monitor = waiting.value_or(0);
    if (filmed.empty())
        return;
    view_screen = filmed[frame_count % filmed.size()];
    film(scene, shared);
}

void c_video_surface_renderer::film(c_scene& scene, const c_render_resource_set& shared)
{
    constexpr float lens_distance = 0.13f; // In front of the camera's own voxel.
    const screen& shown = screens[view_screen];
    const mm_resource_target* const target = get_handle_resource(shown.video);
    if (!target)
        return;
    // The image is upright with regard to the vehicle, unless the camera looks along that axis.
    const c_scene_vehicle_component_camera& source = *shown.camera;
    const mm_vec3 forward = source.get_view_direction();
    const mm_vec3 vehicle_up = mat4d_get_rotation(source.body->physics_object->transform).columns[1];
    const mm_vec3 up =
        std::abs(vec3_dot(forward, vehicle_up)) < 0.99f ? vehicle_up : source.get_world_direction({0, 0, -1});
    const mm_vec3 right = vec3_normalized(vec3_cross(up, forward));
    const mm_mat3 rotation = {{right, vec3_cross(forward, right), forward}};
    mat4d_set_rotation(camera.transform, rotation);
    mat4d_get_translation(camera.transform) =
        source.get_world_position() + vec3d_init_from_vec3(forward * lens_distance);
    camera.field_of_view = source.get_field_of_view();
    const float aspect = static_cast<float>(target->width) / static_cast<float>(target->height);
    camera.update(aspect);

    view = std::make_unique<c_draw_list_set>();
    view->flags = render_flag_world_view | render_flag_draw_vehicles | render_flag_draw_local_character |
                  render_flag_frozen_history;
    if (shown.source.picture_source_flags & c_scene_vehicle_component_camera::source_flag_infrared)
        view->flags |= render_flag_night_vision;
    view->aspect_override_on = true;
    view->aspect_override = aspect;
    const mm_vec3d& eye = mat4d_get_translation(camera.transform);
    const bool is_below_ocean_surface = scene.ocean->get_surface_height(eye) > eye.y;
    c_water_at_point water;
    const bool is_in_hold = find_compartment_water(eye, scene.local_vehicles->hulls, water);
    build_world_draw_lists(*scene.resources, scene,
                           {.rotation = rotation,
                            .position = eye,
                            .far_distance = 4000,
                            .camera_underwater = is_in_hold ? water.level > eye.y : is_below_ocean_surface,
                            .undersurface = is_below_ocean_surface},
                           {.anchor = camera.transform, .field_of_view = camera.field_of_view}, *view, shared);
}

// ---- Drawing ----

void c_video_surface_renderer::draw(const mm_platform& platform, c_renderer& renderer, const c_frame_meshes& meshes,
                                    const c_map_drawer& draw_map)
{
    if (view)
    {
        view->output = get_handle_resource(screens[view_screen].video);
        renderer.cull_draw_list_set(platform, *view, camera);
        renderer.render_frame(platform, *view, meshes, renderer.secondary_targets, camera, camera, camera);
    }
    for (const screen& shown : screens)
    {
        const mm_resource_target *const video = get_handle_resource(shown.video), *const overlay = get_handle_resource(
                                                                                      shown.overlay);
        if (!video || !overlay || video->gl_framebuffer == 0 || overlay->gl_framebuffer == 0)
            continue;
        if (!shown.camera)
            video->bind_and_clear({0, 0, 0, 255}, false);
        overlay->bind_and_clear({0, 0, 0, 0}, false);
        mm_render_state::set_depth(false, false);
        mm_render_state::set_cull_enabled(false);
        mm_render_state::set_blend_enabled(true);
        mm_render_state::set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one_minus_source_alpha);
        if (shown.source.via_radio && shown.source.signal < 1)
            renderer.draw_white_noise(1, static_cast<float>(frame_count % 120) / 120, 1 - shown.source.signal);
        const uint64_t start = get_thread_time_nanoseconds();
        drawer->render(shown.drawings, overlay->width, overlay->height, *font.texture,
                       [&](mm_color8 sea_color)
                       {
                           if (shown.map)
                               draw_map(*shown.map, sea_color);
                       });
        spend_script_time(static_cast<int64_t>(get_thread_time_nanoseconds() - start));
    }
    mm_render_state::set_cull_enabled(true);
}
