#include "foundation/clock.h"

#include <chrono>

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
