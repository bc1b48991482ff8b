#include "game/game_session.h"
#include "scene/objects/area_objects.h"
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

// A server on the shipped islands whose players are moved by the test.
struct island_flight
{
    explicit island_flight(uint16_t player_count) : game("flight", /*seed*/ 3, {}, /*is_bare_ocean*/ false)
    {
        for (uint16_t id = 1; id <= player_count; ++id)
        {
            mm_network_peer& peer = network.add_peer(id, id);
            peer.state = mm_network_peer::joined;
            network.joined_peers.push_back(&peer);
            game.scene.assign_player_character(peer, id, {0, 300, 0});
        }
    }

    void move(mm_network_peer& peer, const mm_vec3d& position)
    {
        peer.world_position = peer.sync_position = position;
        game.scene.dynamics->move_object(*peer.character, position);
    }

    void tick()
    {
        ++network.network_tick;
        for (const auto& peer : network.peers)
        {
            peer->list_queue.clear();
            peer->update_message = nullptr;
            peer->open_update(network.network_tick, 16);
        }
        game.logic.tick(game.platform, network, logic_to_game, game.application_data);
        game.scene.range_table->update(game.scene, game.platform.file_system, network);
    }

    game_session game;
    c_tile_streaming_manager& tiles = *game.scene.tiles;
    mm_network_api network;
    c_logic_to_game_queue logic_to_game;
};

} // namespace

// The streaming thread loads, stores and saves tiles while doors move, trees burn and crates fall on them.
TEST(islands, are_the_same_after_a_flight_with_saves_and_in_a_second_session)
{
    const test_folder folder;
    const scoped_process_state process(e_test_role::dedicated_server, &folder);
    constexpr uint16_t player_count = 10;
    constexpr uint32_t ticks = 600, save_interval = 150;
    mm_ring_queue<c_island_position> first_layout;
    for (int session = 0; session < 2; ++session)
    {
        island_flight flight(player_count);
        const mm_ring_queue<c_island_position> layout = flight.tiles.islands;
        ASSERT_GT(layout.size(), 5u);
        uint32_t island_landings = 0;
        for (uint32_t tick = 0; tick < ticks; ++tick)
        {
            // Each player flies to an island, stays for a while and leaves it again.
            const double distance = std::max(std::abs(static_cast<double>(tick) - ticks / 2.0) - ticks / 6.0, 0.0) * 30;
            for (const auto& peer : flight.network.peers)
            {
                const c_island_position& island = layout[peer->peer_id % layout.size()];
                const mm_vec3d center = tile_index_to_world({island.tile_x, island.tile_z});
                flight.move(*peer, center + mm_vec3d{distance, 100, -distance});
                c_scene_tile_definition* const definition = flight.tiles.find_simulating_definition(center);
                if (!definition || tick % 50 != peer->peer_id)
                    continue;
                ++island_landings;
                for (c_scene_object_interactable& button : definition->interactables)
                    button.toggle();
                flight.game.scene.trees->ignite_nearest_tree(flight.game.scene, center, 500);
            }
            if (tick % save_interval == save_interval - 1)
                flight.game.logic.start_save(flight.game.platform.file_system, "");
            flight.tick();
        }
        EXPECT_GT(island_landings, uint32_t{player_count});
        EXPECT_TRUE(flight.game.logic.wait_for_save());
        if (session == 0)
            first_layout = layout;
        else
            EXPECT_EQ(layout, first_layout);
    }
}
