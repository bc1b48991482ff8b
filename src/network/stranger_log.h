// Limits the log lines about peers who aren't admitted, such as those who guess passwords.
#pragma once

#include "network/account_budget.h"

#include <set>
#include <string>
#include <utility>

class c_stranger_log
{
public:
    // Returns whether a line about the address may be logged. The first one in each minute counts separately, so that a
    // flood from one address doesn't hide why somebody else can't join.
    [[nodiscard]] bool take(uint32_t network_tick, const std::string& address)
    {
        constexpr uint32_t ticks_per_minute = 3750;
        if (std::exchange(minute, network_tick / ticks_per_minute) != network_tick / ticks_per_minute)
            known.clear();
        return known.insert(address).second ? first_lines.take(network_tick) : further_lines.take(network_tick);
    }

private:
    using c_line_limit = c_rate_limit<32, 1, 62>; // 32 at once, then one per second

    uint32_t minute = 0;
    std::set<std::string> known; // the addresses of this minute
    c_line_limit first_lines, further_lines;
};
