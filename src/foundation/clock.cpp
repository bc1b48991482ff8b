#include "foundation/clock.h"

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

static uint64_t read_clock(clockid_t clock)
{
    timespec time = {};
    clock_gettime(clock, &time);
    return static_cast<uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(time.tv_nsec);
}

uint64_t get_coarse_time_nanoseconds()
{
    return read_clock(CLOCK_MONOTONIC_COARSE);
}

uint64_t get_thread_time_nanoseconds()
{
    return read_clock(CLOCK_THREAD_CPUTIME_ID);
}
