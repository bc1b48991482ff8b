#include "logic/microprocessor/remote_script_output.h"

#include <gtest/gtest.h>

namespace
{
// Switches channel 1 and counts in channel 1 with each signal.
struct toggling_script
{
    void signal()
    {
        output.mask ^= 1;
        ++output.channels[0];
    }
    c_vehicle_logic_data_composite output;
};

constexpr int delay = 15;            // ticks from the server to the player
constexpr int signal_interval = 900; // ticks

// Returns the number of ticks in which the player's on/off channel and number differ from what the server had `delay`
// ticks before. The player's script misses the first signals.
std::pair<int, int> count_wrong_ticks(int missed_signals, int state_interval)
{
    toggling_script server, local;
    for (int i = 0; i < missed_signals; ++i)
        server.signal();
    std::vector<c_vehicle_logic_data_composite> history;
    c_remote_script_output remote;
    remote.receive(server.output);
    remote.restart();
    std::pair<int, int> wrong;
    for (int tick = 0; tick < 5 * signal_interval; ++tick)
    {
        if (tick % signal_interval == signal_interval / 2)
            server.signal();
        history.push_back(server.output);
        if (tick < delay)
            continue;
        const c_vehicle_logic_data_composite& truth = history[tick - delay];
        if ((tick - delay) % signal_interval == signal_interval / 2)
            local.signal();
        if (tick % state_interval == 0) // older than the signals that came with it
            remote.receive(history[std::max(tick - 2 * delay, 0)]);
        const c_vehicle_logic_data_composite shown = remote.update(local.output);
        wrong.first += shown.mask != truth.mask;
        wrong.second += shown.channels[0] != truth.channels[0];
    }
    return wrong;
}
} // namespace

TEST(remote_script_output, agrees_with_the_server_whatever_the_player_has_missed)
{
    for (const int state_interval : {1, 7, 60, 110, 250})
    {
        SCOPED_TRACE(state_interval);
        EXPECT_EQ(count_wrong_ticks(0, state_interval), std::pair(0, 0));
        for (const int missed : {1, 2, 5})
        {
            const auto [switch_ticks, number_ticks] = count_wrong_ticks(missed, state_interval);
            EXPECT_EQ(switch_ticks, 0) << missed;
            EXPECT_LT(number_ticks, 5 * (120 + state_interval)) << missed; // until the next state
        }
    }
}
