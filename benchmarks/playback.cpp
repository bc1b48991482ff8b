// Measures how evenly a client plays the server's updates, over an hour of simulated time on each of several lines.
#include "server/client/update_playback.h"
#include "simulated_line.h"

#include <cstdio>

namespace
{

constexpr uint32_t update_size = 300;
constexpr uint32_t step_ms = 16;
constexpr double client_clock = 1.0001; // two clocks never agree, so every phase between them occurs
constexpr uint32_t hour_ms = 3600'000;

struct played_hour
{
    double still_percent = 0;  // of the time, in which the next update was overdue
    double double_percent = 0; // steps with two or more
    double late_ms = 0;        // mean time from the server's step to the client's
};

played_hour play(const line_settings& settings)
{
    simulated_line line(settings, /*seed*/ 1);
    our_link link(line);
    c_update_playback playback;
    std::vector<received_payload> received;
    std::deque<uint32_t> waiting; // the send times of the received updates
    double next_client_step = line.start;
    uint32_t last_run[2] = {};
    uint64_t steps = 0, still = 0, doubled = 0, updates = 0, lateness = 0;
    bool is_joined = false;
    for (; line.now < line.start + hour_ms; ++line.now)
    {
        const bool is_step[2] = {line.now % step_ms == 0, line.now >= next_client_step};
        if (is_step[server_side] && link.is_connected)
            link.send(client_side, 100, 0);
        if (is_step[server_side] && is_joined)
            link.send(server_side, update_size, 0);
        for (const uint32_t side : {server_side, client_side})
        {
            if (!is_step[side] && !line.has_arrival(side) && line.now - last_run[side] < 10)
                continue;
            last_run[side] = line.now;
            link.run(side, received);
        }
        for (const received_payload& payload : received)
        {
            is_joined = true;
            if (payload.side == client_side)
                waiting.push_back(payload.sent_ms);
        }
        received.clear();

        if (!is_step[client_side] || (updates == 0 && waiting.empty()))
            continue;
        const uint32_t count = playback.take(static_cast<uint32_t>(waiting.size()), line.now);
        if (count == 0) // waits for it
        {
            next_client_step = line.now + 1;
            ++still;
            continue;
        }
        next_client_step += playback.get_period_ms() * client_clock;
        ++steps;
        doubled += count > 1;
        updates += count;
        for (uint32_t i = 0; i < count; ++i, waiting.pop_front())
            lateness += line.now - waiting.front();
    }
    const auto percent = [&](uint64_t count) { return 100 * double(count) / double(steps); };
    return {100 * double(still) / hour_ms, percent(doubled), double(lateness) / double(updates)};
}

} // namespace

int main()
{
    constexpr double none = 0.5; // percent, which rounds to 0
    const struct
    {
        const char* name;
        line_settings line;
        played_hour limits;
    } rows[] = {
        {"30 ms, 3 ms of jitter", {.round_trip_ms = 30, .jitter_ms = 3}, {none, none, 46}},
        {"30 ms, 10 ms of jitter", {.round_trip_ms = 30, .jitter_ms = 10}, {none, none, 53}},
        {"60 ms, 30 ms of jitter", {.round_trip_ms = 60, .jitter_ms = 30}, {none, none, 88}},
        {"100 ms, 60 ms of jitter", {.round_trip_ms = 100, .jitter_ms = 60}, {none, none, 138}},
        {"100 ms, 5 ms of jitter, 5 % loss", {.loss = 0.05, .round_trip_ms = 100, .jitter_ms = 5}, {1, 1, 227}},
        {"250 ms, 20 ms of jitter, 1 % loss", {.loss = 0.01, .round_trip_ms = 250, .jitter_ms = 20}, {7, 7, 320}},
        {"mobile: 120 ms, 60 ms of jitter, 1 % loss, silences",
         {.loss = 0.01, .round_trip_ms = 120, .jitter_ms = 60, .silence_ms = 300, .silence_interval_ms = 10000},
         {3, 3, 255}},
    };
    bool has_failed = false;
    for (const auto& row : rows)
    {
        const played_hour hour = play(row.line);
        const bool is_even = hour.still_percent <= row.limits.still_percent &&
                             hour.double_percent <= row.limits.double_percent && hour.late_ms <= row.limits.late_ms;
        has_failed |= !is_even;
        std::printf("%-52s still %4.1f %% (at most %3.1f)  double %4.1f %% (%3.1f)  late %3.0f ms (%3.0f)%s\n",
                    row.name, hour.still_percent, row.limits.still_percent, hour.double_percent,
                    row.limits.double_percent, hour.late_ms, row.limits.late_ms, is_even ? "" : "  TOO MUCH");
        std::fflush(stdout);
    }
    return has_failed ? 1 : 0;
}
