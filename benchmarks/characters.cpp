// Measures the CPU time that 32 walking players and 100 survivors, a third of them following, add to the server's tick.
// The physics step runs on its own thread and is reported separately.
#include <cstdio>
#include <filesystem>
#include <random>

#include "characters/character_actions.h"
#include "cpu_time.h"
#include "foundation/math/rigid_transform.h"
#include "platform/role.h"
#include "support/game_session.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

constexpr uint32_t player_count = 32, survivor_count = 100;
constexpr uint32_t settle_ticks = 120, measured_ticks = 600;
constexpr double limit_ms = 1.5;
constexpr mm_vec3d floor_center = {30000, 100, 30000};

struct tick_time
{
    double logic_thread, all_threads;
};

struct crowded_floor : played_session
{
    crowded_floor() : played_session("", /*seed*/ 0, {}, /*is_bare_ocean*/ false)
    {
        network.remove_peer(0); // nobody receives the events
        scene.physics->create_box(floor_center - mm_vec3d{0, 2, 0}, {100, 2, 100}, 0, 0, 0, false, false);
    }

    c_scene_object_character& add(e_char_type type, const mm_vec3d& position)
    {
        c_pseudo_object& record =
            scene.dynamics->add_object(make_rigid_transform(position, {}), e_dynamic_object_type::character);
        record.char_type = type;
        scene.dynamics->make_live(scene, record);
        return *record.get_character();
    }
    static mm_vec3d get_player_position(uint32_t player, uint32_t tick) // on a circle, at 3 m/s
    {
        const double angle = tick * 0.01;
        return floor_center +
               mm_vec3d{player % 8 * 15.0 - 60 + 5 * std::cos(angle), 0.8, player / 8 * 15.0 + 5 * std::sin(angle)};
    }
    void populate()
    {
        for (uint32_t i = 0; i < player_count; ++i)
            players.push_back(&add(e_char_type::player, get_player_position(i, network.network_tick)));
        for (uint32_t i = 0; i < survivor_count; ++i)
        {
            c_scene_object_character& leader = *players[i % player_count];
            c_scene_object_character& survivor =
                add(e_char_type::npc, leader.get_position() + mm_vec3d{1.0 + i / player_count, 0, 0});
            if (i < player_count)
                start_following(*scene.physics, survivor, leader);
        }
    }

    tick_time run(uint32_t ticks)
    {
        const tick_time start = {get_cpu_ms(), get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID)};
        for (uint32_t tick = 0; tick < ticks; ++tick)
        {
            if (++network.network_tick % 5 == 0)
            {
                for (uint32_t i = 0; i < players.size(); ++i)
                    players[i]->receive_network_position({get_player_position(i, network.network_tick)}, 5);
            }
            c_logic_to_game_queue logic_to_game;
            logic.tick(platform, network, logic_to_game, application_data);
        }
        return {(get_cpu_ms() - start.logic_thread) / ticks,
                (get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) - start.all_threads) / ticks};
    }

    std::vector<c_scene_object_character*> players;
};

} // namespace

int main()
{
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("characters_" + std::to_string(std::random_device()()));
    std::filesystem::create_directory(folder);
    server_directory_override() = mm_string(folder.string() + "/");
    g_is_server = g_is_dedicated_server = true;

    auto world = std::make_unique<crowded_floor>();
    world->run(settle_ticks);
    const tick_time empty = world->run(measured_ticks);
    world->populate();
    world->run(settle_ticks);
    const tick_time crowded = world->run(measured_ticks);
    world.reset();
    std::filesystem::remove_all(folder);

    const double added = crowded.logic_thread - empty.logic_thread;
    std::printf("%u players and %u survivors add %.3f ms to the tick, at most %.1f%s\n", player_count, survivor_count,
                added, limit_ms, added <= limit_ms ? "" : "  TOO SLOW");
    std::printf("and %.3f ms to the physics thread\n", crowded.all_threads - empty.all_threads - added);
    return added <= limit_ms ? 0 : 1;
}
