#include "vehicle/framework/definition/component_surface.h"

#include "foundation/io/archive.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/mesh/mesh_build_data.h"
#include "vehicle/framework/mesh/surface_shapes.h"

namespace
{
// Rotations from +y to each side, as columns.
constexpr mm_mat3i orientation_matrices[] = {
    {{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}}},  {{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}}}, {},
    {{{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}}, {{{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}}, {{{1, 0, 0}, {0, 0, -1}, {0, 1, 0}}}};

// Quarter turns about +y, counter-clockwise from above.
constexpr mm_mat3i quarter_turns[] = {{},
                                      {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}},
                                      {{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}}},
                                      {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}}};

constexpr struct matrix_table
{
    constexpr matrix_table()
    {
        for (uint32_t orientation = 0; orientation < 6; ++orientation)
            for (uint32_t rotation = 0; rotation < 4; ++rotation)
                of[orientation][rotation] = orientation_matrices[orientation] * quarter_turns[rotation];
    }

    mm_mat3i of[6][4];
} surface_matrices;

// Indexed by shape, in the shape's frame: x, y, z for +x, +y, +z; X, Y, Z for -x, -y, -z; a for +z -y; b for +y -z.
constexpr const char* fill_neighbours[] = {
    "",     "xXZz", "xXZz", "xXZz", "xXZz", "xXZz", "xXab", "xYZ",  "Xyz",  "xXZ",  "XZ",   "xXZ",  "xZ",   "xXZ",
    "xXZ",  "xXZ",  "XZ",   "xXZ",  "xXZ",  "xXZ",  "xZ",   "xXay", "xXYb", "xXay", "xXYy", "xXYy", "xXYb", "xYyZ",
    "xYZ",  "xYyZ", "xYyZ", "xYyZ", "xYZ",  "xXZz", "xYz",  "xXZz", "xXZz", "xYZz", "xYz",  "xXZz", "xXZz", "XYZz",
    "XYz",  "xXZz", "xXZz", "xXZz", "xYz",  "Xyz",  "XYyz", "Xyz",  "XYyz", "XYyz", "XYyz", "XyZ",  "XyZz", "xXZz",
    "xXZz", "XyzZ", "XyZ",  "xXZz", "xXZz", "xyzZ", "xyZ",  "XyZ",  "xXZz", "xXZz", "XyZz"};

constexpr mm_vec3i fill_neighbour(char code)
{
    switch (code)
    {
    case 'x':
        return {1, 0, 0};
    case 'X':
        return {-1, 0, 0};
    case 'y':
        return {0, 1, 0};
    case 'Y':
        return {0, -1, 0};
    case 'z':
        return {0, 0, 1};
    case 'Z':
        return {0, 0, -1};
    case 'a':
        return {0, -1, 1};
    default:
        return {0, 1, -1};
    }
}

mm_mat4 place_in_component(const mm_mat3i& rotation, const mm_vec3& position)
{
    mm_mat4 result;
    for (uint32_t i = 0; i < 3; ++i)
        result.columns[i].xyz = vec3i_to_vec3(rotation.columns[i]);
    mat4_get_translation(result) = position;
    return result;
}

// How mirroring changes a surface's rotation depends on the symmetry of its shape.
enum class e_shape_symmetry : uint8_t
{
    flat,
    slope,
    corner
};

struct shape_image
{
    e_shape_symmetry symmetry;
    uint8_t twin;  // the shape of the mirror image
    uint8_t turns; // extra quarter turns that the twin needs
};

constexpr shape_image mirror_surface_shape(uint32_t shape)
{
    constexpr struct
    {
        uint32_t first, count; // range of shapes
        uint32_t to_twin;      // added to shapes in the first half of the range, subtracted in the second
        uint8_t turns;
    } groups[] = {{9, 4, 2, 1},  {13, 8, 4, 1}, {33, 2, 0, 2}, {35, 8, 4, 3},
                  {43, 4, 0, 2}, {53, 2, 0, 2}, {55, 8, 4, 3}, {63, 4, 0, 2}};

    shape_image image = {e_shape_symmetry::flat, static_cast<uint8_t>(shape), 0};
    if (shape == 6 || (shape >= 21 && shape <= 26))
        image.symmetry = e_shape_symmetry::slope;
    else if (shape == 7 || shape == 8 || (shape >= 27 && shape <= 66))
        image.symmetry = e_shape_symmetry::corner;
    for (const auto& group : groups)
        if (shape - group.first < group.count)
        {
            const bool is_first_half = shape - group.first < group.count / 2;
            image.twin = static_cast<uint8_t>(is_first_half ? shape + group.to_twin : shape - group.to_twin);
            image.turns = group.turns;
        }
    return image;
}

constexpr uint32_t mirror_surface_rotation(uint32_t rotation, uint32_t new_orientation, e_shape_symmetry symmetry,
                                           uint32_t axis)
{
    // A surface's rotation is measured from the z axis, or from y if the surface faces along z.
    const bool along = axis == 2 || (axis == 1 && new_orientation >= 4);
    switch (symmetry)
    {
    case e_shape_symmetry::flat:
        return along ? rotation ^ 1 : 3 - rotation;
    case e_shape_symmetry::slope:
        return (along ? 2 : 4) - rotation;
    default:
        return along ? 3 - rotation : rotation ^ 1;
    }
}

// Precomputed results for one axis, because loading mirrors hundreds of thousands of surfaces.
struct mirror_table
{
    constexpr explicit mirror_table(uint32_t axis)
    {
        signs[axis] = -1;
        for (uint32_t number = 0; number <= UINT8_MAX; ++number)
        {
            sides[number] = static_cast<uint8_t>(vector_to_voxel_direction(voxel_direction_to_vector(number) * signs));
            const shape_image image = mirror_surface_shape(number);
            shapes[number] = image.twin;
            for (uint32_t side = 0; side < 6; ++side)
                for (uint32_t rotation = 0; rotation < 4; ++rotation)
                    rotations[number][side][rotation] =
                        (mirror_surface_rotation(rotation, side, image.symmetry, axis) + image.turns) % 4;
        }
    }

    mm_vec3i signs = {1, 1, 1};
    uint8_t sides[UINT8_MAX + 1] = {};
    uint8_t shapes[UINT8_MAX + 1] = {};
    uint8_t rotations[UINT8_MAX + 1][6][4] = {}; // indexed by old shape, new side and old rotation
};
constexpr mirror_table mirror_tables[] = {mirror_table(0), mirror_table(1), mirror_table(2)};
} // namespace

const mm_mat3i& build_surface_matrix(uint32_t orientation, uint32_t rotation)
{
    return surface_matrices.of[orientation < 6 ? orientation : 2][rotation < 4 ? rotation : 0];
}

mm_mat3i build_coupling_matrix(uint32_t orientation)
{
    return build_surface_matrix(orientation, orientation == 3 ? 2 : 0);
}

mm_mat4 c_vehicle_component_surface::get_transform() const
{
    return place_in_component(get_matrix(), voxel_to_position(position));
}

bool c_vehicle_component_surface::is_face_aligned() const
{
    return shape <= 5 || (shape >= 9 && shape <= 20) || shape == 67;
}

mm_vec3 c_vehicle_component_surface::get_normal() const
{
    if (shape >= 67)
        return {0, 1, 0};
    if (is_face_aligned())
        return vec3i_to_vec3(voxel_direction_to_vector(orientation));
    return mat4_transform_vector(place_in_component(get_matrix(), {}), get_surface_shape_polygon(shape).normal);
}

mm_vec3i c_vehicle_component_surface::get_normal_int() const
{
    if (shape >= 67)
        return {0, 1, 0};
    return is_face_aligned() ? voxel_direction_to_vector(orientation)
                             : get_matrix() * get_surface_shape_polygon(shape).normal_int;
}

uint32_t c_vehicle_component_surface::get_fill_neighbour_offsets(mm_vec3i (&offsets)[4]) const
{
    uint32_t count = 0;
    if (shape < std::size(fill_neighbours))
        for (const char* code = fill_neighbours[shape]; *code; ++code)
            offsets[count++] = get_matrix() * fill_neighbour(*code);
    return count;
}

void c_vehicle_component_surface::build_mesh(c_mesh_build_data& out, bool outlined, bool double_sided) const
{
    const mm_mat4 transform = get_transform();
    if (outlined)
        out.build_surface_mesh_outlined(shape, trans_type, transform, double_sided);
    else
        out.build_surface_mesh(shape, trans_type, transform, double_sided);
}

void mirror_surfaces(std::span<c_vehicle_component_surface> surfaces, uint32_t axis)
{
    const mirror_table& table = mirror_tables[axis];
    for (c_vehicle_component_surface& surface : surfaces)
    {
        const c_vehicle_component_surface old = surface;
        const uint8_t side = table.sides[old.orientation];
        surface.position = old.position * table.signs;
        surface.orientation = side;
        surface.rotation = table.rotations[old.shape][side][old.rotation % 4];
        surface.shape = table.shapes[old.shape];
    }
}

bool can_surfaces_join(const c_vehicle_component_surface* a, const c_vehicle_component_surface* b)
{
    const auto is_sloped = [](const c_vehicle_component_surface& surface)
    { return surface.shape < 67 && !surface.is_face_aligned(); };
    return a && b && !is_sloped(*a) && !is_sloped(*b);
}

void c_vehicle_component_coupling::serialize(mm_archive& archive)
{
    archive.serialize("position", position);
    archive.serialize("orientation", orientation);
    archive.serialize("alignment", alignment);
    archive.serialize("coupling_type", coupling_type);
    archive.serialize("coupling_name", coupling_name);
    archive.serialize("coupling_gender", coupling_gender);
    archive.serialize("alignment_required", alignment_required);
    archive.serialize("allow_bipolar_alignment", allow_bipolar_alignment);
    if (!archive.is_writing())
        matrix = build_coupling_matrix(orientation);
}

mm_mat4 c_vehicle_component_coupling::get_transform() const
{
    const mm_vec3 to_face = vec3i_to_vec3(voxel_direction_to_vector(orientation)) * (0.5f * voxel_size);
    return place_in_component(build_coupling_matrix(alignment), voxel_to_position(position) + to_face);
}
