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

uint64_t get_thread_time_nanoseconds()
{
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(time.tv_nsec);
}
