// Measures every thread's CPU time per tick while 50 motor boats of over 1,000 blocks and 20 cars arrive among 32
// players, another player joins, the world is saved and a ship of 100,000 blocks is spawned. The players are stand-ins
// on a simulated network that download vehicles as a client does. Run it from the project's folder.
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <map>
#include <numeric>
#include <sstream>
#include <thread>
#include <unistd.h>

#include "foundation/io/state_file.h"
#include "game/game_logic.h"
#include "network/events/vehicle_events.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "network/transport/network_object_host.h"
#include "physics/physics_scene.h"
#include "support/microcontroller_xml.h"
#include "support/simulated/simulated_session.h"

namespace
{
constexpr uint32_t player_count = 32, boat_count = 50, car_count = 20, vehicle_count = boat_count + car_count;
constexpr uint32_t tick_ms = 16;
constexpr uint32_t max_ticks_per_phase = 7500;
constexpr double max_tick_ms = 16, max_physics_ms = 3, max_bytes_per_block = 500, max_kilobytes_per_second = 64;

double get_cpu_ms(clockid_t clock = CLOCK_THREAD_CPUTIME_ID)
{
    timespec time = {};
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}

// Records the CPU time that the process's other threads use between calls of `sample`, summed by thread name.
class thread_meter
{
public:
    void sample(std::map<std::string, std::vector<double>>& times)
    {
        std::map<std::string, double> used;
        for (const auto& task : std::filesystem::directory_iterator("/proc/self/task"))
        {
            const int id = std::stoi(task.path().filename());
            if (id == getpid())
                continue;
            std::string name;
            std::getline(std::ifstream(task.path() / "comm"), name);
            const double total = get_cpu_ms(~id * 8 + 6); // Linux's CPU clock of a thread
            used[name] += std::max(0.0, total - std::exchange(totals[id], total));
        }
        for (const auto& [name, time] : used)
            times[name].push_back(time);
    }

private:
    std::map<int, double> totals;
};

mm_buffer compress(const std::string& text)
{
    mm_buffer compressed;
    compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), compressed);
    return compressed;
}

std::string read_sample(const std::string& name)
{
    return (std::ostringstream() << std::ifstream("rom/data/vehicles/" + name + ".xml").rdbuf()).str();
}

std::string make_voxel(const std::string& tag, const mm_vec3i& voxel)
{
    return "<" + tag + " x='" + std::to_string(voxel.x) + "' y='" + std::to_string(voxel.y) + "' z='" +
           std::to_string(voxel.z) + "'/>";
}

std::string make_part(const std::string& name, const mm_vec3i& voxel, const std::string& children = "",
                      const std::string& rotation = "1,0,0,0,1,0,0,0,1")
{
    return "<c d='" + name + "'><o r='" + rotation + "'>" + make_voxel("vp", voxel) + children + "</o></c>";
}

// The sample boat with a second propeller, two doors, a pivot, a ring of 100 logic blocks and two scripts.
std::string make_boat()
{
    std::string parts = make_part("trans_omni", {1, -1, -13}) +
                        make_part("propeller", {1, -1, -14}, "", "1,0,0,0,0,-1,0,1,0") +
                        make_part("multibody_pivot_a", {0, 6, 8});
    const std::string script = "function onTick() output.setNumber(1, input.getNumber(1) + 1) end";
    for (const int x : {-6, 6})
        parts +=
            make_part("door", {x, 10, 0}) + make_part("microprocessor", {x, 1, 0}, script_microcontroller_xml(script));
    std::string links;
    const auto get_gate = [](int i) { return mm_vec3i{i % 10 - 5, 1, i / 10 % 10 * 2 - 10}; };
    for (int i = 0; i < 100; ++i)
    {
        parts += make_part("gate_not", get_gate(i));
        links += "<logic_node_link>" + make_voxel("voxel_pos_0", get_gate(i)) +
                 make_voxel("voxel_pos_1", get_gate(i + 1) + mm_vec3i{0, 0, 1}) + "</logic_node_link>";
    }

    const std::string sample = read_sample("boat");
    return sample.substr(0, sample.find("</components>")) + parts +
           "</components></body><body unique_id='2'><components>" + make_part("multibody_pivot_b", {0, 7, 8}) +
           make_part("01_block", {0, 8, 8}) + "</components></body></bodies><logic_node_links>" + links +
           "</logic_node_links></vehicle>";
}

// Returns the design of a closed box with exactly `block_count` blocks; the surplus lies on its floor.
std::string make_hull(const mm_vec3i& size, int block_count)
{
    const int inner_count = (size.x - 2) * (size.y - 2) * (size.z - 2);
    int ballast = block_count - (size.x * size.y * size.z - inner_count);
    std::string text = R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)";
    for (int y = 0; y < size.y; ++y)
        for (int x = 0; x < size.x; ++x)
            for (int z = 0; z < size.z; ++z)
                if (x % (size.x - 1) == 0 || y % (size.y - 1) == 0 || z % (size.z - 1) == 0 || ballast-- > 0)
                    text += make_part("01_block", {x - size.x / 2, y, z - size.z / 2});
    return text + "</components></body></bodies></vehicle>";
}

bool report(const std::string& what, double value, double limit, const char* unit)
{
    std::printf("%-70s %8.3f %s, at most %g%s\n", what.c_str(), value, unit, limit, value <= limit ? "" : "  TOO MUCH");
    return value <= limit;
}

class fleet
{
public:
    bool run()
    {
        session.network.max_players = player_count + 1;
        get_game_mode_settings().unlock_all_components = get_game_mode_settings().vehicle_spawning = true;
        get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = true;
        session.server.settings = get_game_settings();
        session.server.application.scene->physics->create_box(harbor + mm_vec3d{400, 0, 0}, {100, 10, 1000}, 0, 0, 0,
                                                              false, false); // the cars' road
        for (uint32_t i = 0; i < player_count; ++i)
            add_player();
        run_for(300);
        for (mm_network_peer* const peer : session.network.joined_peers)
            peer->is_authorized = true;
        times.clear();

        const mm_buffer boat = compress(make_boat()), car = compress(read_sample("car"));
        for (uint32_t i = 0; i < boat_count; ++i)
            spawn(*session.bare_clients[i % player_count], boat, {i % 10 * 15.0, 0, i / 10 * 15.0});
        for (uint32_t i = 0; i < car_count; ++i)
            spawn(*session.bare_clients[i], car, {310 + i * 9.0, 11, 0});
        bool is_ok = run_phase("50 boats and 20 cars arrive", [&] { return do_all_have(vehicle_count); });

        run_for(120);
        sent_bytes = 0;
        uint32_t ticks = 0;
        is_ok &= run_phase("they drive", [&] { return ++ticks > 600; });
        is_ok &= report("sent to each player", sent_bytes / (600.0 * tick_ms * player_count), max_kilobytes_per_second,
                        "KB/s");

        const std::vector<double>& physics = times["physics"];
        is_ok &= report("the physics thread's mean meanwhile",
                        std::accumulate(physics.end() - 600, physics.end(), 0.0) / 600, max_physics_ms, "ms");

        add_player();
        is_ok &= run_phase("a player joins", [&] { return do_all_have(vehicle_count); });

        c_game_saver& saver = session.server.application.session->logic.saver;
        saver.save_requested = true;
        is_ok &= run_phase("the world is saved", [&] { return !saver.is_saving(); });

        const mm_buffer ship = compress(make_hull({120, 40, 250}, 100000));
        const double memory_before = get_used_memory();
        spawn(*session.bare_clients[0], ship, {-100, 0, 0});
        is_ok &= run_phase("a ship of 100,000 blocks arrives", [&] { return do_all_have(vehicle_count + 1); });
        ticks = 0;
        is_ok &= run_phase("it drifts", [&] { return ++ticks > 300; });
        is_ok &= report("memory per block", (get_used_memory() - memory_before) / 100000, max_bytes_per_block, "B");

        std::printf("%-20s %10s %10s %10s  (ms of CPU time per tick)\n", "thread", "mean", "99th", "worst");
        for (auto& [name, samples] : times)
        {
            std::ranges::sort(samples);
            std::printf("%-20s %10.3f %10.3f %10.3f\n", name.c_str(),
                        std::accumulate(samples.begin(), samples.end(), 0.0) / samples.size(),
                        samples[samples.size() * 99 / 100], samples.back());
        }
        return is_ok;
    }

private:
    void add_player()
    {
        bare_client& player = *session.bare_clients.emplace_back(
            std::make_unique<bare_client>(session.line, 100 + session.bare_clients.size()));
        while (!player.is_connected)
            tick();
        player.shake_hands();
        player.set_loaded();
        vehicle_counts[&player] = 0;
    }

    void spawn(bare_client& player, const mm_buffer& design, const mm_vec3d& offset)
    {
        mm_mat4d transform;
        mat4d_get_translation(transform) = harbor + offset;
        queue_message_client_to_server_request_spawn_vehicle(player.said, transform, "bench", harbor, design,
                                                             mm_ring_queue<c_spawn_vehicle_entry>(), 0, "Boat");
    }

    void play(bare_client& player)
    {
        player.step();
        if (player.heard.empty())
            return;
        c_request_list& requests = player.requests();
        record_sender<c_client_to_server_request_set_authoritative_transform>()(requests, harbor, harbor, 0u, 0u);
        for (const auto* added : player.get_events<c_server_to_client_event_add_vehicle>())
            record_sender<c_client_to_server_request_get_vehicle_data>()(requests, added->vehicle_id);
        for (const auto* data : player.get_messages<c_network_message_server_to_client_set_vehicle_data>())
            record_sender<c_client_to_server_request_get_vehicle_state>()(requests, data->vehicle_id);
        vehicle_counts[&player] += player.get_events<c_server_to_client_event_set_initial_vehicle_state>().size();
        player.heard.clear();
    }

    bool do_all_have(uint32_t count) const
    {
        return std::ranges::all_of(vehicle_counts, [&](const auto& entry) { return entry.second >= count; });
    }

    // Without the copies of the vehicles' states that are kept for each player.
    double get_used_memory() const
    {
        const struct mallinfo2 heap = mallinfo2();
        double bytes = heap.uordblks + heap.hblkhd;
        for (const mm_network_peer* const peer : session.network.joined_peers)
            for (const c_peer_vehicle& known : peer->loaded_vehicles)
                bytes -= known.baseline.size;
        return bytes;
    }

    // Runs at the pace of a real server, so the other threads get their share of each tick. Returns the main thread's
    // CPU time.
    double tick()
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(tick_ms);
        session.line.time += tick_ms;
        for (const auto& player : session.bare_clients)
            play(*player);

        simulated_machine& server = session.server;
        session.line.logs = true;
        const double start = get_cpu_ms();
        static_cast<void>(session.network.host->tick(static_cast<uint32_t>(session.line.time)));
        const double carried = get_cpu_ms();
        server.application.tick(server.platform, server.application_data);
        const double used = get_cpu_ms() - carried;
        session.line.logs = false;
        for (const sent_packet& packet : std::exchange(session.line.log, {}))
            sent_bytes += packet.bytes.size();

        times["main"].push_back(used);
        times["network"].push_back(carried - start); // a thread of its own in a real server
        threads.sample(times);
        std::this_thread::sleep_until(end);
        return used;
    }

    void run_for(uint32_t ticks)
    {
        for (; ticks > 0; --ticks)
            tick();
    }

    bool run_phase(const std::string& name, const std::function<bool()>& is_over)
    {
        double worst = 0;
        uint32_t ticks = 0;
        for (; !is_over(); ++ticks)
        {
            if (ticks == max_ticks_per_phase)
            {
                std::printf("%s: not finished\n", name.c_str());
                return false;
            }
            worst = std::max(worst, tick());
        }
        return report(name + ": the worst of " + std::to_string(ticks) + " ticks", worst, max_tick_ms, "ms");
    }

    simulated_session session;
    const mm_vec3d harbor = {3000, 0, 0};
    std::map<const bare_client*, uint32_t> vehicle_counts; // the vehicles that each player has downloaded
    size_t sent_bytes = 0;
    thread_meter threads;
    std::map<std::string, std::vector<double>> times;
};
} // namespace

int main()
{
    return fleet().run() ? 0 : 1;
}
