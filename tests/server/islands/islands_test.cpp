#include "game/game_logic.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/vehicle_events.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/logic_objects.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "support/run_until.h"
#include "support/session_in_memory.h"
#include "support/simulated/simulated_session.h"
#include "tiles/map_data.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

TEST(island_purchase, needs_money_or_the_right_to_change_the_rules)
{
    session_in_memory server;
    c_scene& scene = server.session.scene;
    mm_network_peer& player = server.join(1, {});
    scene.tiles->activate_tile({3, -2}, server.network);
    c_pseudo_data_tile& tile = *scene.tiles->find_tile_at_index({3, -2});
    tile.purchase_cost = 100;
    scene.game_data->currency = 100;
    server.ask<c_client_to_server_request_purchase_island>(player, 3, -2, false); // not for sale

    tile.is_purchasable = true;
    scene.game_data->currency = 99;
    server.ask<c_client_to_server_request_purchase_island>(player, 3, -2, true);
    server.ask<c_client_to_server_request_purchase_islands_all>(player);
    EXPECT_TRUE(take<c_server_to_client_event_purchase_island>(player).empty());

    scene.game_data->currency = 100;
    for (int attempt = 0; attempt < 2; ++attempt)
        server.ask<c_client_to_server_request_purchase_island>(player, 3, -2, false);
    auto purchases = take<c_server_to_client_event_purchase_island>(player);
    auto balances = take<c_server_to_client_event_set_currency>(player);
    ASSERT_EQ(purchases.size(), 1u);
    ASSERT_EQ(balances.size(), 1u);
    EXPECT_EQ(purchases[0].fields(), std::tuple(3, -2));
    EXPECT_EQ(balances[0].fields(), std::tuple(0, 5));

    tile.is_purchased = false;
    player.is_admin = true;
    server.ask<c_client_to_server_request_purchase_islands_all>(player);
    EXPECT_TRUE(tile.is_purchased);
    EXPECT_EQ(scene.tiles->purchased_tiles.size(), 1u);
}

TEST(islands_slow, clients_share_the_start_island_and_a_save_keeps_it)
{
    simulated_session session(60, 1, e_test_world::islands);
    const auto get_island = [](simulated_machine& machine)
    { return machine.application.scene->tiles->find_simulating_definition({}); };
    const auto is_door_open = [&](simulated_machine& machine)
    { return get_island(machine) && get_island(machine)->door_logic[0].pos_factor == 1; };
    const auto wait_for = [&](auto is_reached) { return poll_until(is_reached, [&] { session.run(1); }); };

    simulated_machine& first = session.start_client(10);
    const bare_client& observer = session.join(11);
    ASSERT_TRUE(wait_for([&] { return get_island(first) != nullptr; }));
    const c_scene& on_server = *session.server.application.scene;
    const c_scene& on_client = *first.application.scene;
    EXPECT_EQ(on_client.trees->cells.size(), on_server.trees->cells.size());
    EXPECT_EQ(on_client.tiles->islands, on_server.tiles->islands);
    EXPECT_EQ(on_client.map_data->find_map_tile({})->island.fast_travel_points.at(0), on_server.tiles->spawn_position);

    const auto button = static_cast<int32_t>(get_island(first)->find_object_by_id("door_button")->object_index);
    first.application.request_game_state(e_game_state::spawning);
    first.ask<c_client_to_server_request_use_interactable>(button, true);
    const c_scene_object_logic_two_pos& door = get_island(first)->door_logic[0];
    ASSERT_TRUE(session.run_until([&] { return door.pos_factor > 0; }, 200));
    const float start = door.pos_factor;
    const uint32_t start_tick = first.network->network_tick;
    session.run(10);
    EXPECT_EQ(first.application.get_game_state(), e_game_state::spawning);
    EXPECT_NEAR((door.pos_factor - start) * static_cast<float>(door.anim_duration),
                first.network->network_tick - start_tick, 0.01)
        << "tiles run once per tick, also while the player spawns";
    ASSERT_TRUE(session.run_until([&] { return is_door_open(first) && is_door_open(session.server); }, 200));
    simulated_machine& second = session.start_client(12);
    ASSERT_TRUE(wait_for([&] { return get_island(second) != nullptr; }));
    EXPECT_TRUE(is_door_open(second));
    EXPECT_TRUE(observer.get_events<c_server_to_client_event_sync_fire_magnitude>().empty());

    const uint32_t station = on_server.tiles->find_tile_at({})->fuel_stations.at(0).vehicle_id;
    ASSERT_TRUE(wait_for([&] { return on_server.local_vehicles->find_vehicle(station) != nullptr; }));
    on_server.game_data->currency = 100;
    for (const auto& tank : on_server.local_vehicles->find_vehicle(station)->bodies[0]->simulation.compartments)
        tank->contents.clear(); // the station refills it
    EXPECT_TRUE(session.run_until(
        [&] { return !observer.get_events<c_server_to_client_event_purchase_fuel_from_vehicle>().empty(); }, 100));

    session.server.application.post_game_to_logic_save_scene();
    mm_file_system& files = session.server.platform.file_system;
    EXPECT_TRUE(wait_for([&] { return files.user_file_exists("saves/autosave_server/tiles/tile_0000_0000.bin"); }));
}

// Positions far outside the world, a flood of state requests for a tile that nobody loaded, and the use of an object on
// a tile that is still loading.
TEST(islands_slow, hostile_client_does_not_disturb_the_islands)
{
    simulated_session session(60, 1, e_test_world::islands);
    const c_tile_streaming_manager& tiles = *session.server.application.scene->tiles;
    session.join(10);
    ASSERT_TRUE(session.run_until([&] { return tiles.find_simulating_definition({}) != nullptr; }));
    bare_client& hostile = session.join(11);
    const uint32_t tile_count = tiles.tiles.size();
    const auto report = [&](const mm_vec3d& position)
    {
        record_sender<c_client_to_server_request_set_authoritative_transform>()(hostile.requests(), position, position,
                                                                                0, 0);
        record_sender<c_client_to_server_request_use_interactable>()(hostile.requests(), 1, true);
    };
    for (const mm_vec3d& position : {mm_vec3d{1e300, 0, 0}, mm_vec3d{127600, 0, 0}, mm_vec3d{0, 0, -5e8}})
    {
        for (int update = 0; update < 30; ++update)
        {
            report(position);
            c_request_list& flood = hostile.requests();
            for (int i = 0; i < 1000; ++i)
                record_sender<c_client_to_server_request_update_tile_state>()(flood, 90, 90);
            session.run(1);
            ASSERT_NE(tiles.find_simulating_definition({}), nullptr);
        }
    }
    EXPECT_LE(tiles.tiles.size(), tile_count + 3 * 25); // at most a block of tiles around each position
    EXPECT_TRUE(tiles.active_tiles.size() <= 2 * 25);
}
