#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "scene/world_clock.h"
#include "support/simulated/simulated_session.h"

namespace
{

struct clock_reading
{
    explicit clock_reading(const c_world_clock& clock)
        : minute(clock.time / (clock.day_length / 1440)), time(clock.time), day(clock.day), total(clock.total_ticks)
    {
    }

    int32_t minute, time, day, total;
};

// Records the server's clock after each tick, so a client can be compared at the tick that it has reached.
struct watched_session : simulated_session
{
    explicit watched_session(uint32_t day_night_length) : simulated_session(day_night_length)
    {
        after_server_step = [this]
        { readings.emplace(network.network_tick, clock_reading(*server.application.scene->clock)); };
    }

    // Returns the client's time and the server's.
    std::pair<clock_reading, clock_reading> read(const simulated_machine& client) const
    {
        return {clock_reading(*client.application.scene->clock), readings.at(client.network->network_tick)};
    }

    // Runs until all clients have reached the server's current tick plus `more`.
    void catch_up(uint32_t more)
    {
        const uint32_t tick = network.network_tick + more;
        const auto is_there = [&](const auto& client) { return client->network->network_tick > tick; };
        ASSERT_TRUE(run_until([&] { return std::ranges::all_of(clients, is_there); }));
    }

    void expect_equal_clocks() const
    {
        for (const auto& client : clients)
        {
            SCOPED_TRACE(client->carrier.account);
            const auto [own, servers] = read(*client);
            EXPECT_EQ(own.time, servers.time);
            EXPECT_EQ(own.day, servers.day);
            EXPECT_EQ(own.total, servers.total);
        }
    }

    std::map<uint32_t, clock_reading> readings;
};

constexpr uint32_t ticks_a_minute = 150; // a game minute when the day lasts an hour

} // namespace

// The protocol carries only whole minutes.
TEST(shared_clock_slow, is_the_same_for_all_whenever_they_join_on_a_bad_line)
{
    watched_session session(60);
    session.line.loss = 0.1;
    session.line.max_delay_ms = 40;
    session.server.application.scene->clock->set_time(56, 23);
    uint32_t compared = 0, wrong_minutes = 0;
    std::map<const simulated_machine*, uint32_t> last_wrong_tick;
    const auto run_and_compare = [&](uint32_t turns)
    {
        for (; turns > 0; --turns)
        {
            session.run(1);
            for (const auto& client : session.clients)
            {
                // The clock stands still on the loading screen.
                if (!client->application.scene->local_player ||
                    client->application.get_game_state() == e_game_state::spawning)
                    continue;
                const auto [own, servers] = session.read(*client);
                ++compared;
                // After joining, a client's clock is up to a minute behind until the next minute's event, which it
                // applies one tick after the server. A lost packet can hold the client at that tick.
                const uint32_t tick = client->network->network_tick;
                if (own.minute != servers.minute || own.day != servers.day)
                    wrong_minutes += std::exchange(last_wrong_tick[client.get()], tick) + 1 == tick;
            }
        }
    };
    for (uint64_t account = 10; account < 18; ++account)
    {
        session.start_client(account);
        run_and_compare(101);
    }
    run_and_compare(1500);
    EXPECT_GT(compared, 1000u);
    EXPECT_EQ(wrong_minutes, 0u);

    session.catch_up(ticks_a_minute);
    session.expect_equal_clocks();
    for (const auto& client : session.clients)
        EXPECT_EQ(client->get_player_ids(), session.server.get_player_ids());
    EXPECT_EQ(session.server.get_player_ids().size(), 8u);
}

TEST(shared_clock_slow, agrees_after_setting_stopping_and_sleeping)
{
    for (const uint32_t day_night_length : {60u, 45u}) // with 45, a game minute isn't a whole number of ticks
    {
        watched_session session(day_night_length);
        session.network.settings.admins.push_back(10);
        simulated_machine& first = session.start_client(10);
        const auto check_after = [&](const char* what)
        {
            SCOPED_TRACE(what);
            session.catch_up(ticks_a_minute + 40);
            session.expect_equal_clocks();
        };
        check_after("joining");

        first.ask<c_client_to_server_request_set_time_of_day>(20, 21);
        check_after("setting it");
        EXPECT_EQ(first.application.scene->clock->get_time().hours, 21);
        for (const bool stepping : {false, true})
        {
            first.ask<c_client_to_server_request_set_time_of_day_stepping>(stepping);
            session.run(37);
        }
        check_after("holding it");

        first.ask<c_client_to_server_request_set_sleep>(true);
        session.run(100);
        EXPECT_EQ(first.application.scene->clock->rate, 400);
        simulated_machine& second = session.start_client(11);
        check_after("being woken by somebody who joins");

        session.stop_client(second);
        session.run(50);
        EXPECT_EQ(first.application.scene->clock->rate, 400);
        first.ask<c_client_to_server_request_set_sleep>(false);
        check_after("being left asleep");
    }
}
