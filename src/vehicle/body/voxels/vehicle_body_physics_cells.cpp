#include "vehicle/body/voxels/vehicle_body_physics_cells.h"

#include "physics/physics_scene_object.h"
#include "vehicle/body/voxels/voxel_grid.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>

namespace
{

// The cutting plane of each shape in the shape's own frame, for a voxel of side 2 around the origin.
struct cut_shape
{
    mm_vec3i normal;
    mm_vec3i point;
};

constexpr cut_shape cut_shapes[] = {
    {}, // a full voxel
    {{0, 1, -1}, {-1, -1, -1}},
    {{-1, 1, -1}, {1, -1, -1}},
    {{-1, 1, -1}, {-1, -1, -1}},
    {{0, 2, -1}, {-1, -1, -3}},
    {{0, 2, -1}, {-1, -1, -1}},
    {{0, 4, -1}, {-1, -1, -7}},
    {{0, 4, -1}, {-1, -1, -5}},
    {{0, 4, -1}, {-1, -1, -3}},
    {{0, 4, -1}, {-1, -1, -1}},
    {{-2, 2, -1}, {1, -1, -3}},
    {{-2, 2, -1}, {1, -1, -1}},
    {{-4, 4, -1}, {1, -1, -7}},
    {{-4, 4, -1}, {1, -1, -5}},
    {{-4, 4, -1}, {1, -1, -3}},
    {{-4, 4, -1}, {1, -1, -1}},
    {{-1, 2, -1}, {1, -1, -3}},
    {{-1, 2, -1}, {1, -1, -1}},
    {{-2, 4, -1}, {1, -1, -7}},
    {{-2, 4, -1}, {1, -1, -5}},
    {{-2, 4, -1}, {1, -1, -3}},
    {{-2, 4, -1}, {1, -1, -1}},
    {{-1, 4, -1}, {1, -1, -7}},
    {{-1, 4, -1}, {1, -1, -5}},
    {{-1, 4, -1}, {1, -1, -3}},
    {{-1, 4, -1}, {1, -1, -1}},
    {{-2, 2, -1}, {-1, -1, -3}},
    {{-2, 2, -1}, {-1, -1, -1}},
    {{-4, 4, -1}, {-1, -1, -7}},
    {{-4, 4, -1}, {-1, -1, -5}},
    {{-4, 4, -1}, {-1, -1, -3}},
    {{-4, 4, -1}, {-1, -1, -1}},
    {{-1, 2, -1}, {-1, -1, -3}},
    {{-1, 2, -1}, {-1, -1, -1}},
    {{-2, 4, -1}, {-1, -1, -7}},
    {{-2, 4, -1}, {-1, -1, -5}},
    {{-2, 4, -1}, {-1, -1, -3}},
    {{-2, 4, -1}, {-1, -1, -1}},
    {{-1, 4, -1}, {-1, -1, -7}},
    {{-1, 4, -1}, {-1, -1, -5}},
    {{-1, 4, -1}, {-1, -1, -3}},
    {{-1, 4, -1}, {-1, -1, -1}},
};
constexpr uint32_t shape_count = std::size(cut_shapes);

constexpr int32_t dot(const mm_vec3i& a, const mm_vec3i& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

// The solid part of a cut voxel: its corners behind the plane, and the points where its edges cross the plane.
struct solid_part
{
    std::vector<mm_vec3> corners;
    uint32_t corners_on_plane = 0;
};

solid_part cut_voxel(const cut_shape& shape)
{
    solid_part part;
    const int32_t distance = dot(shape.normal, shape.point);
    for (int32_t i = 0; i < 8; ++i)
    {
        const mm_vec3i corner = {(i & 1) * 2 - 1, (i & 2) - 1, (i & 4) / 2 - 1};
        const int32_t height = dot(shape.normal, corner) - distance;
        if (height <= 0)
        {
            part.corners.push_back(vec3i_to_vec3(corner) / 2);
            part.corners_on_plane += height == 0;
        }
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            if (corner[axis] > 0)
                continue;
            const int32_t other_height = height + 2 * shape.normal[axis];
            if (static_cast<int64_t>(height) * other_height >= 0)
                continue;
            mm_vec3 crossing = vec3i_to_vec3(corner) / 2;
            crossing[axis] += static_cast<float>(height) / static_cast<float>(height - other_height);
            part.corners.push_back(crossing);
            ++part.corners_on_plane;
        }
    }
    return part;
}

const solid_part& solid_part_of(uint32_t shape)
{
    static const std::vector<solid_part> parts = []
    {
        std::vector<solid_part> all;
        for (const cut_shape& cut : cut_shapes)
            all.push_back(cut_voxel(cut));
        return all;
    }();
    return parts[shape];
}

mm_mat3i diagonal(const mm_vec3i& v)
{
    return {{{v.x, 0, 0}, {0, v.y, 0}, {0, 0, v.z}}};
}

// The signed distances of a voxel's lowest and highest corners along a plane's normal.
struct voxel_span
{
    int32_t low = 0;
    int32_t high = 0;

    voxel_span(const mm_vec3i& voxel, const c_vehicle_body_cell_plane& plane)
    {
        low = high = dot(plane.normal, voxel - plane.point);
        for (uint32_t axis = 0; axis < 3; ++axis)
            (plane.normal[axis] < 0 ? low : high) += plane.normal[axis];
    }
};

int32_t cut_cell_vs_crossing_plane(const c_vehicle_body_physics_cell& cell, const c_vehicle_body_cell_plane& plane)
{
    if (cell.plane.normal == plane.normal)
    {
        const int32_t depth = dot(plane.normal, cell.plane.point - plane.point);
        // Its solid part ends at its own plane.
        return depth > 0 ? 1 : depth == 0 ? 0 : -1;
    }
    const mm_vec3 normal = vec3_normalized(vec3i_to_vec3(plane.normal));
    const mm_vec3 to_plane = vec3i_to_vec3(cell.voxel - plane.point) + mm_vec3{0.5f, 0.5f, 0.5f};
    uint32_t behind = 0;
    uint32_t on_plane = 0;
    const std::vector<mm_vec3> corners = cell.corners();
    for (const mm_vec3& corner : corners)
    {
        const float height = vec3_dot(normal, corner + to_plane);
        if (height > 0.01f)
            return 1;
        ++(height < -0.01f ? behind : on_plane);
    }
    const uint32_t face_corners = solid_part_of(cell.shape).corners_on_plane;
    if (behind + face_corners > corners.size())
        return -1;
    return on_plane == face_corners ? 0 : 1;
}

} // namespace

// ---- cells and planes ----

bool c_vehicle_body_cell_plane::contains(const mm_vec3i& lattice_point) const
{
    return dot(normal, lattice_point - point) == 0;
}

c_vehicle_body_physics_cell::c_vehicle_body_physics_cell(uint32_t shape, const mm_vec3i& voxel, uint8_t mirror_flags,
                                                         const mm_mat3i& component_rotation,
                                                         const mm_mat3i& voxel_rotation)
    : voxel(voxel), shape(shape < shape_count ? shape : 0)
{
    if (!is_cut())
        return;
    const mm_vec3i signs = {mirror_flags & 1 ? -1 : 1, mirror_flags & 2 ? -1 : 1, mirror_flags & 4 ? -1 : 1};
    turn = component_rotation * diagonal(signs) * voxel_rotation;
    plane.normal = turn * cut_shapes[shape].normal;
    plane.point = voxel + (turn * cut_shapes[shape].point + mm_vec3i{1, 1, 1}) / 2;
}

std::vector<mm_vec3> c_vehicle_body_physics_cell::corners() const
{
    std::vector<mm_vec3> result = is_cut() ? solid_part_of(shape).corners : std::vector<mm_vec3>();
    const mm_mat3 to_body = mat3i_to_mat3(turn);
    for (mm_vec3& corner : result)
        corner = to_body * corner;
    return result;
}

int32_t voxel_vs_plane(const mm_vec3i& voxel, const c_vehicle_body_cell_plane& plane)
{
    const voxel_span span(voxel, plane);
    return span.low >= 0 ? 1 : span.high > 0 ? 0 : -1;
}

int32_t voxel_vs_planes(const mm_vec3i& voxel, const std::vector<c_vehicle_body_cell_plane>& planes)
{
    int32_t result = -1;
    for (const c_vehicle_body_cell_plane& plane : planes)
        result = std::max(result, voxel_vs_plane(voxel, plane));
    return result;
}

int32_t cell_vs_plane(const c_vehicle_body_physics_cell& cell, const c_vehicle_body_cell_plane& plane)
{
    const voxel_span span(cell.voxel, plane);
    if (span.low >= 0)
        return 1;
    if (span.high <= 0)
        return span.high == 0 && !cell.is_cut() ? 0 : -1;
    return cell.is_cut() ? cut_cell_vs_crossing_plane(cell, plane) : 1;
}

// ---- the cells of a body ----

c_vehicle_body_physics_cells::c_vehicle_body_physics_cells() = default;
c_vehicle_body_physics_cells::c_vehicle_body_physics_cells(c_vehicle_body_physics_cells&&) noexcept = default;
c_vehicle_body_physics_cells::~c_vehicle_body_physics_cells() = default;

void c_vehicle_body_physics_cells::add(const c_vehicle_body_physics_cell& cell)
{
    if (const uint32_t* index = cell_indices.find(cell.voxel))
    {
        cells[*index] = cell;
        return;
    }
    cell_indices.insert(cell.voxel, static_cast<uint32_t>(cells.size()));
    cells.push_back(cell);
}

void c_vehicle_body_physics_cells::fill_voxel(const mm_vec3i& voxel)
{
    c_vehicle_body_physics_cell full;
    full.voxel = voxel;
    add(full);
}

const c_vehicle_body_physics_cell* c_vehicle_body_physics_cells::find(const mm_vec3i& voxel) const
{
    const uint32_t* index = cell_indices.find(voxel);
    return index ? &cells[*index] : nullptr;
}

// ---- groups ----

struct c_vehicle_body_physics_cells::layer
{
    mm_vec3i min, max;

    // visit(voxel) for each voxel, x outermost, until one returns false.
    template <class function> bool all_of(function visit) const
    {
        for (int32_t x = min.x; x <= max.x; ++x)
            for (int32_t y = min.y; y <= max.y; ++y)
                for (int32_t z = min.z; z <= max.z; ++z)
                    if (!visit(mm_vec3i{x, y, z}))
                        return false;
        return true;
    }
};

// Returns true if the plane would cut off a part of the group.
bool c_vehicle_body_physics_cells::cuts_group(const c_vehicle_body_physics_group& group,
                                              const c_vehicle_body_cell_plane& plane) const
{
    return !layer{group.min, group.max}.all_of(
        [&](const mm_vec3i& voxel)
        {
            if (voxel_vs_plane(voxel, plane) < 0)
                return true;
            const c_vehicle_body_physics_cell* cell = find(voxel);
            return !cell || (cell->is_cut() && cell_vs_plane(*cell, plane) < 1);
        });
}

bool c_vehicle_body_physics_cells::can_take_cell(const c_vehicle_body_physics_group& group, const mm_vec3i& voxel,
                                                 std::vector<c_vehicle_body_cell_plane>& new_planes) const
{
    const c_vehicle_body_physics_cell* cell = find(voxel);
    if (!cell || cell->is_grouped)
        return false;
    if (!cell->is_cut())
        return voxel_vs_planes(voxel, group.planes) < 0;

    const auto is_plane_of_cell = [&](const c_vehicle_body_cell_plane& plane) { return plane.is_same(cell->plane); };
    if (std::any_of(group.planes.begin(), group.planes.end(), is_plane_of_cell))
        return true;
    bool matches = false;
    for (const c_vehicle_body_cell_plane& plane : group.planes)
    {
        if (voxel_vs_plane(voxel, plane) != 0)
            continue;
        const int32_t reach = cell_vs_plane(*cell, plane);
        if (reach > 0)
            return false;
        matches |= reach == 0;
    }
    if (matches || std::any_of(new_planes.begin(), new_planes.end(), is_plane_of_cell))
        return true;
    if (cuts_group(group, cell->plane))
        return false;
    new_planes.push_back(cell->plane);
    return true;
}

bool c_vehicle_body_physics_cells::can_take_layer(const c_vehicle_body_physics_group& group, const layer& slab,
                                                  std::vector<c_vehicle_body_cell_plane>& new_planes,
                                                  bool& is_outside) const
{
    is_outside = true;
    const bool all_fit = slab.all_of(
        [&](const mm_vec3i& voxel)
        {
            if (voxel_vs_planes(voxel, group.planes) > 0)
                return true;
            is_outside = false;
            return can_take_cell(group, voxel, new_planes);
        });
    if (!all_fit || new_planes.empty())
        return all_fit;

    // The new planes must not cut the layer's other cells either.
    return slab.all_of(
        [&](const mm_vec3i& voxel)
        {
            const c_vehicle_body_physics_cell* cell = find(voxel);
            if (!cell || voxel_vs_planes(voxel, group.planes) > 0)
                return true;
            const auto crosses = [&](const c_vehicle_body_cell_plane& plane)
            { return voxel_vs_plane(voxel, plane) == 0; };
            const auto ends_cell = [&](const c_vehicle_body_cell_plane& plane)
            { return cell->is_cut() && crosses(plane) && cell_vs_plane(*cell, plane) == 0; };
            return std::none_of(new_planes.begin(), new_planes.end(), crosses) ||
                   std::any_of(new_planes.begin(), new_planes.end(), ends_cell) ||
                   std::any_of(group.planes.begin(), group.planes.end(), ends_cell);
        });
}

// Adds whole layers on each of the six sides in turn, as long as the piece stays convex and has no gaps.
void c_vehicle_body_physics_cells::grow_group(c_vehicle_body_physics_group& group)
{
    constexpr int32_t min_voxel = -256, max_voxel = 255;
    bool is_open[6] = {true, true, true, true, true, true}; // +x, +y, +z, -x, -y, -z
    for (bool has_grown = true; has_grown;)
    {
        has_grown = false;
        for (uint32_t direction = 0; direction < 6; ++direction)
        {
            if (!is_open[direction])
                continue;
            const uint32_t axis = direction % 3;
            int32_t& end = direction < 3 ? group.max[axis] : group.min[axis];
            const int32_t next = end + (direction < 3 ? 1 : -1);
            layer slab = {group.min, group.max};
            slab.min[axis] = slab.max[axis] = next;
            std::vector<c_vehicle_body_cell_plane> new_planes;
            bool is_outside = false;
            if (next < min_voxel || next > max_voxel || !can_take_layer(group, slab, new_planes, is_outside))
            {
                is_open[direction] = false;
                continue;
            }
            if (is_outside)
                continue;
            group.planes.insert(group.planes.end(), new_planes.begin(), new_planes.end());
            end = next;
            has_grown = true;
        }
    }
    layer{group.min, group.max}.all_of(
        [&](const mm_vec3i& voxel)
        {
            const uint32_t* index = cell_indices.find(voxel);
            if (index && voxel_vs_planes(voxel, group.planes) < 1)
                cells[*index].is_grouped = true;
            return true;
        });
}

// ---- shapes ----

// Convex hulls are inset by Bullet's collision margin.
static constexpr float hull_inset = 0.042f;

// Planes of shallow slopes aren't inset, because that would leave steps along the slope.
static bool is_plane_inset(uint32_t seed_shape)
{
    return !((seed_shape >= 6 && seed_shape <= 9) || (seed_shape >= 12 && seed_shape <= 15) ||
             (seed_shape >= 18 && seed_shape <= 25) || (seed_shape >= 28 && seed_shape <= 31));
}

static mm_vec3 middle_of(const c_vehicle_body_physics_group& group)
{
    return vec3i_to_vec3(group.min + group.max) * (voxel_size / 2);
}

static std::vector<mm_plane> hull_planes(const c_vehicle_body_physics_group& group, uint32_t seed_shape)
{
    std::vector<mm_plane> planes;
    const mm_vec3 half_extents = vec3i_to_vec3(group.max - group.min + mm_vec3i{1, 1, 1}) * (voxel_size / 2);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        for (const float side : {-1.0f, 1.0f})
        {
            mm_plane& plane = planes.emplace_back(mm_plane{half_extents[axis] - hull_inset, {0, 0, 0}});
            plane.normal[axis] = side;
        }
    }
    for (const c_vehicle_body_cell_plane& cut : group.planes)
    {
        const mm_vec3 normal = vec3_normalized(vec3i_to_vec3(cut.normal));
        mm_vec3 point = (vec3i_to_vec3(cut.point) - mm_vec3{0.5f, 0.5f, 0.5f}) * voxel_size - middle_of(group);
        if (is_plane_inset(seed_shape))
            point -= normal * hull_inset;
        planes.push_back(plane_init(vec3d_init_from_vec3(point), normal));
    }
    return planes;
}

void c_vehicle_body_physics_cells::build_groups()
{
    for (const c_vehicle_body_physics_cell& seed : cells)
    {
        if (seed.is_grouped)
            continue;
        c_vehicle_body_physics_group& group = groups.emplace_back();
        group.min = group.max = seed.voxel;
        if (seed.is_cut())
            group.planes.push_back(seed.plane);
        grow_group(group);
        if (!group.planes.empty())
            group.hull = build_hull_from_planes(hull_planes(group, seed.shape));
    }
}

void c_vehicle_body_physics_cells::add_shapes_to(mm_physics_scene_object_compound_shape& object,
                                                 const mm_vec3& center_of_mass)
{
    constexpr float gap = 0.002f; // keeps neighboring boxes from touching
    for (c_vehicle_body_physics_group& group : groups)
    {
        mm_mat4d transform;
        transform.columns[3].xyz = vec3d_init_from_vec3(middle_of(group) - center_of_mass);
        const mm_vec3 half_extents =
            vec3i_to_vec3(group.max - group.min + mm_vec3i{1, 1, 1}) * (voxel_size / 2) - mm_vec3{gap, gap, gap};
        if (group.planes.empty())
            object.add_child_box(transform, half_extents.x, half_extents.y, half_extents.z);
        else if (group.hull)
            object.add_child_shape(std::move(group.hull), transform);
    }
    for (const c_vehicle_body_extra_shape& extra : extra_shapes)
        object.add_child_shape(*extra.shape, mat4d_init_from_mat4(extra.transform));
}

void c_vehicle_body_physics_cells::build_shapes(const mm_vec3& center_of_mass)
{
    built_shapes = std::make_unique<mm_physics_scene_object_compound_shape>(mm_vec3d{}, 0.0f, 0, 0);
    add_shapes_to(*built_shapes, center_of_mass);
}

void c_vehicle_body_physics_cells::move_shapes_to(mm_physics_scene_object_compound_shape& object)
{
    object.shape = std::move(built_shapes->shape);
    object.child_shapes = std::move(built_shapes->child_shapes);
}
