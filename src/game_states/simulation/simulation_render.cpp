// Draws the world from the player's camera, with the interface over it.
#include "game/characters/local_player.h"
#include "game_states/simulation/monitor_views.h"
#include "game_states/simulation/simulation_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "physics/physics_debug_renderer.h"
#include "physics/physics_scene.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "render/base/immediate_drawing.h"
#include "render/base/render_state.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "render/scene/renderer.h"
#include "scene/debug_drawing.h"
#include "scene/scene.h"
#include "ui/widgets/panels/ui_photo_mode.h"

// Bits of debug_draw_flags. The second shows static objects in place of the moving ones.
static constexpr uint32_t debug_moving_physics = 0x80, debug_static_physics = 0x2000;

// Call under the world lock, and at most once per logic step.
void c_game_state_simulation::build_frame(const c_application_data& application_data,
                                          const c_render_resource_set& resources)
{
    constexpr double head_size = 0.6; // meters
    const c_local_player& player = *game_logic.local_player;
    const mm_mat4d& camera = player_camera.tick_camera.transform;
    // A free camera starts at the player's eyes.
    const bool is_in_head =
        vec3d_distance(mat4d_get_translation(camera), mat4d_get_translation(player.view.transform)) < head_size;
    const bool shows_player =
        photo_mode_active ? player.is_render_player
                          : player.view.is_third_person || player.view.is_cinematic_camera || free_flight_active;
    current_frame = std::make_unique<c_draw_list_set>();
    current_frame->flags = render_flag_world_view | render_flag_draw_vehicles;
    if (shows_player && !is_in_head)
        current_frame->flags |= render_flag_draw_local_character;
    if (player.night_vision_active)
        current_frame->flags |= render_flag_night_vision;
    current_frame->water_height_previous = player.view.previous_water_level;
    current_frame->water_height_current = player.view.water_level;
    build_world_draw_lists(*game_logic.scene.resources, game_logic.scene,
                           {.rotation = mat4d_get_rotation(camera),
                            .position = camera.columns[3].xyz,
                            .far_distance = static_cast<float>(application_data.graphics.view_distance),
                            .camera_underwater = player.view.is_underwater,
                            .undersurface = player.view.is_below_ocean_surface},
                           player_camera.parameters, *current_frame, resources);
}

void c_game_state_simulation::draw_debug_views(mm_platform& platform)
{
    constexpr float physics_range = 300; // meters
    constexpr int physics_mode =
        btIDebugDraw::DBG_DrawWireframe | btIDebugDraw::DBG_DrawContactPoints | btIDebugDraw::DBG_DrawConstraints;
    const mm_ticket_lock world(world_lock);
    const c_scene& scene = game_logic.scene;
    const mm_camera& camera = player_camera.view_camera;
    mm_immediate_drawing& drawing = *platform.line_drawing;
    mm_render_state::set_depth(true, true);
    mm_render_state::clear_depth();
    mm_render_state::set_depth(false, false);
    draw_scene_debug(scene, drawing, camera, debug_draw_flags, component_debug_flags);
    if (debug_draw_flags & (debug_moving_physics | debug_static_physics))
    {
        scene.physics->wait_for_step();
        mm_physics_debug_renderer lines([&](const mm_vec3d& from, const mm_vec3d& to, mm_color8 color)
                                        { drawing.draw_line(camera, from, to, color); },
                                        mat4d_get_translation(camera.transform), *scene.physics, physics_mode,
                                        physics_range);
        lines.draw_world(debug_draw_flags & debug_static_physics);
    }
    mm_render_state::set_depth(true, true);
}

void c_game_state_simulation::render(const c_game_state_context& context, const c_frame_output& output)
{
    update_interface(context, output.get_time_ms());
    if (!is_world_ready()) // The map covers the world.
    {
        const mm_ticket_lock world(world_lock);
        output.create_resources();
        return bind_frame_target(context.platform, output.target);
    }
    bool is_new_step;
    float interpolation;
    {
        const mm_ticket_lock world(world_lock);
        const uint64_t step = game_logic.scene.logic_step_count;
        is_new_step = frame_step != step || !current_frame;
        if (is_new_step)
        {
            // The draw lists hold the transforms of the last frame, which may be several steps old.
            const c_local_view& view = game_logic.local_player->view;
            const bool has_jumped = view.previous_transform == view.transform;
            frame_step = step;
            previous_step = std::exchange(drawn_step, step_timing.get_step());
            previous_anchor = std::exchange(current_anchor, view.transform);
            if (has_jumped)
                previous_anchor = current_anchor;
        }
        const bool shows_physics =
            vehicle_debug_render_mode != 0 && debug_draw_flags & (debug_moving_physics | debug_static_physics);
        interpolation = shows_physics ? 1 : step_timing.get_interpolation(previous_step, output.time_ns);
        update_view(context, interpolation);
        if (is_new_step)
        {
            build_frame(context.application_data, output.resources);
            monitors->collect(game_logic.scene, *current_frame, player_camera.tick_camera, output.resources);
        }
        place_labels(context.application_data, interpolation);
        if (place_map_markers)
            place_map_markers();
        output.create_resources();
    }

    c_draw_list_set& frame = *current_frame;
    frame.interpolation = interpolation;
    frame.output = output.target;
    frame.camera_underwater |= std::lerp(frame.water_height_previous, frame.water_height_current, interpolation) >=
                               player_camera.view_camera.transform.columns[3].xyz.y;
    if (photo_mode_active)
        interface->photo_mode->read_post_process(frame.tonemap);
    c_renderer& renderer = output.renderer;
    renderer.debug_lift_view = ocean_render_toggle;
    renderer.debug_stop_stage = static_cast<int32_t>(interface->developer_panel.buoyancy_debug->get_value());
    renderer.debug_volume_index = static_cast<int32_t>(interface->developer_panel.stencil_index->get_value());
    const c_frame_meshes meshes = get_frame_meshes(output.resources);
    if (is_new_step)
        monitors->draw(context.platform, renderer, meshes, draw_map_to_video_surface);
    renderer.cull_draw_list_set(context.platform, frame, player_camera.tick_camera);
    renderer.render_frame(context.platform, frame, meshes, renderer.main_targets, player_camera.view_camera,
                          player_camera.previous_camera, player_camera.tick_camera);
    if (vehicle_debug_render_mode != 0)
        draw_debug_views(context.platform);
    if (draw_map_markers && !photo_mode_active && !creative_menu_visible)
        draw_map_markers();
    render_interface();
}
