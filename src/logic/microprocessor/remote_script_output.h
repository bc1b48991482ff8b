// The output of a script on a player's machine, kept in step with that of the server.
//
// A script starts when its vehicle loads, so the copy of a player who joins late or comes from afar has missed earlier
// signals, such as the press that switched a lamp on. Only the outputs are part of the vehicle's state, which arrives
// at irregular intervals. So each channel follows the local script, but is corrected once it has differed from the
// server's for longer than the connection's delay explains.
#pragma once

#include "logic/links/logic_data.h"

#include <array>
#include <cstdint>

class c_remote_script_output
{
public:
    void restart(); // together with the script
    void receive(const c_vehicle_logic_data_composite& server_output);
    // Returns the corrected output. Call it once in each tick with what the local script puts out.
    c_vehicle_logic_data_composite update(const c_vehicle_logic_data_composite& next);

private:
    struct c_channel
    {
        uint32_t steady_ticks = 0; // since the local script changed it
        uint32_t wrong_ticks = 0;  // since it has differed from the server's
    };
    bool must_correct(c_channel& channel, bool has_changed, bool is_wrong) const;

    c_vehicle_logic_data_composite own, server;
    std::array<c_channel, c_vehicle_logic_data_composite::channel_count> switches, numbers;
    uint32_t inverted = 0; // on/off channels: a script that toggles stays inverted after the next signal
    uint32_t replaced = 0; // number channels that show the server's value until the script changes its own
    uint32_t age = 0;      // ticks since the start
    uint32_t state_age = 0;
    bool has_state = false;
};
