// The timing of server updates, and which of them carry the players' statistics and transforms.
#include "environment/hazards/scene_emitter_registry.h"
#include "network/events/character_control_events.h"
#include "network/events/session_events.h"
#include "network/requests/player_requests.h"
#include "support/simulated/simulated_session.h"

#include <gmock/gmock.h>

namespace
{

struct server_update : testing::Test, simulated_session
{
    uint32_t count_updates(uint32_t steps, uint32_t step_ms)
    {
        const uint32_t before = network.network_tick;
        for (; steps > 0; --steps)
        {
            line.time += step_ms;
            server.step();
        }
        return network.network_tick - before;
    }
};

template <class event> size_t count_about(const bare_client& listener, const bare_client& subject)
{
    return std::ranges::count(listener.get_events<event>(), subject.get_id(), &event::peer_id);
}

} // namespace

TEST_F(server_update, runs_at_the_tick_rate_but_at_most_once_per_step)
{
    const struct
    {
        uint32_t rate, step_ms, updates; // in 100 steps
    } cases[] = {{60, 16, 100}, {60, 10, 63}, {120, 16, 100}, {30, 16, 49}, {0, 50, 5}};
    for (const auto& pace : cases)
    {
        server.application.set_network_tick_rate(pace.rate);
        count_updates(100, pace.step_ms);
        EXPECT_NEAR(count_updates(100, pace.step_ms), pace.updates, 1) << pace.rate << " " << pace.step_ms;
    }
}

TEST_F(server_update, catches_up_one_period_after_a_stall)
{
    EXPECT_EQ(count_updates(1, 1000), 1u);
    EXPECT_EQ(count_updates(10, 1), 1u);
}

TEST_F(server_update, sends_the_measured_tick_rate)
{
    const bare_client& player = join(10);
    for (uint32_t i = 0; i < 200; ++i)
    {
        line.time += 9; // 25 ms with the frame's 16: 40 per second
        run(1);
    }
    EXPECT_EQ(player.get_events<c_server_to_client_event_set_net_stats>().back()->tick_rate, 40u);
}

TEST_F(server_update, sends_all_statistics_and_other_players_positions)
{
    using statistics = c_server_to_client_event_set_net_stats;
    using place = c_server_to_client_event_set_peer_transform;
    bare_client& walker = join(10);
    bare_client& silent = join(11);
    send_record<c_client_to_server_request_set_authoritative_transform>(walker.requests(), mm_vec3d{1, 2, 3},
                                                                        mm_vec3d{1, 2, 3}, 0u, 0u);
    run(600);
    const auto count_all = [&]
    {
        return std::array{count_about<statistics>(walker, walker), count_about<statistics>(walker, silent),
                          count_about<place>(silent, walker)};
    };
    const auto before = count_all();
    run(160);
    EXPECT_THAT(count_all(), testing::ElementsAre(before[0] + 10, before[1] + 10, before[2] + 16));
    EXPECT_EQ(count_about<place>(walker, walker), 0u);
    EXPECT_EQ(count_about<place>(walker, silent), 0u) << "he hasn't said where he is";
}

TEST_F(server_update, keeps_players_voices_at_their_place_around_the_listener)
{
    join(10);
    run(5);
    ASSERT_FALSE(network.players.empty());
    mm_player_audio_stream& voice = *network.players.back()->platform_object;
    voice.offset = {0, 2, 0};
    network.local_player->world_position = {100, 0, 5};
    run(1);
    EXPECT_EQ(voice.position, (mm_vec3d{100, 2, 5}));
}

TEST_F(server_update, removes_orphaned_transponders)
{
    c_scene_emitter_registry& registry = *server.application.scene->env_data;
    const mm_shared_ptr<c_scene_transponder> carried = registry.get_character_transponder(5);
    registry.get_character_transponder(6);
    registry.get_transponder(99, 0, {});
    run(1);
    ASSERT_EQ(registry.transponders.size(), 1u);
    EXPECT_EQ(registry.transponders[0]->body_id, 5);
}
