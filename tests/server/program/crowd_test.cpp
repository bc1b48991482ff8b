#include <sstream>

#include "server/lossy_lines.h"
#include "server/processes.h"

namespace
{

constexpr uint32_t crowd_size = 32;
constexpr uint32_t ticks_a_game_minute = 150; // when the day lasts an hour

// Clients play updates at different moments, so a clock reading is paired with its network tick.
struct crowd_clock
{
    uint32_t tick = 0;
    int64_t time_at_tick_0 = 0;
    int64_t weather_at_tick_0 = 0;
};

struct crowd_member
{
    crowd_member(uint32_t index, uint16_t line_port)
        : account(("Player" + std::to_string(10 + index)).c_str()), port(line_port), client(account.join(port))
    {
    }

    // Joins and returns whether it succeeded. Retries once if the server still has the account's previous connection.
    bool has_arrived()
    {
        if (!is_in && client->has_printed("for reason 8"))
            leave_and_come_back();
        return is_in = is_in || client->has_printed(" connected");
    }

    void leave_and_come_back()
    {
        client->say("quit");
        EXPECT_EQ(client->wait(), 0);
        EXPECT_FALSE(client->has_printed("disconnected")) << client->output();
        client = account.join(port);
        is_in = false;
    }

    // Reads the clock once the client has played the given tick. Returns nothing if it doesn't answer.
    std::optional<crowd_clock> read_clock(uint32_t earliest_tick)
    {
        for (crowd_clock clock;;)
        {
            std::istringstream answer(client->ask("clock", "clock "));
            if (!(answer >> clock.tick >> clock.time_at_tick_0 >> clock.weather_at_tick_0))
                return {};
            clock.time_at_tick_0 -= clock.tick;
            clock.weather_at_tick_0 -= clock.tick;
            if (clock.tick >= earliest_tick)
                return clock;
        }
    }

    const player_account account;
    const uint16_t port;
    std::unique_ptr<running_program> client;
    bool is_in = false;
};

class crowd_slow : public testing::Test
{
protected:
    crowd_slow()
    {
        for (uint32_t i = 0; i < crowd_size; ++i)
            members.push_back(std::make_unique<crowd_member>(i, lines.port(i)));
    }

    [[nodiscard]] bool wait_for_all()
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(5);
        const auto has_arrived = [](const auto& member) { return member->has_arrived(); };
        while (std::ranges::count_if(members, has_arrived) < crowd_size)
        {
            if (std::chrono::steady_clock::now() > end)
                return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return true;
    }

    void walk_and_talk(std::chrono::seconds duration)
    {
        const auto end = std::chrono::steady_clock::now() + duration;
        for (; std::chrono::steady_clock::now() < end; std::this_thread::sleep_for(std::chrono::milliseconds(10)))
        {
            crowd_member& member = *members[random() % crowd_size];
            if (!member.has_arrived())
                continue;
            const auto place = [&] { return std::to_string(random() % 4000) + " "; };
            member.client->say("go " + place() + "2 " + place());
            if (random() % 8 == 0)
                member.client->say("say I am here");
            if (++steps % 200 == 0)
                member.leave_and_come_back();
        }
    }

    running_server server{"day_night_length=\"60\""};
    const lossy_lines lines{server.port, crowd_size, 0.1};
    std::vector<std::unique_ptr<crowd_member>> members;
    std::mt19937 random{1};
    uint32_t steps = 0;
};

} // namespace

// Players walk, chat, leave and rejoin at 10 % packet loss, for 30 seconds or TIDEWRIGHT_CROWD_SECONDS.
TEST_F(crowd_slow, stays_in_sync_under_packet_loss)
{
    const char* const wanted_seconds = std::getenv("TIDEWRIGHT_CROWD_SECONDS");
    const std::chrono::seconds duration(wanted_seconds ? std::atoi(wanted_seconds) : 30);
    ASSERT_TRUE(wait_for_all());
    walk_and_talk(duration / 10);
    const uint32_t memory_at_first = server.program->memory_kb();
    walk_and_talk(duration - duration / 10);
    ASSERT_TRUE(wait_for_all());

    // A client that has received this line has seen every join and leave. Its clock is exact from the next game minute
    // on.
    members[0]->client->say("say that's all");
    std::string names;
    for (const auto& member : members)
    {
        ASSERT_TRUE(member->client->prints("that's all")) << member->client->output();
        names += " " + member->account.name;
    }
    const uint32_t settled_tick = members[0]->read_clock(0).value().tick + ticks_a_game_minute;
    const crowd_clock first = members[0]->read_clock(settled_tick).value();
    for (const auto& member : members)
    {
        SCOPED_TRACE(member->account.name);
        const crowd_clock clock = member->read_clock(settled_tick).value();
        EXPECT_EQ(clock.time_at_tick_0, first.time_at_tick_0);
        EXPECT_EQ(clock.weather_at_tick_0, first.weather_at_tick_0);
        EXPECT_EQ(member->client->ask("players", " with"), names);
        EXPECT_FALSE(member->client->has_printed("disconnected"));
    }

    const uint32_t memory_at_last = server.program->memory_kb();
    std::printf("%u ticks, %u players left and came back; the server's memory: %u KB at first, %u KB at last\n",
                first.tick, steps / 200, memory_at_first, memory_at_last);
    EXPECT_LT(memory_at_last, memory_at_first * 1.2);
    EXPECT_EQ(server.stop(), 0);
}
