#include "server/lossy_lines.h"
#include "server/processes.h"

// The line that answers "players": the time, and who is there.
static std::string ask_for_players(running_program& player)
{
    const size_t before = player.output().size();
    player.say("players");
    for (;;)
    {
        const std::string output = player.output();
        const size_t line = output.find("time ", before);
        const size_t end = line == output.npos ? output.npos : output.find('\n', line);
        if (end != output.npos)
            return output.substr(line, end - line);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

static int get_minutes(const std::string& line) // "time 12:05 with ..."
{
    return std::atoi(line.c_str() + 5) * 60 + std::atoi(line.c_str() + 8);
}

// Players walk and talk while every tenth datagram gets lost. With TIDEWRIGHT_CROWD_SECONDS it lasts that long in place
// of 30 seconds, there are 32 players in place of 8, and they also leave and come back.
TEST(crowd_slow, stays_together_on_bad_lines)
{
    const char* const wanted_seconds = std::getenv("TIDEWRIGHT_CROWD_SECONDS");
    const uint32_t count = wanted_seconds ? 32 : 8;
    const auto duration = std::chrono::seconds(wanted_seconds ? std::atoi(wanted_seconds) : 30);

    running_server server("day_night_length=\"1440\"");
    const lossy_lines lines(server.port, count, 0.1);
    std::vector<std::unique_ptr<player_account>> accounts;
    std::vector<std::unique_ptr<running_program>> players;
    for (uint32_t i = 0; i < count; ++i)
    {
        accounts.push_back(std::make_unique<player_account>(("Player" + std::to_string(10 + i)).c_str()));
        players.push_back(accounts[i]->join(lines.port(i)));
    }
    for (const auto& player : players)
        ASSERT_TRUE(player->prints("players connected")) << player->output();

    std::mt19937 random(1);
    const auto start = std::chrono::steady_clock::now();
    uint32_t memory_at_first = 0;
    for (auto passed = start - start; passed < duration; passed = std::chrono::steady_clock::now() - start)
    {
        const uint32_t i = random() % count;
        const auto place = [&] { return std::to_string(random() % 4000) + " "; };
        players[i]->say("go " + place() + "2 " + place());
        if (random() % 8 == 0)
            players[i]->say("say I am here");
        if (wanted_seconds && random() % 200 == 0)
        {
            players[i]->say("quit");
            EXPECT_EQ(players[i]->wait(), 0);
            EXPECT_FALSE(players[i]->has_printed("disconnected")) << players[i]->output();
            players[i] = accounts[i]->join(lines.port(i));
            ASSERT_TRUE(players[i]->prints("players connected")) << players[i]->output();
        }
        if (memory_at_first == 0 && passed > duration / 10)
            memory_at_first = server.program->memory_kb();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_LT(server.program->memory_kb(), memory_at_first * 1.2);

    players[0]->say("say that's all");
    for (const auto& player : players)
        EXPECT_TRUE(player->prints("that's all")) << player->output();
    std::string all;
    for (const auto& account : accounts)
        all += " " + account->name;
    for (const auto& player : players)
    {
        EXPECT_FALSE(player->has_printed("disconnected"));
        const std::string seen = ask_for_players(*player);
        EXPECT_TRUE(seen.ends_with("with" + all)) << seen;
        // Who joins is told the time in whole minutes, so that a step of the clock may come up to one minute later.
        EXPECT_LE(std::abs(get_minutes(seen) - get_minutes(ask_for_players(*players[0]))), 5) << seen;
    }
    EXPECT_EQ(server.stop(), 0);
}
