// The solid voxels of a vehicle body, and the convex collision pieces that they are merged into.
//
// This is scratch data of one body's build, on the loading thread: the build adds the solid cells, groups them, and
// hands the shapes to the body's physics object.
#pragma once

#include <memory>
#include <vector>

#include "foundation/containers/cell_tree.h"
#include "foundation/math/matrix.h"

class btConvexShape;
struct mm_physics_scene_object_compound_shape;

// A plane through the grid's lattice points (voxel_grid.h); the solid side is behind its normal.
struct c_vehicle_body_cell_plane
{
    mm_vec3i point;
    mm_vec3i normal;

    bool contains(const mm_vec3i& lattice_point) const;
    bool is_same(const c_vehicle_body_cell_plane& other) const
    {
        return normal == other.normal && contains(other.point);
    }
};

// A full voxel, or one that a plane cuts into a solid and an empty part.
struct c_vehicle_body_physics_cell
{
    c_vehicle_body_physics_cell() = default;
    // Shapes 1 to 41 are cut, all others are full. The mirror flags are the definition's (1 x, 2 y, 4 z).
    c_vehicle_body_physics_cell(uint32_t shape, const mm_vec3i& voxel, uint8_t mirror_flags,
                                const mm_mat3i& component_rotation, const mm_mat3i& voxel_rotation);

    bool is_cut() const { return shape != 0; }
    // Returns the corners of a cut cell's solid part, in voxels from the voxel's center.
    std::vector<mm_vec3> corners() const;

    mm_vec3i voxel;
    uint32_t shape = 0;
    c_vehicle_body_cell_plane plane; // of a cut cell
    mm_mat3i turn;                   // from the shape's own frame to the body's, mirrored or not
    bool is_grouped = false;
};

// These return 1 if the volume reaches in front of the plane, 0 if it ends at the plane or is cut by it, and -1 if it
// is behind the plane.
int32_t cell_vs_plane(const c_vehicle_body_physics_cell& cell, const c_vehicle_body_cell_plane& plane);
int32_t voxel_vs_plane(const mm_vec3i& voxel, const c_vehicle_body_cell_plane& plane);
// The largest result for all planes; -1 without any.
int32_t voxel_vs_planes(const mm_vec3i& voxel, const std::vector<c_vehicle_body_cell_plane>& planes);

// A convex piece: a box of voxels, cut by the planes of the cells in it.
struct c_vehicle_body_physics_group
{
    mm_vec3i min, max; // inclusive
    std::vector<c_vehicle_body_cell_plane> planes;
    std::unique_ptr<btConvexShape> hull; // for a group with planes; centered on its box
};

// A collision shape owned by a component definition.
struct c_vehicle_body_extra_shape
{
    mm_mat4 transform; // from the body's center of mass
    btConvexShape* shape = nullptr;
};

class c_vehicle_body_physics_cells
{
public:
    c_vehicle_body_physics_cells();
    c_vehicle_body_physics_cells(c_vehicle_body_physics_cells&&) noexcept;
    ~c_vehicle_body_physics_cells();

    void add(const c_vehicle_body_physics_cell& cell);
    // Makes a voxel full, whether it has a cell or not.
    void fill_voxel(const mm_vec3i& voxel);
    const c_vehicle_body_physics_cell* find(const mm_vec3i& voxel) const;

    // Merges the cells into convex pieces. Called once, after all cells have been added.
    void build_groups();
    // Adds the pieces and the extra shapes to the body's physics object, whose origin is the center of mass. The object
    // takes ownership of the convex hulls.
    void add_shapes_to(mm_physics_scene_object_compound_shape& object, const mm_vec3& center_of_mass);
    // Do the same in two steps, since adding thousands of shapes takes too long for the logic thread.
    void build_shapes(const mm_vec3& center_of_mass);
    void move_shapes_to(mm_physics_scene_object_compound_shape& object);

    std::vector<c_vehicle_body_physics_cell> cells; // in insertion order
    std::vector<c_vehicle_body_physics_group> groups;
    std::vector<c_vehicle_body_extra_shape> extra_shapes;

private:
    struct layer;

    void grow_group(c_vehicle_body_physics_group& group);
    bool can_take_layer(const c_vehicle_body_physics_group& group, const layer& slab,
                        std::vector<c_vehicle_body_cell_plane>& new_planes, bool& is_outside) const;
    bool can_take_cell(const c_vehicle_body_physics_group& group, const mm_vec3i& voxel,
                       std::vector<c_vehicle_body_cell_plane>& new_planes) const;
    bool cuts_group(const c_vehicle_body_physics_group& group, const c_vehicle_body_cell_plane& plane) const;

    mm_octree<uint32_t, 512> cell_indices;
    std::unique_ptr<mm_physics_scene_object_compound_shape> built_shapes;
};

// The convex hull of the points where the planes meet; null when it has no volume.
std::unique_ptr<btConvexShape> build_hull_from_planes(const std::vector<struct mm_plane>& planes);
