// Oil from a well at sea to the refinery.
#include "server/industry/industry_session.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "tiles/pseudo_data_tile.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/joints/multibody.h"
#include "world_objects/ropes/ropes.h"

namespace
{
struct oil_slow : industry_slow
{
    static constexpr const char *facing_right = "0,0,-1,0,1,0,1,0,0", *top_to_right = "0,-1,0,1,0,0,0,0,1";
    static constexpr mm_vec3i well_head = {0, -2, 0}, pumpjack = {}, piston = {-1, 0, 0}, rig_pump = {1, -1, 0},
                              rig_anchor = {3, -1, 0}, rig_button = {4, 0, -3}, rig_battery = {-4, 0, -5};
    static constexpr mm_vec3i inlet = {0, 8, 8}, outlet = {0, 10, 4}, ship_pump = {0, 8, 4}, helm = {0, 8, -6},
                              ship_button = {2, 8, 4}, motor = {0, 8, -10}, ship_battery = {-4, 8, -4},
                              hold = {0, 2, 4};

    // A barge with a well at its bow. The button starts a piston that works the pumpjack, and a pump that empties it.
    static vehicle_design make_rig()
    {
        constexpr mm_vec3i on = {5, 0, -5}, blinker = {4, 0, -5}, inverter = {3, 0, -5};
        vehicle_design rig;
        rig.add("oil_rig_well_head", well_head)
            .add("oil_rig_pumpjack_a", pumpjack)
            .add("multibody_piston_switched_a", piston, R"(gear_ratio="2" input_velocity="1")")
            .add("fluid_pump", rig_pump)
            .turn(facing_right)
            .add("rope_hook_fluid", rig_anchor)
            .turn(top_to_right)
            .add("button_toggle", rig_button)
            .add("gate_constant_on", on)
            .add("gate_blinker", blinker, "timer_scalar_1='2.2' timer_scalar_2='2.2'")
            .add("gate_not", inverter)
            .add("battery_large", rig_battery)
            .add("battery_large", {-4, 0, -10})
            .link(on, well_head, e_logic_node_type::on_off)
            .link(rig_button, blinker + mm_vec3i{0, 0, 1}, e_logic_node_type::on_off)
            .link(rig_button, rig_pump, e_logic_node_type::on_off)
            .link(blinker, piston - mm_vec3i{0, 1, 0}, e_logic_node_type::on_off)
            .link(blinker, inverter + mm_vec3i{0, 0, 1}, e_logic_node_type::on_off)
            .link(inverter, piston, e_logic_node_type::on_off);
        for (const mm_vec3i& user : {piston, rig_pump, mm_vec3i{-4, 0, -10}})
            rig.link(rig_battery, user, e_logic_node_type::electric);
        rig.shell({-9, -9, -35}, {9, -1, -1});
        return rig.next_body().add("oil_rig_pumpjack_b", {0, 3, 0}).add("multibody_piston_switched_b", {-1, 3, 0});
    }
    // A tanker whose hull is the tank. The motor follows the helm.
    static vehicle_design make_tanker()
    {
        vehicle_design ship;
        ship.add("rope_hook_fluid", inlet)
            .add("fluid_port", inlet - mm_vec3i{0, 1, 0})
            .turn(plants::upside_down)
            .add("fluid_port", hold)
            .turn(plants::upside_down);
        for (int32_t y = hold.y + 1; y < ship_pump.y; ++y)
            ship.add("trans_straight", {0, y, hold.z}).turn(plants::top_to_back);
        ship.add("fluid_pump", ship_pump)
            .turn(plants::top_to_back)
            .add("rope_hook_fluid", outlet)
            .add("button_toggle", ship_button)
            .link(ship_button, ship_pump, e_logic_node_type::on_off)
            .add("seat", helm)
            .add("motor_large", motor)
            .link(helm + seat_axis_nodes[1], motor, number_link)
            .add("battery_large", ship_battery);
        for (int32_t z = -16; z < motor.z; ++z)
            ship.add("trans_omni", {0, motor.y, z});
        for (int32_t y = -1; y <= motor.y; ++y)
            ship.add("trans_omni", {0, y, -17});
        ship.add("propeller", {0, -1, -18}).turn(plants::top_to_back);
        ship.fill({0, 1, -21}, {0, 1, -18}).add("rudder", {0, 0, -21}).turn("-1,0,0,0,-1,0,0,0,1");
        ship.link(helm + seat_axis_nodes[0], {0, 0, -21}, number_link);
        for (const mm_vec3i& user : {ship_pump, motor, {0, 0, -21}})
            ship.link(ship_battery, user, e_logic_node_type::electric);
        return ship.shell({-6, 0, -16}, {6, 7, 16});
    }
    void attach_hose(uint32_t a, const mm_vec3i& anchor_a, uint32_t b, const mm_vec3i& anchor_b)
    {
        scene.ropes->add_pending_rope(a, anchor_a, b, anchor_b, e_rope_type::hose, 20);
    }
    // The first player takes the hose off and lets it go.
    void drop_hose(uint32_t vehicle, const mm_vec3i& anchor)
    {
        go(*client, get_component(*find_vehicle(scene, vehicle), anchor).get_world_position() + mm_vec3d{0, 1, 1});
        const uint32_t player = get_player_object().id;
        client->ask<c_client_to_server_request_use_rope_hook>(c_component_address{vehicle, 0, anchor}, 0, c_item_data(),
                                                              false);
        ASSERT_TRUE(run_until([&] { return scene.ropes->find_held_rope(player) != nullptr; }, 100));
        c_item_data dropped = get_player_object().inventory.slots[0];
        dropped.is_active = false;
        client->ask<c_client_to_server_request_on_use_inventory_equipment>(0, dropped, mm_vec3());
        EXPECT_TRUE(run_until([&] { return scene.ropes->active.empty(); }, 100));
    }
    const c_pseudo_object& get_player_object() const
    {
        return *scene.dynamics->find_object(shared_world::id_of(*client));
    }
    static float get_oil(const c_scene_vehicle& tanker)
    {
        float most = 0;
        for (const auto& compartment : tanker.bodies[0]->simulation.compartments)
            most = std::max(most, compartment->contents.vol[fluid_oil]);
        return most;
    }
};
} // namespace

TEST_F(oil_slow, tanker_brings_oil_from_a_well_at_sea_to_the_refinery)
{
    const mm_vec3d refinery = get_tile_center("island_36_oil_refinery");
    const auto get_distance = [&](const c_scene_oil_deposit& deposit)
    { return std::hypot(deposit.pos.x - refinery.x, deposit.pos.z - refinery.z); };
    const c_scene_oil_deposit* nearest = nullptr;
    for (uint32_t i = 0; i < scene.env_data->oil_deposits.size(); ++i)
        if (const c_scene_oil_deposit& deposit = scene.env_data->oil_deposits[i];
            !nearest || get_distance(deposit) < get_distance(*nearest))
            nearest = &deposit;
    const mm_vec3d well = {nearest->pos.x, 0, nearest->pos.z};
    teleport_player(well + mm_vec3d{40, 0, 0});
    const uint32_t rig = add_vehicle_file(make_rig().to_xml().c_str(), well + mm_vec3d{0, 2, 0});
    // Five welded rods hang from the well head.
    mm_mat4d pose;
    pose.columns[1].xyz = {0, 0, 1};
    pose.columns[2].xyz = {0, -1, 0};
    pose.columns[3].xyz =
        get_component(*find_vehicle(scene, rig), well_head).get_world_position({0, 0, 0.5f}) - mm_vec3d{0, 20, 0};
    c_pseudo_object& rod = objects.add_object(pose, e_dynamic_object_type::drill_rod);
    rod.drill_segments = 5;
    objects.register_object(rod);
    const uint32_t tanker = add_vehicle_file(make_tanker().to_xml().c_str(), well + mm_vec3d{6, -0.2, 4});
    const auto get_oil_on = [&](const c_scene& world) { return get_oil(*find_vehicle(world, tanker)); };
    attach_hose(rig, rig_anchor, tanker, inlet);
    press(*client, rig, rig_button);
    EXPECT_TRUE(run_until([&] { return get_oil_on(scene) > 5; }, 1800));

    simulated_machine* bob = &join_second_player();
    go(*bob, well + mm_vec3d{-30, 1, 0});
    EXPECT_TRUE(run_until([&] { return find_vehicle(*bob->application.scene, tanker) != nullptr; }, 10000));
    run(60);
    EXPECT_NEAR(get_oil_on(*bob->application.scene), get_oil_on(scene), 1.5);

    restart_all();
    wait_for_vehicle(rig);
    wait_for_vehicle(tanker);
    const float before = get_oil_on(scene);
    EXPECT_GT(before, 5);
    run(1800);
    const double output = 10 * (get_oil_on(scene) - before) / 30; // liters per second
    EXPECT_NEAR(output, read_economy("WELL_OUTPUT"), 3) << "after the restart";
    bob = &join_second_player();

    // The tanker sails to the refinery and along the west side of its dock.
    drop_hose(tanker, inlet);
    stop_client(*bob); // a second client costs much of the time
    take_seat(*client, tanker, helm);
    const mm_vec3d berth = refinery + mm_vec3d{-10, 0, -90}, approach = refinery + mm_vec3d{-10, 0, -170};
    const auto slow_down = [&](float speed)
    {
        shared_world::hold(*client, {character_button_down});
        // It sails toward +z. Waves keep moving it to the sides, up and down.
        EXPECT_TRUE(run_until([&] { return get_body(tanker).linear_velocity.z < speed; }, 1200));
        shared_world::hold(*client, {});
    };
    const uint64_t departure = network.network_tick;
    steer_to(*client, tanker, approach, 30, 100);
    const double way = vec3d_distance(well, approach) - 30;
    EXPECT_GT(way / (static_cast<double>(network.network_tick - departure) / 60), 4) << "m/s";
    steer_to(*client, tanker, berth, 25, 3);
    steer_to(*client, tanker, berth, 9, 2);
    slow_down(0.3f);
    bob = &join_second_player();
    go(*bob, berth + mm_vec3d{9, 4, 0});
    uint32_t station = 0;
    const auto find_station = [&]
    {
        for (const auto& record : scene.tiles->find_tile_at(refinery)->fuel_stations)
            station = record.is_sell ? record.vehicle_id : station;
        return station && find_vehicle(scene, station) && find_vehicle(scene, tanker);
    };
    ASSERT_TRUE(run_until(find_station, 20000));
    run(120);
    attach_hose(tanker, outlet, station, {-3, 2, 1});
    const int32_t money = scene.game_data->currency;
    const float cargo = get_oil_on(scene);
    press(*bob, tanker, ship_button);
    ASSERT_TRUE(run_until([&] { return get_oil_on(scene) < 0.01f; }, 3600));
    run(300); // the station sells what it holds
    EXPECT_NEAR(scene.game_data->currency - money, read_economy("CRUDE_OIL_PRICE") * cargo, 8);
    EXPECT_EQ(bob->application.scene->game_data->currency, scene.game_data->currency);
}
