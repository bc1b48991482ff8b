// One frame of the vehicle editor while its lists are built, and the sections that fill them. Nothing here calls
// OpenGL.
//
// The scene's renderer draws `set`. The overlays go over the lit image afterwards.
#pragma once

#include "editor/vehicle/gizmos/vehicle_editor_gizmos.h"
#include "editor/vehicle/vehicle_editor.h"
#include "editor/vehicle/view/overlay_drawer.h"
#include "render/scene/draw_list_set.h"

class c_component_resources;

struct c_editor_frame
{
    const mm_vec3d& get_eye() const { return mat4d_get_translation(editor.camera.camera.transform); }
    // Adds every piece of an editor mesh in one color, whatever the mesh's own.
    void add_mesh(e_editor_mesh mesh, const mm_mat4d& transform, mm_color8 color, float light_factor) const;
    // Returns a component in its rest pose, together with the second half of a joint.
    c_mesh_render_list build_component(const c_editor_component& component, const mm_mat4d& transform) const;
    c_draw_range get_range(const c_mesh_render_instance& piece) const;
    float get_pulse() const; // from -1 to 1, about once a second

    c_vehicle_editor& editor;
    const c_vehicle_editor_gizmos& gizmos;
    const c_overlay_drawer& meshes;
    const c_component_resources& component_resources;
    c_draw_list_set& set;
    c_overlay_list& overlays;
    bool is_world_visible = false;
    uint32_t time_ms = 0;
    std::optional<mm_plane> section; // cuts the vehicle open
};

inline constexpr float editor_light_factor = 0.9f;
inline constexpr mm_color8 editor_axis_colors[3] = {{178, 33, 33, 255}, {33, 178, 33, 255}, {33, 98, 178, 255}};

c_draw_placement get_placement(const c_mesh_render_instance& piece);

// ---- Outlines (outline_drawing.cpp) ----

void add_workbench_box(const c_editor_frame& frame);
void add_front_arrow(const c_editor_frame& frame);
void add_symmetry_grid(const c_editor_frame& frame);
void add_dashed_box(const c_editor_frame& frame, const mm_mat4d& transform, const mm_aabb& box, mm_color8 color);

// ---- The vehicle (body_drawing.cpp) ----

void add_vehicle_bodies(const c_editor_frame& frame);
void add_select_highlights(const c_editor_frame& frame);
// Adds the opaque pieces of a component in one color. Those that refuse it keep their own if `keeps_look` is set.
void add_highlight(const c_editor_frame& frame, const c_editor_component& component, const c_component_colors& colors,
                   bool keeps_look);

// ---- Ghosts (ghost_drawing.cpp) ----

void add_ghosts(const c_editor_frame& frame);
void draw_ghost_overlays(const c_editor_frame& frame);
void draw_mirrored_ghosts(const c_editor_frame& frame);
void draw_rotation_labels(const c_editor_frame& frame);
void draw_port_arrows(const c_editor_frame& frame);
void draw_erase_preview(const c_editor_frame& frame);
void draw_open_face_markers(const c_editor_frame& frame); // of the selection grid's content

// ---- The logic tool (logic_drawing.cpp) ----

void add_logic_highlights(const c_editor_frame& frame);
void draw_logic_overlay(const c_editor_frame& frame);
// Returns the range from the nearest logic node of a vehicle to its farthest one.
c_overlay_fade get_node_fade(const c_editor_frame& frame, const c_scene_vehicle& vehicle, const mm_mat4d& transform);
void draw_link_line(const c_editor_frame& frame, const mm_vec3d& from, const mm_vec3d& to, float width, mm_color8 color,
                    const c_overlay_fade& fade);
// Draws a node's marker with a rim. The rim's color is that of the core, darkened, unless it is given.
void draw_logic_node(const c_editor_frame& frame, const mm_vec3d& position, const c_logic_node_definition& node,
                     float size, mm_color8 color, const c_overlay_fade& fade,
                     const std::optional<mm_color8>& rim_color = {});

// ---- The selection grid (grid_drawing.cpp) ----

void add_grid_outline(const c_editor_frame& frame);
void add_grid_content(const c_editor_frame& frame);
void draw_grid_overlay(const c_editor_frame& frame);

// ---- Planes, measures and the center of mass (plane_drawing.cpp) ----

void draw_section_plane(const c_editor_frame& frame);
void draw_symmetry_plane(const c_editor_frame& frame);
void draw_drag_arrows(const c_editor_frame& frame);
void draw_centre_of_mass(const c_editor_frame& frame);
