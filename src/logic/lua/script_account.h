// The time and the memory that the scripts of one vehicle share, so that many small ones can't do what a large one may
// not.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

// Safe from any thread: the bodies of a vehicle may tick at once.
class c_script_account
{
public:
    static constexpr int64_t max_time = 1'000'000'000;     // nanoseconds
    static constexpr int64_t time_for_a_tick = 8'000'000;  // half of one
    static constexpr size_t max_memory = size_t(64) << 20; // bytes

    void refill(); // once a tick of the vehicle
    void spend(int64_t nanoseconds) { time_left -= nanoseconds; }
    bool has_time() const { return time_left > 0; }

    [[nodiscard]] bool take_memory(size_t bytes);
    void give_back_memory(size_t bytes) { memory_taken -= bytes; }
    size_t get_memory_taken() const { return memory_taken; }

private:
    std::atomic<int64_t> time_left = max_time;
    std::atomic<size_t> memory_taken = 0;
};
