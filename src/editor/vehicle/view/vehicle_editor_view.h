// Draws the vehicle under edit with its gizmos, markers and labels. The game state creates it in its first `enter`.
#pragma once

#include "editor/vehicle/editor_services.h"
#include "editor/vehicle/gizmos/vehicle_editor_gizmos.h"
#include "editor/vehicle/view/overlay_drawer.h"

class c_draw_list_set;
class c_renderer;
class c_scene_vehicle;
class mm_resource_target;

class c_vehicle_editor_view
{
public:
    explicit c_vehicle_editor_view(const c_vehicle_editor_services& services);
    ~c_vehicle_editor_view(); // Releases the graphics resources.

    void enter();
    void update(); // Called every tick, after the editor's own update.

    // Positions run from -1 to 1, with y downwards. A gizmo receives each move after the camera has.
    void on_mouse_move(mm_vec2 position, mm_vec2 moved);
    // Called for buttons that no panel took. Returning true keeps the event from the tools.
    bool on_mouse_button(int32_t button, int32_t action);

    void render(c_renderer& renderer, const mm_resource_target* output); // Everything below the interface.
    // Fills empty lists from the editor's state, without OpenGL.
    void build_scene_draw_list(uint32_t time_ms, c_draw_list_set& set, c_overlay_list& overlays) const;

    c_vehicle_editor_gizmos gizmos;
    bool is_world_visible = false; // The world around the workbench.

private:
    void add_world(c_draw_list_set& set) const;
    void upload_resources();
    // Writes a picture from a fixed angle to the user data folder.
    void save_thumbnail(c_scene_vehicle& vehicle, const mm_string& path);

    const c_vehicle_editor_services services;
    c_overlay_drawer drawer;
    const c_renderer* renderer = nullptr; // of the last frame
    // A vehicle that was saved before the first frame. Only compared, because it may have been replaced.
    const c_scene_vehicle* undrawn_vehicle = nullptr;
    mm_string undrawn_path;
    mm_vec2 pointer_position;
};
