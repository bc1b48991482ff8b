// Switches off vehicles that would stop the server for everybody.
//
// Each vehicle's CPU time is measured on all threads. When the vehicles together need several ticks' time in each tick,
// for a few seconds, the most expensive ones of the account that causes most of it are switched off, until the rest is
// bearable: their components no longer run, and their bodies rest. This lasts until the owner returns the vehicle to a
// workbench. Time in which other programs have the CPU doesn't count, so a busy machine switches nothing off.
//
// If the server runs clearly below its normal rate for a while, the guard also reports the most expensive vehicles and
// addons to the log and the administrators. If that lasts because of one account's vehicles, and others play too, it
// switches off the most expensive of these as well.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

class c_scene;
class mm_network_api;
class mm_physics_scene;

struct c_vehicle_load
{
    uint32_t vehicle_id = 0;
    uint64_t account = 0; // of the player who bought it, or 0; then the vehicle counts as an account of its own
    double cost = 0;      // milliseconds of CPU time per tick
};

// Milliseconds of CPU time per tick, which lasts 16. A fleet of 70 vehicles needs about 10, or 20 on a slow machine.
struct c_vehicle_cost_limits
{
    double total = 48;
    double account = 16; // is tolerated even if the total is too high
};

// Returns the share of the physics step's work that each vehicle causes, by vehicle id. Characters and animals, for
// instance, cause the rest.
std::map<uint32_t, double> share_physics(const mm_physics_scene& physics);

// Returns the vehicles to switch off, the most expensive first.
std::vector<c_vehicle_load> find_excessive_vehicles(std::span<const c_vehicle_load> loads,
                                                    const c_vehicle_cost_limits& limits = {});

// Measures the tick rate in windows of two seconds, and finds out when a report of a slow server is due. That takes
// several slow windows in a row, so a join, a save, a spawn or a pause causes none.
class c_tick_rate_watch
{
public:
    static constexpr uint32_t normal_rate = 62; // ticks per second

    void count_tick(uint32_t now); // the time in milliseconds
    bool is_slow() const { return slow_time > 0; }
    bool is_report_due() const { return slow_time >= patience && silence_left == 0; }
    bool is_slow_for_long() const { return slow_time >= 2 * patience; }
    void start_silence() { silence_left = silence; }
    void forget_slow_time() { slow_time = 0; }

private:
    static constexpr uint32_t patience = 10'000, silence = 300'000; // milliseconds

    uint32_t window_start = 0; // milliseconds, as are the times below
    uint32_t ticks = 0;        // in this window
    uint32_t slow_time = 0;    // of the slow windows in a row
    uint32_t silence_left = 0;
};

class c_vehicle_overload_guard
{
public:
    // Called once per tick on the server, while no physics step is in flight. `now` is the time in milliseconds.
    void update(c_scene& scene, mm_network_api& network, uint32_t now);

private:
    static std::vector<c_vehicle_load> measure_loads(const c_scene& scene, uint64_t physics_time, uint32_t ticks);
    void restart_measurement(const c_scene& scene, uint32_t now);

    c_tick_rate_watch rate_watch;
    uint32_t measurement_start = 0; // milliseconds
    uint32_t ticks = 0;             // since then
    uint64_t physics_time = 0;      // nanoseconds of CPU time in these ticks
};
