#include "support/near.h"
#include "vehicle/body/block_body.h"

#include <ctime>

#include "environment/ocean/scene_ocean.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "vehicle/body/effects/vehicle_spray.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{

bool is_doorway(const mm_vec3i& v)
{
    return v.x == 8 && v.y >= 1 && v.y <= 2 && v.z >= 4 && v.z <= 5;
}

} // namespace

TEST(vehicle_hull, finds_the_compartment_behind_a_door)
{
    block_body body;
    body.add_shell({0, 0, 0}, {8, 4, 8}, is_doorway);
    c_vehicle_door_opening& door = body.add_door({8, 1, 4}, 1, 1);
    body.build();
    EXPECT_EQ(body.block_count, 254u);
    EXPECT_NEAR(body.hull.get_outer_area(), 21.375, 1e-4);
    EXPECT_NEAR(body.hull.get_interior_volume(), 6.328, 0.001);
    ASSERT_EQ(body.hull.compartments.count(), 1u);
    const c_vehicle_compartment& room = *body.hull.compartments[0];
    EXPECT_NEAR(room.capacity, 235.94, 0.01);
    EXPECT_TRUE(near(room.centroid, {1.0265f, 0.4967f, 1.0033f}, 0.0001));
    EXPECT_EQ(body.hull.find_compartment({8, 2, 5}), 0u) << "the doorway belongs to it";
    EXPECT_EQ(body.hull.find_compartment({0, 2, 5}), c_vehicle_hull::no_compartment);
    ASSERT_TRUE(door.link);
    EXPECT_EQ(door.link->compartment_a ? door.link->compartment_a : door.link->compartment_b, &room);
    EXPECT_FALSE(door.link->compartment_a && door.link->compartment_b);
}

TEST(vehicle_hull, is_open_where_a_block_is_missing)
{
    block_body body;
    body.add_shell({0, 0, 0}, {8, 4, 8}, is_doorway);
    body.build();
    EXPECT_EQ(body.hull.compartments.count(), 0u);
    EXPECT_NEAR(body.hull.get_interior_volume(), 254 * voxel_volume, 1e-4) << "the blocks alone";
}

// A builder's first block often touches nothing of what follows.
TEST(vehicle_hull, encloses_every_separate_part)
{
    constexpr float block_volume = voxel_volume, shell_volume = 7 * 5 * 7 * voxel_volume;
    const struct
    {
        const char* name;
        mm_vec3i first_block;
        float volume;
    } rows[] = {
        {"beside the hull", {20, 2, 2}, shell_volume + block_volume},
        {"below it", {3, -5, 3}, shell_volume + block_volume},
        {"before it", {3, 2, -5}, shell_volume + block_volume},
        {"behind it", {3, 2, 20}, shell_volume + block_volume},
        {"in its compartment", {3, 2, 3}, shell_volume},
    };
    for (const auto& row : rows)
        for (const bool is_first : {true, false})
        {
            block_body body;
            if (is_first)
                body.add_block(row.first_block);
            body.add_shell({0, 0, 0}, {6, 4, 6}, [](const mm_vec3i&) { return false; });
            if (!is_first)
                body.add_block(row.first_block);
            body.build();
            EXPECT_NEAR(body.hull.get_interior_volume(), row.volume, 1e-4) << row.name;
            ASSERT_EQ(body.hull.compartments.count(), 1u) << row.name;
            EXPECT_NEAR(body.hull.compartments[0]->capacity, 5 * 3 * 5 * 1.5625, 0.001) << row.name;
        }
}

TEST(vehicle_hull, ignores_non_hull_surfaces)
{
    block_body one_plate;
    one_plate.hull.add_surface({1, 2, 3}, {}, 1, {0, 0, -1});
    one_plate.build();
    EXPECT_NEAR(one_plate.hull.get_outer_area(), 0.125, 1e-6) << "both of its sides";
    EXPECT_EQ(one_plate.hull.get_interior_volume(), 0);

    block_body upright_plate;
    upright_plate.hull.add_surface({1, 2, 3}, {}, 1, {1, 0, 0});
    upright_plate.build();
    EXPECT_EQ(upright_plate.hull.get_outer_area(), 0);

    block_body far_away;
    far_away.add_block({1 << 20, 0, 0});
    far_away.add_block({0, -511, 0});
    far_away.build();
    EXPECT_EQ(far_away.hull.get_outer_area(), 0);
}

TEST(vehicle_hull, separates_compartments)
{
    // Two compartments joined by a door; one contains a free-standing block.
    block_body body;
    body.add_shell({0, 0, 0}, {12, 4, 4}, [](const mm_vec3i&) { return false; });
    for (int32_t y = 1; y <= 3; ++y)
        for (int32_t z = 1; z <= 3; ++z)
            if (y != 2 || z != 2)
                body.add_block({6, y, z});
    body.add_block({9, 2, 2});
    const c_vehicle_door_opening& door = body.add_door({6, 2, 2}, 0, 0);
    body.build();
    ASSERT_EQ(body.hull.compartments.count(), 2u);
    EXPECT_NEAR(body.hull.compartments[0]->capacity, (5 * 9 + 1) * 1.5625, 0.001);
    EXPECT_NEAR(body.hull.compartments[1]->capacity, 5 * 9 * 1.5625, 0.001);
    EXPECT_EQ(body.hull.find_compartment({1, 1, 1}), 0u);
    EXPECT_EQ(body.hull.find_compartment({11, 3, 3}), 1u);
    ASSERT_TRUE(door.link);
    EXPECT_NE(door.link->compartment_a, door.link->compartment_b);
    EXPECT_TRUE(door.link->compartment_a && door.link->compartment_b);
}

TEST(vehicle_hull, fills_solid_compartments)
{
    block_body body;
    body.add_shell({0, 0, 0}, {4, 4, 4});
    body.hull.add_solid_room({2, 2, 2});
    body.hull.add_solid_room({9, 9, 9});
    body.build();
    EXPECT_TRUE(body.hull.compartments[0]->solid);
    EXPECT_EQ(body.cells.cells.size(), 125u);
    body.cells.build_groups();
    EXPECT_EQ(body.cells.groups.size(), 1u);
}

TEST(vehicle_hull, detects_obstructed_and_covered_frames)
{
    // A frame opening is ignored while hull obstructs it. An end is covered once hull fills it completely.
    for (const bool is_blocked : {false, true})
    {
        block_body body;
        body.add_shell({0, 0, 0}, {8, 6, 8},
                       [](const mm_vec3i& v) { return v.x == 8 && v.y >= 2 && v.y <= 4 && v.z >= 3 && v.z <= 5; });
        if (is_blocked)
            body.add_block({8, 3, 4});
        c_vehicle_door_opening& frame = body.add_door({8, 2, 3}, 2, 2);
        frame.is_frame_opening = true;
        c_vehicle_opening_end& end = *body.ends.push_back(std::make_unique<c_vehicle_opening_end>());
        end.normal = {1, 0, 0};
        end.axis_a = {0, 1, 0};
        end.axis_b = {0, 0, 1};
        end.extent_a = end.extent_b = 2;
        end.voxel = {8, 2, 3};
        body.build();
        EXPECT_EQ(frame.link != nullptr, !is_blocked);
        EXPECT_EQ(body.hull.compartments.count(), is_blocked ? 0u : 1u);
        EXPECT_EQ(end.is_covered, !is_blocked);
    }
}

TEST(vehicle_hull, slopes_enclose_half_voxels)
{
    // A block with a wedge on top. The wedge has full faces at the back and bottom, and half faces on both sides.
    block_body body;
    body.add_block({0, 0, 0});
    body.hull.add_voxel({0, 1, 0}, 0, {});
    body.hull.add_surface({0, 1, 0}, {}, 1, {0, -1, 0});
    body.hull.add_surface({0, 1, 0}, {}, 1, {0, 0, 1});
    body.hull.add_surface({0, 1, 0}, {}, 6, {0, 1, -1});
    // The halves that touch the bottom and the back.
    for (const int32_t x : {-1, 1})
    {
        bool is_found = false;
        for (int32_t turn = 0; turn < 4 && !is_found; ++turn)
        {
            mm_mat3i matrix = voxel_face_kind_rotation(x > 0 ? 0 : 1);
            const int32_t c = cos_quarter_turns(turn), s = sin_quarter_turns(turn);
            matrix = matrix * mm_mat3i{{{c, 0, -s}, {0, 1, 0}, {s, 0, c}}};
            uint32_t kinds[2];
            ASSERT_EQ(surface_shape_to_face_kinds(matrix, 2, {x, 0, 0}, kinds[0], kinds[1]), 2u);
            const auto touches = [&](const mm_vec3i& side)
            {
                for (const uint32_t kind : kinds)
                {
                    const voxel_face_edge& edge = get_voxel_face_table().kinds[kind].edges[0];
                    const mm_vec3i middle = (edge.start + edge.end) / 2;
                    if (middle == side + mm_vec3i{x, 0, 0})
                        return true;
                }
                return false;
            };
            is_found = touches({0, -1, 0}) && touches({0, 0, 1});
            if (is_found)
                body.hull.add_surface({0, 1, 0}, matrix, 2, {x, 0, 0});
        }
        ASSERT_TRUE(is_found);
    }
    body.build();
    EXPECT_NEAR(body.hull.get_interior_volume(), 1.5 * voxel_volume, 1e-6);
    EXPECT_NEAR(body.hull.get_outer_area(), 5 * 0.0625 + 0.0625 + 2 * 0.03125 + 0.125, 1e-6);
}

TEST(vehicle_hull, pipes_join_the_faces_at_their_ends)
{
    // The pipe runs from the wall at x = 0 to a free-standing block, which then counts as wall and reduces the
    // capacity.
    constexpr uint32_t along_x = 1 << 0 | 1 << 3, along_y = 1 << 1 | 1 << 4;
    const mm_mat3i quarter_turn = {{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}}}; // from y to -x
    const struct
    {
        const char* name;
        uint32_t pipes;
        mm_mat3i rotation;
        uint32_t voxels_of_room;
    } rows[] = {
        {"pipe", along_x, {}, 124},
        {"turned pipe", along_y, quarter_turn, 124},
        {"pipe across", along_y, {}, 125},
        {"no pipe", 0, {}, 125},
    };
    for (const auto& row : rows)
    {
        block_body body;
        body.add_shell({0, 0, 0}, {6, 6, 6});
        body.add_block({3, 3, 3});
        body.hull.add_voxel({1, 3, 3}, along_x, {});
        body.hull.add_voxel({2, 3, 3}, row.pipes, row.rotation);
        body.build();
        ASSERT_EQ(body.hull.compartments.count(), 1u) << row.name;
        EXPECT_NEAR(body.hull.compartments[0]->capacity, row.voxels_of_room * 1.5625, 0.001) << row.name;
    }
}

// Players can send such bodies. Each took seconds to minutes when the work grew with the surrounding empty space, or
// quadratically with the number of compartments or pipes.
TEST(vehicle_hull, is_built_quickly_whatever_the_shape)
{
    const std::clock_t start = std::clock(); // CPU time, because the machine may be busy
    for (int i = 0; i < 100; ++i)
    {
        block_body corners;
        corners.add_block({-256, -256, -256});
        corners.add_block({255, 255, 255});
        corners.build();
    }

    block_body gaps; // every gap is a separate compartment
    constexpr int32_t side = 41;
    for (int32_t x = 0; x < side; ++x)
        for (int32_t y = 0; y < side; ++y)
            for (int32_t z = 0; z < side; ++z)
                if ((x + y + z) % 2 == 0 || x % (side - 1) == 0 || y % (side - 1) == 0 || z % (side - 1) == 0)
                    gaps.add_block({x, y, z});
    gaps.add_door({0, 1, 1}, side - 3, side - 3);
    gaps.build();
    EXPECT_GT(gaps.hull.compartments.count(), 25000u);

    block_body dust; // every block is a separate hull
    for (int32_t x = 0; x < 2 * side; x += 2)
        for (int32_t y = 0; y < 2 * side; y += 2)
            for (int32_t z = 0; z < 2 * side; z += 2)
                dust.add_block({x, y, z});
    dust.build();
    EXPECT_NEAR(dust.hull.get_interior_volume(), side * side * side * voxel_volume, 0.1);

    block_body pipes;
    pipes.add_shell({0, 0, 0}, {19, 19, 19});
    for (int32_t x = 2; x < 18; ++x)
        for (int32_t y = 2; y < 18; ++y)
            for (int32_t z = 2; z < 18; ++z)
                pipes.add_block({x, y, z}, 63);
    pipes.build();
    EXPECT_EQ(pipes.hull.compartments.count(), 1u);
#ifdef MM_ASSERTS
    constexpr int max_seconds = 60; // the sanitizers make it many times slower
#else
    constexpr int max_seconds = 10;
#endif
    EXPECT_LT(std::clock() - start, max_seconds * CLOCKS_PER_SEC);
}

// ---- the sea ----

namespace
{

struct still_sea : testing::Test
{
    still_sea()
    {
        g_is_server = true;
        body.add_shell({-4, -1, -4}, {4, 1, 4});
        body.build();
    }
    ~still_sea() override { g_is_server = false; }

    // Runs one tick at a world position.
    void sample(float mass, const mm_vec3d& position, const mm_vec3& velocity = {})
    {
        mm_physics_scene_object_box object(position, {1, 1, 1}, mass, 0, 0, false, false);
        object.linear_velocity = velocity;
        c_vehicle_hull_inputs inputs;
        inputs.world_transform.columns[3].xyz = position;
        body.hull.set_tick_inputs(inputs, ocean, object);
        body.hull.sample_water();
    }

    block_body body;
    c_scene_ocean ocean;
};

} // namespace

TEST_F(still_sea, buoyancy_equals_displaced_water)
{
    sample(194, {1000, 0, -1000});
    EXPECT_EQ(body.block_count, 194u);
    EXPECT_TRUE(near(body.hull.force, {0, 1898.44f, 0}, 0.01));
    EXPECT_TRUE(near(body.hull.torque, {0, 0, 0}, 0.01));
    sample(25000, {1000, 0, -1000});
    EXPECT_TRUE(near(body.hull.force, {0, 949.22f, 0}, 0.01));

    c_vehicle_compartment& room = *body.hull.compartments[0];
    room.contents.vol[fluid_sea_water] = room.capacity;
    room.contents.update_total();
    room.update_fill();
    sample(194, {1000, 0, -1000});
    EXPECT_TRUE(near(body.hull.force, {0, 367.19f, 0}, 0.01));

    room.contents.clear();
    room.update_fill();
    sample(194, {0, -50, 0});
    EXPECT_TRUE(near(body.hull.force, {0, 2 * 1898.44f, 0}, 0.02)) << "wholly under water";
    sample(194, {0, 50, 0});
    EXPECT_EQ(body.hull.force, mm_vec3{});
}

TEST_F(still_sea, carries_the_largest_ship_like_any_other)
{
    // 125 m long, at several places in the hull's octree.
    for (const mm_vec3i& corner : {mm_vec3i{-20, 0, -250}, {-20, -9, -250}, {-31, 37, -243}})
    {
        block_body ship;
        ship.add_shell(corner, corner + mm_vec3i{39, 15, 499});
        ship.build();
        for (const float draft : {0.4f, 0.9f, 2.1f})
        {
            const mm_vec3d position = {0, -0.25 * corner.y + 0.125 - draft, 0};
            mm_physics_scene_object_box object(position, {1, 1, 1}, 50000, 0, 0, false, false);
            c_vehicle_hull_inputs inputs;
            inputs.world_transform.columns[3].xyz = position;
            ship.hull.set_tick_inputs(inputs, ocean, object);
            ship.hull.sample_water();
            const float displaced = draft * 10 * 125;
            EXPECT_NEAR(ship.hull.force.y / (displaced * 1000 * 10 / 20), 1, 0.05) << draft << " " << corner.y;
        }
    }
}

TEST_F(still_sea, drag_opposes_motion)
{
    sample(194, {0, -50, 0});
    const mm_vec3 lift = body.hull.force;
    for (const mm_vec3& velocity : {mm_vec3{3, 0, 0}, {0, 0, -3}, {0, 2, 0}, {0, -2, 1}})
    {
        sample(194, {0, -50, 0}, velocity);
        EXPECT_LT(vec3_dot(body.hull.force - lift, velocity), -1);
    }
    sample(194, {0, 50, 0}, {14, 0, 0});
    EXPECT_EQ(body.hull.force, mm_vec3{}) << "slow air isn't felt";
    sample(194, {0, 50, 0}, {60, 0, 0});
    EXPECT_LT(body.hull.force.x, -1);
}

TEST_F(still_sea, reports_compartment_water_level)
{
    float level = 7;
    uint32_t index = 7;
    EXPECT_FALSE(body.hull.get_water_level_at({100, 5, 0}, level, index)) << "never sampled";
    sample(194, {100, 5, 0});
    ASSERT_TRUE(body.hull.get_water_level_at({100, 5, 0}, level, index));
    EXPECT_EQ(index, 0u);
    EXPECT_NEAR(level, 5 - 0.25 - 10, 1e-5) << "an empty room";
    c_vehicle_compartment& room = *body.hull.compartments[0];
    room.contents.vol[fluid_sea_water] = room.capacity / 2;
    room.contents.update_total();
    room.update_fill();
    ASSERT_TRUE(body.hull.get_water_level_at({100.75, 5, 0.75}, level, index));
    EXPECT_NEAR(level, 5, 1e-5);
    EXPECT_FALSE(body.hull.get_water_level_at({101, 5, 0}, level, index)) << "in the wall";
    EXPECT_FALSE(body.hull.get_water_level_at({0, 5, 0}, level, index));
}

TEST_F(still_sea, static_body_forgets_the_water_that_it_left)
{
    const mm_physics_scene_object_box object({}, {1, 1, 1}, 0, 0, 0, false, false);
    float height = 0;
    body.hull.set_tick_inputs({.is_hosted = true, .host_water_level = 3, .is_static = true}, ocean, object);
    EXPECT_TRUE(body.hull.get_ocean_grid().get_height(0, 0, height));
    body.hull.set_tick_inputs({.is_static = true}, ocean, object);
    EXPECT_FALSE(body.hull.get_ocean_grid().get_height(0, 0, height)) << "its doors ask the ocean";
}

TEST_F(still_sea, drawn_copy_on_a_client_throws_spray_without_forces)
{
    g_is_server = false;
    mm_physics_scene_object_box object({}, {1, 1, 1}, 194, 0, 0, false, false);
    object.linear_velocity = {20, 0, 0};
    for (const bool is_drawn : {false, true})
    {
        c_spray_sources sources;
        body.hull.set_tick_inputs({.is_drawn = is_drawn}, ocean, object);
        body.hull.sample_water(&sources);
        EXPECT_EQ(sources.spray.empty(), !is_drawn);
        EXPECT_EQ(sources.splash.empty(), !is_drawn) << "at its stern";
        EXPECT_EQ(body.hull.force, mm_vec3{});
    }
}

TEST(ocean_sample_grid, covers_a_box_with_few_cells)
{
    const c_scene_ocean ocean;
    c_ocean_sample_grid grid;
    grid.build(ocean, {{0.5, -1, 0}, {10.5, 1, 40}});
    float height = 7;
    // x from 0 to 13, z from -3.25 to 42.25
    EXPECT_TRUE(grid.get_height(12.99, -3.2, height));
    EXPECT_EQ(height, 0);
    EXPECT_TRUE(grid.get_height(0.01, 42.2, height));
    for (const auto& [x, z] : {std::pair(0.0, 1.0), {13.01, 1.0}, {1.0, -3.25}, {1.0, 42.26}})
        EXPECT_FALSE(grid.get_height(x, z, height)) << x << " " << z;
    grid.make_flat(3, {});
    EXPECT_TRUE(grid.get_height(1e6, 0, height));
    EXPECT_EQ(height, 3);
}

// A static vehicle or a client's copy that isn't drawn never builds its grid, and its doors must then ask the ocean.
TEST(ocean_sample_grid, has_no_height_before_it_is_built)
{
    const c_ocean_sample_grid grid;
    float height = 0;
    c_ocean_sample sample;
    for (const double position : {0.0, 3.0})
        EXPECT_FALSE(grid.get_height(position, position, height) || grid.sample(position, position, sample));
}
