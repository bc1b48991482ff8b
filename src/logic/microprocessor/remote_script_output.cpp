#include "logic/microprocessor/remote_script_output.h"

// In ticks.
static constexpr uint32_t start_time = 60;          // while scripts fill their variables, the server's output counts
static constexpr uint32_t max_delay = 60;           // between the same signal's effects here and in the state
static constexpr uint32_t max_state_interval = 600; // a change on the server would have arrived by then

void c_remote_script_output::restart()
{
    const c_remote_script_output old = *this;
    *this = {};
    server = old.server; // the state may arrive before the script starts
    has_state = old.has_state;
}

void c_remote_script_output::receive(const c_vehicle_logic_data_composite& server_output)
{
    server = server_output;
    state_age = 0;
    has_state = true;
}

bool c_remote_script_output::must_correct(c_channel& channel, bool has_changed, bool is_wrong) const
{
    channel.steady_ticks = has_changed ? 0 : channel.steady_ticks + 1;
    channel.wrong_ticks = is_wrong ? channel.wrong_ticks + 1 : 0;
    // A state that came soon after a change may be older than the change.
    const bool is_state_newer =
        channel.steady_ticks >= state_age + max_delay || channel.steady_ticks >= max_state_interval;
    return age < start_time || (channel.wrong_ticks >= max_delay && is_state_newer);
}

c_vehicle_logic_data_composite c_remote_script_output::update(const c_vehicle_logic_data_composite& next)
{
    const c_vehicle_logic_data_composite previous = std::exchange(own, next);
    if (!has_state)
        return own;
    c_vehicle_logic_data_composite result = own;
    for (uint32_t i = 0; i < result.channel_count; ++i)
    {
        const uint32_t bit = 1u << i;
        const bool is_wrong = (own.mask ^ inverted ^ server.mask) & bit;
        if (must_correct(switches[i], (own.mask ^ previous.mask) & bit, is_wrong) && is_wrong)
            inverted ^= bit;

        const bool has_changed = own.channels[i] != previous.channels[i];
        if (has_changed)
            replaced &= ~bit;
        if (must_correct(numbers[i], has_changed, !(replaced & bit) && own.channels[i] != server.channels[i]))
            replaced |= bit;
        if (replaced & bit)
            result.channels[i] = server.channels[i];
    }
    result.mask ^= inverted;
    ++age;
    ++state_age;
    return result;
}
