// The section and symmetry planes with their gizmos, the arrows along a drag, and the center of mass.
#include "editor/vehicle/view/editor_frame.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"

namespace
{
constexpr mm_color8 hovered_plane_color = {255, 255, 0, 100}, dragged_plane_color = {255, 255, 255, 100};

// Draws the plane as a voxel's side, with a fainter copy on each side of it.
void draw_plane(const c_editor_frame& frame, const c_editor_plane& plane, const c_editor_widget_move& widget,
                mm_color8 color)
{
    mm_vec3 normal;
    normal[plane.get_axis()] = 1;
    mm_mat4d turn;
    mat4d_set_rotation_z_to_direction(turn, normal);
    const mm_mat4d transform = frame.editor.document.vehicle->transform * plane.transform * turn;
    c_overlay_item side = {.mesh = mesh_plane,
                           .color = widget.is_dragging    ? dragged_plane_color
                                    : widget.is_hovered() ? hovered_plane_color
                                                          : color,
                           .is_on_top = true,
                           .is_double_sided = true};
    side.transform = transform;
    frame.overlays.add(side);
    side.color.a /= 2;
    for (const double offset : {-double{voxel_size}, double{voxel_size}})
        for (const mm_vec3d& position : {mm_vec3d{offset, 0, 0}, mm_vec3d{0, offset, 0}})
        {
            side.transform = transform * make_translation(position);
            frame.overlays.add(side);
        }
}
} // namespace

void draw_section_plane(const c_editor_frame& frame)
{
    constexpr mm_color8 colors[3] = {{255, 0, 0, 100}, {0, 255, 0, 100}, {0, 0, 255, 100}};
    const c_editor_plane& plane = frame.editor.document.section;
    if (!frame.gizmos.is_section_shown())
        return;
    draw_plane(frame, plane, frame.gizmos.section_widget, colors[plane.get_axis()]);
    frame.gizmos.render_section_widget(frame.overlays);
}

void draw_symmetry_plane(const c_editor_frame& frame)
{
    const c_editor_plane& plane = frame.editor.document.symmetry;
    if (!frame.gizmos.is_symmetry_shown())
        return;
    draw_plane(frame, plane, frame.gizmos.symmetry_widget, editor_axis_colors[plane.get_axis()]);
    frame.gizmos.render_symmetry_widget(frame.overlays);
}

void draw_drag_arrows(const c_editor_frame& frame)
{
    const c_editor_placement& placement = frame.editor.placement;
    const mm_vec3i &start = placement.drag_box_start.origin.voxel, &end = placement.drag_box_end.origin.voxel;
    const mm_mat4d origin = frame.editor.document.vehicle->transform * make_translation(editing::to_meters(start));
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        mm_vec3 direction;
        direction[axis] = end[axis] >= start[axis] ? 1.0f : -1.0f;
        mm_mat4d turn, quarter_turn;
        mat4d_set_rotation_z_to_direction(turn, direction);
        mat4d_set_rotation_x(quarter_turn, pi_f64 / 2); // the bar points along y
        frame.overlays.add({.mesh = mesh_unit_line,
                            .transform = origin * turn * quarter_turn * make_scaling(0.025, voxel_size, 0.025),
                            .color = editor_axis_colors[axis],
                            .is_on_top = true});
    }
}

void draw_centre_of_mass(const c_editor_frame& frame)
{
    constexpr double drop = 0.09;
    const mm_vec3d center = frame.editor.document.vehicle->get_centre_of_mass();
    frame.overlays.begin_layer();
    frame.overlays.add({.mesh = mesh_centre_of_mass,
                        .transform = make_translation(center) * make_scaling(0.75),
                        .color = {218, 64, 232, 255}});
    frame.overlays.add({.mesh = mesh_unit_line,
                        .transform = make_translation(center - mm_vec3d{0, drop, 0}) * make_scaling(2 * drop),
                        .color = {218, 64, 232, 100}});
}
