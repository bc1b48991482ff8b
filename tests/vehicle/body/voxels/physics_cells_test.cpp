#include "support/near.h"
#include "vehicle/body/voxels/vehicle_body_physics_cells.h"

#include <BulletCollision/CollisionShapes/btConvexPolyhedron.h>
#include <BulletCollision/CollisionShapes/btPolyhedralConvexShape.h>

namespace
{

c_vehicle_body_physics_cell cell(uint32_t shape, const mm_vec3i& voxel, uint8_t mirror = 0)
{
    return {shape, voxel, mirror, {}, {}};
}

c_vehicle_body_physics_cells grouped(std::initializer_list<c_vehicle_body_physics_cell> list)
{
    c_vehicle_body_physics_cells cells;
    for (const c_vehicle_body_physics_cell& item : list)
        cells.add(item);
    cells.build_groups();
    return cells;
}

std::vector<mm_vec3> corners_of(const c_vehicle_body_physics_group& group)
{
    std::vector<mm_vec3> corners;
    const auto* hull = static_cast<const btPolyhedralConvexShape*>(group.hull.get());
    for (int i = 0; hull && i < hull->getNumVertices(); ++i)
    {
        btVector3 corner;
        hull->getVertex(i, corner);
        corners.push_back(
            {static_cast<float>(corner.x()), static_cast<float>(corner.y()), static_cast<float>(corner.z())});
    }
    return corners;
}

bool contains(const std::vector<mm_vec3>& points, const mm_vec3& point, double tolerance = 1e-4)
{
    return std::any_of(points.begin(), points.end(), [&](const mm_vec3& p) { return near(p, point, tolerance); });
}

} // namespace

TEST(physics_cell, cuts_its_voxel)
{
    constexpr uint32_t corner_counts[] = {6, 4, 7, 8, 6, 8, 8, 8,  6,  6, 4, 6, 6, 6, 4, 7, 4, 8, 7, 6, 4,
                                          8, 8, 7, 4, 9, 8, 9, 10, 10, 8, 8, 7, 9, 9, 8, 7, 8, 8, 8, 7};
    for (uint32_t shape = 1; shape <= 41; ++shape)
        EXPECT_EQ(cell(shape, {}).corners().size(), corner_counts[shape - 1]) << shape;

    const c_vehicle_body_physics_cell wedge = cell(1, {});
    EXPECT_EQ(wedge.plane.point, mm_vec3i{});
    EXPECT_EQ(wedge.plane.normal, (mm_vec3i{0, 1, -1}));
    EXPECT_TRUE(contains(wedge.corners(), {0.5f, 0.5f, 0.5f}));
    EXPECT_FALSE(contains(wedge.corners(), {0.5f, 0.5f, -0.5f}));
    EXPECT_EQ(cell(6, {}).plane.point, (mm_vec3i{0, 0, -3}));
    EXPECT_EQ(cell(6, {}, 4).plane.point, (mm_vec3i{0, 0, 4}));
    EXPECT_EQ(cell(6, {}, 4).plane.normal, (mm_vec3i{0, 4, 1}));
    EXPECT_FALSE(cell(0, {}, 7).is_cut());
    EXPECT_FALSE(cell(42, {}).is_cut());
}

TEST(physics_cell, is_classified_against_a_plane)
{
    const c_vehicle_body_cell_plane beyond = {{1, 0, 0}, {1, 0, 0}};
    const c_vehicle_body_cell_plane before = {{0, 0, 0}, {1, 0, 0}};
    const c_vehicle_body_cell_plane slope = {{0, 0, 0}, {0, 1, -1}};
    const c_vehicle_body_cell_plane other_slope = {{0, 1, 0}, {0, 1, 1}};
    EXPECT_EQ(voxel_vs_plane({}, beyond), -1);
    EXPECT_EQ(voxel_vs_plane({}, before), 1);
    EXPECT_EQ(voxel_vs_plane({}, slope), 0);
    EXPECT_EQ(voxel_vs_planes({}, {}), -1);
    EXPECT_EQ(cell_vs_plane(cell(0, {}), beyond), 0);
    EXPECT_EQ(cell_vs_plane(cell(1, {}), beyond), -1);
    EXPECT_EQ(cell_vs_plane(cell(0, {}), slope), 1);
    EXPECT_EQ(cell_vs_plane(cell(1, {}), slope), 0);
    EXPECT_EQ(cell_vs_plane(cell(1, {}), other_slope), 1);
    // Of two parallel slopes, the fuller one extends in front of the other.
    const c_vehicle_body_cell_plane shallow = cell(6, {}).plane, deep = cell(8, {}).plane;
    EXPECT_EQ(cell_vs_plane(cell(6, {}), deep), 1);
    EXPECT_EQ(cell_vs_plane(cell(8, {}), shallow), -1);
}

TEST(physics_cells, merge_into_few_convex_pieces)
{
    const struct
    {
        const char* name;
        std::initializer_list<c_vehicle_body_physics_cell> cells;
        size_t groups;
        mm_vec3i min, max; // of the first group
        size_t planes, hull_corners;
    } rows[] = {
        {"block",
         {cell(0, {0, 0, 0}), cell(0, {1, 0, 0}), cell(0, {2, 0, 0}), cell(0, {0, 1, 0}), cell(0, {1, 1, 0}),
          cell(0, {2, 1, 0})},
         1,
         {0, 0, 0},
         {2, 1, 0},
         0,
         0},
        {"two that share an edge", {cell(0, {0, 0, 0}), cell(0, {1, 1, 0})}, 2, {0, 0, 0}, {0, 0, 0}, 0, 0},
        {"wedge", {cell(1, {0, 0, 0})}, 1, {0, 0, 0}, {0, 0, 0}, 1, 6},
        {"wedge on blocks",
         {cell(1, {0, 0, 0}), cell(0, {0, 0, 1}), cell(0, {0, -1, 0}), cell(0, {0, -1, 1})},
         1,
         {0, -1, 0},
         {0, 0, 1},
         1,
         10},
        {"row that ends in a wedge",
         {cell(0, {0, 0, 1}), cell(0, {0, 0, 2}), cell(0, {0, 0, 3}), cell(1, {0, 0, 0})},
         1,
         {0, 0, 0},
         {0, 0, 3},
         1,
         8},
        {"row that runs into a slope",
         {cell(0, {0, 0, 0}), cell(0, {0, 0, 1}), cell(0, {0, 0, 2}), cell(1, {0, 0, 3})},
         2,
         {0, 0, 0},
         {0, 0, 2},
         0,
         0},
        {"two wedges side by side", {cell(1, {0, 0, 0}), cell(1, {1, 0, 0})}, 1, {0, 0, 0}, {1, 0, 0}, 1, 6},
        {"end of the range", {cell(0, {255, 0, 0}), cell(0, {254, 0, 0})}, 1, {254, 0, 0}, {255, 0, 0}, 0, 0},
    };
    for (const auto& row : rows)
    {
        const c_vehicle_body_physics_cells cells = grouped(row.cells);
        ASSERT_EQ(cells.groups.size(), row.groups) << row.name;
        EXPECT_EQ(cells.groups[0].min, row.min) << row.name;
        EXPECT_EQ(cells.groups[0].max, row.max) << row.name;
        EXPECT_EQ(cells.groups[0].planes.size(), row.planes) << row.name;
        EXPECT_EQ(corners_of(cells.groups[0]).size(), row.hull_corners) << row.name;
    }
    const std::vector<mm_vec3> wedge = corners_of(grouped({cell(1, {})}).groups[0]);
    for (const float x : {-0.083f, 0.083f})
    {
        EXPECT_TRUE(contains(wedge, {x, -0.083f, 0.083f}));
        EXPECT_TRUE(contains(wedge, {x, -0.083f, -0.0236f}));
        EXPECT_TRUE(contains(wedge, {x, 0.0236f, 0.083f}));
    }
}

TEST(physics_cells, filling_a_voxel_replaces_its_cell)
{
    c_vehicle_body_physics_cells cells;
    cells.add(cell(1, {1, 2, 3}));
    cells.fill_voxel({1, 2, 3});
    cells.fill_voxel({1, 2, 4});
    ASSERT_EQ(cells.cells.size(), 2u);
    EXPECT_FALSE(cells.find({1, 2, 3})->is_cut());
}
