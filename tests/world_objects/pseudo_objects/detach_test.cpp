#include "support/live_world.h"

namespace
{

using e_type = e_dynamic_object_type;

// Everything starts high above the sea, in free fall.
struct detach_all : live_world
{
    detach_all() { player.sync_position = {0, height, 0}; }

    c_pseudo_object& stick_bomb_to(const c_pseudo_object& holder)
    {
        const mm_vec3d& place = holder.get_position();
        return add(e_type::bomb, at(place.x + 1, place.y, place.z),
                   [&](c_pseudo_object& bomb) { bomb.bomb_unique_id = holder.id; });
    }
    c_pseudo_object& stick_bomb_to(const c_vehicle_record& vehicle)
    {
        return add(e_type::bomb, vehicle.transform,
                   [&](c_pseudo_object& bomb)
                   {
                       bomb.bomb_vehicle_id = vehicle.id;
                       bomb.bomb_body_id = 1;
                       bomb.bomb_body_offset = {0, 0.25f, 0};
                   });
    }
    c_pseudo_object& set_fire_to(const c_vehicle_record& vehicle)
    {
        return add(e_type::fire, vehicle.transform,
                   [&](c_pseudo_object& fire)
                   {
                       fire.fire_vehicle_parent_id = vehicle.id;
                       fire.parent_relative_transform.columns[3].xyz = {0, 2, 0};
                   });
    }
    c_character_attach_state& hold_with_all_limbs(uint32_t object_id, uint32_t vehicle_id)
    {
        const c_attachment_scene_object object = {object_id, true};
        const c_attachment_vehicle part = {vehicle_id, 0, {1, 0, 0}, true};
        return player.character->attach_state = {object, object, object, part, part, part, part};
    }

    void go_away()
    {
        player.sync_position.x = 9000;
        run(61);
    }
    void come_back()
    {
        player.sync_position.x = 0;
        run(61);
    }
    uint32_t count_joints() const { return scene.physics->fixed_constraints.size(); }

    static constexpr double height = 5000;
};

} // namespace

TEST_F(detach_all, bomb_moves_with_its_crate_and_detaches_when_it_is_destroyed)
{
    c_pseudo_object& crate = add(e_type::none, at(0, height, 0));
    const c_pseudo_object& bomb = stick_bomb_to(crate);
    run(1);
    scene.physics->set_linear_velocity(crate.live->movable->body, {13, 0, 0});
    run(61);
    EXPECT_NEAR(bomb.movable_velocity.x, 13.0 * 40 / (40 + 25), 0.1);
    EXPECT_NEAR(vec3d_distance(bomb.get_position(), crate.get_position()), 1, 0.01);
    EXPECT_EQ(count_joints(), 1u);

    crate.mark_for_removal();
    run(10);
    EXPECT_FALSE(bomb.live->movable->is_attached());
    EXPECT_EQ(count_joints(), 0u);
}

TEST_F(detach_all, bomb_under_water_does_not_brake_its_torpedo)
{
    constexpr double depth = -20;
    player.sync_position.y = depth;
    mm_physics_scene_object& torpedo =
        *scene.physics->create_box({0, depth, 0}, {0.5f, 0.5f, 2}, 100, 0, 0, false, false);
    const c_pseudo_object& bomb =
        add(e_type::bomb, at(0, depth + 2, 0), [](c_pseudo_object& record) { record.bomb_unique_id = 12345; });
    bomb.live->movable->attach(*scene.physics, torpedo);
    scene.physics->set_linear_velocity(&torpedo, {0, 0, 10});
    run(61);
    EXPECT_GT(torpedo.linear_velocity.z, 7);
    EXPECT_GT(bomb.movable_velocity.z, 7);
}

TEST_F(detach_all, bomb_reattaches_after_unloading_in_either_order)
{
    for (const bool is_bomb_first : {false, true})
    {
        c_pseudo_object& crate = add(e_type::none, at(0, height, 0));
        c_pseudo_object& bomb = stick_bomb_to(crate);
        if (is_bomb_first)
            std::swap(objects.live_objects[objects.live_objects.size() - 2], objects.live_objects.back());
        run(1);
        go_away();
        ASSERT_FALSE(bomb.live || crate.live);
        EXPECT_EQ(count_joints(), 0u);
        come_back();
        run(1);
        EXPECT_EQ(count_joints(), 1u);
        EXPECT_NEAR(vec3d_distance(bomb.get_position(), crate.get_position()), 1, 0.01);

        bomb.mark_for_removal();
        crate.mark_for_removal();
        run(1);
        EXPECT_EQ(count_joints(), 0u);
    }
}

TEST_F(detach_all, bomb_without_holder_is_static_and_never_holds_itself)
{
    const c_pseudo_object& free = add(e_type::bomb, at(0, height, 0));
    add(e_type::bomb, at(5, height, 0), [](c_pseudo_object& bomb) { bomb.bomb_unique_id = bomb.id; });
    run(30);
    EXPECT_EQ(free.get_position().y, height);
    EXPECT_EQ(count_joints(), 0u);
}

TEST_F(detach_all, bomb_and_fire_reattach_when_their_vehicle_reloads)
{
    c_vehicle_record& record = add_vehicle(at(0, height, 0));
    const c_pseudo_object& bomb = stick_bomb_to(record);
    const c_pseudo_object& fire = set_fire_to(record);
    const c_character_attach_state holds = hold_with_all_limbs(0, record.id);
    for (int visit = 0; visit < 2; ++visit)
    {
        c_scene_vehicle& vehicle = wait_until_loaded(record);
        vehicle.set_transform(*scene.physics, at(100 * visit, height, 50));
        run(30);
        objects.update_live_objects(scene, network);
        const mm_vec3d middle = position_of(vehicle.bodies[0]->physics_object);
        EXPECT_LT(middle.y, height - 1);
        EXPECT_TRUE(near(bomb.get_position(), middle + mm_vec3d{0, 0.25, 0}, 0.01));
        EXPECT_TRUE(near(fire.get_position(), middle + mm_vec3d{0, 2, 0}, 0.01));
        EXPECT_EQ(count_joints(), 1u);

        scene.local_vehicles->remove_entry(record.id, objects, *scene.physics);
        record.entry = nullptr;
        EXPECT_FALSE(bomb.live->movable->is_attached());
        scene.physics->apply_commands();
        EXPECT_EQ(count_joints(), 0u);
        EXPECT_EQ(player.character->attach_state, holds);
    }
}

TEST_F(detach_all, removing_a_vehicle_clears_links_and_fires_whether_or_not_it_is_loaded)
{
    for (const double x : {0, 9000})
    {
        c_vehicle_record& record = add_vehicle(at(x, height, 0));
        const uint32_t fire = set_fire_to(record).id;
        stick_bomb_to(record);
        c_character_attach_state& holds = hold_with_all_limbs(record.id, record.id);
        holds.vehicle_handle_left.vehicle_id = record.id + 100;
        const c_character_attach_state others = {
            holds.carrying_object, holds.scene_ladder, holds.animal, {}, {}, holds.vehicle_handle_left, {}};
        if (x == 0)
            wait_until_loaded(record);
        run(61);
        ASSERT_EQ(count_joints(), x == 0 ? 1u : 0u);
        ASSERT_TRUE(scene.dynamics->find_object(fire));

        record.request_removal();
        run(2);
        EXPECT_EQ(count_joints(), 0u);
        EXPECT_FALSE(scene.dynamics->find_object(fire));
        EXPECT_EQ(holds, others);
    }
}

TEST_F(detach_all, carry_link_survives_unloading_but_not_removal)
{
    c_pseudo_object& coal = add(e_type::coal, at(0, height, 0));
    c_character_attach_state& holds = hold_with_all_limbs(coal.id, coal.id);
    c_character_attach_state expected = holds;
    go_away();
    ASSERT_FALSE(coal.live);
    EXPECT_EQ(holds, expected);

    come_back();
    coal.lifespan = 1;
    run(1);
    expected.carrying_object = expected.animal = {};
    EXPECT_EQ(holds, expected) << "ladders and vehicles count their ids apart";
}

TEST_F(detach_all, drill_rod_drops_its_pointer_to_an_unloaded_component)
{
    c_vehicle_record& record = add_vehicle(at(0, height, 0));
    c_scene_vehicle& vehicle = wait_until_loaded(record);
    c_env_vehicle_constraint& hold =
        add(e_type::drill_rod, at(5, height, 0))
            .drill_rod->vehicle_constraints.push_back(
                {.vehicle_id = record.id, .component = vehicle.find_component_at_voxel({0, 0, 0})});
    ASSERT_TRUE(hold.component);
    go_away();
    ASSERT_FALSE(record.entry);
    EXPECT_EQ(hold.component, nullptr);
    EXPECT_EQ(hold.vehicle_id, record.id);
}
