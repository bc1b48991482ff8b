#include "foundation/io/archive.h"
#include "support/near.h"
#include "support/vehicle_rig.h"
#include "vehicle/assembly/vehicle_container.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"
#include "vehicle/components/plain_components.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>

namespace
{
struct chunk_mesh : testing::Test, protected part_folder
{
    static size_t count_vertices(const c_vehicle_body_chunk_mesh& mesh)
    {
        size_t count = 0;
        for (const c_vehicle_mesh_part& part : mesh.parts)
            count += part.get_vertex_count();
        return count;
    }

    c_resource_manager_deferred resources;
    c_scene_vehicle_body body{1};
};

struct painted_sign final : c_scene_vehicle_component_base
{
    uint32_t get_type() const override { return 28; }
    const mm_color8* get_sign_pixels() const override { return pixels; }

    mm_color8 pixels[81];
};
} // namespace

TEST_F(chunk_mesh, each_visible_face_is_built_once_in_its_chunk)
{
    for (int32_t x = -1; x <= 16; ++x)
        add(body, "01_block", {x, 0, 0});
    body.build_chunk_meshes(false);
    const std::vector<c_vehicle_body_chunk_mesh>& built = body.meshes->built_main_chunks;
    ASSERT_EQ(built.size(), 3u);
    EXPECT_EQ(built[0].origin, mm_vec3i(-16, 0, 0));
    EXPECT_EQ(count_vertices(built[0]), 5u * 4);
    EXPECT_EQ(count_vertices(built[1]), 16u * 4 * 4);

    body.upload_chunk_meshes(resources);
    const c_vehicle_body_mesh_chunks& uploaded = body.meshes->main_chunk_meshes;
    EXPECT_TRUE(near(uploaded.bounds.min, {-0.375, -0.125, -0.125}, 1e-6));
    EXPECT_TRUE(body.meshes->damage_chunk_meshes.chunks.empty());

    c_vehicle_chunk_queue queue;
    body.queue_component_chunks(*body.components.back(), queue);
    body.remove_component(body.components.back().get());
    for (const c_vehicle_chunk_queue::entry& entry : queue.entries)
        body.rebuild_main_chunk(resources, entry.get_origin(), false);
    ASSERT_EQ(uploaded.chunks.size(), 2u);
    EXPECT_EQ(uploaded.chunks[1].records[0].index_counts[0], (16u * 4 + 1) * 6) << "the uncovered face appears";
}

// The voxels of a door hinge are above its origin.
TEST(chunk_meshes_of_a_vehicle, include_a_part_whose_origin_is_in_another_chunk)
{
    vehicle_rig rig;
    for (const int32_t y : {0, 15})
    {
        const c_scene_vehicle& door = rig.spawn(vehicle_design()
                                                    .add("multibody_door_hinge_a", {0, y, 3})
                                                    .next_body()
                                                    .add("multibody_door_hinge_b", {0, y, 3}));
        door.bodies[0]->build_chunk_meshes(false);
        ASSERT_EQ(door.bodies[0]->meshes->built_main_chunks.size(), 1u);
        EXPECT_FALSE(door.bodies[0]->meshes->built_main_chunks[0].empty()) << y;
    }
}

TEST_F(chunk_mesh, vertices_carry_paint_outline_or_damage)
{
    constexpr mm_color8 red = {200, 0, 0, 255};
    add(body, "01_block", {});
    body.components[0]->set_color(red);
    const auto color_at = [](const c_vehicle_body_chunk_mesh& mesh, size_t i)
    { return mesh.parts[0].streams[0].vertices[i].color; };
    EXPECT_EQ(color_at(build_main_chunk(body, {}, false), 0), red);
    EXPECT_NE(color_at(build_main_chunk(body, {}, true), 7), red);
    EXPECT_EQ(color_at(build_main_chunk(body, {}, true), 8), red);
    EXPECT_TRUE(build_damage_chunk(body, {}).empty());
    body.components[0]->damage = 7;
    EXPECT_EQ(color_at(build_damage_chunk(body, {}), 0), (mm_color8{7, 255, 255, 255}));
}

TEST_F(chunk_mesh, parts_stay_within_16_bit_indices)
{
    for (int32_t i = 0; i < 16 * 16 * 16; ++i)
        if ((i + i / 16 + i / 256) % 2 == 0 && i < 2000)
            add(body, "01_block", {i % 16, i / 16 % 16, i / 256});
    const c_vehicle_body_chunk_mesh mesh = build_main_chunk(body, {}, true);
    ASSERT_EQ(mesh.parts.size(), 2u);
    EXPECT_EQ(count_vertices(mesh), 1000u * 6 * 12);
    for (const c_vehicle_mesh_part& part : mesh.parts)
        EXPECT_EQ(std::ranges::max(part.streams[0].indices) + 1u, part.streams[0].vertices.size());
}

TEST_F(chunk_mesh, sign_pixels_replace_the_top_face_and_wind_like_it)
{
    auto sign = std::make_unique<painted_sign>();
    sign->set_definition(library->find_definition("01_block"));
    sign->pixels[8] = {1, 2, 3, 4};
    std::unique_ptr<c_scene_vehicle_component_base> component = std::move(sign);
    ASSERT_TRUE(body.add_component(component));
    const c_mesh_build_data mesh = build_main_chunk(body, {}, false).parts[0].streams[0];
    EXPECT_EQ(mesh.vertices.size(), (5u + 81) * 4);
    float distance;
    uint32_t vertex;
    ASSERT_TRUE(
        raycast_triangles(mesh.indices, mesh.vertices, {{0.11, 1, -0.12}, {0, -1, 0}}, {}, false, distance, vertex));
    EXPECT_EQ(mesh.vertices[vertex].color, (mm_color8{1, 2, 3, 4}));
}

TEST(surface_occlusion, depends_on_both_shapes)
{
    const struct
    {
        uint8_t shape, neighbor_shape;
        bool is_hidden;
    } cases[] = {{1, 1, true}, {1, 3, false}, {3, 3, true}, {1, 2, false}, {2, 4, true}, {6, 1, false}, {1, 6, false}};
    c_vehicle_component_surface surfaces[2] = {{.orientation = 2}, {.orientation = 3}};
    c_vehicle_component_definition definitions[2];
    c_scene_vehicle_component_block blocks[2];
    for (uint32_t i = 0; i < 2; ++i)
    {
        definitions[i].surfaces = {surfaces + i, 1};
        blocks[i].set_definition(&definitions[i]);
        blocks[i].voxel_position.y = static_cast<int32_t>(i);
    }
    for (const auto& row : cases)
    {
        surfaces[0].shape = row.shape;
        surfaces[1].shape = row.neighbor_shape;
        EXPECT_EQ(is_surface_hidden_by_neighbour(surfaces[0], blocks[0], blocks[1]), row.is_hidden)
            << int{row.shape} << " " << int{row.neighbor_shape};
    }

    surfaces[0].shape = surfaces[1].shape = 2;
    uint32_t matching_turns = 0;
    for (surfaces[1].rotation = 0; surfaces[1].rotation < 4; ++surfaces[1].rotation)
        matching_turns += is_surface_hidden_by_neighbour(surfaces[0], blocks[0], blocks[1]);
    EXPECT_EQ(matching_turns, 1u) << "half faces only hide each other when their outlines coincide";
}

TEST_F(vehicle_container, drawn_vehicle_gets_meshes_that_follow_its_damage)
{
    c_resource_manager_deferred resources;
    c_vehicle_build_services services = get_build_services();
    services.resources = &resources;
    c_scene_vehicle vehicle({});
    vehicle.is_drawn = true;
    const std::string text = hull(3).to_xml();
    ASSERT_TRUE(
        vehicle.load(context, mm_buffer(text.data(), static_cast<uint32_t>(text.size())), e_archive_format::xml));
    vehicle.build(services, true);
    c_scene_vehicle_body& body = *vehicle.bodies[0];
    EXPECT_EQ(body.meshes->main_chunk_meshes.chunks.size(), 1u);
    EXPECT_FALSE(body.meshes->debug_mesh.mesh.indices.empty());
    body.apply_impact_damage({}, 5000, 1);
    EXPECT_EQ(body.meshes->damage_chunk_meshes.chunks.size(), 1u);
    body.repair_area({}, 50, 4);
    EXPECT_TRUE(body.meshes->damage_chunk_meshes.chunks.empty());
    vehicle.release();

    EXPECT_EQ(spawn(hull(3)).bodies[0]->meshes, nullptr) << "as on a dedicated server";
}

TEST(vehicle_mesh_builder, finds_no_more_hulls_for_a_full_mesh)
{
    struct counting_shape : btBoxShape
    {
        counting_shape() : btBoxShape({1, 1, 1}) {}
        btVector3 localGetSupportingVertex(const btVector3& direction) const override
        {
            ++query_count;
            return btBoxShape::localGetSupportingVertex(direction);
        }
        mutable uint32_t query_count = 0;
    };
    const counting_shape shape;
    c_vehicle_mesh_builder builder;
    builder.add_triangle_mesh(shape, {});
    EXPECT_GT(shape.query_count, 0u);
    for (uint32_t i = 0; i < 3000; ++i)
        builder.add_box({}, {1, 1, 1});
    builder.add_triangle_mesh(shape, {}); // finds the mesh full
    const uint32_t count = shape.query_count;
    builder.add_triangle_mesh(shape, {});
    EXPECT_EQ(shape.query_count, count);
}
