// Decides how many of the received updates a client plays in each step, and when its next step is due.
//
// It plays one, so that everything moves evenly. After a silence of the line, as many updates wait as the silence
// lasted, and these are the reserve for the next one. While the line is silent the steps come a little slower, so that
// the reserve lasts longer, and while more wait than are needed they come a little faster.
#pragma once

#include <cstdint>

class c_update_playback
{
public:
    static constexpr float usual_period_ms = 16; // of the server's updates

    // Returns how many of the waiting updates to play in the step that runs now. A step without one may be repeated
    // until one arrives.
    [[nodiscard]] uint32_t take(uint32_t waiting, uint32_t now_ms);

    // The time from the last step to the next. A loop that can't keep to it plays no update or two now and then.
    float get_period_ms() const { return period_ms; }

    // How many of the last step's updates, counted from its end, the player has missed because the line was silent or
    // the client stood still for long. They pass faster than time.
    uint32_t get_missed() const { return missed; }

private:
    float choose_period(uint32_t left, uint32_t now_ms);

    bool has_started = false;
    bool was_short = false; // the last step had no update
    uint32_t last_step_ms = 0;
    uint32_t settling_start_ms = 0; // when it started, or continued after a pause of its own
    uint32_t last_arrival_ms = 0;
    uint32_t last_left = 0; // updates after the last step
    float period_ms = usual_period_ms;
    float unplayed_ms = 0; // the time that has passed beyond the steps' periods
    uint32_t spare = 0;    // the fewest updates left after a step since window_start_ms
    uint32_t window_start_ms = 0;
    float surplus = 0;    // updates that weren't needed in the last window
    uint32_t held_up = 0; // updates that waited only because the client was busy
    uint32_t missed = 0;
};
