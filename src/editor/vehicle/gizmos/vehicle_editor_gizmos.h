// The vehicle editor's gizmos. The tool and the planes' check boxes decide which of them are shown.
#pragma once

#include "editor/vehicle/gizmos/axis_gizmos.h"
#include "editor/vehicle/gizmos/box_gizmo.h"

class c_vehicle_editor;

class c_vehicle_editor_gizmos
{
public:
    explicit c_vehicle_editor_gizmos(c_vehicle_editor& editor) : editor(&editor) {}

    // Call it after the editor's own handler.
    void on_mouse_move(mm_vec2 pointer_position);
    // Call it before the editor's own handler, which must not get the event if this returns true.
    bool on_mouse_button(mm_vec2 pointer_position, int32_t button, bool is_press);
    bool cancel_drag(); // Takes back the drag in progress. Returns false if there is none.

    bool is_section_shown() const;
    bool is_symmetry_shown() const;
    mm_mat4d get_grid_frame() const; // of the selection grid's box, in the world
    void render_vehicle_widget(c_overlay_list& overlays) const;
    void render_section_widget(c_overlay_list& overlays) const;
    void render_symmetry_widget(c_overlay_list& overlays) const;
    void render_grid_widget(c_overlay_list& overlays) const;

    c_editor_widget_move vehicle_widget, section_widget, symmetry_widget, grid_widget;
    c_editor_box_widget box_widget; // resizes the selection grid

private:
    c_gizmo_pointer make_pointer(mm_vec2 position) const;
    mm_mat4d get_vehicle_center() const;
    bool is_grid_widget_shown() const;
    mm_mat4d get_grid_widget_parent() const; // of the transform that grid_widget moves
    mm_mat4d& get_grid_target() const;
    void update_vehicle_widget(const c_gizmo_pointer& pointer);
    void update_grid_widget(const c_gizmo_pointer& pointer);

    c_vehicle_editor* editor;
};
