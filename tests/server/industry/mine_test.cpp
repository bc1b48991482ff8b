// Ore from the rock to the buyer, with the example truck.
#include "server/industry/industry_session.h"
#include "support/sample_file.h"

#include "game/characters/attachments.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "world_objects/mineral_manager.h"

namespace
{
struct mines_slow : industry_slow
{
    static constexpr mm_vec3i driver_seat = {-2, 2, 1}, hopper = {0, 2, -2};
    static constexpr uint32_t drill_key = character_button_hotkey_1 + 1, furnace_key = character_button_hotkey_1 + 2;
    static constexpr uint32_t iron_ore = 1, iron_ingot = 6;
    static constexpr mm_vec3d runway = {0, 2, 70};

    static int32_t get_stored(const c_scene_vehicle& vehicle, uint32_t material)
    {
        return get_component<c_scene_vehicle_component_steam>(vehicle, hopper).coal_island->amount[material];
    }
    // Returns the start island's rock of iron ore west of the boat yard.
    c_mineral_rock& get_iron_rock()
    {
        const auto iron = std::ranges::find_if(scene.mineral_manager->rocks,
                                               [](const c_mineral_rock& rock)
                                               {
                                                   return rock.type == iron_ore &&
                                                          rock.transform.columns[3].xyz.x < 0 &&
                                                          vec3d_length(rock.transform.columns[3].xyz) < 150;
                                               });
        if (iron == scene.mineral_manager->rocks.end())
            throw std::runtime_error("no iron on the start island");
        return *iron;
    }
    void steer_from_runway_to_iron(uint32_t truck)
    {
        const mm_vec3d rock = get_iron_rock().transform.columns[3].xyz;
        steer_to(*client, truck, {rock.x + 50, 0, 62}, 12, 12);
        steer_to(*client, truck, rock, 5.5, 3);
    }
    void steer_from_iron_to_runway(simulated_machine& player, uint32_t truck)
    {
        shared_world::hold(player, {character_button_down});
        run(240);
        steer_to(player, truck, {get_iron_rock().transform.columns[3].xyz.x + 15, 0, 68}, 10, 12);
        steer_to(player, truck, runway, 20, 12);
    }
    // Returns a truck with the client's player at the wheel.
    uint32_t take_truck(const mm_vec3d& place)
    {
        teleport_player(place + mm_vec3d{0, 0, 10});
        const uint32_t truck = add_vehicle_file(read_example_vehicle("mining_truck").c_str(), place);
        take_seat(*client, truck, driver_seat);
        return truck;
    }
    // Returns whether the first player reads the text at the wheel.
    bool is_alert_shown(uint32_t truck, const char* text)
    {
        const auto& seat = get_component<c_scene_vehicle_component_seat>(*find_vehicle(seen(), truck), driver_seat);
        return compose_driver_alerts(seat).view().find(text) != std::string_view::npos;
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
    constexpr mm_vec3d pad = {21, 3, -5}, meadow = {22, 2, 45};
    server.application_data.playlists.push_back({"rom/data/missions/default_resource_trading"}); // from the restart on
    const uint32_t truck = take_truck(pad);
    const auto on = [&](const c_scene& world) -> auto&
    {
        return *find_vehicle(world, truck);
    };
    steer_to(*client, truck, meadow, 15, 8);
    steer_to(*client, truck, runway, 15, 10);
    steer_from_runway_to_iron(truck);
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
    steer_from_iron_to_runway(bob, truck);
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

// A minute of drilling paid as much as a quarter of an hour of any other work.
TEST_F(mines_slow, minute_of_mining_pays_about_as_much_as_a_minute_of_rescues)
{
    const uint32_t truck = take_truck(runway);
    const uint64_t start = network.network_tick;
    steer_from_runway_to_iron(truck);
    tap(*client, drill_key);
    const auto get_load = [&] { return get_stored(*find_vehicle(scene, truck), iron_ore); };
    ASSERT_TRUE(run_until([&] { return get_load() == 100; }, 3000));
    tap(*client, furnace_key);
    EXPECT_TRUE(is_alert_shown(truck, "Smelts 100 Iron Ore in 17 min"));
    tap(*client, furnace_key);
    steer_from_iron_to_runway(*client, truck);
    const double minutes = static_cast<double>(network.network_tick - start) / 3600;
    const double rescue = read_economy("RESCUE_REWARD") / 14; // with 10 minutes of waiting
    EXPECT_NEAR(get_load() * read_ore_price(iron_ore) / minutes, rescue, 0.4 * rescue);
}

// The drill went on, and only the dial that stood still showed that there was nothing left.
TEST_F(mines_slow, driver_reads_that_a_rock_is_empty)
{
    const uint32_t truck = take_truck(runway);
    steer_from_runway_to_iron(truck);
    c_mineral_rock& iron = get_iron_rock();
    iron.count = 9;
    const auto reads_that_it_is_empty = [&] { return is_alert_shown(truck, "This rock is empty"); };
    tap(*client, drill_key);
    ASSERT_TRUE(run_until([&] { return get_stored(*find_vehicle(scene, truck), iron_ore) >= 2; }, 3000));
    run(60);
    EXPECT_FALSE(reads_that_it_is_empty());
    EXPECT_TRUE(run_until(reads_that_it_is_empty, 1200));
    EXPECT_EQ(iron.count, 0u);
    tap(*client, drill_key);
    run(60);
    EXPECT_FALSE(reads_that_it_is_empty()) << "the drill is off";
}

// New hoppers are full of coal, so that the ore fell to the ground, and nothing told the driver why.
TEST_F(mines_slow, driver_reads_that_the_hopper_is_full)
{
    const uint32_t truck = take_truck(runway);
    const auto reads_that_it_is_full = [&] { return is_alert_shown(truck, "The hopper is full"); };
    const auto& store = get_component<c_scene_vehicle_component_steam>(*find_vehicle(scene, truck), hopper);
    const auto set_coal = [&](uint32_t amount)
    {
        network.send_to_all<c_server_to_client_event_set_vehicle_hopper_level>(no_peer_id, store.get_address(),
                                                                               static_cast<float>(amount), 0);
        run(60);
    };
    tap(*client, drill_key);
    EXPECT_FALSE(reads_that_it_is_full());
    set_coal(store.coal_island->capacity);
    EXPECT_TRUE(reads_that_it_is_full());
    set_coal(store.coal_island->capacity - 1);
    EXPECT_FALSE(reads_that_it_is_full());
    set_coal(store.coal_island->capacity);
    tap(*client, drill_key);
    run(60);
    EXPECT_FALSE(reads_that_it_is_full()) << "the drill is off";
}

TEST_F(mines_slow, rocks_hold_the_ores_of_all_ingots)
{
    // What a furnace makes of ore, and the ore. It makes steel of iron ingots.
    using product_list = std::vector<std::pair<uint32_t, int32_t>>;
    const std::pair<mm_vec3d, product_list> islands[] = {{{}, {{0, 1}, {2, 2}}},
                                                         {get_tile_center("island_13"), {{3, 4}, {4, 3}, {5, 5}}}};
    constexpr mm_vec3i drill = {0, 1, 0}, store = {0, 1, -2}, furnace = {0, 1, -4}, on = {-3, 1, 0},
                       battery = {2, 1, -4};
    for (const auto& [island, products] : islands)
    {
        teleport_player(island + mm_vec3d{0, 50, 0});
        std::map<uint32_t, uint32_t> mines;
        for (const auto& [product, ore] : products)
        {
            const c_mineral_rock* rock = nullptr;
            const auto find_rock = [&]
            {
                for (const c_mineral_rock& each : scene.mineral_manager->rocks)
                    if (each.type == ore && vec3d_distance(each.transform.columns[3].xyz, island) < 500)
                        rock = &each;
                return rock != nullptr;
            };
            ASSERT_TRUE(run_until(find_rock, 5000)) << "ore " << ore;
            const mm_vec3d place = rock->transform.columns[3].xyz;
            vehicle_design mine;
            mine.add("mineral_drill", drill).turn(plants::top_to_front).add("coal_hopper", store, "fill_fraction='0'");
            mine.add("furnace", furnace, "convert_type='" + std::to_string(product) + "'");
            mine.add("battery_large", battery).add("gate_constant_on", on).make_static();
            for (const mm_vec3i& machine : {drill, furnace})
                mine.link(on, machine, e_logic_node_type::on_off).link(battery, machine, e_logic_node_type::electric);
            teleport_player(place + mm_vec3d{0, 5, -6});
            mines[product] =
                add_vehicle_file(mine.fill({-3, 0, -5}, {3, 0, 3}).to_xml().c_str(), place + mm_vec3d{0, 0.7, -3.3});
        }
        for (const auto& [product, mine] : mines)
        {
            const auto& hopper_part = get_component<c_scene_vehicle_component_steam>(*find_vehicle(scene, mine), store);
            const int32_t& ingots = hopper_part.coal_island->amount[c_vehicle_coal_island::first_ingot + product];
            EXPECT_TRUE(run_until([&] { return ingots > 0; }, 2000)) << "product " << product;
        }
    }
}

// Wheels climbed a rock's side, and the truck came to rest on its top, where no key moved it. On another side, a tree
// stood behind the truck.
TEST_F(mines_slow, driver_backs_away_from_a_rock)
{
    struct approach
    {
        double direction, distance, error; // the truck's course differs from the direction to the rock by the error
    };
    const auto rock = std::ranges::find_if(scene.mineral_manager->rocks, [](const c_mineral_rock& each)
                                           { return std::abs(each.transform.columns[3].xyz.x - 136.8) < 0.1; });
    ASSERT_NE(rock, scene.mineral_manager->rocks.end());
    const mm_vec3d target = rock->transform.columns[3].xyz;
    teleport_player(target + mm_vec3d{0, 10, 15});
    ASSERT_TRUE(run_until([&] { return scene.tiles->find_simulating_definition({}) != nullptr; }, 10000));
    for (const auto& [direction, distance, error] :
         {approach{4.1526, 9.2033, -0.92}, {3.68, 10.23, -0.91}, {4.15, 12.86, 0.37}})
    {
        SCOPED_TRACE(direction);
        const mm_vec3d start = target - mm_vec3d{std::sin(direction), 0, std::cos(direction)} * distance;
        mm_vec3d ground;
        mm_physics_scene_object* object = nullptr;
        ASSERT_TRUE(
            scene.physics->raycast_closest({start + mm_vec3d{0, 30, 0}, start - mm_vec3d{0, 30, 0}}, ground, object));
        mm_mat4d place;
        mat4d_set_rotation_y(place, direction + error);
        place.columns[3].xyz = ground + mm_vec3d{0, 1.6, 0};
        const uint32_t truck = place_vehicle(place, read_example_vehicle("mining_truck"));
        wait_for_vehicle(truck);
        run(60);
        take_seat(*client, truck, driver_seat);
        for (int tick = 0; tick < 900; ++tick)
        {
            shared_world::hold(*client, choose_keys(truck, target, 4));
            run(1);
        }
        const mm_vec3d end = get_body(truck).transform.columns[3].xyz;
        shared_world::hold(*client, {character_button_down});
        run(300);
        shared_world::hold(*client, {});
        EXPECT_GT(vec3d_distance(get_body(truck).transform.columns[3].xyz, end), 5);
        player_controls(*this, *client).tap(action_use_seat);
        scene.vehicles->find_record(truck)->remove_requested = true;
        run(60);
    }
}
