// Measures the CPU time that 32 players and 100 survivors, a third of them following, add to the server's tick. The
// players are stand-ins on a simulated network that walk in circles and report it as a client does. The physics step
// runs on its own thread and is reported separately.
#include <cstdio>

#include "characters/character_actions.h"
#include "cpu_time.h"
#include "foundation/math/rigid_transform.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "network/transport/network_object_host.h"
#include "physics/physics_scene.h"
#include "scene/scene.h"
#include "support/simulated/simulated_session.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

constexpr uint32_t player_count = 32, survivor_count = 100;
constexpr uint32_t settle_ticks = 300, measured_ticks = 600;
constexpr uint32_t tick_ms = 16;
constexpr uint32_t report_period = 5; // ticks
constexpr double limit_ms = 1.5;
constexpr mm_vec3d floor_center = {30000, 100, 30000}; // over open sea

struct tick_time
{
    double main_thread, network, other_threads;
};

class crowded_floor
{
public:
    crowded_floor()
    {
        scene.physics->create_box(floor_center - mm_vec3d{0, 2, 0}, {100, 2, 100}, 0, 0, 0, false, false);
    }

    // Returns false if a player or a survivor has no body, or if a survivor stays behind.
    bool populate()
    {
        for (uint32_t i = 0; i < player_count; ++i)
        {
            bare_client& player = *session.bare_clients.emplace_back(
                std::make_unique<bare_client>(session.line, 100 + session.bare_clients.size()));
            run_until([&] { return player.is_connected; });
            player.shake_hands();
            player.set_loaded();
        }
        run_until([&] { return count_characters() == player_count; });
        run(settle_ticks);

        std::vector<c_pseudo_object*> players, survivors;
        for (const mm_network_peer* const peer : session.network.joined_peers)
        {
            if (!peer->is_loopback && peer->character)
                players.push_back(peer->character);
        }
        for (uint32_t i = 0; players.size() == player_count && i < survivor_count; ++i)
        {
            const mm_vec3d place = players[i % player_count]->get_position() + mm_vec3d{1.0 + i / player_count, 0, 0};
            survivors.push_back(
                &scene.dynamics->spawn_character(make_rigid_transform(place, {}), e_char_type::npc, 0, i, {}));
        }
        run_until([&] { return count_characters() == player_count + survivor_count; });
        if (count_characters() != player_count + survivor_count)
            return false;
        for (uint32_t i = 0; i < player_count; ++i)
            start_following(*scene.physics, *survivors[i]->get_character(), *players[i]->get_character());
        run(settle_ticks);
        return std::all_of(survivors.begin(), survivors.begin() + player_count,
                           [](const c_pseudo_object* survivor) { return survivor->get_character()->is_following(); });
    }

    tick_time run(uint32_t ticks)
    {
        tick_time total = {};
        for (uint32_t i = 0; i < ticks; ++i)
        {
            const tick_time used = tick();
            total.main_thread += used.main_thread / ticks;
            total.network += used.network / ticks;
            total.other_threads += used.other_threads / ticks;
        }
        return total;
    }

private:
    size_t count_characters() const
    {
        return std::ranges::count_if(scene.dynamics->live_objects,
                                     [](const c_pseudo_object* object) { return object->get_character() != nullptr; });
    }

    // Walks in a circle at 3 m/s, and turns the view all the time.
    void play(uint32_t number)
    {
        bare_client& player = *session.bare_clients[number];
        player.step();
        if (player.heard.empty())
            return;
        player.heard.clear();
        const double angle = tick_count * 0.01;
        c_request_list& requests = player.requests();
        send_record<c_client_to_server_request_set_input_move>(requests, mm_vec2{0, 1},
                                                               mm_vec2{static_cast<float>(-angle), 0});
        if (tick_count % report_period != 0)
            return;
        const mm_vec3d place = floor_center + mm_vec3d{number % 8 * 15.0 - 60 + 5 * std::cos(angle), 0.8,
                                                       number / 8 * 15.0 + 5 * std::sin(angle)};
        send_record<c_client_to_server_request_set_authoritative_transform>(requests, place, place, 0u, 0u);
    }

    tick_time tick()
    {
        ++tick_count;
        session.line.time += tick_ms;
        for (uint32_t i = 0; i < session.bare_clients.size(); ++i)
            play(i);

        const double process_start = get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID);
        const double start = get_cpu_ms();
        static_cast<void>(session.network.host->tick(static_cast<uint32_t>(session.line.time)));
        const double carried = get_cpu_ms();
        session.server.application.tick(session.server.platform, session.server.application_data);
        scene.physics->wait_for_step();
        const double end = get_cpu_ms();
        return {end - carried, carried - start, get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) - process_start - end + start};
    }

    template <class condition> void run_until(condition is_reached)
    {
        for (uint32_t ticks = 0; ticks < 10000 && !is_reached(); ++ticks)
            tick();
    }

    simulated_session session;
    c_scene& scene = *session.server.application.scene;
    uint32_t tick_count = 0;
};

} // namespace

int main()
{
    crowded_floor world;
    world.run(settle_ticks);
    const tick_time empty = world.run(measured_ticks);
    if (!world.populate())
    {
        std::printf("The characters are incomplete, or don't follow  FAILED\n");
        return 1;
    }
    const tick_time crowded = world.run(measured_ticks);

    const double added = crowded.main_thread - empty.main_thread;
    std::printf("%u players and %u survivors add %.3f ms to the tick, at most %.1f%s\n", player_count, survivor_count,
                added, limit_ms, added <= limit_ms ? "" : "  TOO SLOW");
    std::printf("%.3f ms to the network thread and %.3f ms to the others\n", crowded.network - empty.network,
                crowded.other_threads - empty.other_threads);
    return added <= limit_ms ? 0 : 1;
}
