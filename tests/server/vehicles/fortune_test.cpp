// Players who buy, use and return vehicles in any order never own more than before.
#include "foundation/math/rigid_transform.h"
#include "game/game_logic.h"
#include "game_states/simulation/simulation_state.h"
#include "network/peer_data.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "scene/streaming/vehicle_streaming.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_data.h"
#include "support/simulated/simulated_session.h"
#include "support/vehicle_rig.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_price.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

#include <random>

namespace
{
struct fortune_slow : testing::Test
{
    fortune_slow()
    {
        c_game_mode_settings& mode = session.server.settings.mode;
        mode.infinite_money = mode.infinite_ammo = false;
        mode.infinite_fuel = true; // the fuel station doesn't spend money
        mode.unlock_all_components = mode.vehicle_spawning = mode.host_lock = true;
        EXPECT_TRUE(
            session.run_until([&] { return scene.tiles->find_simulating_definition({}) && player().character; }));
        for (mm_network_peer* const peer : session.network.joined_peers)
            peer->is_authorized = true;
        tile.is_purchased = true;
        scene.game_data->currency = 1'000'000;
        stock = {.tile = stock.tile, .coal = 500, .uranium = 50, .diesel = 5000, .jet_fuel = 5000};
    }

    mm_network_peer& player(bare_client* who = nullptr) const
    {
        return *session.network.find_joined_peer((who ? who : &client)->get_id());
    }
    uint32_t draw(size_t count) { return static_cast<uint32_t>(random() % count); }
    template <class request, class... field> void ask(const field&... fields)
    {
        send_record<request>(client.requests(), fields...);
    }

    static mm_vec3i get_voxel(int32_t part) { return {part % 8 * 5, 0, part / 8 * 8}; }
    // The lowest place within the player's reach where no vehicle is. Returned ones come back to theirs.
    mm_vec3d find_free_place() const
    {
        mm_vec3d place = player().character->get_position() + mm_vec3d{-4, 8, 0};
        const auto is_taken = [&](const auto& record)
        { return std::abs(mat4d_get_translation(record->initial_transform).y - place.y) < 2; };
        while (std::ranges::any_of(scene.vehicles->records, is_taken))
            place.y += 3;
        return place;
    }
    // Buys a vehicle with these parts, which are full or empty.
    uint32_t buy(const std::vector<std::string>& parts, bool is_full = true)
    {
        vehicle_design design;
        for (int32_t i = 0; i < static_cast<int32_t>(parts.size()); ++i)
            design.add(parts[static_cast<size_t>(i)], get_voxel(i),
                       std::string("fill_fraction=\"") + (is_full ? "1" : "0") + "\" fluid_type=\"" +
                           std::to_string(draw(3) == 0 ? uint32_t{fluid_oil} : draw(10)) + "\" property_ammo_type=\"" +
                           std::to_string(6 + draw(4)) + "\" property_ammo_damage=\"" + std::to_string(draw(6)) + "\"");
        const std::string text = design.make_static().to_xml();
        mm_buffer data;
        compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), data);
        const c_tile_edit_grid_info& bench = tile.workbenches[1];
        const size_t count = scene.vehicles->records.size();
        session.server.settings.mode.host_lock = false; // vehicles may be outside the workbench
        queue_message_client_to_server_request_spawn_vehicle(client.said, make_rigid_transform(find_free_place(), {}),
                                                             bench.grid_id, bench.grid_transform.columns[3].xyz, data,
                                                             {}, 0, "parts");
        EXPECT_TRUE(session.run_until([&] { return scene.vehicles->records.size() > count; }, 600));
        session.server.settings.mode.host_lock = true;
        const uint32_t id = scene.vehicles->records.back()->id;
        EXPECT_TRUE(session.run_until_loaded(id));
        session.run(2);
        return id;
    }
    void give_back(uint32_t id)
    {
        const size_t count = scene.vehicles->records.size();
        ask<c_client_to_server_request_edit_vehicle>(id);
        EXPECT_TRUE(session.run_until([&] { return scene.vehicles->records.size() < count; }, 600)) << id;
    }

    // Either what the player has in the slot or, as a modified client would claim, any goods.
    c_item_data draw_item(bare_client& user, int32_t slot)
    {
        const c_item_data::e_item goods[] = {
            c_item_data::inventory_equipment_coal, c_item_data::inventory_equipment_shell_l_he,
            c_item_data::inventory_equipment_shell_xs_k, c_item_data::inventory_equipment_shell_m_ap};
        if (draw(3) > 0)
            return player(&user).character->inventory.slots[slot];
        return {.item = goods[draw(std::size(goods))], .uses = draw(2) > 0 ? 11 : 50};
    }

    void use(uint32_t vehicle_id, size_t part_count)
    {
        const c_component_address part = {vehicle_id, 0, get_voxel(static_cast<int32_t>(draw(part_count)))};
        const auto slot = static_cast<int32_t>(1 + draw(3));
        bare_client& user = draw(3) == 0 ? accomplice : client;
        const c_item_data item = draw_item(user, slot);
        const uint32_t action = draw(8);
        if (action < 2)
            send_record<c_client_to_server_request_load_coal>(user.requests(), part, slot, item, draw(2) > 0);
        else if (action < 4)
            send_record<c_client_to_server_request_reload_ammo_belt>(user.requests(), part, slot, item, draw(2) > 0);
        else if (action < 6)
            send_record<c_client_to_server_request_use_vehicle_inventory>(user.requests(), slot, part, item);
        else if (action == 6)
            send_record<c_client_to_server_request_sync_item_slot>(user.requests(), slot, item);
        else
            send_record<c_client_to_server_request_on_use_inventory_equipment>(user.requests(), slot, item, mm_vec3());
    }

    // What the players own, apart from their vehicles. The goods in their hands count, because they can be sold.
    struct fortune
    {
        int64_t money, coal, uranium;
        float fuel;
    };
    fortune count_fortune() const
    {
        fortune owned = {scene.game_data->currency, stock.coal, stock.uranium, stock.diesel + stock.jet_fuel};
        for (bare_client* const owner : {&client, &accomplice})
            for (const c_item_data& item : player(owner).character->inventory.slots)
            {
                owned.money += int64_t{get_round_price(item)} * item.uses;
                owned.coal += item.item == c_item_data::inventory_equipment_coal && item.uses == 0;
                owned.uranium += item.item == c_item_data::inventory_equipment_coal && item.uses == 11;
            }
        return owned;
    }
    float count_crude_oil(uint32_t id) const
    {
        float liters = 0;
        scene.local_vehicles->find_vehicle(id)->for_each_dynamic_component(
            [&](c_scene_vehicle_component_dynamic_base& component)
            {
                if (const c_scene_vehicle_component_water* const tank = component.as_water())
                    liters += tank->contents.vol[fluid_oil];
            });
        return liters;
    }

    simulated_session session{60, 1, e_test_world::islands};
    bare_client& client = session.join(10);
    bare_client& accomplice = session.join(11);
    c_scene& scene = *session.server.application.scene;
    c_pseudo_data_tile& tile = *scene.tiles->find_tile_at({});
    c_tile_inventory& stock = scene.tiles->get_tile_inventory(tile.index);
    std::minstd_rand random{1};
};
} // namespace

static const std::vector<std::string> parts = {
    "coal_hopper",
    "reactor_fuel_rod",
    "fluid_tank_medium",
    "fluid_tank_pressure",
    "weapon_drum",
    "weapon_belt",
    "weapon_shell_loader",
    "weapon_cannon_battle",
    "weapon_rocket_launcher",
    "inventory_small",
    "inventory_large",
    "inventory_equipment_coal",
    "inventory_equipment_shell_l_he",
    "inventory_equipment_shell_m_ap",
    "inventory_equipment_shell_xs_k",
};

TEST_F(fortune_slow, buying_using_and_returning_vehicles_earns_nothing)
{
    const c_tile_inventory stock_before = stock;
    const int32_t money_before = scene.game_data->currency;
    const auto expect_no_gain = [&]
    {
        EXPECT_LE(scene.game_data->currency, money_before);
        EXPECT_LE(stock.coal, stock_before.coal);
        EXPECT_LE(stock.uranium, stock_before.uranium);
        EXPECT_LE(stock.diesel + stock.jet_fuel, stock_before.diesel + stock_before.jet_fuel + 0.01f);
    };

    const uint32_t unused = buy(parts);
    EXPECT_LT(scene.game_data->currency, money_before - 10000);
    EXPECT_LT(stock.uranium, stock_before.uranium);
    give_back(unused);
    EXPECT_EQ(scene.game_data->currency, money_before);
    EXPECT_EQ(stock.coal, stock_before.coal);
    EXPECT_EQ(stock.uranium, stock_before.uranium);

    for (uint32_t seed = 1; seed <= 12 && !HasFailure(); ++seed)
    {
        SCOPED_TRACE(seed);
        random.seed(seed);
        std::vector<std::pair<uint32_t, size_t>> owned;
        for (uint32_t action = 0; action < 40; ++action)
        {
            if (owned.size() < 2 || (owned.size() < 4 && draw(10) == 0))
            {
                std::vector<std::string> chosen(2 + draw(5));
                std::ranges::generate(chosen, [&] { return parts[draw(parts.size())]; });
                owned.emplace_back(buy(chosen), chosen.size());
                continue;
            }
            const auto [id, part_count] = owned[draw(owned.size())];
            if (const uint32_t kind = draw(12); kind == 0)
            {
                give_back(id);
                std::erase(owned, std::pair(id, part_count));
            }
            else if (kind == 1)
            {
                ask<c_client_to_server_request_teleport_vehicle>(id, /*remove*/ false);
                session.run(5);
                EXPECT_TRUE(session.run_until_loaded(id));
            }
            else
                for (uint32_t count = 1 + draw(4); count > 0; --count) // in the same update
                    use(id, part_count);
            session.run(1 + draw(3));
        }
        for (const auto& [id, part_count] : owned)
            give_back(id);
        expect_no_gain();
    }
}

TEST_F(fortune_slow, starting_a_vehicle_as_new_costs_nothing)
{
    const uint32_t id = buy(parts);
    const auto find_hopper = [&]() -> c_vehicle_coal_island&
    {
        return **std::ranges::find_if(scene.local_vehicles->find_vehicle(id)->coal_islands,
                                      [](const auto& store) { return store->has_hopper; });
    };
    constexpr uint32_t gold_ore = 3;
    --find_hopper().amount[c_vehicle_coal_island::coal];
    ++find_hopper().amount[gold_ore];
    const c_tile_inventory stock_before = stock;
    const int32_t money_before = scene.game_data->currency;
    c_vehicle_record& record = *scene.vehicles->find_record(id);
    for (const auto& [is_loaded, is_reset_by_script] :
         {std::pair(true, false), {true, true}, {true, false}, {false, true}, {false, false}, {true, true}})
    {
        const mm_mat4d place = record.transform;
        if (!is_loaded)
        {
            record.transform = make_rigid_transform({0, 0, 20000}, {}); // far from all players
            record.entry->remove_requested = true;
            ASSERT_TRUE(session.run_until([&] { return !record.entry; }, 600));
            session.run(100);
            ASSERT_FALSE(record.entry);
        }
        if (is_reset_by_script)
            session.server.application.simulation->game_logic.script_operators.reset_vehicle_state(
                session.network, session.server.platform.file_system, id);
        else
            ask<c_client_to_server_request_teleport_vehicle>(id, /*remove*/ false);
        session.run(5);
        if (!is_loaded && is_reset_by_script)
            record.transform = place;
        EXPECT_TRUE(session.run_until_loaded(id));
        session.run(100);
        EXPECT_EQ(find_hopper().amount[gold_ore], 1) << "stays aboard";
    }
    EXPECT_EQ(scene.game_data->currency, money_before);
    EXPECT_EQ(stock.coal, stock_before.coal);
    EXPECT_EQ(stock.uranium, stock_before.uranium);
    EXPECT_NEAR(stock.diesel, stock_before.diesel, 0.01f);
    EXPECT_NEAR(stock.jet_fuel, stock_before.jet_fuel, 0.01f);
}

TEST_F(fortune_slow, ammunition_that_an_incomplete_vehicle_got_free_is_not_bought_back)
{
    const uint32_t id = buy(parts);
    c_scene_vehicle& vehicle = *scene.local_vehicles->find_vehicle(id);
    vehicle.is_incomplete = true; // then each load fills it without charging for it
    const int64_t money = scene.game_data->currency + c_vehicle_bill(vehicle).get_price();
    give_back(id);
    EXPECT_EQ(scene.game_data->currency, money);
}

// In a long sequence the players also lose goods, which hides small gains.
TEST_F(fortune_slow, no_few_steps_of_two_players_earn_anything)
{
    for (uint32_t seed = 1; seed <= 200 && !HasFailure(); ++seed)
    {
        SCOPED_TRACE(seed);
        random.seed(seed);
        for (bare_client* const owner : {&client, &accomplice})
            std::ranges::fill(player(owner).character->inventory.slots, c_item_data());
        stock.uranium = draw(6); // often too little to fill a rod
        const fortune before = count_fortune();
        std::vector<std::pair<uint32_t, size_t>> owned(1 + draw(2));
        std::string bought;
        for (auto& [id, part_count] : owned)
        {
            std::vector<std::string> chosen(1 + draw(3));
            std::ranges::generate(chosen, [&] { return parts[draw(parts.size())]; });
            for (const std::string& part : chosen)
                bought += part + " ";
            part_count = chosen.size();
            id = buy(chosen, draw(2) == 0);
            EXPECT_EQ(count_crude_oil(id), 0) << "the refinery would buy it";
        }
        const auto act = [&]
        {
            const auto [id, part_count] = owned[draw(owned.size())];
            for (uint32_t count = draw(4); count > 0; --count) // in the same update
                use(id, part_count);
            return id;
        };
        for (uint32_t step = draw(5); step > 0; --step)
        {
            const uint32_t id = act();
            if (draw(6) == 0)
            {
                ask<c_client_to_server_request_teleport_vehicle>(id, /*remove*/ false);
                session.run(5);
                EXPECT_TRUE(session.run_until_loaded(id));
            }
            session.run(1 + draw(3));
        }
        for (const auto& [id, part_count] : owned)
        {
            if (draw(2) == 0)
                act(); // while the vehicle is being returned
            give_back(id);
        }
        const fortune after = count_fortune();
        EXPECT_LE(after.money, before.money) << bought;
        EXPECT_LE(after.coal, before.coal) << bought;
        EXPECT_LE(after.uranium, before.uranium) << bought;
        EXPECT_LE(after.fuel, before.fuel + 0.01f) << bought;
    }
}

// Fuel stations sell diesel, and the refinery buys crude oil. Hoses move what the tanks hold either way.
TEST_F(fortune_slow, pumping_at_fuel_stations_and_the_refinery_earns_nothing)
{
    session.server.settings.mode.infinite_fuel = false;
    const double jet_fuel_price = 40; // for 10 liters; the cheapest one
    c_vehicle_record* const added = load_vehicle_file(
        scene, session.server.platform.file_system, "data/debris/fuel_station.xml",
        make_rigid_transform(tile.fuel_stations.at(0).position + mm_vec3d{0, 0, 12}, {}), mm_file_root::rom);
    ASSERT_NE(added, nullptr);
    added->is_static = true;
    tile.fuel_stations.push_back({added->get_position(), fluid_oil, /*is_sell*/ true, 1.25f, added->id});
    const auto get_price = [&](uint32_t i) { return 10.0 / tile.fuel_stations[i].price_factor; };
    const auto get_store = [&](uint32_t i) -> c_vehicle_compartment&
    {
        c_vehicle_compartment* largest = nullptr;
        for (const auto& body : scene.local_vehicles->find_vehicle(tile.fuel_stations[i].vehicle_id)->bodies)
            for (const auto& compartment : body->simulation.compartments)
                if (!largest || compartment->capacity > largest->capacity)
                    largest = compartment.get();
        return *largest;
    };
    const auto count_value = [&]
    {
        double value = scene.game_data->currency + stock.diesel * get_price(0) + stock.jet_fuel * jet_fuel_price;
        for (const uint32_t i : {0u, 1u})
        {
            const float* const volumes = get_store(i).contents.vol;
            value += volumes[fluid_diesel] * get_price(0) + volumes[fluid_jet_fuel] * jet_fuel_price +
                     volumes[fluid_oil] * get_price(1);
        }
        return value;
    };
    const auto pump = [&](c_vehicle_fluid_contents& from, c_vehicle_fluid_contents& to, float room)
    {
        const float amount = std::min({from.vol_total, room, 0.5f + static_cast<float>(draw(30))});
        const float share = amount > 0 ? amount / from.vol_total : 0;
        for (uint32_t type = 0; type < fluid_type_count; ++type)
        {
            const float moved = from.vol[type] * share;
            from.vol[type] -= moved;
            to.vol[type] += moved;
        }
        from.update_total();
        to.update_total();
    };

    for (const c_pseudo_data_tile::fuel_station_record& station : tile.fuel_stations)
        EXPECT_TRUE(session.run_until_loaded(station.vehicle_id));
    int32_t spent = 0, earned = 0;
    for (uint32_t seed = 1; seed <= 4 && !HasFailure(); ++seed)
    {
        SCOPED_TRACE(seed);
        random.seed(seed);
        double value = count_value();
        std::vector<uint32_t> owned;
        for (uint32_t action = 0; action < 60; ++action)
        {
            const uint32_t kind = draw(10);
            if (owned.empty() || (kind == 0 && owned.size() < 3))
            {
                owned.push_back(buy({"fluid_tank_medium", "fluid_tank_pressure", "fluid_tank_medium"}));
                continue;
            }
            const uint32_t id = owned[draw(owned.size())];
            if (kind == 1)
            {
                give_back(id);
                std::erase(owned, id);
                continue;
            }
            const int32_t money = scene.game_data->currency;
            std::vector<c_scene_vehicle_component_water*> tanks;
            scene.local_vehicles->find_vehicle(id)->for_each_dynamic_component(
                [&](c_scene_vehicle_component_dynamic_base& component) { tanks.push_back(component.as_water()); });
            c_scene_vehicle_component_water& tank = *tanks[draw(tanks.size())];
            const float room = tank.get_capacity() - tank.contents.vol_total;
            c_vehicle_compartment& store = get_store(draw(2));
            constexpr float output = 5;
            if (kind == 2 && room > output) // from a well
            {
                tank.contents.vol[fluid_oil] += output;
                tank.contents.update_total();
                value += output * get_price(1);
            }
            else if (kind < 6)
                pump(store.contents, tank.contents, room);
            else
                pump(tank.contents, store.contents, store.capacity - store.contents.vol_total);
            session.run(1 + draw(40));
            (scene.game_data->currency > money ? earned : spent) += std::abs(scene.game_data->currency - money);
        }
        for (const uint32_t id : owned)
            give_back(id);
        EXPECT_LE(count_value(), value + 1);
    }
    EXPECT_GT(spent, 100);
    EXPECT_GT(earned, 20);
}

// Anybody can join stations by hoses and leave.
TEST_F(fortune_slow, fuel_that_flows_from_one_station_to_another_costs_nothing)
{
    session.server.settings.mode.infinite_fuel = false;
    const auto add_station = [&](const char* file, uint32_t fluid, bool is_sell, float price_factor)
    {
        const auto index = static_cast<double>(tile.fuel_stations.size());
        c_vehicle_record* const added = load_vehicle_file(
            scene, session.server.platform.file_system, file,
            make_rigid_transform(tile.fuel_stations.at(0).position + mm_vec3d{0, 0, 8 * index}, {}), mm_file_root::rom);
        added->is_static = true;
        tile.fuel_stations.push_back({added->get_position(), fluid, is_sell, price_factor, added->id});
        EXPECT_TRUE(session.run_until_loaded(added->id));
        return added->id;
    };
    const uint32_t diesel = tile.fuel_stations.at(0).vehicle_id;
    ASSERT_TRUE(session.run_until_loaded(diesel));
    const uint32_t jet_fuel = add_station("data/debris/fuel_station_2.xml", fluid_jet_fuel, false, 0.25f);
    const uint32_t crude_oil = add_station("data/debris/fuel_station.xml", fluid_oil, true, 1.25f);
    session.run(300);

    constexpr mm_vec3i seaside = {-3, 2, 1}, dockside = {3, 6, 0}, low_dockside = {3, 2, 0};
    const struct
    {
        const char* name;
        uint32_t from_a, to_a;
        mm_vec3i anchor_a;
        uint32_t from_b, to_b;
        mm_vec3i anchor_b;
    } trials[] = {
        {"a circle", diesel, jet_fuel, seaside, jet_fuel, diesel, seaside},
        {"both fuels into the crude oil", diesel, crude_oil, seaside, jet_fuel, crude_oil, low_dockside},
    };
    for (const auto& trial : trials)
    {
        SCOPED_TRACE(trial.name);
        scene.ropes->add_pending_rope(trial.from_a, dockside, trial.to_a, trial.anchor_a, e_rope_type::hose, 30);
        scene.ropes->add_pending_rope(trial.from_b, dockside, trial.to_b, trial.anchor_b, e_rope_type::hose, 30);
        session.run(600); // the hoses and pipes fill
        EXPECT_EQ(scene.ropes->active.size(), 2u);
        const int32_t money = scene.game_data->currency;
        session.run(1800);
        EXPECT_NEAR(scene.game_data->currency, money, 5);
        while (!scene.ropes->active.empty())
            scene.ropes->destroy_rope(*scene.physics, *scene.ropes->active[0]);
    }
}

// Diesel and jet fuel become crude oil when they are mixed.
TEST_F(fortune_slow, no_fuel_is_cheaper_than_the_crude_oil_that_it_becomes)
{
    double cheapest[fluid_type_count], best_sale = 0;
    std::ranges::fill(cheapest, 1e9);
    for (const c_pseudo_data_tile* const other : scene.tiles->tiles)
        for (const c_pseudo_data_tile::fuel_station_record& station : other->fuel_stations)
        {
            const double price = 1 / station.price_factor;
            if (station.is_sell)
                best_sale = std::max(best_sale, price);
            else
                cheapest[station.fluid_type] = std::min(cheapest[station.fluid_type], price);
        }
    EXPECT_GT(best_sale, 0);
    EXPECT_GE(cheapest[fluid_diesel] + cheapest[fluid_jet_fuel], 2 * best_sale);
}

TEST_F(fortune_slow, goods_that_the_player_does_not_have_are_neither_loaded_nor_refunded)
{
    const int32_t money = scene.game_data->currency;
    const c_tile_inventory stock_before = stock;
    const std::vector<std::string> loaded = {"coal_hopper",
                                             "weapon_drum",
                                             "weapon_belt",
                                             "weapon_shell_loader",
                                             "inventory_equipment_coal",
                                             "inventory_equipment_shell_l_he"};
    const uint32_t id = buy(loaded, /*is_full*/ false);
    for (int32_t part = 0; part < static_cast<int32_t>(loaded.size()); ++part)
        for (const auto& [goods, uses] : {std::pair(c_item_data::inventory_equipment_coal, 0),
                                          {c_item_data::inventory_equipment_coal, 11},
                                          {c_item_data::inventory_equipment_shell_l_he, 1},
                                          {c_item_data::inventory_equipment_shell_xs_k, 50}})
        {
            const c_component_address address = {id, 0, get_voxel(part)};
            const c_item_data claimed = {.item = goods, .uses = uses};
            ask<c_client_to_server_request_load_coal>(address, 2, claimed, false);
            ask<c_client_to_server_request_reload_ammo_belt>(address, 2, claimed, false);
            ask<c_client_to_server_request_use_vehicle_inventory>(2, address, claimed);
            session.run(3);
            EXPECT_EQ(player().character->inventory.slots[2].item, c_item_data::inventory_none);
        }
    give_back(id);
    EXPECT_LE(scene.game_data->currency, money);
    EXPECT_LE(stock.coal, stock_before.coal);
    EXPECT_LE(stock.uranium, stock_before.uranium);
}
