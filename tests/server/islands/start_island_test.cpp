// What players find on the start island: a free place to arrive, solid ground, workbenches and fuel.
#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/rigid_transform.h"
#include "game/game_logic.h"
#include "game_states/simulation/simulation_state.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "physics/collision_groups.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/arrival.h"
#include "scene/harm.h"
#include "serialisation/game_data.h"
#include "support/run_until.h"
#include "support/sample_file.h"
#include "support/simulated/simulated_session.h"
#include "support/turned.h"
#include "support/vehicle_rig.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/machinery/water.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

namespace
{
struct start_island_slow : testing::Test
{
    start_island_slow()
    {
        EXPECT_TRUE(poll_until([&] { return server.tiles->find_simulating_definition({}) != nullptr; },
                               [&] { session.run(1); }));
    }

    simulated_machine& enter(uint64_t account)
    {
        simulated_machine& client = session.start_client(account);
        c_scene& scene = *client.application.scene;
        EXPECT_TRUE(poll_until(
            [&]
            {
                scene.is_local_appearance_ready = true; // skips the character editor
                return scene.get_local_character() && client.application.get_game_state() == e_game_state::simulation;
            },
            [&] { session.run(1); }));
        session.run(60);
        return client;
    }
    static c_scene_object_character& own(simulated_machine& client)
    {
        return *client.application.scene->get_local_character();
    }

    // Everybody stands on the ground of the yard, beside the others, and looks at a workbench.
    void expect_good_places(const std::vector<simulated_machine*>& players) const
    {
        for (simulated_machine* const player : players)
        {
            const c_scene_object_character& character = own(*player);
            const mm_vec3d position = character.get_position();
            EXPECT_TRUE(character.is_grounded);
            EXPECT_NEAR(position.y, 2.8, 0.1);
            EXPECT_LT(vec3d_distance(position, server.tiles->spawn_position), 5);
            EXPECT_NEAR(character.look_yaw, find_arrival_yaw(server, position).value(), 0.1);
            for (const std::unique_ptr<c_pseudo_object>& other : server.dynamics->objects)
            {
                if (other->type == e_dynamic_object_type::character && other->id != character.record->id)
                {
                    EXPECT_GT(vec3d_distance(other->get_position(), position), 1.5);
                }
            }
        }
    }

    // Joins a car on the dock to the fuel station by a hose. Returns the diesel in its tank.
    const float& refuel_car()
    {
        constexpr mm_vec3i station_anchor = {3, 6, 0}, car_tank = {0, 0, -1};
        const uint32_t station = server.tiles->find_tile_at({})->fuel_stations.at(0).vehicle_id;
        EXPECT_TRUE(session.run_until_loaded(station));
        const auto car = vehicle_design()
                             .add("fluid_tank_medium", car_tank, R"(fill_fraction="0")")
                             .turn("1,0,0,0,0,-1,0,1,0")
                             .add("rope_hook_fluid", {})
                             .turn("1,0,0,0,0,1,0,-1,0");
        mm_vec3d place = server.vehicles->find_record(station)->get_position() + mm_vec3d{4, 0, 0};
        place.y = 2.08 + 1.2; // above the dock
        const uint32_t id =
            session.place_vehicle(make_rigid_transform(place, {}), vehicle_design(car).make_static().to_xml());
        EXPECT_TRUE(session.run_until_loaded(id));
        server.ropes->add_pending_rope(station, station_anchor, id, {}, e_rope_type::hose, 10);
        return get_component<c_scene_vehicle_component_water>(*server.local_vehicles->find_vehicle(id), car_tank)
            .contents.vol[fluid_diesel];
    }

    simulated_session session{60, 1, e_test_world::islands};
    c_scene& server = *session.server.application.scene;
};
} // namespace

TEST_F(start_island_slow, players_appear_beside_each_other_and_face_a_workbench)
{
    simulated_machine& ada = enter(10);
    simulated_machine& departed = enter(11);
    session.stop_client(departed);
    simulated_machine& bob = enter(12);
    expect_good_places({&ada, &bob});

    bob.ask<c_client_to_server_request_teleport>(mm_vec3d{40, 4, 30});
    ASSERT_TRUE(session.run_until([&] { return own(bob).get_position().x > 30; }, 600));
    bob.application.simulation->player_camera.yaw = 1;
    bob.ask<c_client_to_server_request_respawn_player>();
    ASSERT_TRUE(session.run_until([&] { return own(bob).get_position().x < 10; }, 600));
    session.run(300);
    expect_good_places({&ada, &bob});
}

// The server goes on receiving where a player was until their client has loaded the world around the destination.
TEST_F(start_island_slow, players_who_arrive_together_get_places_beside_each_other)
{
    const std::vector<simulated_machine*> crew = {&enter(10), &enter(11), &enter(12)};
    const auto respawn = [](simulated_machine& player) { player.ask<c_client_to_server_request_respawn_player>(); };
    const auto travel = [&](simulated_machine& player)
    { player.ask<c_client_to_server_request_fast_travel>(server.tiles->spawn_position, false); };
    for (const std::function<void(simulated_machine&)>& arrive :
         {std::function<void(simulated_machine&)>(respawn), std::function<void(simulated_machine&)>(travel)})
    {
        for (simulated_machine* const player : crew)
            player->ask<c_client_to_server_request_teleport>(mm_vec3d{40, 4, 30});
        ASSERT_TRUE(session.run_until([&] { return own(*crew.back()).get_position().x > 30; }, 600));
        session.run(60);
        for (simulated_machine* const player : crew)
        {
            arrive(*player);
            session.run(player == crew[1] ? 10 : 0);
        }
        session.run(600);
        expect_good_places(crew);
    }
}

TEST_F(start_island_slow, nobody_arrives_where_a_builder_shuts_everybody_in)
{
    constexpr int32_t inner = 6, outer = 8, height = 9; // voxels from the marker
    const vehicle_design box = vehicle_design().shell({-outer, 0, -outer}, {outer, height, outer});
    const std::array<std::pair<mm_vec3i, mm_vec3i>, 4> walls = {{
        {{-outer, 0, inner}, {outer, height, outer}},
        {{-outer, 0, -outer}, {outer, height, -inner}},
        {{inner, 0, 1 - inner}, {outer, height, inner - 1}},
        {{-outer, 0, 1 - inner}, {-inner, height, inner - 1}},
    }};
    vehicle_design loose_walls;
    std::vector<vehicle_design> separate_walls;
    for (const auto& [min, max] : walls)
    {
        (separate_walls.empty() ? loose_walls : loose_walls.next_body()).fill(min, max);
        separate_walls.push_back(vehicle_design().fill(min, max));
    }

    const mm_vec3d& marker = server.tiles->spawn_position;
    const auto expect_free = [&](simulated_machine& player)
    {
        const mm_vec3d offset = own(player).get_position() - marker;
        EXPECT_GT(std::max(std::abs(offset.x), std::abs(offset.z)), (outer + 1.3) * 0.25);
        EXPECT_LT(vec3d_length(offset), 6);
        EXPECT_TRUE(own(player).is_grounded);
    };
    uint64_t account = 10;
    for (const std::vector<vehicle_design>& trap : {std::vector{box}, {loose_walls}, separate_walls})
    {
        SCOPED_TRACE(account);
        simulated_machine& ada = enter(++account);
        std::vector<uint32_t> ids;
        for (const vehicle_design& design : trap)
            ids.push_back(
                session.place_vehicle(make_rigid_transform(marker + mm_vec3d{0, -0.6, 0}, {}), design.to_xml()));
        for (const uint32_t id : ids)
            ASSERT_TRUE(session.run_until_loaded(id));
        session.run(60);

        simulated_machine& bob = enter(++account);
        expect_free(bob);
        ada.ask<c_client_to_server_request_respawn_player>();
        session.run(300);
        expect_free(ada);

        session.stop_client(ada);
        session.stop_client(bob);
        const auto is_loaded = [&](uint32_t id) { return server.local_vehicles->find_vehicle(id) != nullptr; };
        ASSERT_TRUE(session.run_until([&] { return std::ranges::none_of(ids, is_loaded); }, 6000));
        simulated_machine& first = enter(++account);
        EXPECT_TRUE(std::ranges::all_of(ids, is_loaded));
        expect_free(first);
        session.stop_client(first);
        for (const uint32_t id : ids)
            server.vehicles->find_record(id)->remove_requested = true;
        session.run(60);
    }
}

TEST_F(start_island_slow, nobody_arrives_where_radiation_fire_or_a_rotor_harms_them)
{
    const auto is_harmful = [&](const mm_vec3d& position)
    {
        get_game_settings() = session.server.settings; // the clients' are in place
        return is_harmful_place(server, position);
    };
    const mm_vec3d& marker = server.tiles->spawn_position;
    const auto radiate = [&](float strength) { return server.env_data->add_point_entry(marker, strength); };
    const mm_shared_ptr<c_scene_fire_source> fire = server.env_data->create_fire_effect(/*size*/ 4);
    const struct
    {
        const char* name;
        float radiation, fire, rotor;
        double max_distance;
    } hazards[] = {
        {"dry fuel rods", 1, 0, 0, 20},
        {"melted fuel rods", 10, 0, 0, 150},
        {"a fire", 0, 1, 0, 10},
        {"a rotor", 0, 0, 20, 10},
    };
    uint64_t account = 20;
    for (const auto& hazard : hazards)
    {
        SCOPED_TRACE(hazard.name);
        fire->magnitude = 0;
        simulated_machine& ada = enter(++account);
        simulated_machine& bob = enter(++account);
        session.server.settings.difficulty.player_damage = true;
        session.stop_client(bob); // leaves the character at the marker

        std::vector<mm_shared_ptr<c_scene_radiation_source>> rods;
        for (uint32_t i = 0; hazard.radiation > 0 && i < 20; ++i)
            rods.push_back(radiate(hazard.radiation));
        fire->position = marker;
        fire->magnitude = hazard.fire;
        mm_physics_scene_object_compound_shape* const rotor = server.physics->create_compound_shape(
            marker + mm_vec3d{0, 1, 0}, 10, collision::rotor, collision::fixed, false, true);
        rotor->add_child_box({}, 3, 0.05f, 0.25f);
        server.physics->set_gravity(0, rotor);
        server.physics->set_angular_velocity(rotor, {0, hazard.rotor, 0});
        session.run(2);
        EXPECT_TRUE(is_harmful(marker));
        ada.ask<c_client_to_server_request_respawn_player>();
        session.run(300);
        simulated_machine& returning = enter(account);
        simulated_machine& newcomer = enter(++account);
        for (simulated_machine* const player : {&ada, &returning, &newcomer})
        {
            const mm_vec3d position = own(*player).get_position();
            EXPECT_FALSE(is_harmful(position)) << position.x << ' ' << position.y << ' ' << position.z;
            EXPECT_LT(vec3d_distance(position, marker), hazard.max_distance);
            EXPECT_TRUE(own(*player).is_grounded);
            session.stop_client(*player);
        }
        server.physics->destroy_compound_shape(rotor);
    }
}

TEST_F(start_island_slow, ground_slopes_down_to_the_sea_floor)
{
    constexpr double step = 10, max_drop = 12;
    for (const mm_vec3d& direction : {mm_vec3d{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}, {0.7, 0, 0.7}})
    {
        double previous = 0;
        for (double distance = 0; distance < 490; distance += step)
        {
            const mm_vec3d at = direction * distance;
            mm_ring_queue<mm_raycast_hit> hits;
            ASSERT_TRUE(server.physics->raycast_all_solid({at + mm_vec3d{0, 100, 0}, at - mm_vec3d{0, 400, 0}}, hits));
            const double height = hits[0].point.y;
            if (distance > 60)
            {
                EXPECT_LT(std::abs(height - previous), max_drop) << at.x << " " << at.z;
            }
            previous = height;
        }
        EXPECT_LT(previous, -20);
    }
}

TEST_F(start_island_slow, builders_return_to_the_ground_beside_their_workbench)
{
    simulated_machine& ada = enter(10);
    server.tiles->find_tile_at({})->is_purchased = true;
    session.network.joined_peers.back()->is_admin = true;
    const mm_ring_queue<c_tile_edit_grid_info>& benches = server.tiles->find_tile_at({})->workbenches;
    ASSERT_EQ(benches.size(), 2u);
    for (const c_tile_edit_grid_info& bench : benches)
    {
        const uint32_t id = session.place_vehicle(bench.grid_transform, vehicle_design().add("01_block", {}).to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        c_vehicle_record& record = *server.vehicles->find_record(id);
        record.edit_grid_id = bench.grid_id;
        const mm_vec3d& place = bench.grid_transform.columns[3].xyz;
        record.edit_grid_position = place - mm_vec3d{1.75, 0, 0}; // where an older version had it
        mat4d_get_translation(record.initial_transform) = record.edit_grid_position;
        ada.ask<c_client_to_server_request_teleport>(mm_vec3d{60, 4, 40});
        ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().x > 50; }, 600));
        ada.ask<c_client_to_server_request_teleport_vehicle>(id, /*despawn*/ false);
        ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().x < 50; }, 600));
        EXPECT_EQ(record.get_position(), place);
        session.run(300);
        const mm_vec3d& terminal = bench.workbench_transform.columns[3].xyz;
        EXPECT_LT(vec3d_distance(own(ada).get_position(), terminal), 3) << bench.grid_id.c_str();
        EXPECT_TRUE(own(ada).is_grounded);
        EXPECT_EQ(own(ada).submersion, 0);
    }
}

TEST_F(start_island_slow, boats_stay_in_the_berth_while_their_owner_is_away)
{
    enter(10);
    const c_tile_edit_grid_info& berth = server.tiles->find_tile_at({})->workbenches[0];
    const uint32_t id = session.place_vehicle(berth.grid_transform, read_sample("speedboat"));
    ASSERT_TRUE(session.run_until_loaded(id));
    const mm_vec3d& place =
        server.local_vehicles->find_vehicle(id)->bodies[0]->physics_object->transform.columns[3].xyz;
    const mm_vec3d start = place;
    session.run(2 * 60 * ticks_per_second);
    EXPECT_LT(std::hypot(place.x - start.x, place.z - start.z), 1);
}

TEST_F(start_island_slow, ships_take_fuel_from_the_station_on_the_dock)
{
    using tank = c_scene_vehicle_component_water;
    constexpr uint32_t diesel = 1;
    constexpr mm_vec3i station_anchor = {-3, 2, 1}, ship_tank = {0, 0, -3}, pump = {0, 0, -1};
    session.server.settings.mode.infinite_fuel = session.server.settings.mode.infinite_batteries = false;
    const auto money = server.game_data->currency;
    enter(10);
    const uint32_t station = server.tiles->find_tile_at({})->fuel_stations.at(0).vehicle_id;
    ASSERT_TRUE(session.run_until_loaded(station));
    session.run(600);
    EXPECT_EQ(server.game_data->currency, money) << "nobody pays for what a new station has in its pipes";
    const auto ship = vehicle_design()
                          .add("fluid_tank_medium", ship_tank, R"(fill_fraction="0")")
                          .turn("1,0,0,0,0,-1,0,1,0")
                          .add("fluid_pump", pump)
                          .turn(turned::back)
                          .add("rope_hook_fluid", {})
                          .turn("1,0,0,0,0,1,0,-1,0")
                          .add("battery_small", {-1, 0, -1})
                          .link({-1, 0, -1}, pump, e_logic_node_type::electric);
    const uint32_t id =
        session.place_vehicle(make_rigid_transform({-8, 3, -46}, {}), vehicle_design(ship).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    server.ropes->add_pending_rope(station, station_anchor, id, {}, e_rope_type::hose, 10);
    session.run(2);
    ASSERT_EQ(server.ropes->active.size(), 1u);
    c_scene_vehicle& vehicle = *server.local_vehicles->find_vehicle(id);
    EXPECT_TRUE(session.run_until(
        [&]
        {
            vehicle_rig::set_input(vehicle, pump, true);
            return get_component<tank>(vehicle, ship_tank).contents.vol[diesel] > 5;
        },
        1500));
}

TEST_F(start_island_slow, cars_on_the_dock_take_fuel_without_a_pump)
{
    session.server.settings.mode.infinite_fuel = false;
    enter(10);
    const float& fuel = refuel_car();
    EXPECT_TRUE(session.run_until([&] { return fuel > 5; }, 1500)) << fuel;
    ASSERT_EQ(server.ropes->active.size(), 1u);
}

// Players went on taking fuel without money, and the station took the next pay.
TEST_F(start_island_slow, fuel_stations_sell_only_what_the_money_pays_for)
{
    c_game_mode_settings& rules = session.server.settings.mode;
    rules.infinite_fuel = rules.infinite_money = false;
    enter(10);
    const float& fuel = refuel_car();
    const c_pseudo_data_tile::fuel_station_record& station = server.tiles->find_tile_at({})->fuel_stations.at(0);
    const auto shows_why = [&]
    {
        const mm_string& sign = server.vehicles->find_record(station.vehicle_id)->custom_tooltip;
        return sign.view().find("There isn't enough money") != std::string_view::npos;
    };
    int32_t& money = server.game_data->currency;
    constexpr int32_t pay = 10;
    for (uint32_t payday = 1; payday <= 2; ++payday)
    {
        EXPECT_FALSE(shows_why());
        money = pay;
        ASSERT_TRUE(session.run_until([&] { return money == 0; }, 1500)) << money;
        session.run(300); // the pipes and the hose run dry
        EXPECT_TRUE(shows_why());
        const float bought = fuel;
        session.run(600);
        EXPECT_NEAR(fuel, bought, 0.1f);
        constexpr float surplus = 6; // with which a new station fills its pipes
        EXPECT_LT(fuel, static_cast<float>(payday) * pay * 0.1f * station.price_factor + surplus);
        money = pay;
        session.run(30);
        EXPECT_GE(money, pay - 2) << "for what was taken before";
    }

    for (bool* const rule : {&rules.infinite_money, &rules.infinite_fuel})
    {
        *rule = true;
        money = 0;
        const float before = fuel;
        EXPECT_TRUE(session.run_until([&] { return fuel > before + 3; }, 1500)) << fuel;
        EXPECT_EQ(money, 0);
        EXPECT_FALSE(shows_why());
        *rule = false;
    }
}

TEST_F(start_island_slow, fuel_station_shows_the_price_that_the_rules_leave)
{
    enter(10);
    const uint32_t id = server.tiles->find_tile_at({})->fuel_stations.at(0).vehicle_id;
    ASSERT_TRUE(session.run_until_loaded(id));
    for (const bool is_free : {true, false, true})
    {
        session.server.settings.mode.infinite_fuel = is_free;
        session.run(5);
        for (const mm_string& sign :
             {server.local_vehicles->find_entry(id)->custom_tooltip, server.vehicles->find_record(id)->custom_tooltip})
            EXPECT_EQ(sign.view().find("$0.00") != std::string_view::npos, is_free) << sign.c_str();
    }
}

TEST_F(start_island_slow, fuel_station_names_a_hose_only_while_one_lies_nearby)
{
    enter(10);
    const c_pseudo_data_tile::fuel_station_record& station = server.tiles->find_tile_at({})->fuel_stations.at(0);
    ASSERT_TRUE(session.run_until_loaded(station.vehicle_id));
    const auto shows = [&](const char* text)
    {
        const mm_string& sign = server.vehicles->find_record(station.vehicle_id)->custom_tooltip;
        return session.run_until([&] { return sign.view().find(text) != std::string_view::npos; }, 100);
    };
    EXPECT_TRUE(shows("a hose from an equipment locker"));
    c_pseudo_object* const hose = server.dynamics->spawn_object(
        make_rigid_transform(station.position + mm_vec3d{2, 1, 1}, {}), e_dynamic_object_type::item);
    hose->item.item = c_item_data::inventory_equipment_hose;
    EXPECT_TRUE(shows("the hose that lies nearby"));
    hose->mark_for_removal();
    EXPECT_TRUE(shows("a hose from an equipment locker"));
}

TEST_F(start_island_slow, fuel_stations_remove_what_they_do_not_trade)
{
    session.server.settings.mode.infinite_fuel = false;
    enter(10);
    c_pseudo_data_tile::fuel_station_record& station = server.tiles->find_tile_at({})->fuel_stations.at(0);
    ASSERT_TRUE(session.run_until_loaded(station.vehicle_id));
    c_vehicle_compartment* tank = nullptr;
    for (const auto& room : server.local_vehicles->find_vehicle(station.vehicle_id)->bodies[0]->simulation.compartments)
        tank = !tank || room->capacity > tank->capacity ? room.get() : tank;
    ASSERT_TRUE(tank);
    for (const bool is_sell : {true, false})
    {
        SCOPED_TRACE(is_sell ? "buys crude oil" : "sells diesel");
        station.is_sell = is_sell;
        station.fluid_type = is_sell ? fluid_oil : fluid_diesel;
        const float* const volumes = tank->contents.vol;
        tank->contents.clear();
        tank->contents.vol[fluid_sea_water] = tank->capacity - 1;
        tank->contents.vol[station.fluid_type] = 1;
        tank->contents.update_total();
        const int32_t money = server.game_data->currency;
        session.run(30);
        EXPECT_LT(volumes[fluid_sea_water], 0.2f);
        const int32_t earned = server.game_data->currency - money;
        EXPECT_TRUE(is_sell ? earned > 0 && earned < 10 : earned < 0) << earned; // for the crude oil alone
    }
}

TEST_F(start_island_slow, nobody_pays_for_what_a_station_with_a_hole_loses)
{
    session.server.settings.mode.infinite_fuel = false;
    enter(10);
    const uint32_t id = server.tiles->find_tile_at({})->fuel_stations.at(0).vehicle_id;
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(60);
    c_scene_vehicle_body& station = *server.local_vehicles->find_vehicle(id)->bodies[0];
    const auto get_volume = [&]
    {
        float volume = 0;
        for (const auto& tank : station.simulation.compartments)
            volume = std::max(volume, tank->contents.vol_total);
        return volume;
    };
    const float full = get_volume();
    const auto money = server.game_data->currency;
    const auto shows_leak = [&]
    { return server.vehicles->find_record(id)->custom_tooltip.view().find("Leaks") != std::string_view::npos; };
    EXPECT_FALSE(shows_leak());
    station.apply_impact_damage({}, 1e6f, 4);
    ASSERT_FALSE(station.breaches.get().empty());
    EXPECT_TRUE(session.run_until([&] { return get_volume() < 0.8f * full; }, 20000)) << get_volume() << " of " << full;
    EXPECT_EQ(server.game_data->currency, money);
    EXPECT_TRUE(shows_leak());

    station.repair_area({}, c_scene_vehicle_component_base::max_damage, 4);
    session.run(60);
    EXPECT_TRUE(station.breaches.get().empty());
    EXPECT_FALSE(shows_leak());
    EXPECT_GT(get_volume(), 0.9f * full);
    EXPECT_EQ(server.game_data->currency, money);
}
