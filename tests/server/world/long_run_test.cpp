// Players come, go and play at random, over lines that lose packets, while the server is saved and restarted.
// A longer run, from the project's folder, after building tests_server:
//
//     export LONG_RUN_TICKS=100000 LONG_RUN_PLAYERS=16 LONG_RUN_SEED=7
//     build/release/tests_server --gtest_filter='long_run_slow.*'
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <random>
#include <sstream>

#include "foundation/io/state_file.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene_object.h"
#include "serialisation/game_data.h"
#include "server/characters/shared_world.h"
#include "server/player/sample_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/weapons/projectile_types.h"

namespace
{
uint32_t read_number(const char* variable, uint32_t otherwise)
{
    const char* const text = std::getenv(variable);
    return text ? static_cast<uint32_t>(std::strtoul(text, nullptr, 10)) : otherwise;
}

#if defined(__SANITIZE_ADDRESS__) || defined(__clang__) // clang compiles the thread sanitizer's build
constexpr uint32_t default_ticks = 1200, default_players = 4;
#else
constexpr uint32_t default_ticks = 2000, default_players = 6;
#endif

class long_run_slow : public testing::Test
{
protected:
    static constexpr uint32_t max_vehicles = 12, ticks_between_actions = 3;
    static constexpr std::array places = {mm_vec3d{0, 2, -40}, mm_vec3d{30, 2, -140}, mm_vec3d{2600, 3, -2300},
                                          mm_vec3d{-7000, 3, 9000}};

    long_run_slow()
    {
        std::printf("LONG_RUN_SEED=%u\n", seed);
        set_rules();
        session.line.loss = 0.05;
        for (const char* const name : {"boat", "fishing_boat", "car", "helicopter"})
        {
            vehicle_design seat;
            if (std::string(name) != "fishing_boat")
                seat.add("seat", {0, 12, 0});
            const std::string text = extend_sample(name, seat);
            compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), designs.emplace_back());
        }
    }

    void set_rules()
    {
        session.run(5); // the server first applies the settings that it has sent to itself
        c_game_settings& rules = session.server.settings;
        rules.mode.infinite_money = rules.mode.unlock_all_components = rules.mode.vehicle_spawning = true;
        rules.mode.cleanup_vehicle = true;
        rules.mode.infinite_fuel = rules.mode.infinite_batteries = true;
        rules.difficulty.vehicle_damage = rules.difficulty.player_damage = rules.difficulty.npc_damage = true;
        rules.difficulty.teleport_vehicle = true;
        rules.mode.host_lock = false;
    }

    uint32_t draw(size_t count) { return static_cast<uint32_t>(random() % count); }
    float draw_part() { return std::uniform_real_distribution<float>(-1, 1)(random); }
    static c_scene& scene_of(simulated_machine& machine) { return *machine.application.scene; }
    c_vehicle_record_list& records() { return *scene_of(session.server).vehicles; }

    void join()
    {
        for (uint64_t account = 10;; ++account)
            if (std::ranges::none_of(session.clients,
                                     [&](const auto& client) { return client->carrier.account == account; }))
            {
                session.network.settings.add_authorized(account); // may build, and doesn't wait for its address
                scene_of(session.start_client(account)).is_local_appearance_ready = true;
                return;
            }
    }

    // Players whose line ended before the server noticed are refused, and try again.
    bool are_all_playing()
    {
        std::erase_if(session.clients, [](const auto& client)
                      { return client->network->connection_state == e_connection_state::failed; });
        while (session.clients.size() < player_count)
            join();
        return std::ranges::all_of(session.clients,
                                   [](const auto& client) { return shared_world::is_playing(*client); });
    }

    void act()
    {
        if (session.clients.size() < player_count && draw(4) == 0)
            return join();
        if (session.clients.empty())
            return;
        simulated_machine& client = *session.clients[draw(session.clients.size())];
        if (!shared_world::is_playing(client))
            return;
        c_scene_object_character& player = shared_world::own(client);
        const auto& vehicles = scene_of(client).local_vehicles->entries;
        const uint32_t vehicle_id = vehicles.size() > 0 ? vehicles[draw(vehicles.size())]->vehicle_id : 0;
        switch (draw(40))
        {
        case 0:
            ++done["leave"];
            return session.stop_client(client);
        case 1:
            ++done["travel"];
            return client.ask<c_client_to_server_request_teleport>(places[draw(places.size())]);
        case 2:
        case 3:
            return spawn(client, player.get_position());
        case 4:
            ++done["despawn"];
            return client.ask<c_client_to_server_request_teleport_vehicle>(vehicle_id, true);
        case 5:
        case 6:
        case 7:
            return board(client, vehicle_id);
        case 8:
        case 9:
            ++done["grenade"];
            return client.ask<c_client_to_server_request_spawn_grenade>(player.get_head_position() + mm_vec3d{0, 1, 0},
                                                                        mm_vec3{20 * draw_part(), 5, 20 * draw_part()});
        case 10:
            ++done["respawn"];
            return client.ask<c_client_to_server_request_respawn_player>();
        case 11:
            return shared_world::hold(client, {});
        case 12:
            return player.set_look({pi * draw_part(), 0});
        case 13:
            return shared_world::hold(client, {character_button_up, character_button_left});
        default:
            if (draw(2) == 0)
                return shared_world::hold(client, {character_button_up});
            ++done["shot"];
            const mm_vec3 heading = vec3_normalized({draw_part(), -0.1f, draw_part()});
            return client.ask<c_client_to_server_request_spawn_projectile>(
                projectile_pistol, 0, mm_vec3d{0, 1.5, 0}, heading * 400, heading, client.network->own_peer_id);
        }
    }
    void spawn(simulated_machine& client, const mm_vec3d& position)
    {
        if (records().records.size() >= max_vehicles)
            return;
        ++done["spawn"];
        mm_mat4d transform;
        mat4d_get_translation(transform) = {position.x + 40 * draw_part(), 3, position.z - 30};
        queue_message_client_to_server_request_spawn_vehicle(client.network->pending_single_messages, transform,
                                                             "bench", {}, designs[draw(designs.size())],
                                                             mm_ring_queue<c_spawn_vehicle_entry>(), 0, "Vehicle");
    }
    void board(simulated_machine& client, uint32_t vehicle_id)
    {
        c_scene_vehicle* const vehicle = scene_of(client).local_vehicles->find_vehicle(vehicle_id);
        if (!vehicle)
            return;
        for (const auto& entry : vehicle->registries.seats)
        {
            ++done["board"];
            client.ask<c_client_to_server_request_attach_character_to_seat>(shared_world::id_of(client),
                                                                            entry.component->get_address());
            shared_world::hold(client, {character_button_up});
        }
    }

    void play(uint32_t ticks)
    {
        for (uint32_t tick = 0; tick < ticks; ++tick)
        {
            if (tick % ticks_between_actions == 0)
                act();
            session.run(1);
        }
    }

    void save_and_restart()
    {
        session.server.save();
        uint32_t files = 0;
        for (const auto& file : std::filesystem::recursive_directory_iterator(session.server.folder.path + "/saves"))
            if (file.is_regular_file())
            {
                expect_finite_numbers(file.path());
                ++files;
            }
        EXPECT_GT(files, 5u);
        for (const auto& entry : scene_of(session.server).local_vehicles->entries)
        {
            const c_scene_vehicle* const vehicle =
                scene_of(session.server).local_vehicles->find_vehicle(entry->vehicle_id);
            for (uint32_t i = 0; vehicle && i < vehicle->bodies.size(); ++i)
                EXPECT_TRUE(
                    std::isfinite(vec3d_distance(vehicle->bodies[i]->physics_object->transform.columns[3].xyz, {})));
        }
        session.restart_server();
        set_rules();
        malloc_trim(0);
        const struct mallinfo2 heap = mallinfo2();
        memory.push_back(static_cast<double>(heap.uordblks + heap.hblkhd) / 1e6);
        std::printf("restarted with %u vehicles and %u objects, %.1f MB\n", records().records.size(),
                    scene_of(session.server).dynamics->objects.size(), memory.back());
    }
    static void expect_finite_numbers(const std::filesystem::path& path)
    {
        std::string text = (std::ostringstream() << std::ifstream(path).rdbuf()).str();
        mm_buffer unpacked;
        if (unpack_verified_buffer(reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size()),
                                   unpacked))
            text.assign(unpacked.begin(), unpacked.end());
        for (const char* const number : {"=\"nan", "=\"-nan", "=\"inf", "=\"-inf"})
            EXPECT_EQ(text.find(number), std::string::npos) << path;
    }

    // Compares the positions of vehicles and characters near the player with the server's.
    void expect_agreement(simulated_machine& client)
    {
        SCOPED_TRACE(client.carrier.account);
        c_scene &copy = scene_of(client), &server = scene_of(session.server);
        EXPECT_LT(session.network.network_tick - client.network->network_tick, 60);
        EXPECT_EQ(copy.game_data->currency, server.game_data->currency);
        for (const auto& entry : copy.local_vehicles->entries)
        {
            const c_scene_vehicle* const vehicle = server.local_vehicles->find_vehicle(entry->vehicle_id);
            const c_scene_vehicle* const copied = copy.local_vehicles->find_vehicle(entry->vehicle_id);
            ASSERT_TRUE(vehicle) << entry->vehicle_id;
            ASSERT_TRUE(copied) << entry->vehicle_id;
            ASSERT_EQ(copied->bodies.size(), vehicle->bodies.size());
            for (uint32_t i = 0; i < vehicle->bodies.size(); ++i)
            {
                const mm_physics_scene_object& body = *vehicle->bodies[i]->physics_object;
                const mm_vec3d position = body.transform.columns[3].xyz;
                if (vec3d_distance(position, shared_world::own(client).get_position()) > 300)
                    continue; // the server tells players less often about what is far away
                EXPECT_LT(vec3d_distance(copied->bodies[i]->physics_object->transform.columns[3].xyz, position),
                          1 + vec3_length(body.linear_velocity))
                    << "body " << i << " of vehicle " << entry->vehicle_id;
                ++compared;
            }
        }
        for (const mm_network_peer* const peer : session.network.joined_peers)
        {
            const uint32_t id = peer->character ? peer->character->id : 0;
            const c_scene_object_character* const known = copy.dynamics->find_character(id);
            const c_scene_object_character* const character = server.dynamics->find_character(id);
            if (!known || !character ||
                vec3d_distance(character->get_position(), shared_world::own(client).get_position()) > 300)
                continue;
            EXPECT_EQ(known->is_seated(), character->is_seated()) << "player " << id;
            const auto moves_with_vehicle = [](const c_scene_object_character& person)
            { return person.is_seated() || person.is_on_ladder() || person.ground.vehicle_id != 0; };
            if (moves_with_vehicle(*known) || moves_with_vehicle(*character))
                continue;
            EXPECT_LT(vec3d_distance(known->get_position(), character->get_position()), 2) << "player " << id;
            ++compared;
        }
    }

    const uint32_t seed = read_number("LONG_RUN_SEED", 1);
    const uint32_t total_ticks = read_number("LONG_RUN_TICKS", default_ticks);
    const uint32_t player_count = read_number("LONG_RUN_PLAYERS", default_players);
    std::mt19937 random{seed};
    std::vector<mm_buffer> designs;
    simulated_session session{60, seed, e_test_world::islands};
    std::map<std::string, uint32_t> done;
    std::vector<double> memory;
    uint32_t compared = 0;
};
} // namespace

TEST_F(long_run_slow, keeps_the_world_sound_and_the_players_in_step)
{
    const uint32_t ticks_between_saves = min(10000u, total_ticks / 2);
    for (uint32_t tick = 0; tick < total_ticks; tick += ticks_between_saves)
    {
        play(ticks_between_saves);
        save_and_restart();
    }
    play(500);
    ASSERT_TRUE(session.run_until([&] { return are_all_playing(); }));
    for (const auto& client : session.clients)
        shared_world::hold(*client, {});
    session.run(600);
    for (const auto& client : session.clients)
        expect_agreement(*client);
    EXPECT_GT(compared, player_count);
    for (const auto& [what, count] : done)
        std::printf("%s: %u\n", what.c_str(), count);
    EXPECT_LE(memory.back(), 1.2 * memory[memory.size() / 4]);
}
