// Switches off vehicles that would stop the server for everybody.
//
// Each vehicle's CPU time is measured on all threads. When the vehicles together need several ticks' time in each tick,
// for a few seconds, the most expensive ones of the account that causes most of it are switched off, until the rest is
// bearable: their components no longer run, and their bodies rest. This lasts until the owner returns the vehicle to a
// workbench. Time in which other programs have the CPU doesn't count, so a busy machine switches nothing off.
//
// If the server runs clearly below its normal rate for a while, the guard also reports the most expensive vehicles,
// owners, addons and heaps of objects to the log and the administrators. If that lasts because of one account's
// vehicles, and others play too, it switches off the most expensive of these as well. Slow seconds count even if the
// server recovers between them, so a vehicle that is expensive only now and then doesn't escape.
//
// Scripts that take too long are stopped one by one (script_account.h). The guard logs whose they are, and switches off
// a vehicle of which several have held up the game. When scripts get no more memory, it logs who has much of it.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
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

// The shares of the physics step's work that vehicles and objects cause, by id.
struct c_physics_shares
{
    std::map<uint32_t, double> vehicles;
    std::map<uint32_t, double> objects; // pseudo objects, such as crates, characters and animals
};

c_physics_shares share_physics(const mm_physics_scene& physics);

// Returns the vehicles to switch off, the most expensive first.
std::vector<c_vehicle_load> find_excessive_vehicles(std::span<const c_vehicle_load> loads,
                                                    const c_vehicle_cost_limits& limits = {});

// What vehicles, objects and addons needed in some of the past ticks.
struct c_load_sum
{
    void add(const c_load_sum& other);
    void scale(double factor);
    // Assigns the physics time to the vehicles and objects that caused it.
    void assign_physics(const c_physics_shares& shares);
    double get_vehicle_time() const; // with all physics
    double get_cost() const;         // of all, in milliseconds of CPU time per tick
    double get_tick_rate() const { return ticks * 1000 / duration; }

    double ticks = 0;
    double duration = 0;                  // milliseconds
    double physics_time = 0;              // milliseconds of CPU time that isn't assigned yet
    std::map<uint32_t, double> vehicles;  // milliseconds of CPU time, by vehicle id
    std::map<uint32_t, double> objects;   // the same for pseudo objects, by object id
    std::map<std::string, double> addons; // the same, by path
};

class c_vehicle_overload_guard
{
public:
    // Called once per tick on the server, while no physics step is in flight. `now` is the time in milliseconds.
    void update(c_scene& scene, mm_network_api& network, uint32_t now);

private:
    void measure_tick(const c_scene& scene, uint32_t duration);
    // Adds the time of the objects' own updates, which are too many to be summed in each tick.
    static void take_object_times(const c_scene& scene, c_load_sum& all, c_load_sum& long_ones);
    void check_scripts(c_scene& scene, mm_network_api& network);
    void check_script_memory(const c_scene& scene, const mm_network_api& network);

    uint32_t measurement_start = 0, last_tick = 0; // milliseconds
    c_load_sum normal_ticks, long_ticks;           // of the current measurement

    c_load_sum expensive;      // of the latest measurements, as long as each exceeds c_vehicle_cost_limits::total
    double expensive_time = 0; // milliseconds of CPU time in them
    c_load_sum slow;           // of the measurements with a low tick rate; fades while the rate is normal
    c_load_sum slow_ticks;     // only their long ticks, since a short burst costs little on average
    uint32_t silence_left = 0; // milliseconds until the next report

    std::map<uint32_t, uint32_t> stopped_scripts; // how many were reported, by vehicle id
    std::set<uint64_t> reported_memory_users;     // by c_scene_vehicle::get_owner_key
};
