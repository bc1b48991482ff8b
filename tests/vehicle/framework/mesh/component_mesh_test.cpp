#include "vehicle/framework/mesh/component_mesh.h"

#include "foundation/io/byte_stream.h"
#include "vehicle/framework/definition/component_surface.h"
#include "vehicle/framework/mesh/surface_shapes.h"

// A file with a square, two triangles clockwise from above, and a piece for each triangle.
struct mesh_file
{
    mm_color8 colors[4] = {{255, 100, 49, 255}, {255, 100, 49, 254}, {253, 127, 2, 255}, {155, 123, 0, 255}};
    std::vector<uint16_t> indices = {0, 1, 2, 2, 3, 0};
    uint32_t format = 19;
    uint16_t layers[2] = {0, 3};

    c_component_mesh parse(uint32_t cut_off = 0) const
    {
        mm_buffer file;
        file.resize(400);
        mm_byte_stream stream(file, true);
        const auto put = [&stream](auto... values) { (stream.serialize(values), ...); };
        put(uint32_t(0), uint16_t(0), uint16_t(1), uint16_t(4), format);
        const mm_vec3 corners[] = {{-1, 0, -1}, {1, 0, -1}, {1, 0, 1}, {-1, 0, 1}};
        for (int i = 0; i < 4; ++i)
            put(corners[i], colors[i], mm_vec3(0, 1, 0));
        put(static_cast<uint32_t>(indices.size()));
        for (const uint16_t index : indices)
            put(index);
        put(uint16_t(2));
        for (uint32_t i = 0; i < 2; ++i)
            put(3 * i + 65536, 3u, uint16_t(0), layers[i], aabb_init({-1, 0, -1}, {1, 0, 1}), mm_string("a"),
                mm_string("b"), 0.0f, 0.0f, 0.0f);
        file.resize(stream.bytes_used() - cut_off);
        c_component_mesh mesh;
        mesh.parse(file);
        return mesh;
    }
};

TEST(component_mesh, reads_vertices_triangles_and_pieces)
{
    const c_component_mesh mesh = mesh_file().parse();
    ASSERT_EQ(mesh.vertices.size(), 4u);
    EXPECT_EQ(mesh.vertices[0].color, mm_color8(255, 0, 0, 255));
    EXPECT_EQ(mesh.vertices[1].color, mm_color8(255, 100, 49, 254));
    EXPECT_EQ(mesh.indices.size(), 6u);
    ASSERT_EQ(mesh.pieces[0].size(), 1u); // the other one has no layer
    EXPECT_EQ(mesh.pieces[0][0].first_index, 0);
    EXPECT_EQ(mesh.pieces[0][0].bounds.max.x, 1);
}

TEST(component_mesh, keeps_the_intact_part_of_a_damaged_file)
{
    mesh_file file;
    EXPECT_EQ(file.parse(1).pieces[0].size(), 1u);
    EXPECT_TRUE(file.parse(100).indices.size() == 6 && file.parse(100).pieces[0].empty());
    EXPECT_TRUE(file.parse(115).indices.empty());
    EXPECT_TRUE(file.parse(200).vertices.empty());
    file.indices[4] = 4;
    EXPECT_TRUE(file.parse().indices.empty());
    EXPECT_EQ(file.parse().vertices.size(), 4u);
    file.format = 18;
    EXPECT_TRUE(file.parse().vertices.empty());
}

TEST(component_mesh, is_picked_from_its_front)
{
    const c_component_mesh mesh = mesh_file().parse();
    float distance = 0;
    mm_color8 color;
    const mm_ray_dir down = {{0.5, 3, -0.5}, {0, -1, 0}};
    const mm_ray_dir up = {{-0.5, -3, 0.5}, {0, 1, 0}};
    EXPECT_TRUE(mesh.raycast(down, {}, false, distance, color));
    EXPECT_EQ(distance, 3);
    EXPECT_EQ(color, mesh.vertices[0].color);
    EXPECT_FALSE(mesh.raycast(up, {}, false, distance, color));
    EXPECT_FALSE(mesh.raycast(down, {}, true, distance, color));
    EXPECT_TRUE(mesh.raycast(up, {}, true, distance, color));
    EXPECT_EQ(color, mesh.vertices[2].color);
}

TEST(component_mesh, is_merged_in_the_colors_of_its_component)
{
    mesh_file file;
    file.layers[1] = 0;
    const c_component_mesh mesh = file.parse();
    const c_component_colors colors = {{1, 1, 1, 1}, {2, 2, 2, 2}, {3, 3, 3, 3}};
    c_mesh_build_data merged;
    mm_mat4 lifted;
    mat4_get_translation(lifted) = {0, 5, 0};
    mesh.append_pieces_to_build_data(0, lifted, true, colors, merged);
    ASSERT_EQ(merged.vertices.size(), 6u);
    EXPECT_EQ(merged.vertices[2].color, colors.a);
    EXPECT_EQ(merged.vertices[4].color, colors.b);
    EXPECT_EQ(merged.vertices[0].color, mm_color8(255, 0, 0, 255));
    EXPECT_EQ(merged.vertices[0].position, mm_vec3(-1, 5, -1));
    EXPECT_EQ(merged.indices, (std::vector<uint16_t>{2, 1, 0, 5, 4, 3}));
}

// Vertices and indices, plain and outlined.
TEST(surface_mesh, has_a_face_for_each_shape)
{
    const auto count = [](uint32_t shape, bool outlined)
    {
        c_mesh_build_data mesh;
        c_mesh_build_data both_sides;
        if (outlined)
            mesh.build_surface_mesh_outlined(shape, 0, {}, false);
        else
            mesh.build_surface_mesh(shape, 0, {}, false);
        both_sides.build_surface_mesh(shape, 0, {}, true);
        EXPECT_EQ(both_sides.vertices.size() % 2, 0u);

        // Clockwise when seen from the front.
        for (size_t i = 0; i < mesh.indices.size(); i += 3)
        {
            const auto& a = mesh.vertices[mesh.indices[i]];
            const auto& b = mesh.vertices[mesh.indices[i + 1]];
            const auto& c = mesh.vertices[mesh.indices[i + 2]];
            EXPECT_LT(vec3_dot(vec3_cross(b.position - a.position, c.position - a.position), a.normal), 0) << shape;
        }
        return std::pair(mesh.vertices.size(), mesh.indices.size());
    };
    using counts = std::pair<size_t, size_t>;
    for (uint32_t shape = 0; shape < surface_shape_count; ++shape)
    {
        const uint32_t corners = get_surface_shape_polygon(shape).vertex_count;
        const bool is_port = shape == 4 || shape == 5;
        const counts plain = corners == 4   ? counts(4, 6)
                             : corners == 3 ? counts(3, 3)
                             : shape == 3   ? counts(25, 72)
                                            : counts(is_port ? 12 : 0, is_port ? 30 : 0);
        const counts outlined = corners == 4   ? counts(12, 30)
                                : corners == 3 ? counts(9, 21)
                                : shape == 3   ? counts(25, 72)
                                               : counts(is_port ? 20 : 0, is_port ? 54 : 0);
        EXPECT_EQ(count(shape, false), plain) << shape;
        EXPECT_EQ(count(shape, true), outlined) << shape;
    }
    EXPECT_EQ(count(1000, true), counts(0, 0));

    const mm_vec3 inset = get_surface_shape_polygon(9).inset_vertex[0];
    EXPECT_NEAR(inset.x, -0.120482f, 1e-6f);
    EXPECT_NEAR(inset.z, -0.120482f, 1e-6f);
}

TEST(surface_mesh, lies_on_its_voxel)
{
    c_vehicle_component_surface surface;
    surface.position = {2, 0, 0};
    surface.orientation = 4;
    surface.rotation = 1;
    surface.shape = 1;
    EXPECT_EQ(surface.get_matrix(), (mm_mat3i{{{0, 1, 0}, {0, 0, 1}, {1, 0, 0}}}));
    EXPECT_EQ(surface.get_normal(), mm_vec3(0, 0, 1));

    c_mesh_build_data mesh;
    surface.build_mesh(mesh, false, false);
    float distance = 0;
    EXPECT_TRUE(mesh.raycast({{0.5, 0, 1}, {0, 0, -1}}, {}, distance));
    EXPECT_EQ(distance, 0.875f);
    EXPECT_FALSE(mesh.raycast({{0.5, 0, -1}, {0, 0, 1}}, {}, distance));
    surface.build_mesh(mesh, true, true);
    EXPECT_TRUE(mesh.raycast({{0.5, 0, -1}, {0, 0, 1}}, {}, distance));

    surface.orientation = 2;
    surface.rotation = 0;
    surface.shape = 6;
    mm_vec3i neighbours[4];
    ASSERT_EQ(surface.get_fill_neighbour_offsets(neighbours), 4u);
    EXPECT_EQ(neighbours[2], mm_vec3i(0, -1, 1));
    EXPECT_FALSE(can_surfaces_join(&surface, &surface));
    EXPECT_EQ(build_coupling_matrix(3), (mm_mat3i{{{1, 0, 0}, {0, -1, 0}, {0, 0, -1}}}));
}
