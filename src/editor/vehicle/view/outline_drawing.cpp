// The workbench's walls, the symmetry grid and marching dashes around boxes.
#include "editor/vehicle/view/editor_frame.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"

namespace
{
// Calls visit(from, to) for the twelve edges of a box.
template <class function> void for_each_edge(const mm_mat4d& transform, const mm_aabb& box, function visit)
{
    const auto get_corner = [&](uint32_t bits)
    {
        return transform * mm_vec3d{(bits & 1 ? box.max : box.min).x, (bits & 2 ? box.max : box.min).y,
                                    (bits & 4 ? box.max : box.min).z};
    };
    for (const uint32_t axis : {1u, 2u, 4u})
        for (uint32_t corner = 0; corner < 8; ++corner)
            if (!(corner & axis))
                visit(get_corner(corner), get_corner(corner | axis));
}

// Returns the frame of a bar that starts at a point. The bar's z axis has the direction of the line.
mm_mat4d make_line_frame(const mm_vec3d& start, const mm_vec3& direction)
{
    mm_mat4d frame;
    mat4d_set_rotation_z_to_direction(frame, direction);
    mat4d_get_translation(frame) = start;
    return frame;
}

// Draws an edge as separate segments, and leaves out those that would block the view.
void add_edge_line(const c_editor_frame& frame, mm_color8 color, const mm_vec3d& from, const mm_vec3d& to)
{
    constexpr double overlap = 0.03, segment = 0.5, spacing = 0.75, clear_distance = 7;
    const mm_vec3 direction = vec3_normalized(vec3_init_from_vec3d(to - from));
    const mm_vec3d along = vec3d_init_from_vec3(direction), start = from - along * overlap;
    const double length = vec3d_distance(from, to) + 2 * overlap;
    const double steps = std::floor((length - segment) / spacing);
    const double step = steps >= 1 ? (length - segment) / steps : length; // the last segment ends with the edge
    mm_mat4d quarter_turn;
    mat4d_set_rotation_x(quarter_turn, pi_f64 / 2);
    for (double offset = 0; offset < length - segment / 2 || offset == 0; offset += step)
    {
        const mm_vec3d position = start + along * offset;
        if (vec3d_distance_squared(position, frame.get_eye()) <= clear_distance * clear_distance)
            continue;
        const mm_mat4d bar = make_line_frame(position, direction) * quarter_turn * make_scaling(0.06, segment, 0.06);
        if (!frame.is_world_visible)
            frame.add_mesh(mesh_unit_line, bar, color, 0.5f);
        else // a glow, since the world may be dark
            for (const c_resource_submesh& piece : frame.meshes.get_mesh(mesh_unit_line).submeshes)
                frame.set.add_sorted_mesh_instance(frame.get_eye(), {piece.geometry},
                                                   {bar, bar, aabb_transform(bar, piece.bounds)},
                                                   {.color_1 = color, .is_force_color = true});
    }
}

void add_dashed_line(const c_editor_frame& frame, mm_color8 color, const mm_vec3d& from, const mm_vec3d& to)
{
    constexpr double period = 0.5, max_distance = 75, thickness = 0.03125, meters_per_ms = 0.00025;
    const double length = vec3d_distance(from, to);
    const mm_vec3 direction = vec3_normalized(vec3_init_from_vec3d(to - from));
    const mm_vec3d along = vec3d_init_from_vec3(direction);
    for (double dash = std::fmod(frame.time_ms * meters_per_ms, period) - period; dash < length; dash += period)
    {
        const double begin = max(dash, 0.0), end = min(dash + period / 2, length);
        const mm_vec3d start = from + along * begin;
        if (end - begin > 0.001 && vec3d_distance_squared(start, frame.get_eye()) < max_distance * max_distance)
            frame.add_mesh(mesh_unit_line,
                           make_line_frame(start, direction) * make_scaling(thickness, thickness, end - begin) *
                               make_translation({0, -0.5, 0.5}),
                           color, 0);
    }
}
} // namespace

void add_dashed_box(const c_editor_frame& frame, const mm_mat4d& transform, const mm_aabb& box, mm_color8 color)
{
    for_each_edge(transform, box,
                  [&](const mm_vec3d& from, const mm_vec3d& to) { add_dashed_line(frame, color, from, to); });
}

void add_workbench_box(const c_editor_frame& frame)
{
    const c_edit_grid& edit_grid = frame.editor.document.edit_grid;
    constexpr double wall = voxel_size;
    const mm_vec3d half = vec3d_init_from_vec3(edit_grid.size) / 2 - mm_vec3d{wall, wall, wall};
    const mm_vec3d& center = edit_grid.get_position();
    const mm_color8 color = frame.is_world_visible ? mm_color8{50, 64, 64, 255} : mm_color8{75, 75, 75, 255};
    for_each_edge(make_translation(center), {-half, half},
                  [&](const mm_vec3d& from, const mm_vec3d& to) { add_edge_line(frame, color, from, to); });

    const double bottom = center.y - half.y;
    if (frame.get_eye().y <= bottom)
        return;
    const mm_mat4d floor = make_translation({center.x, bottom, center.z}) * make_scaling(min(half.x, 10.0));
    for (const c_resource_submesh& piece : frame.meshes.get_mesh(mesh_workbench_floor).submeshes)
        frame.set.add_mesh_instance({piece.geometry}, {floor, floor, aabb_transform(floor, piece.bounds)});
}

void add_front_arrow(const c_editor_frame& frame)
{
    constexpr mm_color8 color = {240, 200, 40, 255}; // of the arrows on the parts
    if (const std::optional<c_front_arrow> arrow = frame.editor.get_front_arrow())
        frame.add_mesh(mesh_front_arrow, make_translation(arrow->tail) * make_scaling(arrow->length), color, 0.5f);
}

void add_symmetry_grid(const c_editor_frame& frame)
{
    constexpr double tile = 2.5;
    const c_editor_document& document = frame.editor.document;
    if (!document.symmetry)
        return;
    const uint32_t axis = document.symmetry.get_axis();
    // The lines follow the voxels' faces.
    mm_vec3d center = editing::to_meters(position_to_voxel(-document.get_vehicle_offset())) +
                      mm_vec3d{voxel_size, voxel_size, voxel_size} / 2;
    center[axis] = mat4d_get_translation(document.symmetry.transform)[axis];
    mm_mat4d turn; // of the tiles' x-z plane onto the symmetry plane
    if (axis == 0)
        mat4d_set_rotation_z(turn, pi_f64 / 2);
    else if (axis == 2)
        mat4d_set_rotation_x(turn, pi_f64 / 2);
    const mm_mat4d plane = document.vehicle->transform * make_translation(center) * turn;

    const mm_vec3d half =
        vec3d_init_from_vec3(document.edit_grid.size) / 2 - mm_vec3d{voxel_size, voxel_size, voxel_size};
    const double half_x = axis == 0 ? half.y : half.x, half_z = axis == 2 ? half.y : half.z;
    for (double x = std::floor(-half_x / tile) * tile; x < std::ceil(half_x / tile) * tile; x += tile)
        for (double z = std::floor(-half_z / tile) * tile; z < std::ceil(half_z / tile) * tile; z += tile)
            frame.add_mesh(mesh_symmetry_grid, plane * make_translation({x, 0, z}), editor_axis_colors[axis], 0.25f);
}
