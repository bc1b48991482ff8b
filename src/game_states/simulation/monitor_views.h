// Draws what vehicles' monitors show: the image of a camera, and the drawings of microcontroller scripts over it.
//
// Main thread only. One camera is filmed in each frame, in turn. The scripts share a few milliseconds of each frame; a
// monitor whose turn doesn't come keeps its last image.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "render/base/camera.h"
#include "render/base/ui/ui.h"
#include "ui/screens/map/map_view.h"

class c_draw_list_set;
class c_render_resource_set;
class c_renderer;
class c_scene;
class c_screen_draw_renderer;
class mm_platform;
struct c_frame_meshes;

class c_video_surface_renderer
{
public:
    // Draws the map into the bound target.
    using c_map_drawer = std::function<void(const c_map_view_settings& view, mm_color8 sea_color)>;

    c_video_surface_renderer(mm_file_system& files, mm_resource_manager& resources);
    ~c_video_surface_renderer();

    // Runs the scripts and builds the camera's view, for the monitors of `frame` that the player can see. Call it after
    // building the frame, under the world lock, and flush the scene's resources afterwards.
    void collect(c_scene& scene, const c_draw_list_set& frame, const mm_camera_perspective& player,
                 const c_render_resource_set& shared);
    // Draws into the monitors' targets.
    void draw(const mm_platform& platform, c_renderer& renderer, const c_frame_meshes& meshes,
              const c_map_drawer& draw_map);

private:
    struct screen;

    void run_scripts(screen& shown) const;
    void spend_script_time(int64_t nanoseconds);
    void film(c_scene& scene, const c_render_resource_set& shared);

    mm_resource_manager& resources;
    mm_ui_font font;
    std::unique_ptr<c_screen_draw_renderer> drawer;
    std::vector<screen> screens;
    uint32_t frame_count = 0;
    uint32_t first_monitor = 0;   // whose scripts run first in the next frame
    int64_t script_time_left = 0; // nanoseconds, also for what they draw; negative after a script that took longer

    // The camera that is filmed in this frame, and the screen that shows it.
    std::unique_ptr<c_draw_list_set> view;
    mm_camera_perspective camera;
    size_t view_screen = 0;
};
