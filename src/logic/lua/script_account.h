// The time and memory budget shared by all scripts of one vehicle, so that many small scripts cannot exceed the limits
// together.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

class c_script_share;

// Thread-safe: scripts run on "vehicle_logic", and draw on monitors on the main thread.
class c_script_account
{
public:
    static constexpr int64_t max_time = 1'000'000'000;     // nanoseconds
    static constexpr int64_t time_for_a_tick = 8'000'000;  // added per tick: half a tick
    static constexpr int64_t first_max_turn = 100'000'000; // see get_max_turn
    static constexpr size_t max_memory = size_t(64) << 20; // bytes

    // `player` is the account of the vehicle's owner, or 0.
    explicit c_script_account(uint64_t player = 0) : owner(player) {}

    void refill(); // called once per vehicle tick
    void spend(int64_t nanoseconds) { time_left -= nanoseconds; }
    bool has_time() const { return time_left > 0; }

    // How long a script may hold up the game where it can't pause, in nanoseconds. Each one that is stopped for this
    // leaves half as much to the owner's others, since each costs everybody nearby as much again.
    int64_t get_max_turn() const { return *max_turn; }
    void shorten_turns();

    // Scripts that were stopped permanently because they took too long, and those of them that held up the game.
    void count_stopped_script(bool held_up_game);
    uint32_t get_stopped_scripts() const { return stopped_scripts; }
    uint32_t get_nuisances() const { return nuisances; }

    [[nodiscard]] bool take_memory(size_t bytes);
    void release_memory(size_t bytes);
    size_t get_memory_taken() const { return memory_taken; }

    // Sets the time and memory of all scripts of the owner (script_schedule.h). Call it before any script starts.
    void join(std::shared_ptr<c_script_share> owners_share);

    std::shared_ptr<c_script_share> share; // without it, a script never pauses
    const uint64_t owner;

private:
    std::atomic<int64_t> time_left = max_time;
    std::shared_ptr<std::atomic<int64_t>> max_turn = std::make_shared<std::atomic<int64_t>>(first_max_turn);
    std::atomic<uint32_t> stopped_scripts = 0;
    std::atomic<uint32_t> nuisances = 0;
    std::atomic<size_t> memory_taken = 0;
};
