// Divides the time for the scripts of all vehicles among the players who own them.
//
// Each tick has a fixed amount of CPU time for all scripts together. Players who need less than an equal part leave the
// rest to the others. The scripts of a player take turns: a script that finds no time left in a tick runs in a later
// one, before those that have already had their turn run again.
//
// The memory of all scripts is limited, too: a vehicle is cheap, so a player can have many with large scripts. Each
// player can have a part of what the others leave, so the parts shrink as more players need much, and some is always
// left for the next one.
#pragma once

#include "logic/lua/script_account.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <unordered_map>

// The time and memory of one player's scripts. Thread-safe.
class c_script_share
{
public:
    static constexpr size_t max_total_memory = size_t(1) << 30; // bytes, of all players
    static constexpr size_t part_of_rest = 4;                   // a player can have a quarter of what the others leave
    static constexpr size_t max_memory = max_total_memory / part_of_rest;

    bool has_time() const { return time_left > 0 && *tick_time < max_time_in_a_tick; }
    void spend(int64_t nanoseconds)
    {
        time_left -= nanoseconds;
        *tick_time += nanoseconds;
    }

    // Returns whether a script may run now, and records its turn in `last_round`, which begins as 0.
    [[nodiscard]] bool take_turn(uint32_t& last_round);
    bool are_others_waiting() const { return were_scripts_waiting; }

    [[nodiscard]] bool take_memory(size_t bytes);
    void release_memory(size_t bytes);
    size_t get_memory_taken() const { return memory_taken; }
    // Returns whether take_memory has failed since the last call.
    bool take_refusal() { return was_memory_refused.exchange(false); }

    // Nanoseconds; see c_script_account::get_max_turn.
    const std::shared_ptr<std::atomic<int64_t>> max_turn =
        std::make_shared<std::atomic<int64_t>>(c_script_account::first_max_turn);

private:
    friend class c_script_schedule;

    static constexpr int64_t max_time_in_a_tick = 20'000'000; // nanoseconds, of all players who saved some

    std::atomic<int64_t> time_left = 0; // nanoseconds; negative after a call that took longer
    std::atomic<uint32_t> round = 1;
    std::atomic<bool> is_script_waiting = false;
    std::atomic<bool> were_scripts_waiting = false;  // in the previous tick
    std::shared_ptr<std::atomic<int64_t>> tick_time; // of all players in this tick
    std::atomic<size_t> memory_taken = 0;
    std::atomic<bool> was_memory_refused = false;
    std::shared_ptr<std::atomic<size_t>> total_memory; // of all players
};

class c_script_schedule
{
public:
    static constexpr int64_t time_for_a_tick = 8'000'000; // nanoseconds: half a tick

    // Returns the share of an owner. It exists for as long as somebody holds it.
    std::shared_ptr<c_script_share> get_share(uint64_t owner);

    void begin_tick();

private:
    std::unordered_map<uint64_t, std::shared_ptr<c_script_share>> shares;
    std::shared_ptr<std::atomic<int64_t>> tick_time = std::make_shared<std::atomic<int64_t>>(0);
    std::shared_ptr<std::atomic<size_t>> total_memory = std::make_shared<std::atomic<size_t>>(0);
};

c_script_schedule& get_script_schedule(); // the one of this process; for the logic thread
