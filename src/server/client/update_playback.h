// Decides how many of the received updates a client plays in each step.
//
// It plays one, so that everything moves evenly. After a silence of the line, as many updates wait as the silence
// lasted, and these are the reserve for the next one. What wasn't needed for a while is given up one by one.
#pragma once

#include <cstdint>

class c_update_playback
{
public:
    // Returns how many of the waiting updates to play in the step that runs now.
    [[nodiscard]] uint32_t take(uint32_t waiting, uint32_t now_ms);

    // Whether the last step has played missed updates, which pass faster than time.
    bool is_catching_up() const { return is_behind; }

private:
    bool has_started = false;
    uint32_t last_step_ms = 0;
    uint32_t settling_start_ms = 0; // when it started, or continued after a pause of its own
    int32_t unplayed_ms = 0;        // the time that has passed beyond the updates played
    uint32_t spare = 0;             // the fewest updates left after a step since window_start_ms
    uint32_t window_start_ms = 0;
    bool is_behind = false;
    bool is_giving_up = false; // updates that weren't needed in the last window
};
