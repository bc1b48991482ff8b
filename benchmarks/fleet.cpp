// Measures every thread's CPU time per tick in a busy world: the islands with their addons, 32 players, 100 other
// characters, 20 creatures, 20 cars ashore and 50 motor boats of over 1,000 components. Meanwhile another player joins,
// the world is saved, and a ship of 100,000 blocks and 150 more boats arrive. A second world has two of each example
// vehicle, too, with players at their controls. A third one has only the players, boats and cars: it measures their
// physics, and whether the server keeps them all running on a machine that is twice too slow. The players are stand-ins
// on a simulated network that download vehicles as a client does. Run it from the project's folder.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <map>
#include <numeric>
#include <set>
#include <sstream>
#include <thread>

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "cpu_time.h"
#include "fleet_vehicles.h"
#include "foundation/io/state_file.h"
#include "foundation/math/rigid_transform.h"
#include "game/game_logic.h"
#include "game_states/simulation/simulation_state.h"
#include "network/events/vehicle_events.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "network/transport/network_object_host.h"
#include "platform/machine/memory.h"
#include "platform/settings/content_packs.h"
#include "scene/track_graph.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/host/script_host.h"
#include "serialisation/characters/character_input.h"
#include "serialisation/game_data.h"
#include "support/sample_file.h"
#include "support/simulated/simulated_session.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

// How many times as long the processor takes for everything, as far as the server can measure it.
static std::atomic<double> slowness = 1;

// Replaces the C library's function in this program.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept
{
    static const auto original = reinterpret_cast<int (*)(clockid_t, timespec*)>(dlsym(RTLD_NEXT, "clock_gettime"));
    const int result = original(clock, time);
    if (clock == CLOCK_THREAD_CPUTIME_ID)
    {
        static thread_local int64_t used = 0, reported = 0; // nanoseconds
        const int64_t now = int64_t{time->tv_sec} * 1'000'000'000 + time->tv_nsec;
        reported += static_cast<int64_t>(static_cast<double>(now - std::exchange(used, now)) * slowness);
        *time = {reported / 1'000'000'000, reported % 1'000'000'000};
    }
    return result;
}

namespace
{
constexpr uint32_t player_count = 32, boat_count = 50, car_count = 20;
constexpr uint32_t tick_ms = 16, drive_ticks = 600;
constexpr uint32_t max_ticks_per_phase = 7500;
constexpr uint32_t arrival_ticks = 20; // until the server sees the players in another place
constexpr double max_tick_ms = 16;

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

// Returns the design of a closed box with exactly `block_count` blocks; the surplus lies on its floor.
std::string make_hull(const mm_vec3i& size, int block_count)
{
    const int inner_count = (size.x - 2) * (size.y - 2) * (size.z - 2);
    int ballast = block_count - (size.x * size.y * size.z - inner_count);
    vehicle_design hull;
    for (int y = 0; y < size.y; ++y)
        for (int x = 0; x < size.x; ++x)
            for (int z = 0; z < size.z; ++z)
                if (x % (size.x - 1) == 0 || y % (size.y - 1) == 0 || z % (size.z - 1) == 0 || ballast-- > 0)
                    hull.add("01_block", {x - size.x / 2, y, z - size.z / 2});
    return hull.to_xml();
}

bool report(const std::string& what, double value, double limit, const char* unit)
{
    std::printf("%-70s %8.3f %s, at most %g%s\n", what.c_str(), value, unit, limit, value <= limit ? "" : "  TOO MUCH");
    return value <= limit;
}

constexpr uint64_t press(std::initializer_list<e_character_button> buttons)
{
    uint64_t keys = 0;
    for (const e_character_button button : buttons)
        keys |= uint64_t{1} << button;
    return keys;
}

// An example vehicle of the workbench. Its pilot holds one set of keys for a while, then the other one. Without keys,
// it is parked.
struct sample
{
    const char* name;
    mm_vec3d place; // trains go to the railway
    uint64_t keys[2];
};
constexpr uint64_t steer = press({character_button_right});
constexpr uint64_t ahead = press({character_button_up}), astern = press({character_button_down}),
                   climb = press({character_button_throttle_up}), sink = press({character_button_throttle_down});
const std::vector<sample> samples = {{"car", {45, 3, 70}, {ahead | steer, astern}},
                                     {"crane_truck", {65, 3, 70}, {ahead | steer, astern}},
                                     {"mining_truck", {85, 3, 70}, {ahead | steer, astern}},
                                     {"helicopter", {-50, 3, 70}, {climb, sink}},
                                     {"plane", {-80, 3, 70}, {}},
                                     {"fishing_boat", {-450, 0, -110}, {ahead | steer, astern}},
                                     {"speedboat", {-400, 0, -110}, {ahead | steer, astern}},
                                     {"submarine", {-350, -2, -110}, {ahead | steer, sink}},
                                     {"train", {}, {ahead, astern}}};

class fleet
{
public:
    bool run()
    {
        start(/*characters*/ 100, /*creatures*/ 20);
        bool is_ok = add_cars();
        const double cost_without_boats = measure_mean_cost();
        is_ok &= add_boats();
        const double cost = measure_mean_cost() - cost_without_boats;

        sent_bytes = 0;
        event_bytes.clear();
        is_ok &= drive();
        is_ok &= report("sent to each player", sent_bytes / (double{drive_ticks} * tick_ms * player_count), 64, "KB/s");
        print_largest_events();

        is_ok &= join_and_save();

        const mm_buffer ship = compress(make_hull({120, 40, 250}, 100000));
        const double memory_before = get_used_memory();
        spawn(*session.bare_clients[0], ship, harbor + mm_vec3d{-300, 0, 0});
        is_ok &= run_phase("a ship of 100,000 blocks arrives", [&] { return do_all_have(); });
        uint32_t ticks = 0;
        is_ok &= run_phase("it drifts", [&] { return ++ticks > 300; });
        is_ok &= report("memory per block", (get_used_memory() - memory_before) / 100000, 500, "B");
        is_ok &= report_threads({{"main", {6, 10}}, {"vehicle_tick", {2, tick_ms}}, {"physics", {4, tick_ms}}});

        const double cost_before = measure_mean_cost();
        for (uint32_t count = 2 * boat_count; count <= 4 * boat_count; count += boat_count)
        {
            meeting_point = get_berth(count - boat_count);
            run_for(arrival_ticks);
            for (uint32_t i = count - boat_count; i < count; ++i)
                spawn(*session.bare_clients[i % player_count], boat, get_berth(i));
            const std::string name = std::to_string(count) + " boats";
            is_ok &= run_phase(name, [&] { return do_all_have(); });
        }
        meeting_point = get_berth(0);
        const double ratio = (measure_mean_cost() - cost_before) / 3 / cost;
        is_ok &= report("cost of each of them, compared with the first 50", ratio, 1.1, "x");
        return is_ok;
    }

    bool run_with_samples()
    {
        start(100, 20);
        bool is_ok = add_cars();
        is_ok &= add_boats();
        is_ok &= add_samples();
        is_ok &= drive();
        is_ok &= join_and_save();
        return report_threads({{"main", {4, tick_ms}}}) && is_ok;
    }

    bool run_vehicles_alone()
    {
        start(0, 0);
        bool is_ok = add_cars();
        is_ok &= add_boats();
        is_ok &= drive();
        const std::vector<double>& physics = times["physics"];
        const double mean = std::accumulate(physics.end() - drive_ticks, physics.end(), 0.0) / drive_ticks;
        is_ok &= report("physics of the boats and cars alone, on average", mean, 3, "ms");
        return run_on_slow_machine() && is_ok;
    }

private:
    // Fills the islands' shore with players, other characters and creatures.
    void start(uint32_t character_count, uint32_t creature_count)
    {
        session.network.max_players = player_count + 1;
        tick(); // applies the events of the server's start, which would reset the rules
        c_game_mode_settings& rules = get_game_mode_settings();
        rules.unlock_all_components = rules.vehicle_spawning = rules.infinite_money = true;
        rules.infinite_fuel = rules.infinite_batteries = false;
        rules.host_lock = false; // vehicles may be anywhere
        session.server.settings = get_game_settings();
        c_scene& scene = *session.server.application.scene;
        for (const char* const path : get_default_playlists())
            scene.game_data->active_playlists.push_back(path);
        scene.missions_global->load_addons(session.server.platform.file_system, scene.game_data->active_playlists);
        scene.scripts->reload_scripts(session.server.platform.file_system);
        for (uint32_t i = 0; i < player_count; ++i)
            add_player();
        run_for(300);
        for (mm_network_peer* const peer : session.network.joined_peers)
            peer->is_authorized = true;

        c_script_operators& operators = session.server.application.simulation->game_logic.script_operators;
        for (uint32_t i = 0; i < character_count + creature_count; ++i)
        {
            const mm_mat4d place = make_rigid_transform(yard + mm_vec3d{i % 20 * 3.0 - 30, 1, i / 20 * 3.0 - 25}, {});
            if (i < character_count)
                operators.spawn_character(place, i % 5);
            else
                operators.spawn_creature(place, i % 64, 1);
        }
        run_for(300);
        shipped_vehicle_count = scene.vehicles->records.size();
        times.clear();
    }

    bool join_and_save()
    {
        add_player();
        bool is_ok = run_phase("a player joins", [&] { return do_all_have(); });

        c_game_saver& saver = session.server.application.session->logic.saver;
        saver.save_requested = true;
        is_ok &= run_phase("the world is saved", [&] { return !saver.is_saving(); });
        saver.save_requested = true; // in memory that the first save has touched
        is_ok &= run_phase("the world is saved again", [&] { return !saver.is_saving(); });
        return report("memory of the process", get_resident_megabytes(), 250, "MB") && is_ok;
    }

    void print_largest_events() const
    {
        constexpr size_t row_count = 6;
        std::vector<std::pair<double, int32_t>> rows;
        for (const auto& [type_id, bytes] : event_bytes)
            rows.emplace_back(bytes / (double{drive_ticks} * tick_ms * player_count), type_id);
        std::ranges::sort(rows, std::greater());
        rows.resize(std::min(rows.size(), row_count));
        for (const auto& [rate, type_id] : rows)
            std::printf("  %-68s %8.3f KB/s\n", get_event_name(static_cast<uint32_t>(type_id)), rate);
    }

    // The ticks take as long as two, so the server falls behind. It must blame no vehicle for that.
    bool run_on_slow_machine()
    {
        const std::vector<double>& main = times["main"];
        const double tick_time = std::accumulate(main.end() - drive_ticks, main.end(), 0.0) / drive_ticks;
        slowness = 2 * tick_ms / tick_time;
        run_for(drive_ticks);
        const double slow_time = std::accumulate(main.end() - drive_ticks, main.end(), 0.0) / drive_ticks;
        slowness = 1;
        std::printf("on a machine that needs %.1f ms for a tick\n", slow_time);
        const auto& records = session.server.application.scene->vehicles->records;
        const auto lost = std::ranges::count_if(records, [](const auto& record) { return record->is_switched_off; });
        return report("vehicles that are switched off there", static_cast<double>(lost), 0, "vehicles");
    }

    bool add_cars()
    {
        const mm_buffer car = compress(fleet_vehicles::make_car());
        for (uint32_t i = 0; i < car_count; ++i)
            spawn(*session.bare_clients[i], car, yard + mm_vec3d{i % 5 * 14.0 - 28, 2, i / 5 * 11.0 + 10});
        return run_phase("20 cars arrive", [&] { return do_all_have(); });
    }

    bool add_boats()
    {
        for (uint32_t i = 0; i < boat_count; ++i)
            spawn(*session.bare_clients[i % player_count], boat, get_berth(i));
        const bool is_ok = run_phase("50 boats arrive", [&] { return do_all_have(); });
        for (const auto& record : session.server.application.scene->vehicles->records)
            if (record->spawner_account != 0) // not the world's own
                arrivals[record->id] = record->get_position();
        return is_ok;
    }

    // Two of each example vehicle, which their owners drive.
    bool add_samples()
    {
        for (uint32_t i = 0; i < 2 * samples.size(); ++i)
        {
            const sample& ride = samples[i % samples.size()];
            const bool is_second = i >= samples.size();
            mm_mat4d start;
            if (ride.name == std::string("train"))
                start = find_railway(is_second);
            else
            {
                mat4d_set_rotation_y(start, pi);
                const double gap = ride.place.x > 0 ? 10 : -15;
                start.columns[3].xyz = ride.place + mm_vec3d{is_second ? gap : 0, 0, 0};
            }
            pilots.push_back({session.bare_clients[i].get(), ride, start});
        }
        run_for(arrival_ticks);
        const uint32_t newest_id = session.server.application.scene->vehicles->records.back()->id;
        for (const pilot& owner : pilots)
            spawn(*owner.player, compress(read_example_vehicle(owner.ride.name)), owner.start);
        const bool is_ok = run_phase("18 example vehicles arrive", [&] { return do_all_have(); });

        for (const auto& record : session.server.application.scene->vehicles->records)
            for (pilot& owner : pilots)
                if (record->id > newest_id && record->spawner_account == owner.player->carrier.account)
                {
                    take_controls(owner, record->id);
                    if (owner.ride.keys[0] != 0)
                        arrivals[record->id] = record->get_position();
                }
        return is_ok;
    }

    bool drive()
    {
        uint32_t ticks = 0;
        std::set<uint32_t> moved; // by id; cars drive in circles, so they may end where they began
        const auto is_over = [&]
        {
            for (const auto& record : session.server.application.scene->vehicles->records)
                if (const auto arrival = arrivals.find(record->id); arrival != arrivals.end())
                    if (vec3d_distance(arrival->second, record->get_position()) > 3)
                        moved.insert(record->id);
            return ++ticks > drive_ticks;
        };
        const bool is_ok = run_phase("they drive", is_over);
        const auto stuck = static_cast<double>(arrivals.size() - moved.size());
        return report("vehicles that haven't moved", stuck, 0, "vehicles") && is_ok;
    }

    // The boats leave the islands astern. Each squadron of 50 has its own lane, so that none sails into the next one.
    mm_vec3d get_berth(uint32_t i) const
    {
        return harbor + mm_vec3d{i % 10 * 15.0 - 67 + i / boat_count * 250.0, 0, i % boat_count / 10 * -15.0};
    }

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

    void spawn(bare_client& player, const mm_buffer& design, const mm_vec3d& position)
    {
        mm_mat4d transform;
        mat4d_set_rotation_y(transform, pi);
        transform.columns[3].xyz = position;
        spawn(player, design, transform);
    }

    void spawn(bare_client& player, const mm_buffer& design, const mm_mat4d& transform)
    {
        const mm_vec3d& position = transform.columns[3].xyz;
        ++bought_count;
        queue_message_client_to_server_request_spawn_vehicle(player.said, transform, "bench", position, design,
                                                             mm_ring_queue<c_spawn_vehicle_entry>(), 0, "Boat");
    }

    void play(bare_client& player)
    {
        player.step();
        if (player.heard.empty())
            return;
        c_request_list& requests = player.requests();
        // They swim side by side, between the boats and the shore.
        const pilot* const rider = find_pilot(player);
        const mm_vec3d place =
            rider ? get_position(*rider) : meeting_point + mm_vec3d{(player.carrier.account - 100) * 4.0, 0, 25};
        send_record<c_client_to_server_request_set_authoritative_transform>(requests, place, place, 0u, 0u);
        if (constexpr uint32_t turn = 240; rider && rider->seat && times["main"].size() % turn == 0)
            send_record<c_client_to_server_request_set_input_buttons>(
                requests, rider->ride.keys[times["main"].size() / turn % 2], uint64_t{0});
        for (const auto* added : player.get_events<c_server_to_client_event_add_vehicle>())
            send_record<c_client_to_server_request_get_vehicle_data>(requests, added->vehicle_id);
        for (const auto* data : player.get_messages<c_network_message_server_to_client_set_vehicle_data>())
            send_record<c_client_to_server_request_get_vehicle_state>(requests, data->vehicle_id);
        vehicle_counts[&player] += player.get_events<c_server_to_client_event_set_initial_vehicle_state>().size();
        for (const auto* update : player.get_messages<c_network_message_server_to_client_update>())
            for (const std::unique_ptr<c_server_to_client_event>& event : update->events)
                event_bytes[event->type_id] += static_cast<uint32_t>(event->wire_size);
        player.heard.clear();
    }

    // Returns whether the players' vehicles have arrived and everybody has downloaded them.
    bool do_all_have() const
    {
        const size_t count = session.server.application.scene->vehicles->records.size();
        return count >= shipped_vehicle_count + bought_count &&
               std::ranges::all_of(vehicle_counts, [&](const auto& entry) { return entry.second >= count; });
    }

    static double get_resident_megabytes()
    {
        size_t total = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> total >> resident;
        return static_cast<double>(resident) * sysconf(_SC_PAGESIZE) / 1e6;
    }

    // Without the copies of the vehicles' states that are kept for each player.
    double get_used_memory() const
    {
        const struct mallinfo2 heap = mallinfo2();
        double bytes = heap.uordblks + heap.hblkhd;
        std::map<const mm_buffer*, uint32_t> baselines; // players share them
        for (const mm_network_peer* const peer : session.network.joined_peers)
            for (const c_peer_vehicle& known : peer->loaded_vehicles)
                baselines[&known.baseline.get()] = known.baseline.size();
        for (const auto& [baseline, size] : baselines)
            bytes -= size;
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
        reference_times.push_back(do_reference_work());
        times["network"].push_back(carried - start); // a thread of its own in a real server
        threads.sample(times);
        std::this_thread::sleep_until(end);
        return used;
    }

    // Returns the CPU time that all threads use per tick, as a multiple of that for the reference work. Other programs
    // slow both down.
    double measure_mean_cost()
    {
        constexpr uint32_t ticks = 300;
        run_for(120);
        double cost = 0;
        run_for(ticks);
        for (const auto& [name, samples] : times)
            cost +=
                std::accumulate(samples.end() - std::min<size_t>(samples.size(), ticks), samples.end(), 0.0) / ticks;
        std::vector<double> reference(reference_times.end() - ticks, reference_times.end());
        std::ranges::sort(reference);
        return cost / reference[ticks / 2];
    }

    // Returns the CPU time of the same small work in each tick. Other programs slow it down, and the server with it.
    static double do_reference_work()
    {
        const double start = get_cpu_ms();
        std::vector<uint32_t> numbers(4000);
        for (uint32_t i = 0; i < numbers.size(); ++i)
            numbers[i] = i * 2654435761u;
        std::ranges::sort(numbers);
        return get_cpu_ms() - start;
    }

    // Expects each thread's limits for the mean and the 99th percentile.
    bool report_threads(const std::map<std::string, std::pair<double, double>>& limits)
    {
        std::ranges::sort(reference_times);
        const auto get_slowdown = [&](size_t percent) {
            return reference_times[reference_times.size() * percent / 100] /
                   reference_times[reference_times.size() / 100];
        };
        std::printf("other programs slow this machine down by %.1f, and by %.1f in each 100th tick\n", get_slowdown(50),
                    get_slowdown(99));
        bool is_ok = true;
        double total = 0;
        std::printf("%-20s %10s %10s %10s  (ms of CPU time per tick)\n", "thread", "mean", "99th", "worst");
        for (auto [name, samples] : times)
        {
            std::ranges::sort(samples);
            const double mean = std::accumulate(samples.begin(), samples.end(), 0.0) / samples.size();
            const double slow = samples[samples.size() * 99 / 100];
            const auto limit = limits.find(name);
            const bool is_good = limit == limits.end() || (mean <= limit->second.first && slow <= limit->second.second);
            std::printf("%-20s %10.3f %10.3f %10.3f%s\n", name.c_str(), mean, slow, samples.back(),
                        is_good ? "" : "  TOO MUCH");
            is_ok &= is_good;
            total += mean;
        }
        return report("all threads", total, tick_ms, "ms") && is_ok;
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

    struct pilot
    {
        bare_client* player;
        const sample& ride;
        mm_mat4d start;
        const c_scene_vehicle_component_seat* seat = nullptr;
    };

    const pilot* find_pilot(const bare_client& player) const
    {
        const auto found = std::ranges::find(pilots, &player, &pilot::player);
        return found == pilots.end() ? nullptr : &*found;
    }

    static mm_vec3d get_position(const pilot& rider)
    {
        return rider.seat ? rider.seat->get_world_position() : rider.start.columns[3].xyz + mm_vec3d{4, 2, 0};
    }

    // Returns a place on the track that is the nearest to the start island.
    mm_mat4d find_railway(bool is_second) const
    {
        const auto& nodes = session.server.application.scene->track_graph->nodes;
        uint32_t nearest = 0;
        for (uint32_t i = 0; i < nodes.size(); ++i)
            if (vec3d_length(nodes[i].position) < vec3d_length(nodes[nearest].position))
                nearest = i;
        const c_scene_track_graph::edge& edge = nodes[nearest].edges[0];
        const mm_vec3d forward = vec3d_init_from_vec3(edge.direction), up = {0, 1, 0};
        mm_mat4d place;
        place.columns[0].xyz = vec3d_normalized(vec3d_cross(up, forward));
        place.columns[1].xyz = vec3d_cross(forward, place.columns[0].xyz);
        place.columns[2].xyz = forward;
        place.columns[3].xyz = nodes[nearest].position + mm_vec3d{0, 0.85, 0} + forward * (is_second ? 70.0 : 30.0);
        return place;
    }

    void take_controls(pilot& owner, uint32_t vehicle_id)
    {
        session.server.application.scene->local_vehicles->find_vehicle(vehicle_id)
            ->for_each_dynamic_component(
                [&](c_scene_vehicle_component_dynamic_base& component)
                {
                    c_scene_vehicle_component_seat* const seat = component.as_seat();
                    if (seat && seat->has_controls())
                        owner.seat = seat;
                });
        const auto& peers = session.network.joined_peers;
        const mm_network_peer* const peer =
            *std::ranges::find(peers, owner.player->carrier.account, &mm_network_peer::steam_id);
        c_request_list& requests = owner.player->requests();
        send_record<c_client_to_server_request_attach_character_to_seat>(requests, peer->character->id,
                                                                         owner.seat->get_address());
    }

    simulated_session session{60, 0, e_test_world::islands};
    const mm_buffer boat = compress(fleet_vehicles::make_boat());
    const mm_vec3d yard = {0, 2, 30}, harbor = {0, 0, -110}; // on and off the start island
    std::map<const bare_client*, uint32_t> vehicle_counts;   // the vehicles that each player has downloaded
    size_t shipped_vehicle_count = 0;                        // the world's own
    std::map<uint32_t, mm_vec3d> arrivals;                   // where the players' vehicles were before they drove
    mm_vec3d meeting_point = get_berth(0);                   // where the players swim
    uint32_t bought_count = 0;                               // the players' vehicles
    std::vector<pilot> pilots;
    size_t sent_bytes = 0;
    std::map<int32_t, size_t> event_bytes; // by type
    thread_meter threads;
    std::vector<double> reference_times;
    std::map<std::string, std::vector<double>> times;
};
} // namespace

// Runs in a process of its own, so that no world finds another one's memory.
static bool run_alone(bool (fleet::*run)())
{
    const pid_t child = fork();
    if (child == 0)
        std::exit((fleet().*run)() ? 0 : 1);
    int status = 1;
    return waitpid(child, &status, 0) == child && status == 0;
}

int main(int, char** argv)
{
    restart_with_huge_pages(argv);                        // as the server does
    get_content_pack_flags().arid_content_enabled = true; // creatures
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    bool is_ok = true;
    for (bool (fleet::*const run)() : {&fleet::run, &fleet::run_with_samples, &fleet::run_vehicles_alone})
        is_ok &= run_alone(run);
    return is_ok ? 0 : 1;
}
