#include "support/near.h"
#include "vehicle/body/voxels/voxel_face_table.h"
#include "vehicle/body/voxels/voxel_grid.h"

TEST(voxel_grid, rounds_halves_upwards)
{
    EXPECT_EQ(position_to_voxel({0.125, -0.125, -0.126}), (mm_vec3i{1, 0, -1}));
    EXPECT_TRUE(near(voxel_to_position({1, 0, 0}, {0.1f, 0, 0}), {0.15f, 0, 0}));
}

TEST(voxel_face_table, links_each_edge_to_all_adjoining_faces)
{
    const voxel_face_table& table = get_voxel_face_table();
    const struct
    {
        int32_t turn;
        mm_vec3i offset;
        uint32_t edge, kind;
    } links_of_edge_2[] = {
        {1, {0, 1, 0}, 138, 36}, {2, {0, 1, -1}, 40, 22}, {2, {0, 1, -1}, 16, 4},   {3, {0, 1, -1}, 98, 32},
        {4, {0, 0, -1}, 38, 20}, {4, {0, 0, -1}, 14, 2},  {5, {0, 0, -1}, 132, 30}, {6, {0, 0, 0}, 41, 23},
        {6, {0, 0, 0}, 17, 5},   {7, {0, 0, 0}, 140, 38}, {8, {0, 1, 0}, 27, 9},    {8, {0, 1, 0}, 3, 3},
    };
    const std::vector<voxel_face_edge_link>& links = table.edges[2]->links;
    ASSERT_EQ(links.size(), std::size(links_of_edge_2));
    for (size_t i = 0; i < links.size(); ++i)
    {
        EXPECT_EQ(links[i].turn, links_of_edge_2[i].turn) << i;
        EXPECT_EQ(links[i].offset, links_of_edge_2[i].offset) << i;
        EXPECT_EQ(links[i].edge, links_of_edge_2[i].edge) << i;
        EXPECT_EQ(links[i].kind, links_of_edge_2[i].kind) << i;
    }
    EXPECT_EQ(table.edges[48]->links.size(), 8u);
    EXPECT_EQ(table.edges[48]->links.front().edge, 261u);
    EXPECT_EQ(table.edges[48]->links.back().edge, 73u);

    for (const voxel_face_edge* edge : table.edges)
    {
        EXPECT_TRUE(std::any_of(edge->links.begin(), edge->links.end(),
                                [&](const voxel_face_edge_link& link)
                                {
                                    return link.turn == 8 && link.kind == voxel_face_kind_mate(edge->kind) &&
                                           link.offset == voxel_face_kind_mate_offset(edge->kind);
                                }))
            << edge->id << " has no way round to the back";
        for (const voxel_face_edge_link& link : edge->links)
        {
            const auto& back = table.edges[link.edge]->links;
            EXPECT_TRUE(std::any_of(back.begin(), back.end(),
                                    [&](const voxel_face_edge_link& other)
                                    { return other.edge == edge->id && other.offset + link.offset == mm_vec3i{}; }));
        }
    }
}

TEST(voxel_face_table, rotates_one_polygon_per_family)
{
    const voxel_face_table& table = get_voxel_face_table();
    for (const auto& [first, end, pattern] :
         {std::array{0u, 6u, 2u}, {6, 30, 8}, {30, 42, 30}, {42, 50, 43}, {50, 58, 51}})
        for (uint32_t kind = first; kind < end; ++kind)
            for (size_t i = 0; i < table.kinds[kind].edges.size(); ++i)
                ASSERT_EQ(voxel_face_kind_rotation(kind) * table.kinds[pattern].edges[i].start,
                          table.kinds[kind].edges[i].start)
                    << kind;
    EXPECT_TRUE(near(table.kinds[0].reference_point, {0.25f, 0, 0}));
    EXPECT_TRUE(near(table.kinds[6].reference_point, {0.25f, 0, -0.16666667f}));
    EXPECT_TRUE(near(table.kinds[42].reference_point, {-0.083333336f, -0.083333336f, 0.083333336f}));
    EXPECT_TRUE(near(voxel_face_edge_anchor(0, {}, {1, 1, -1}), {0.1375f, 0.1125f, -0.1125f}));
    EXPECT_TRUE(near(voxel_face_edge_anchor(96, {}, {1, 0, 0}), {0.1125f, 0.0125f, -0.0125f}));
}

TEST(voxel_face_table, finds_the_kinds_of_a_surface)
{
    const struct
    {
        uint32_t shape;
        mm_vec3i direction;
        uint32_t count, first, second;
    } rows[] = {
        {2, {0, 0, 1}, 2, 28, 10}, {2, {1, 0, 0}, 2, 6, 12}, {6, {0, 1, -1}, 1, 30, 0}, {7, {1, 1, 1}, 1, 45, 0},
        {8, {1, 1, 1}, 1, 57, 0},  {1, {1, 1, 0}, 1, 0, 0},  {3, {1, 0, 0}, 0, 0, 0},   {1, {0, 0, 0}, 0, 0, 0},
    };
    for (const auto& row : rows)
    {
        uint32_t first = 0, second = 0;
        EXPECT_EQ(surface_shape_to_face_kinds({}, row.shape, row.direction, first, second), row.count);
        EXPECT_EQ(first, row.first) << row.shape;
        EXPECT_EQ(second, row.second) << row.shape;
    }
}
