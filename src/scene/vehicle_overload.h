// Switches off vehicles that would stop the server for everybody.
//
// Each vehicle's CPU time is measured on all threads. When the vehicles together need several ticks' time in each tick,
// for a few seconds, the most expensive ones of the account that causes most of it are switched off, until the rest is
// bearable: their components no longer run, and their bodies rest. This lasts until the owner returns the vehicle to a
// workbench. Time in which other programs have the CPU doesn't count, so a busy machine switches nothing off.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

class c_scene;
class mm_network_api;

struct c_vehicle_load
{
    uint32_t vehicle_id = 0;
    uint64_t account = 0; // of the player who bought it, or 0; then the vehicle counts as an account of its own
    double cost = 0;      // milliseconds of CPU time per tick
};

// Returns the vehicles to switch off, the most expensive first.
std::vector<c_vehicle_load> find_excessive_vehicles(std::span<const c_vehicle_load> loads);

class c_vehicle_overload_guard
{
public:
    // Called once per tick on the server, while no physics step is in flight.
    void update(c_scene& scene, mm_network_api& network);

private:
    static std::vector<c_vehicle_load> measure_loads(const c_scene& scene, uint64_t physics_time, uint32_t ticks);

    uint32_t ticks = 0;        // since the measurement began
    uint64_t physics_time = 0; // nanoseconds of CPU time in these ticks
};
