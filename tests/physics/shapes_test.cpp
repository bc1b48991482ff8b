#include "physics/physics_debug_renderer.h"
#include "physics/shapes/convex_hull.h"
#include "physics/shapes/physics_mesh_data.h"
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

TEST(physics_shapes, are_oriented_along_their_axis)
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

TEST(physics_shapes, a_convex_mesh_is_solid_in_each_of_its_parts)
{
    ticking_world world;
    auto mesh = std::make_unique<mm_physics_scene_object_convex_mesh>(mm_vec3d{0, 20, 0}, 0.0f, 0, 0);
    mesh->parts.resize(3); // the first stays empty
    for (uint32_t part = 1; part < 3; ++part)
    {
        mesh->parts[part].vertices.resize(8);
        for (uint32_t i = 0; i < 8; ++i)
            mesh->parts[part].vertices[i] = {4.0f * part + (i & 1), i & 2 ? 1.0f * part : 0, i & 4 ? 1.0f : -1.0f};
    }
    EXPECT_TRUE(world.physics.create_convex_mesh(std::move(mesh)));
    world.tick();
    const auto top_at = [&](double x)
    {
        mm_vec3d point;
        mm_physics_scene_object* object = nullptr;
        world.physics.raycast_closest({{x, 30, 0}, {x, 10, 0}}, point, object, -1, -1);
        return point.y;
    };
    EXPECT_NEAR(top_at(4.5), 21, 0.05);
    EXPECT_EQ(top_at(6.5), 0) << "between them";
    EXPECT_NEAR(top_at(8.5), 22, 0.05);
}

TEST(physics_debug_renderer, draws_the_static_or_the_other_bodies_that_are_near)
{
    ticking_world world; // its anchor box is the static body
    for (const double x : {10, 20, 400})
        world.physics.create_box({x, 0, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
    world.tick();
    const auto count_lines = [&](bool static_objects, int mode, mm_color8 wanted)
    {
        int count = 0;
        mm_physics_debug_renderer renderer([&](const mm_vec3d&, const mm_vec3d&, mm_color8 color)
                                           { count += color == wanted; },
                                           {}, world.physics, mode, 300);
        renderer.draw_world(static_objects);
        return count;
    };
    constexpr int edges = 12, axis = 1;
    EXPECT_EQ(count_lines(false, btIDebugDraw::DBG_DrawWireframe, {255, 255, 255, 255}), 2 * edges) << "awake";
    EXPECT_EQ(count_lines(true, btIDebugDraw::DBG_DrawWireframe, {0, 255, 0, 255}), edges + axis) << "asleep";
    EXPECT_EQ(count_lines(true, btIDebugDraw::DBG_DrawAabb, {255, 0, 0, 255}), edges + axis);
}

TEST(physics_mesh_data, reads_a_truncated_file)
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
