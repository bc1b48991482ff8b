// Measures the CPU time of the logic step while 32 players walk and chat. The server runs in this process and each
// player in a separate one.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <random>
#include <thread>

#include "cpu_time.h"
#include "foundation/clock.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/p2p/p2p_service.h"
#include "platform/p2p/p2p_sessions.h"
#include "platform/role.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/data.h"

namespace
{

constexpr uint32_t player_count = 32;
constexpr uint32_t join_ms = 120000; // time limit for all players to join
constexpr uint32_t settle_ms = 5000;
constexpr uint32_t measured_ms = 20000;
constexpr uint32_t turn_ms = 16;
constexpr double limit_ms = 4;

struct crowd
{
    crowd(const std::filesystem::path& folder, uint16_t port)
    {
        const std::filesystem::path program =
            std::filesystem::read_symlink("/proc/self/exe").parent_path() / "headless_client";
        for (uint32_t i = 0; i < player_count; ++i)
        {
            const std::string name = "Player" + std::to_string(i);
            std::filesystem::create_directory(folder / name);
            const std::string command = "exec '" + program.string() + "' " + std::to_string(port) + " '" +
                                        (folder / name).string() + "' " + name + " >/dev/null 2>&1";
            players.push_back(popen(command.c_str(), "w"));
        }
    }
    ~crowd()
    {
        for (FILE* const player : players)
            std::fputs("quit\n", player), std::fflush(player);
        for (FILE* const player : players)
            pclose(player);
    }

    // Makes a random player walk, and sometimes chat.
    void move()
    {
        FILE* const player = players[random() % players.size()];
        std::fprintf(player, "go %u 2 %u\n", unsigned(random() % 4000), unsigned(random() % 4000));
        if (random() % 8 == 0)
            std::fputs("say I am here\n", player);
        std::fflush(player);
    }

    std::vector<FILE*> players;
    std::mt19937 random{1};
};

// Runs the server until `is_over` returns true, and returns the duration of each logic step.
template <class function> std::vector<double> run(tidewright_server::data& server, crowd& players, function is_over)
{
    std::vector<double> steps;
    while (!is_over())
    {
        const uint32_t start = get_time_milliseconds();
        get_p2p_service().GameServer_RunCallbacks();
        players.move();
        const uint32_t last_tick = server.network->network_tick;
        const double before = get_cpu_ms();
        server.application_state->tick(server, *server.application_data);
        if (server.network->network_tick != last_tick) // otherwise no logic step ran
            steps.push_back(get_cpu_ms() - before);
        const uint32_t used = get_time_milliseconds() - start;
        if (used < turn_ms)
            std::this_thread::sleep_for(std::chrono::milliseconds(turn_ms - used));
    }
    return steps;
}

std::vector<double> measure(const std::filesystem::path& folder)
{
    constexpr uint32_t loopback = 0x7F000001;
    std::random_device random;
    uint16_t port = 0;
    server_directory_override() = (folder / "").string();
    tidewright_server::data server;
    while (!get_p2p_service().start_server(loopback, port = static_cast<uint16_t>(20000 + random() % 10000 * 2)))
    {
    }
    mm_network_api& network = *server.network;
    network.max_players = player_count;
    get_game_settings().reset(false);
    network.settings.apply_to(get_game_settings());
    g_is_server = g_is_dedicated_server = true;
    network.reset_host();
    network.start_session(0);
    server.application_state->enter(server, *server.application_data);

    std::vector<double> steps;
    {
        crowd players(folder, port);
        const uint32_t start = get_time_milliseconds();
        const auto passed = [&start] { return get_time_milliseconds() - start; };
        const auto are_all_here = [&] { return network.joined_peers.size() == player_count + 1; };
        run(server, players, [&] { return are_all_here() || passed() > join_ms; });
        if (are_all_here())
        {
            const uint32_t end = passed() + settle_ms;
            run(server, players, [&] { return passed() > end; });
            steps = run(server, players, [&] { return passed() > end + measured_ms; });
        }
        if (!are_all_here())
        {
            std::fprintf(stderr, "Only %u of %u players are here.\n", network.joined_peers.size() - 1, player_count);
            steps.clear();
        }
    }
    server.application_state->leave(server, *server.application_data);
    server.network->finish_connections();
    return steps;
}

} // namespace

int main()
{
    std::string folder = (std::filesystem::temp_directory_path() / "bench_crowded_server_XXXXXX").string();
    if (!mkdtemp(folder.data()))
        return 1;
    std::vector<double> steps = measure(folder);
    std::filesystem::remove_all(folder);
    if (steps.empty())
        return 1;
    std::sort(steps.begin(), steps.end());
    const double slow = steps[steps.size() * 99 / 100];
    std::printf("%-70s %8.3f ms, at most %g ms%s\n", "32 players: the 99th percentile of the logic step", slow,
                limit_ms, slow <= limit_ms ? "" : "  TOO SLOW");
    std::printf("%-70s %8.3f ms\n", "32 players: its median", steps[steps.size() / 2]);
    return slow <= limit_ms ? 0 : 1;
}
