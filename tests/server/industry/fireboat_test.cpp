// A fireboat at work.
#include "server/industry/industry_session.h"

namespace
{
struct fireboats_slow : industry_slow
{
    static constexpr mm_vec3i pump = {0, -1, 10}, anchor = {0, 8, 10}, locker = {-3, 7, 6}, button = {3, 7, 6},
                              battery = {-4, 1, -6};

    // A pump at the bow lifts sea water to a hose anchor while the button is on. A locker holds the hose.
    static vehicle_design make_fireboat()
    {
        vehicle_design boat;
        boat.add("fluid_port", pump - mm_vec3i{0, 1, 0})
            .turn(plants::upside_down)
            .add("fluid_pump", pump)
            .turn(plants::top_to_back);
        for (int32_t y = pump.y + 2; y < anchor.y; ++y)
            boat.add("trans_straight", {0, y, pump.z}).turn(plants::top_to_back);
        boat.add("rope_hook_fluid", anchor).add("inventory_equipment_hose", locker).add("button_toggle", button);
        boat.link(button, pump, e_logic_node_type::on_off).link(battery, pump, e_logic_node_type::electric);
        for (const int32_t x : {-4, 2}) // ballast
            for (const int32_t z : {-6, 0, 5})
                boat.add("battery_large", {x, 1, z});
        return boat.shell({-6, 0, -9}, {6, 6, 9});
    }
};
} // namespace

TEST_F(fireboats_slow, second_player_puts_out_a_ship_that_burns_since_before_a_restart)
{
    vehicle_design hull;
    hull.shell({-16, 0, 0}, {16, 6, 7});
    const uint32_t ship = add_vehicle_file(hull.to_xml().c_str(), sea + mm_vec3d{20, -0.05, 13});
    const auto count_flames = [&](const c_scene& world)
    { return find_vehicle(world, ship)->bodies[0]->fire.count_cells(); };
    run(60);
    for (const c_scene* const world : {&scene, &seen()}) // as damage does it
    {
        c_scene_vehicle_body& body = *find_vehicle(*world, ship)->bodies[0];
        body.fire.ignite_component(body.simulation, get_component(*find_vehicle(*world, ship), {0, 6, 2}));
    }
    run(1800);
    {
        const c_scene& other = *join_second_player().application.scene;
        EXPECT_TRUE(run_until([&] { return find_vehicle(other, ship) != nullptr; }, 10000));
        run(10);
        EXPECT_GT(count_flames(scene), 100u);
        EXPECT_NEAR(count_flames(other), count_flames(scene), 20);
    }
    restart_all();
    wait_for_vehicle(ship);
    EXPECT_GT(count_flames(scene), 100u);

    // The fireboat comes alongside. The ship has drifted since.
    const mm_vec3d drifted = get_component(*find_vehicle(scene, ship), {}).get_world_position();
    const uint32_t fireboat =
        add_vehicle_file(make_fireboat().to_xml().c_str(), {drifted.x, sea.y - 0.1, drifted.z - 13});
    wait_for_vehicle(fireboat);

    simulated_machine& bob = join_second_player();
    press(bob, fireboat, button);
    const auto place = [&](const mm_vec3i& voxel)
    { return get_component(*find_vehicle(scene, fireboat), voxel).get_world_position(); };
    go(bob, place({0, 6, 5}) + mm_vec3d{0, 1, 0});
    player_controls controls(*this, bob);
    controls.look_at(place(locker));
    controls.tap(action_interact_right);
    const c_character_inventory& items = shared_world::own(bob).record->inventory;
    for (uint32_t i = 0; i < 11 && items.active_item_index != c_character_inventory::large_slot; ++i)
        controls.key(action_equipment_cycle_next, true, 10);
    ASSERT_EQ(items.get_active_item().item, c_item_data::inventory_equipment_hose);
    controls.look_at(place(anchor));
    controls.tap(action_equipment_use);
    EXPECT_GT(count_flames(scene), 100u);
    controls.tap(action_equipment_secondary); // opens the hose

    // Aims at the nearest flame that Bob sees.
    const c_scene_vehicle& burning = *find_vehicle(*bob.application.scene, ship);
    for (int i = 0; i < 100 && count_flames(scene) > 0; ++i)
    {
        const mm_vec3d own = shared_world::own(bob).get_position();
        std::optional<mm_vec3d> target;
        for (const c_vehicle_body_fire_cell* const cell : burning.bodies[0]->fire.outer_region.find_around({}, 100))
        {
            const mm_vec3 offset = {0.25f * cell->voxel.x, 0.25f * cell->voxel.y, 0.25f * cell->voxel.z};
            const mm_vec3d flame = get_component(burning, {}).get_world_position(offset);
            if (!target || vec3d_distance(flame, own) < vec3d_distance(*target, own))
                target = flame;
        }
        if (target)
            controls.look_at(*target + mm_vec3d{0, 0.5, 0});
        run(14);
    }
    run(30);
    EXPECT_EQ(count_flames(scene), 0u);
    EXPECT_EQ(count_flames(seen()), 0u);
    EXPECT_EQ(count_flames(*bob.application.scene), 0u);
}
