#include "custom_door.h"
#include "foundation/math/polygon.h"
#include "propulsion_rig.h"
#include "scene/contacts/vehicle_impacts.h"
#include "vehicle/components/propulsion/doors/door_custom.h"
#include "vehicle/components/propulsion/doors/door_manual.h"

TEST(door, opens_and_closes_in_every_mirror_image)
{
    const struct
    {
        const char* definition;
        mm_vec3i corner; // any voxel of the frame
        mm_vec3 travel;  // of the unmirrored leaf
    } cases[] = {{"hatch", {2, 0, 0}, {0, 0, -0.75f}},
                 {"door_manual_sliding_small", {2, 0, 0}, {0, 0, -0.75f}},
                 {"door_dock_small", {}, {0, -0.5f, -0.5f}},
                 {"door_manual_small", {}, {0, -0.5f, -0.5f}}};
    propulsion_rig rig;
    for (const auto& row : cases)
        for (const uint32_t mirror_bits : {0, 2, 4, 7})
        {
            c_scene_vehicle* vehicle =
                &rig.spawn(vehicle_design().add(row.definition, {}).mirror(mirror_bits).make_static(), {0, 20, 0});
            const auto door = [&]() -> auto&
            {
                return get_component<c_scene_vehicle_component_door>(*vehicle, row.corner);
            };
            const auto expect = [&](bool open, int ticks)
            {
                if (auto* const manual = dynamic_cast<c_scene_vehicle_component_door_manual_base*>(&door()))
                    manual->set_open(rig.physics, open);
                else
                    door().open_input.value = open;
                rig.tick(ticks);
                const mm_vec3 expected = row.travel * propulsion::mirror_signs(door()) * open;
                EXPECT_LT(vec3d_distance(propulsion::position_of(*door().leaf), door().get_world_position(expected)),
                          0.05)
                    << row.definition << mirror_bits << open;
                EXPECT_EQ(door().opening->open, open) << row.definition << mirror_bits;
            };
            expect(false, 5);
            expect(true, 110);
            vehicle = &rig.reload(*vehicle);
            expect(true, 2);
            expect(false, 110);
            rig.remove(*vehicle);
        }
}

TEST(door, seals_a_room_while_it_is_closed)
{
    const struct
    {
        const char* definition;
        mm_vec3i ring; // the far corner of the frame, whose center is at the origin
        uint32_t normal;
    } cases[] = {{"door", {0, 4, 2}, 0},
                 {"hatch", {2, 0, 2}, 1},
                 {"door_manual_sliding_small", {2, 0, 2}, 1},
                 {"door_manual_small", {2, 2, 0}, 2},
                 {"door_dock_small", {2, 2, 0}, 2}};
    propulsion_rig rig;
    for (const auto& row : cases)
    {
        // Five walls, and the door as the sixth.
        constexpr int32_t depth = 4;
        vehicle_design design;
        design.add(row.definition, {});
        mm_vec3i low = mm_vec3i{} - row.ring;
        low[row.normal] = -depth;
        for (uint32_t axis = 0; axis < 3; ++axis)
            for (const bool is_far : {false, true})
            {
                mm_vec3i min = low, max = row.ring;
                (is_far ? min : max)[axis] = (is_far ? max : min)[axis];
                if (!is_far || axis != row.normal)
                    design.fill(min, max);
            }
        c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 20, 0});
        EXPECT_EQ(vehicle.bodies[0]->simulation.compartments.size(), 1u) << row.definition;
        rig.remove(vehicle);
    }
}

TEST(door, opens_when_damaged)
{
    propulsion_rig rig;
    auto& door = get_component<c_scene_vehicle_component_door>(
        rig.spawn(vehicle_design().add("hatch", {}).make_static(), {0, 20, 0}), {2, 0, 0});
    door.set_damage(1);
    rig.tick(20);
    EXPECT_TRUE(door.opening->open);
}

TEST(door, opens_once_the_power_is_back)
{
    propulsion_rig rig;
    auto& door = get_component<c_scene_vehicle_component_door>(
        rig.spawn(vehicle_design().add("hatch", {}).make_static(), {0, 20, 0}), {2, 0, 0});
    get_game_mode_settings().infinite_batteries = false;
    door.open_input.value = true;
    rig.tick(300);
    EXPECT_FALSE(door.opening->open);
    get_game_mode_settings().infinite_batteries = true;
    rig.tick(110);
    EXPECT_TRUE(door.opening->open);
}

TEST(door, is_hit_where_its_leaf_is)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design().add("hatch", {}).fill({4, 0, 0}, {12, 0, 0}).make_static(), {0, 20, 0});
    vehicle.update_count = 1000; // new vehicles can't be damaged
    const auto& door = get_component<c_scene_vehicle_component_door>(vehicle, {2, 0, 0});
    c_vehicle_impacts impacts;
    impacts.touch_lava(rig.container, {door.leaf, {}, {0, -0.0625f, 0}, {0, 1, 0}});
    impacts.broadcast(rig.network);
    const auto hits = rig.sent<c_server_to_client_event_add_vehicle_physics_contact>();
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_LT(vec3_length(hits[0].point + vehicle.bodies[0]->centre_of_mass), 0.1f);
}

TEST(custom_door_slow, seals_a_submerged_compartment_until_its_hinge_turns)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(make_custom_door(), {0, -10, 0});
    const auto& controller = get_component<c_scene_vehicle_component_door_custom>(vehicle, {0, 0, 2});
    ASSERT_EQ(vehicle.bodies[0]->simulation.compartments.size(), 1u);
    const c_vehicle_compartment& compartment = *vehicle.bodies[0]->simulation.compartments[0];
    rig.tick(10 * 60 * 60);
    EXPECT_TRUE(controller.closed_output.value);
    EXPECT_EQ(compartment.fill, 0);

    rig.set_input(vehicle, {0, 3, 3}, -1.0f);
    rig.tick(3);
    EXPECT_FALSE(controller.closed_output.value);
    rig.tick(600);
    EXPECT_GT(compartment.fill, 0.9f);
    const auto events = rig.sent<c_server_to_client_event_update_door_seal_state>();
    ASSERT_EQ(events.size(), 1u);
    EXPECT_TRUE(events[0].is_open);
}

TEST(custom_door, lock_holds_the_panel_against_its_hinge)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(make_custom_door(), {0, 10, 0});
    auto& controller = get_component<c_scene_vehicle_component_door_custom>(vehicle, {0, 0, 2});
    ASSERT_TRUE(controller.opening);
    EXPECT_EQ(controller.opening->voxel, mm_vec3i(0, 1, 1));
    controller.lock_input.value = true;
    rig.tick(2);
    rig.set_input(vehicle, {0, 3, 3}, -1.0f);
    rig.tick(30);
    EXPECT_TRUE(controller.opening->docked && controller.closed_output.value);
    controller.lock_input.value = false;
    rig.tick(10);
    EXPECT_FALSE(controller.opening->constraint || controller.closed_output.value);

    EXPECT_TRUE(rig.spawn(make_custom_door("01_block"), {20, 10, 0}).bodies[0]->door_openings.empty());
}

TEST(polygon, is_clipped_measured_and_sampled)
{
    std::vector<mm_vec3d> square = {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}};
    clip_polygon_by_plane(square, {1.5, {0, 1, 0}});
    clip_polygon_by_plane(square, {-1, {0, -1, 0}});
    EXPECT_FLOAT_EQ(polygon_area(square), 1);
    mm_vec3d point, sum;
    for (int i = 0; i < 1000; ++i)
    {
        ASSERT_TRUE(random_point_in_polygon(square, point));
        ASSERT_NEAR(point.y, 1.25, 0.2501);
        sum += point;
    }
    EXPECT_NEAR(sum.x / 1000, 1, 0.15);
    EXPECT_FALSE(random_point_in_polygon({}, point));
}
