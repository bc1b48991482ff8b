#include "scene/world_clock.h"

#include <algorithm>
#include <cstdio>

#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"

// The time of day stays the same when players change the length of the day.
void c_world_clock::prepare()
{
    const int32_t old_length = day_length;
    day_length = ticks_per_minute * static_cast<int32_t>(get_game_mode_settings().day_night_length);
    for (int32_t* const moment : {&time, &previous_time})
    {
        if (old_length != 0)
            *moment = static_cast<int32_t>(int64_t{*moment} * day_length / old_length);
    }
    noon_mark = day_length / 2;
    morning_mark = static_cast<int32_t>(static_cast<float>(day_length) * 0.20833333f);
    early_mark = static_cast<int32_t>(static_cast<float>(morning_mark) * 0.8333333f);
}

void c_world_clock::advance(uint32_t network_ticks, c_game_data& date)
{
    const int32_t elapsed = static_cast<int32_t>(network_ticks) * rate;
    toggle_rate = 100;
    total_ticks += elapsed;
    if (!get_game_mode_settings().override_time)
    {
        previous_time = time;
        time += elapsed;
    }

    const auto notify_at = [&](int32_t mark, e_world_clock_event event)
    {
        if (time >= mark && previous_time < mark)
            notify(event);
    };
    notify_at(morning_mark, e_world_clock_event::morning_mark_passed);
    notify_at(early_mark, e_world_clock_event::early_mark_passed);
    notify_at(noon_mark, e_world_clock_event::noon_passed);

    for (; time > day_length; time -= day_length)
    {
        ++day;
        notify(e_world_clock_event::day_began);
    }
    for (int32_t days = days_in_month(month, year); day + 1 > days; days = days_in_month(month, year))
    {
        day -= days;
        ++month;
        notify(e_world_clock_event::month_began);
    }
    for (; month > 11; month -= 12)
    {
        ++year;
        notify(e_world_clock_event::year_began);
    }

    constexpr int32_t last_hour = 23, last_minute = 59;
    const c_clock_time now = get_whole_minute();
    const bool is_last_tick = now.hours > last_hour; // 24:00 still has the current day's date
    date.minute = is_last_tick ? last_minute : now.minutes;
    date.hour = is_last_tick ? last_hour : now.hours;
    date.day = day;
    date.month = month;
    date.year = static_cast<uint32_t>(year);
    date.weather = static_cast<uint32_t>(total_ticks);
}

void c_world_clock::restore(const c_game_data& date)
{
    set_date(std::clamp(date.day, 0, 30), std::clamp(date.month, 0, 11),
             static_cast<int32_t>(std::min(date.year, 1000000u)));
    total_ticks = static_cast<int32_t>(date.weather);
    set_time(std::clamp(date.minute, 0, 59), std::clamp(date.hour, 0, 23));
    previous_time = time;
}

float c_world_clock::get_day_fraction() const
{
    return 1.0f / static_cast<float>(day_length) * static_cast<float>(time);
}

c_clock_time c_world_clock::get_time() const
{
    const int32_t hour_length = day_length / 24;
    const float part = 1.0f / static_cast<float>(hour_length) * static_cast<float>(time % hour_length);
    return {static_cast<int32_t>(part * 60), time / hour_length, day, month, year};
}

static int32_t to_ticks(int32_t minutes, int32_t hours, int32_t day_length)
{
    const int32_t hour_length = day_length / 24;
    return hours * hour_length + minutes * (hour_length / 60);
}

void c_world_clock::set_time(int32_t minutes, int32_t hours)
{
    time = to_ticks(minutes, hours, day_length);
}

c_clock_time c_world_clock::get_whole_minute() const
{
    const int32_t hour_length = day_length / 24;
    return {std::min(time % hour_length / (hour_length / 60), 59), time / hour_length, day, month, year};
}

bool c_world_clock::is_at_whole_minute() const
{
    const c_clock_time minute = get_whole_minute();
    return time == to_ticks(minute.minutes, minute.hours, day_length);
}

void c_world_clock::set_date(int32_t new_day, int32_t new_month, int32_t new_year)
{
    day = new_day;
    month = new_month;
    year = new_year;
}

void c_world_clock::set_time_from_fraction(float fraction)
{
    const float hours = fraction * 24;
    const float whole_hours = std::floor(hours);
    set_time(static_cast<int32_t>(std::floor((hours - whole_hours) * 60)), static_cast<int32_t>(whole_hours));
}

void c_world_clock::set_fast_forward(bool on)
{
    fast_forward = on;
    rate = on ? 400 : 1;
}

void c_world_clock::notify(e_world_clock_event event)
{
    for (c_world_clock_listener* listener : listeners)
        listener->notify(event, *this);
}

int32_t days_in_month(int32_t month, int32_t year)
{
    static constexpr int32_t days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    if (month == 1 && year % 4 == 0)
        return 29;
    return month >= 0 && month < 12 ? days[month] : 30;
}

int32_t days_from_civil(int32_t year, int32_t month, int32_t day)
{
    if (month < 3)
    {
        --year;
        month += 12;
    }
    return 365 * year + year / 4 - year / 100 + year / 400 + (153 * month - 457) / 5 + day - 306;
}

static mm_string format(const char* pattern, int32_t a, int32_t b, int32_t c = 0)
{
    char text[64];
    std::snprintf(text, sizeof(text), pattern, a, b, c);
    return text;
}

mm_string format_clock_time(const c_clock_time& time)
{
    return format("%02d:%02d", time.hours, time.minutes / 5 * 5);
}

mm_string format_clock_date(const c_clock_time& date)
{
    return format("%02d/%02d/%04d", date.day + 1, date.month + 1, date.year);
}

mm_string format_day_fraction(float fraction)
{
    const float hours = (fraction > 0 ? std::min(fraction, 0.99999f) : 0) * 24;
    const float whole_hours = std::floor(hours);
    return format("%02d:%02d", static_cast<int32_t>(whole_hours), static_cast<int32_t>((hours - whole_hours) * 60));
}

mm_string format_duration_ticks(int32_t ticks)
{
    const int32_t seconds = ticks / 60;
    const int32_t minutes = seconds / 60;
    const int32_t hours = minutes / 60;
    const int32_t days = hours / 24;
    if (days > 0)
        return format("%dd %dh", days, hours - 24 * days);
    if (hours < 1)
        return format("%dm %ds", minutes, seconds - 60 * minutes);
    return format("%dh %dm", hours - 24 * days, minutes - 60 * hours);
}
