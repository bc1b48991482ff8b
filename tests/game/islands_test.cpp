#include "game/game_logic.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/logic_objects.h"
#include "scene/objects/scenery_objects.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "support/process_state.h"
#include "support/run_until.h"
#include "support/test_folder.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// A server on the shipped islands whose players are moved by the test. Its sessions share one scene.
struct island_server
{
    void start_session(uint16_t player_count)
    {
        application_data.save_name = "flight";
        application_data.seed = 3;
        scene.start_session(platform.file_system, application_data);
        logic = std::make_unique<c_game_logic>(scene);
        logic->initialise(platform, application_data);
        network = std::make_unique<mm_network_api>();
        for (uint16_t id = 1; id <= player_count; ++id)
        {
            mm_network_peer& peer = network->add_peer(id, id);
            peer.state = mm_network_peer::joined;
            network->joined_peers.push_back(&peer);
            scene.assign_player_character(peer, id, {0, 300, 0});
        }
    }

    // Puts each player above an island, away from its center by the distance.
    void place_players(double distance)
    {
        for (const auto& peer : network->peers)
        {
            const mm_vec3d position = get_island_center(*peer) + mm_vec3d{distance, 100, -distance};
            peer->world_position = peer->sync_position = position;
            scene.dynamics->move_object(*peer->character, position);
        }
    }

    mm_vec3d get_island_center(const mm_network_peer& visitor) const
    {
        const c_island_position& island = scene.tiles->islands[(visitor.peer_id - 1) % scene.tiles->islands.size()];
        return tile_index_to_world({island.tile_x, island.tile_z});
    }

    void tick()
    {
        ++network->network_tick;
        for (const auto& peer : network->peers)
        {
            peer->list_queue.clear();
            peer->update_message = nullptr;
            peer->open_update(network->network_tick, 16);
        }
        logic->tick(platform, *network, logic_to_game, application_data);
        scene.range_table->update(scene, platform.file_system, *network);
    }

    // Waits for the island below each player.
    [[nodiscard]] bool land()
    {
        place_players(0);
        const auto has_ground = [&](const auto& peer)
        { return scene.tiles->find_simulating_definition(get_island_center(*peer)) != nullptr; };
        return poll_until([&] { return std::ranges::all_of(network->peers, has_ground); }, [&] { tick(); });
    }

    // Moves doors, ignites trees and pushes crates on the player's island. Returns whether it is loaded.
    bool stir_up(const mm_network_peer& visitor)
    {
        const mm_vec3d center = get_island_center(visitor);
        c_scene_tile_definition* const island = scene.tiles->find_simulating_definition(center);
        if (!island)
            return false;
        for (c_scene_object_interactable& button : island->interactables)
            button.toggle();
        for (const c_scene_object_physics_dynamic& crate : island->physics_dynamics)
            scene.physics->set_impulse(crate.physics_object, {200, 50, 0}, {}, /*wake*/ true);
        scene.trees->ignite_nearest_tree(scene, center, 500);
        return true;
    }

    // Returns the doors' progress and the crates' positions, by the players' islands.
    std::vector<double> get_doors_and_crates() const
    {
        std::vector<double> values;
        for (const auto& peer : network->peers)
        {
            const c_scene_tile_definition& island = *scene.tiles->find_simulating_definition(get_island_center(*peer));
            for (const c_scene_object_logic_two_pos& door : island.door_logic)
                values.push_back(door.pos_factor);
            for (const c_scene_object_physics_dynamic& crate : island.physics_dynamics)
            {
                const mm_vec3d& position = crate.physics_object->transform.columns[3].xyz;
                values.insert(values.end(), {position.x, position.y, position.z});
            }
        }
        return values;
    }

    mm_buffer get_trees() const
    {
        mm_buffer states;
        scene.trees->write_tree_states(states);
        return states;
    }

    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{nullptr, connect_target, nullptr};
    c_scene scene;
    std::unique_ptr<c_game_logic> logic;
    std::unique_ptr<mm_network_api> network;
    c_logic_to_game_queue logic_to_game;
};

} // namespace

// The streaming thread loads, stores and saves tiles while doors move, trees burn and crates slide on them.
TEST(islands, are_the_same_after_a_flight_with_saves_and_in_a_second_session)
{
    const test_folder folder;
    const scoped_process_state process(e_test_role::dedicated_server, &folder);
    constexpr uint16_t player_count = 10;
    constexpr uint32_t ticks = 600, save_interval = 150, settling_ticks = 300;
    island_server server;
    server.start_session(player_count);
    const mm_ring_queue<c_island_position> layout = server.scene.tiles->islands;
    ASSERT_TRUE(server.land());
    const std::vector<double> untouched = server.get_doors_and_crates();
    ASSERT_GT(untouched.size(), 3u);

    constexpr uint32_t max_flights = 20; // Islands load late on a busy machine.
    uint32_t island_landings = 0;
    for (uint32_t flight = 0; island_landings <= player_count && flight < max_flights; ++flight)
        for (uint32_t tick = 0; tick < ticks; ++tick)
        {
            // Each player leaves their island, comes back and stays for a while.
            server.place_players(std::max(std::abs(tick - ticks / 2.0) - ticks / 6.0, 0.0) * 30);
            for (const auto& peer : server.network->peers)
                island_landings += tick % 50 == peer->peer_id && server.stir_up(*peer);
            if (tick % save_interval == save_interval - 1)
                server.logic->start_save(server.platform.file_system, "");
            server.tick();
        }
    EXPECT_GT(island_landings, uint32_t{player_count});

    ASSERT_TRUE(server.land());
    for (uint32_t tick = 0; tick < settling_ticks; ++tick)
        server.tick();
    EXPECT_TRUE(server.logic->wait_for_save());
    server.logic->start_save(server.platform.file_system, "");
    const std::vector<double> before = server.get_doors_and_crates();
    const mm_buffer trees = server.get_trees();
    EXPECT_TRUE(server.logic->wait_for_save());
    EXPECT_NE(before, untouched);

    server.scene.clear_session();
    server.start_session(player_count);
    EXPECT_EQ(server.scene.tiles->islands, layout);
    EXPECT_EQ(server.get_trees(), trees);
    ASSERT_TRUE(server.land());
    const std::vector<double> after = server.get_doors_and_crates();
    ASSERT_EQ(after.size(), before.size());
    for (size_t i = 0; i < before.size(); ++i)
        EXPECT_NEAR(after[i], before[i], 0.05) << i;
    server.scene.clear_session();
}
