// Measures the start of a new world, and the logic tick while 32 players fly apart over it at 100 m/s.
#include "cpu_time.h"
#include "foundation/io/file_system.h"
#include "game/game_logic.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/events/logic_event_queues.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/streaming/world_sync.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <filesystem>

#include <unistd.h>

static bool report(const char* name, double value, double limit, const char* unit)
{
    std::printf("%-70s %8.3f %s, at most %g%s\n", name, value, unit, limit, value <= limit ? "" : "  TOO MUCH");
    return value <= limit;
}

static bool measure()
{
    constexpr uint16_t player_count = 32;
    constexpr uint32_t ticks = 5 * 60 * 60, warm_up_ticks = 120, spawn_ticks = 120;
    g_is_server = g_is_dedicated_server = true;
    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{nullptr, connect_target, nullptr};
    application_data.seed = 1;
    mm_network_api network;
    c_logic_to_game_queue logic_to_game;

    const double start = get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID);
    c_scene scene;
    c_game_logic logic{scene};
    scene.start_session(platform.file_system, application_data);
    logic.initialise(platform, application_data);
    bool is_good =
        report("islands: starting a new world, all threads", get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) - start, 2000, "ms");

    const auto join = [&](uint16_t id)
    {
        mm_network_peer& peer = network.add_peer(id, id);
        peer.state = mm_network_peer::joined;
        network.joined_peers.push_back(&peer);
        scene.assign_player_character(peer, id, {0, 300, 0});
    };
    for (uint16_t id = 1; id <= player_count; ++id)
        join(id);

    double longest = 0, total = 0;
    uint32_t late_vehicle_id = 0;
    uint32_t ticks_without_ground = 0;
    for (uint32_t tick = 1; tick <= ticks; ++tick)
    {
        network.network_tick = tick;
        if (tick == ticks - spawn_ticks) // another player joins and spawns a vehicle where nobody has been for long
        {
            join(player_count + 1);
            mm_mat4d at_start;
            at_start.columns[3].xyz = {10, 5, 0};
            const c_vehicle_record* const record = load_vehicle_file(
                scene, platform.file_system, "data/vehicles/speedboat.xml", at_start, mm_file_root::rom);
            late_vehicle_id = record ? record->id : 0;
        }
        for (const auto& peer : network.peers)
        {
            const double heading = 2 * pi_f64 * peer->peer_id / player_count;
            const double distance = peer->peer_id > player_count ? 0 : tick * 100.0 / 60;
            peer->world_position =
                peer->sync_position = {distance * std::cos(heading), 300, distance * std::sin(heading)};
            scene.dynamics->move_object(*peer->character, peer->sync_position);
            peer->list_queue.clear();
            peer->update_message = nullptr;
            peer->open_update(tick, 16);
            const c_pseudo_data_tile* const ground = scene.tiles->find_tile_at(peer->sync_position);
            ticks_without_ground +=
                tick > warm_up_ticks && peer->peer_id <= player_count && !(ground && ground->is_simulating());
        }
        const double before = get_cpu_ms();
        logic.tick(platform, network, logic_to_game, application_data);
        scene.range_table->update(scene, platform.file_system, network);
        const double spent = get_cpu_ms() - before;
        longest = std::max(longest, spent);
        total += spent;
    }
    is_good &= report("islands: 32 players flying apart, longest tick", longest, 16, "ms");
    is_good &= report("islands: 32 players flying apart, mean tick", total / ticks, 4, "ms");
    is_good &= report("islands: a player's tile wasn't simulating", ticks_without_ground, 0, "ticks");
    is_good &= report("islands: vehicles that weren't there within 2 s of their spawning",
                      !scene.local_vehicles->find_vehicle(late_vehicle_id), 0, "");
    return is_good;
}

int main()
{
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("bench_islands_" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    server_directory_override() = folder.string() + "/";
    const bool is_good = measure();
    std::filesystem::remove_all(folder);
    return is_good ? 0 : 1;
}
