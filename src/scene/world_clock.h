// The world's time of day, calendar and time rate, and time formatting. Times are in ticks, 60 per second.
#pragma once

#include <cstdint>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

class c_world_clock;
struct c_game_data;

enum class e_world_clock_event : uint32_t
{
    day_began = 0,
    month_began = 1,
    year_began = 2,
    early_mark_passed = 3,
    noon_passed = 4,
    morning_mark_passed = 5
};

class c_world_clock_listener
{
public:
    virtual void notify(e_world_clock_event event, const c_world_clock& clock) = 0;

protected:
    ~c_world_clock_listener() = default;
};

struct c_clock_time
{
    int32_t minutes = 0;
    int32_t hours = 0;
    int32_t day = 0;   // of the month, from 0
    int32_t month = 0; // from 0
    int32_t year = 0;
};

class c_world_clock
{
public:
    // Reads the day length from the game settings. Call before any other operation.
    void prepare();

    // Advances time, notifies the listeners and writes the new date into the game data.
    void advance(uint32_t network_ticks, c_game_data& date);

    // Restores a saved date, clamping out-of-range values.
    void restore(const c_game_data& date);

    float get_day_fraction() const;
    c_clock_time get_time() const;
    void set_time(int32_t minutes, int32_t hours);
    // Returns the arguments for which set_time yields the start of the current minute. get_time can be one minute less,
    // because it rounds and a minute need not be a whole number of ticks.
    c_clock_time get_whole_minute() const;
    bool is_at_whole_minute() const;
    void set_date(int32_t new_day, int32_t new_month, int32_t new_year);
    void set_time_from_fraction(float fraction);
    void set_fast_forward(bool on);
    // World ticks per network tick for what characters feel and carry. Sleep speeds up only the clock.
    int32_t get_character_rate() const { return fast_forward ? 1 : rate; }

    mm_ring_queue<c_world_clock_listener*> listeners; // not owned
    int32_t ticks_per_second = 60;
    int32_t ticks_per_minute = 3600;
    int32_t ticks_per_hour = 216000;
    int32_t day_length = 0;
    int32_t morning_mark = 0; // 5/24 of the day
    int32_t noon_mark = 0;
    int32_t early_mark = 0; // 5/6 of the morning mark
    bool fast_forward = false;
    int32_t rate = 1;          // world ticks per network tick; 400 in fast forward
    int32_t toggle_rate = 100; // the rate that the time-skip switch applies
    int32_t day = 0;           // of the month, from 0
    int32_t month = 5;         // from 0
    int32_t year = 2032;
    int32_t total_ticks = 0; // advances even while the time of day is frozen; drives the weather
    int32_t time = 0;        // since midnight
    int32_t previous_time = 0;
    uint32_t world_seed = 0;

private:
    void notify(e_world_clock_event event);
};

int32_t days_in_month(int32_t month, int32_t year); // month counts from 0

// Returns the days since 1 January of year 1. The month counts from 1.
int32_t days_from_civil(int32_t year, int32_t month, int32_t day);

mm_string format_clock_time(const c_clock_time& time); // "07:55": minutes in steps of five
mm_string format_clock_date(const c_clock_time& date); // "01/06/2032"
mm_string format_day_fraction(float fraction);         // "12:00" for 0.5
mm_string format_duration_ticks(int32_t ticks);        // the two largest units: "1d 1h", "1h 0m", "0m 59s"
