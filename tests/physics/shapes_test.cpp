#include "physics/convex_hull.h"
#include "physics/physics_mesh_data.h"
#include "physics/ticking_world.h"

#include <gtest/gtest.h>

TEST(convex_hull, takes_its_wireframe_from_the_faces)
{
    std::vector<mm_vec3d> cube;
    for (int i = 0; i < 8; ++i)
        cube.push_back({i & 1 ? 1.0 : 0.0, i & 2 ? 1.0 : 0.0, i & 4 ? 1.0 : 0.0});
    const mm_plane faces[] = {{1, {1, 0, 0}},  {0, {-1, 0, 0}}, {1, {0, 1, 0}},
                              {0, {0, -1, 0}}, {1, {0, 0, 1}},  {0, {0, 0, -1}}};
    using hull = mm_physics_scene_object_convex_mesh::convex_hull;
    EXPECT_EQ(hull(cube, faces).getNumEdges(), 12);
    EXPECT_EQ(hull(cube, faces).face_triangles.count(), 12u * 3);
    EXPECT_EQ(hull(cube).getNumEdges(), 4);
    const mm_plane through_an_edge[] = {{std::sqrt(2.0), {std::sqrt(0.5f), std::sqrt(0.5f), 0}}};
    EXPECT_EQ(hull(cube, through_an_edge).getNumEdges(), 0);
}

TEST(physics_shapes, lie_along_their_axis)
{
    ticking_world world;
    const auto* z = world.physics.create_cylinder({}, 2, 0.5f, 0, 0, 0, false, 3);
    const auto* y = world.physics.create_cylinder({}, 2, 0.5f, 0, 0, 0, false, 0);
    const auto* thin = world.physics.create_capsule({}, 0.001f, 1, 1, 0, 0, false, false, 1);
    world.physics.apply_commands();
    EXPECT_NEAR(z->local_bounds.max.z, 1, 0.05);
    EXPECT_NEAR(z->local_bounds.max.y, 0.5, 0.05);
    EXPECT_NEAR(y->local_bounds.max.y, 1, 0.05);
    EXPECT_EQ(thin->radius, 0.01f);
    EXPECT_NEAR(thin->local_bounds.max.x, 0.51, 0.05);
}

TEST(physics_mesh_data, reads_what_a_cut_off_file_has)
{
    const auto parsed = [](const std::vector<uint8_t>& bytes, mm_physics_mesh_data& mesh)
    {
        mm_buffer file(bytes.data(), static_cast<uint32_t>(bytes.size()));
        mesh.parse(file);
    };
    std::vector<uint8_t> file = {9, 9, 9, 9, 9, 9, 2, 0, /* vertices */ 2, 0};
    for (int i = 0; i < 6; ++i)
        file.insert(file.end(), {0, 0, 0x80, 0x3f}); // 1.0
    file.insert(file.end(), {/* indices */ 1, 0, 7, 0, 0, 0, /* second part */ 0, 0, 0, 0});

    mm_physics_mesh_data mesh;
    parsed(file, mesh);
    ASSERT_EQ(mesh.parts.count(), 2u);
    EXPECT_EQ(mesh.parts[0].vertices[1], (mm_vec3{1, 1, 1}));
    EXPECT_EQ(mesh.parts[0].indices[0], 7u);

    file.resize(8 + 2 + 12 + 5);
    parsed(file, mesh);
    ASSERT_EQ(mesh.parts.count(), 2u);
    ASSERT_EQ(mesh.parts[0].vertices.count(), 2u);
    EXPECT_EQ(mesh.parts[0].vertices[0], (mm_vec3{1, 1, 1}));
    EXPECT_EQ(mesh.parts[0].indices.count(), 0u);
    parsed({9, 9, 9, 9, 9, 9}, mesh);
    EXPECT_TRUE(mesh.parts.empty());
}
