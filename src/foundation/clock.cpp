#include "foundation/clock.h"

#include <algorithm>
#include <chrono>
#include <ctime>

uint64_t get_time_nanoseconds()
{
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::nanoseconds>(now).count());
}

uint32_t get_time_milliseconds()
{
    static const uint64_t origin = get_time_nanoseconds() / 1'000'000;
    return static_cast<uint32_t>(get_time_nanoseconds() / 1'000'000 - origin);
}

uint64_t get_thread_time_nanoseconds()
{
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(time.tv_nsec);
}

uint64_t get_rough_thread_time_nanoseconds()
{
    constexpr uint64_t max_age = 100'000; // of the last exact time, in nanoseconds
    thread_local uint64_t exact_time = 0, exact_time_read = 0, latest = 0;
    const uint64_t now = get_time_nanoseconds();
    if (now - exact_time_read > max_age)
    {
        exact_time = get_thread_time_nanoseconds();
        exact_time_read = now;
    }
    return latest = std::max(latest, exact_time + (now - exact_time_read)); // it never goes back
}
