// Ore from the rock to the buyer, with the example truck.
#include "server/industry/industry_session.h"

#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "world_objects/mineral_manager.h"

namespace
{
struct mines_slow : industry_slow
{
    static constexpr mm_vec3i driver_seat = {-2, 2, -5}, hopper = {0, 2, 0};
    static constexpr uint32_t drill_key = character_button_hotkey_1 + 1, furnace_key = character_button_hotkey_1 + 2;

    static int32_t get_stored(const c_scene_vehicle& vehicle, uint32_t material)
    {
        return get_component<c_scene_vehicle_component_steam>(vehicle, hopper).coal_island->amount[material];
    }
    void tap(simulated_machine& player, uint32_t key)
    {
        shared_world::hold(player, {static_cast<e_character_button>(key)});
        run(10);
        shared_world::hold(player, {});
        run(10);
    }
};
} // namespace

TEST_F(mines_slow, second_player_drives_ore_and_the_ingots_made_of_it_to_the_buyer)
{
    constexpr uint32_t iron_ore = 1, iron_ingot = 6;
    constexpr mm_vec3d pad = {21, 3, -5}, meadow = {22, 2, 45}, runway = {0, 2, 70};
    server.application_data.playlists.push_back({"rom/data/missions/default_resource_trading"}); // from the restart on
    const auto iron =
        std::ranges::find_if(scene.mineral_manager->rocks, [](const c_mineral_rock& rock)
                             { return rock.type == iron_ore && vec3d_length(rock.transform.columns[3].xyz) < 150; });
    ASSERT_NE(iron, scene.mineral_manager->rocks.end()) << "none on the start island";
    const mm_vec3d rock = iron->transform.columns[3].xyz;
    teleport_player(pad + mm_vec3d{0, 0, 15});
    std::stringstream design;
    design << std::ifstream("rom/data/vehicles/mining_truck.xml").rdbuf();
    const uint32_t truck = add_vehicle_file(design.str().c_str(), pad);
    const auto on = [&](const c_scene& world) -> auto&
    {
        return *find_vehicle(world, truck);
    };
    take_seat(*client, truck, driver_seat);
    steer_to(*client, truck, meadow, 15, 8);
    steer_to(*client, truck, runway, 15, 10);
    steer_to(*client, truck, {rock.x + 50, 0, 62}, 12, 7);
    steer_to(*client, truck, rock, 5.5, 3);
    tap(*client, drill_key);
    tap(*client, furnace_key);
    EXPECT_TRUE(run_until([&] { return get_stored(on(scene), iron_ingot) == 1; }, 1200));

    player_controls(*this, *client).tap(action_use_seat);
    restart_all();
    wait_for_vehicle(truck);
    EXPECT_GE(get_stored(on(scene), iron_ingot), 1);
    simulated_machine& bob = join_second_player();
    take_seat(bob, truck, driver_seat);
    EXPECT_TRUE(run_until([&] { return get_stored(on(scene), iron_ingot) >= 2; }, 1200)) << "the furnace goes on";
    EXPECT_TRUE(
        run_until([&] { return get_stored(on(scene), iron_ore) + get_stored(on(scene), iron_ingot) > 90; }, 3000));
    shared_world::hold(bob, {character_button_down});
    run(300);
    steer_to(bob, truck, {rock.x + 15, 0, 68}, 10, 10);
    steer_to(bob, truck, runway, 10, 10);
    tap(bob, furnace_key);
    const int32_t ore = get_stored(on(scene), iron_ore), ingots = get_stored(on(scene), iron_ingot);
    EXPECT_GT(ore + ingots, 90);
    EXPECT_EQ(get_stored(on(*bob.application.scene), iron_ingot), ingots);
    const int32_t before = scene.game_data->currency;
    bob.ask<c_client_to_server_request_send_chat_message>(mm_string("?sell"));
    run(120);
    EXPECT_EQ(scene.game_data->currency, before + ore * read_ore_price(iron_ore) + ingots * read_ore_price(iron_ingot));
    EXPECT_EQ(seen().game_data->currency, scene.game_data->currency);
    EXPECT_EQ(bob.application.scene->game_data->currency, scene.game_data->currency);
    EXPECT_EQ(get_stored(on(*bob.application.scene), iron_ore), 0);
}
