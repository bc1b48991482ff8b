#include "foundation/io/state_file.h"
#include "foundation/math/rigid_transform.h"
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
#include "server/addons/script_session.h"
#include "server/islands/island_for_sale.h"
#include "server/vehicle_texts.h"
#include "support/captured_log.h"
#include "support/full_disk.h"
#include "support/run_until.h"
#include "support/session_in_memory.h"
#include "support/simulated/simulated_session.h"
#include "support/test_folder.h"
#include "tiles/map_data.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

#include <filesystem>
#include <fstream>
#include <malloc.h>

namespace
{

// Returns the events that are queued for the peer, as they go over the wire.
std::string get_wire_bytes(mm_network_peer& peer)
{
    mm_buffer bytes;
    bytes.resize(1 << 16);
    mm_byte_stream stream(bytes, true);
    serialize_event_list(*peer.get_events(), stream);
    return {reinterpret_cast<const char*>(bytes.data), stream.bytes_used()};
}

// Serves a world with one island, whose file holds the given objects.
struct island_file
{
    island_file(const std::string& attributes, const std::string& objects)
    {
        std::filesystem::current_path(folder.path);
        std::filesystem::create_directories("rom/data/tiles");
        std::ofstream("rom/data/tiles/island12.xml")
            << "<definition is_island=\"true\" " << attributes << ">" << objects << "</definition>";
    }
    ~island_file() { std::filesystem::current_path(previous); }

    const std::filesystem::path previous = std::filesystem::current_path();
    const test_folder folder;
};

// A server with a player who is moved by the test.
struct island_session
{
    explicit island_session(uint64_t account = 10) : visitor(&session.join(account)) {}

    c_pseudo_data_tile& get_home() const { return *scene.tiles->find_tile_at({}); }
    void fly_to(const mm_vec3d& position, e_tile_state awaited_at_home)
    {
        send_record<c_client_to_server_request_set_authoritative_transform>(visitor->requests(), position, position, 0u,
                                                                            0u);
        ASSERT_TRUE(session.run_until([&] { return get_home().state == awaited_at_home; }, 1000));
    }
    void leave_home() { fly_to({5000, 10, 0}, e_tile_state::stored); }
    void come_home() { fly_to({0, 10, 0}, e_tile_state::simulating); }
    void save_by_command()
    {
        session.network.joined_peers[1]->is_admin = true;
        const auto count_answers = [&] { return visitor->get_events<c_server_to_client_event_chat_message>().size(); };
        const size_t before = count_answers();
        send_record<c_client_to_server_request_send_chat_message>(visitor->requests(), "?save");
        ASSERT_TRUE(poll_until([&] { return count_answers() > before; }, [&] { session.run(1); }));
        EXPECT_EQ(visitor->get_events<c_server_to_client_event_chat_message>().back()->message, "Saving Game..");
    }

    simulated_session session{60, 1, e_test_world::islands};
    const c_scene& scene = *session.server.application.scene;
    bare_client* visitor;
};

} // namespace

TEST(island_purchase, needs_a_right_and_money_at_the_purchase_point)
{
    const island_file file("", R"(<interactables><interactable interact_type="3"/></interactables>
        <tile_markers><markers marker_type="13" string_data="Boat Yard"/></tile_markers>)");
    session_in_memory server;
    c_scene& scene = server.session.scene;
    mm_network_peer& player = server.join(1, {});
    mm_network_peer& neighbor = server.join(2, {});
    player.is_authorized = neighbor.is_authorized = true;
    scene.files = &server.platform.file_system;
    scene.tiles->load_tile_library(server.platform.file_system, nullptr);
    ASSERT_TRUE(scene.tiles->place_tile(scene, {3, -2}, "data/tiles/island12.xml", false));
    scene.tiles->activate_tile({3, -2}, server.network);
    c_pseudo_data_tile& tile = *scene.tiles->find_tile_at_index({3, -2});
    tile.is_wanted = true;
    ASSERT_TRUE(poll_until([&] { return tile.is_simulating(); }, [&] { tile.update(scene, true); }));
    player.sync_position = {3040, 0, -2000};
    tile.purchase_cost = 100;
    scene.game_data->currency = 100;
    server.ask<c_client_to_server_request_purchase_island>(player, 3, -2, false); // not for sale

    tile.is_purchasable = true;
    scene.game_data->currency = 99;
    server.ask<c_client_to_server_request_purchase_island>(player, 3, -2, true);
    server.ask<c_client_to_server_request_purchase_islands_all>(player);
    EXPECT_TRUE(take<c_server_to_client_event_purchase_island>(player).empty());

    scene.game_data->currency = 100;
    server.ask<c_client_to_server_request_purchase_island>(neighbor, 3, -2, false); // from afar
    EXPECT_FALSE(tile.is_purchased);
    player.is_authorized = false;
    server.ask<c_client_to_server_request_purchase_island>(player, 3, -2, false);
    EXPECT_FALSE(tile.is_purchased);
    EXPECT_THAT(take<c_server_to_client_event_add_hud_notification>(player).at(0).message.c_str(),
                testing::HasSubstr("needs the right to use workbenches"));
    player.is_authorized = true;
    const captured_log log;
    for (int attempt = 0; attempt < 2; ++attempt)
        server.ask<c_client_to_server_request_purchase_island>(player, 3, -2, false);
    EXPECT_THAT(log.text(), testing::HasSubstr(" bought Boat Yard for $100 at x 3000 m, z -2000 m."));
    for (mm_network_peer* const peer : {&player, &neighbor})
    {
        const std::string told = get_wire_bytes(*peer);
        EXPECT_NE(told.find(std::string("\x47\0\0\0\3\0\0\0\xfe\xff\xff\xff", 12)), std::string::npos);
        EXPECT_NE(told.find(std::string("\x5f\0\0\0\0\0\0\0\5\0\0\0", 12)), std::string::npos);
    }
    auto purchases = take<c_server_to_client_event_purchase_island>(player);
    auto balances = take<c_server_to_client_event_set_currency>(player);
    ASSERT_EQ(purchases.size(), 1u);
    ASSERT_EQ(balances.size(), 1u);
    EXPECT_EQ(purchases[0].fields(), std::tuple(3, -2));
    EXPECT_EQ(balances[0].fields(), std::tuple(0, 5));
    const auto notes = take<c_server_to_client_event_add_hud_notification>(neighbor);
    ASSERT_EQ(notes.size(), 1u) << "the money is everybody's";
    EXPECT_EQ(notes[0].message, player.name + " bought Boat Yard for $100.");

    tile.is_purchased = false;
    player.is_admin = true;
    server.ask<c_client_to_server_request_purchase_islands_all>(player);
    EXPECT_TRUE(tile.is_purchased);
    EXPECT_EQ(scene.tiles->purchased_tiles.size(), 1u);
}

TEST(island_state, damaged_file_is_named_and_its_content_kept)
{
    const island_file file("", R"(<interactables><interactable interact_type="3"/></interactables>)");
    const test_folder folder;
    const scoped_process_state process(e_test_role::dedicated_server, &folder);
    session_in_memory server;
    c_scene& scene = server.session.scene;
    mm_file_system& files = server.platform.file_system;
    scene.files = &files;
    scene.tiles->load_tile_library(files, nullptr);
    ASSERT_TRUE(scene.tiles->place_tile(scene, {3, -2}, "data/tiles/island12.xml", false));
    scene.tiles->activate_tile({3, -2}, server.network);
    c_pseudo_data_tile& tile = *scene.tiles->find_tile_at_index({3, -2});
    const auto reload = [&]
    {
        tile.is_wanted = true;
        return poll_until([&] { return tile.is_simulating(); }, [&] { tile.update(scene, true); });
    };
    ASSERT_TRUE(reload());
    const mm_buffer whole = tile.get_unsaved_state_file(*scene.physics);
    ASSERT_GT(whole.size, 10u);
    for (const auto& [damaged, message] :
         {std::pair(mm_buffer(whole.data, whole.size - 1), "\"tiles/tile_0003_n0002.bin\" is damaged, or the island"),
          std::pair(mm_buffer(whole.data, 10), "\"tiles/tile_0003_n0002.bin\" is damaged. The")})
    {
        tile.is_wanted = false;
        ASSERT_TRUE(poll_until([&] { return tile.state == e_tile_state::stored; }, [&] { tile.update(scene, true); }));
        ASSERT_TRUE(files.write_user_file("working_server/tiles/tile_0003_n0002.bin", damaged));
        const captured_log log;
        ASSERT_TRUE(reload());
        EXPECT_THAT(log.text(), testing::HasSubstr(message));
        const mm_buffer next = tile.get_unsaved_state_file(*scene.physics);
        ASSERT_GT(next.size, whole.size + damaged.size);
        EXPECT_EQ(std::memcmp(next.data + whole.size, damaged.data, damaged.size), 0);
    }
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

TEST(islands_slow, open_door_survives_a_full_disk_and_a_kill)
{
    island_session island;
    const auto get_door = [&]() -> const c_scene_object_logic_two_pos&
    { return island.get_home().get_definition()->door_logic[0]; };
    island.come_home();
    const auto button =
        static_cast<int32_t>(island.get_home().get_definition()->find_object_by_id("door_button")->object_index);
    send_record<c_client_to_server_request_use_interactable>(island.visitor->requests(), button, true);
    ASSERT_TRUE(island.session.run_until([&] { return get_door().pos_factor == 1; }, 1000));
    {
        const full_disk disk(/*largest_file*/ 0);
        island.leave_home();
        EXPECT_FALSE(island.get_home().get_unsaved_state_file(*island.scene.physics).empty());
        island.come_home();
        EXPECT_EQ(get_door().pos_factor, 1);
        island.leave_home();
    }
    island.save_by_command();
    const mm_ring_queue<c_island_position> layout = island.scene.tiles->islands;
    island.session.server.application_data.seed = 2; // for new worlds only
    island.session.restart_server();
    EXPECT_EQ(island.scene.tiles->islands, layout);
    island.visitor = &island.session.join(10);
    island.come_home();
    EXPECT_EQ(get_door().pos_factor, 1);
}

// Worlds of earlier versions have stations that delivered fuel for which there was no money.
TEST(islands_slow, nobody_pays_for_what_a_fuel_station_lacks_when_it_loads)
{
    island_session island;
    island.session.server.settings.mode.infinite_fuel = false;
    island.come_home();
    c_pseudo_data_tile::fuel_station_record& station = island.get_home().fuel_stations[0];
    const auto get_store = [&]() -> c_vehicle_compartment&
    {
        const auto& rooms =
            island.scene.local_vehicles->find_vehicle(station.vehicle_id)->bodies[0]->simulation.compartments;
        return **std::ranges::max_element(rooms, {}, [](const auto& room) { return room->capacity; });
    };
    ASSERT_TRUE(island.session.run_until_loaded(station.vehicle_id));
    const uint32_t fluid = std::exchange(station.fluid_type, fluid_type_count); // it doesn't trade
    get_store().contents.clear();
    island.leave_home();
    ASSERT_TRUE(
        island.session.run_until([&] { return !island.scene.local_vehicles->find_vehicle(station.vehicle_id); }, 1000));
    station.fluid_type = fluid;
    const int32_t money = island.scene.game_data->currency;
    island.come_home();
    ASSERT_TRUE(island.session.run_until_loaded(station.vehicle_id));
    island.session.run(60);
    EXPECT_GT(get_store().contents.vol[fluid], 0.9f * get_store().capacity);
    EXPECT_EQ(island.scene.game_data->currency, money);
}

TEST(islands_slow, purchase_is_kept_through_visits_and_saves)
{
    const island_file file(R"(is_purchasable="true" purchase_cost="100")",
                           R"(<interactables><interactable id="p" interact_type="3"/>
            <interactable interact_type="2" purchase_interactable_id="p"/></interactables>
        <meshes><mesh parent_id="p"><transform 31="5"/></mesh></meshes><fires><fire/></fires>)");
    island_session island;
    put_start_island_up_for_sale(*island.session.server.application.scene);
    const auto is_workbench_usable = [&] { return island.get_home().get_definition()->interactables[1].is_enabled; };
    island.come_home();
    EXPECT_FALSE(is_workbench_usable());
    island.session.network.joined_peers[1]->is_authorized = true;
    send_record<c_client_to_server_request_purchase_island>(island.visitor->requests(), 0, 0, false);
    ASSERT_TRUE(island.session.run_until(is_workbench_usable, 100));
    for (int visit = 0; visit < 3; ++visit)
    {
        island.leave_home();
        island.come_home();
        EXPECT_TRUE(is_workbench_usable());
    }
    island.save_by_command();
    mm_buffer state;
    ASSERT_TRUE(island.session.server.platform.file_system.read_user_file(
        "saves/autosave_server/tiles/tile_0000_0000.bin", state));
    ASSERT_EQ(state.size, 113u);
    EXPECT_EQ(std::string(state.data + 25, state.data + 29), std::string("\1\0\0\1", 4));
    double mesh_height = 0;
    std::memcpy(&mesh_height, state.data + 37, sizeof(mesh_height));
    EXPECT_EQ(mesh_height, -995);
    EXPECT_TRUE(island.visitor->get_events<c_server_to_client_event_sync_fire_magnitude>().empty());
}

// Sixteen players fly apart for 15 km each. Another one then spawns a vehicle at the start island.
TEST(islands_slow, ground_and_vehicles_load_while_many_players_fly_apart)
{
    constexpr uint32_t flyer_count = 16, flight_ticks = 3000, warm_up_ticks = 120, spawn_ticks = 120;
    constexpr double speed = 5; // meters per tick
    island_session island(100);
    simulated_session& session = island.session;
    const c_tile_streaming_manager& tiles = *island.scene.tiles;
    for (uint32_t i = 1; i < flyer_count; ++i)
        session.join(100 + i);
    uint32_t ticks_without_ground = 0;
    const auto fly = [&](uint32_t tick)
    {
        for (uint32_t i = 0; i < flyer_count; ++i)
        {
            const double heading = 2 * pi_f64 * i / flyer_count;
            const mm_vec3d position = mm_vec3d{std::cos(heading), 0, std::sin(heading)} * (speed * tick);
            bare_client& flyer = *session.bare_clients[i];
            flyer.heard.clear();
            if (tick % 5 == 0)
                send_record<c_client_to_server_request_set_authoritative_transform>(flyer.requests(), position,
                                                                                    position, 0u, 0u);
            const c_pseudo_data_tile* const ground = tiles.find_tile_at(position);
            ticks_without_ground += tick > warm_up_ticks && !(ground && ground->is_simulating());
        }
        session.run(1);
    };
    uint32_t tick = 0;
    while (++tick < flight_ticks)
        fly(tick);
    EXPECT_EQ(ticks_without_ground, 0u);

    bare_client& builder = session.join(50);
    session.network.find_joined_peer(builder.get_id())->is_authorized = true;
    session.server.settings.mode.host_lock = false; // vehicles may be anywhere
    const std::string design = vehicle_text({part("01_block", 0)});
    mm_buffer compressed;
    compress_buffer(mm_buffer(design.data(), static_cast<uint32_t>(design.size())), compressed);
    const size_t vehicle_count = island.scene.vehicles->records.size();
    queue_message_client_to_server_request_spawn_vehicle(builder.said, make_rigid_transform({0, 20, 0}, {}), "bench",
                                                         {}, compressed, mm_ring_queue<c_spawn_vehicle_entry>(), 0,
                                                         "Raft");
    const auto has_vehicle = [&]
    {
        const auto& records = island.scene.vehicles->records;
        return records.size() > vehicle_count && island.scene.local_vehicles->find_vehicle(records.back()->id);
    };
    EXPECT_TRUE(step_until(
        has_vehicle, [&] { fly(++tick); }, spawn_ticks));
}

// Uses an interactable of an island that is still loading, reports positions far outside the world, and requests the
// state of a tile that nobody loaded a million times. A script searches in an endless radius.
TEST(islands_slow, hostile_client_does_not_disturb_the_islands)
{
    constexpr uint32_t request_count = 1'000'000, requests_per_update = 500; // more would disconnect the client
    constexpr size_t max_growth = 50'000'000;
    island_session island;
    simulated_session& session = island.session;
    bare_client& hostile = *island.visitor;
    const c_tile_streaming_manager& tiles = *island.scene.tiles;
    const auto report = [&](const mm_vec3d& position)
    {
        send_record<c_client_to_server_request_set_authoritative_transform>(hostile.requests(), position, position, 0u,
                                                                            0u);
    };

    island.come_home();
    const auto button =
        static_cast<int32_t>(island.get_home().get_definition()->find_object_by_id("door_button")->object_index);
    island.leave_home();
    report({0, 10, 0});
    uint32_t uses_while_loading = 0;
    while (!island.get_home().is_simulating())
    {
        uses_while_loading += island.get_home().state == e_tile_state::loading;
        session.network.joined_peers[1]->recent_way = 0; // or the requests would wait until the island is loaded
        send_record<c_client_to_server_request_use_interactable>(hostile.requests(), button, true);
        session.run(1);
        ASSERT_LT(session.network.network_tick, 10000u);
    }
    EXPECT_GT(uses_while_loading, 0u);
    session.run(60);
    EXPECT_EQ(island.get_home().get_definition()->door_logic[0].pos_factor, 0);

    session.join(11); // stays at the start island
    test_addon addon(*session.server.application.scene->scripts);
    connect_addon(session, addon);
    const uint32_t tile_count = tiles.tiles.size();
    const size_t memory = mallinfo2().uordblks;
    size_t most_memory = memory;
    const mm_vec3d positions[] = {{1e300, 0, 0}, {127600, 0, 0}, {0, 0, -5e8}};
    for (uint32_t sent = 0; sent < request_count; sent += requests_per_update)
    {
        hostile.heard.clear();
        session.bare_clients.back()->heard.clear();
        report(positions[uint64_t{sent} * std::size(positions) / request_count]);
        c_request_list& flood = hostile.requests();
        for (uint32_t i = 0; i < requests_per_update; ++i)
            send_record<c_client_to_server_request_update_tile_state>(flood, 90, 90);
        session.run(1);
        ASSERT_TRUE(island.get_home().is_simulating());
        most_memory = std::max(most_memory, size_t{mallinfo2().uordblks});
    }
    EXPECT_FALSE(hostile.is_disconnected);
    for (const char* const search : {"getTileTransform(zero, 'nowhere', 1e9)", "getOceanTransform(zero, 0, 1e9)"})
        EXPECT_NE(evaluate_on_server(session, addon,
                                     "(function(zero) return server." + std::string(search) +
                                         " end)(matrix.translation(0, 0, 0))"),
                  "");
    EXPECT_LT(most_memory - memory, max_growth);
    EXPECT_LE(tiles.tiles.size(), tile_count + 3 * 25); // at most a block of tiles around each position
    EXPECT_LE(tiles.active_tiles.size(), 2 * 25u);
}
