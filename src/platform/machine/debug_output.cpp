#include "platform/machine/debug_output.h"

#include <algorithm>
#include <mutex>
#include <string>

#include "foundation/clock.h"
#include "foundation/log.h"

static constexpr size_t max_line_length = 4096;

void write_debug_output(std::string_view text)
{
    if (!g_show_debug_output)
        return;
    std::string line(text.substr(0, max_line_length));
    std::ranges::replace(line, '\0', ' ');
    log_line("[script] %s", line.c_str());
}

void write_vehicle_debug_output(std::string_view text)
{
    constexpr uint64_t nanoseconds_per_byte = 1'000'000'000 / (32 << 10), max_debt = (1 << 20) * nanoseconds_per_byte;
    constexpr size_t line_overhead = 40; // the time and the like
    static std::mutex mutex;
    static uint64_t paid_until = 0; // when the lines so far will have used up their share
    if (!g_show_debug_output)
        return;
    {
        const std::lock_guard guard(mutex);
        const uint64_t now = get_time_nanoseconds();
        paid_until = std::max(paid_until, now);
        if (paid_until - now > max_debt)
            return log_once("Scripts in vehicles print too much; some of it isn't logged.");
        paid_until += (std::min(text.size(), max_line_length) + line_overhead) * nanoseconds_per_byte;
    }
    write_debug_output(text);
}
