// Ore from the rock to the buyer.
#include "server/industry/industry_session.h"

#include "server/addons/script_session.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "world_objects/mineral_manager.h"

namespace
{
struct mines_slow : industry_slow
{
    static constexpr mm_vec3i drill = {0, 1, 0}, hopper = {0, 1, -2}, furnace = {0, 1, -4}, battery = {2, 1, -4},
                              button = {-3, 1, 0};

    // A drill on a skid, whose hopper feeds a furnace.
    static vehicle_design make_mine()
    {
        vehicle_design mine;
        return mine.add("mineral_drill", drill)
            .turn(plants::top_to_front)
            .add("coal_hopper", hopper, R"(fill_fraction="0")")
            .add("coal_hopper", hopper + mm_vec3i{0, 3, 0}, R"(fill_fraction="0")")
            .add("furnace", furnace)
            .add("battery_large", battery)
            .add("button_toggle", button)
            .link(button, drill, e_logic_node_type::on_off)
            .link(button, furnace, e_logic_node_type::on_off)
            .link(battery, drill, e_logic_node_type::electric)
            .link(battery, furnace, e_logic_node_type::electric)
            .fill({-3, 0, -5}, {3, 0, 3});
    }
    static int32_t get_stored(const c_scene_vehicle& vehicle, uint32_t material)
    {
        return get_component<c_scene_vehicle_component_steam>(vehicle, hopper).coal_island->amount[material];
    }
};
} // namespace

TEST_F(mines_slow, second_player_sells_ore_and_the_ingots_made_of_it)
{
    constexpr uint32_t iron_ore = 1, iron_ingot = 6;
    server.application_data.playlists.push_back({"rom/data/missions/default_resource_trading"}); // from the restart on
    const auto iron =
        std::ranges::find_if(scene.mineral_manager->rocks, [](const c_mineral_rock& rock)
                             { return rock.type == iron_ore && vec3d_length(rock.transform.columns[3].xyz) < 500; });
    ASSERT_NE(iron, scene.mineral_manager->rocks.end()) << "none on the start island";
    const mm_vec3d rock = iron->transform.columns[3].xyz;
    teleport_player(rock + mm_vec3d{0, 3, -6});
    const uint32_t mine = add_vehicle_file(make_mine().to_xml().c_str(), rock + mm_vec3d{0, 0.7, -3.3});
    const auto on = [&](const c_scene& world) -> auto&
    {
        return *find_vehicle(world, mine);
    };
    press(*client, mine, button, {-1, 1, 0});
    EXPECT_TRUE(run_until([&] { return get_stored(on(scene), iron_ingot) == 1; }, 700));
    const int32_t ore = get_stored(on(scene), iron_ore);
    EXPECT_EQ(ore + 1, 24) << "both hoppers are full";

    restart_all();
    wait_for_vehicle(mine);
    simulated_machine& bob = join_second_player();
    EXPECT_TRUE(run_until([&] { return get_stored(on(scene), iron_ingot) >= 2; }, 700)) << "the furnace goes on";
    test_addon addon(*scene.scripts);
    connect_addon(*this, addon);
    EXPECT_EQ(evaluate_on_server(*this, addon,
                                 "server.setVehiclePos(" + std::to_string(mine) + ", matrix.translation(20, 3, 10))"),
              "true");
    go(bob, {10, 3, 10});
    ASSERT_TRUE(run_until([&] { return find_vehicle(*bob.application.scene, mine) != nullptr; }, 10000));
    press(bob, mine, button, {-1, 1, 0}); // stops the furnace
    run(10);
    const int32_t ingots = get_stored(on(scene), iron_ingot);
    EXPECT_EQ(get_stored(on(*bob.application.scene), iron_ingot), ingots);
    const int32_t before = scene.game_data->currency;
    bob.ask<c_client_to_server_request_send_chat_message>(mm_string("?sell"));
    run(120);
    EXPECT_EQ(scene.game_data->currency,
              before + (24 - ingots) * read_ore_price(iron_ore) + ingots * read_ore_price(iron_ingot));
    EXPECT_EQ(seen().game_data->currency, scene.game_data->currency);
    EXPECT_EQ(bob.application.scene->game_data->currency, scene.game_data->currency);
    EXPECT_EQ(get_stored(on(*bob.application.scene), iron_ore), 0);
}
