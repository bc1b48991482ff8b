#include "scene/world_clock.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"

namespace
{

struct recorded_events final : c_world_clock_listener
{
    void notify(e_world_clock_event event, const c_world_clock&) override { events.push_back(event); }

    std::vector<e_world_clock_event> events;
};

// Fixture with a clock whose day length is set by prepare.
struct world_clock : testing::Test
{
    world_clock()
    {
        get_game_settings().reset(false);
        clock.listeners.push_back(&heard);
    }
    ~world_clock() override { get_game_settings().reset(false); }

    void prepare(uint32_t day_minutes)
    {
        get_game_mode_settings().day_night_length = day_minutes;
        clock.prepare();
    }

    c_world_clock clock;
    recorded_events heard;
    c_game_data date;
};

} // namespace

TEST_F(world_clock, marks_scale_with_day_length)
{
    prepare(30);
    EXPECT_EQ(clock.day_length, 108000);
    EXPECT_EQ(clock.noon_mark, 54000);
    EXPECT_EQ(clock.morning_mark, 22500);
    EXPECT_EQ(clock.early_mark, 18750);
    clock.set_time(55, 11);
    EXPECT_EQ(clock.time, 53625);
}

TEST_F(world_clock, time_of_day_stays_when_the_day_length_changes)
{
    prepare(60);
    clock.set_time(0, 18);
    for (const uint32_t day_minutes : {30u, 1u, 120u})
    {
        prepare(day_minutes);
        clock.advance(1, date);
        EXPECT_NEAR(clock.get_day_fraction(), 0.75f, 0.001f) << day_minutes;
    }
    EXPECT_EQ(clock.day, 0);
}

TEST_F(world_clock, new_day_starts_one_tick_after_day_length)
{
    prepare(60);
    clock.set_date(30, 11, 2032);
    clock.time = clock.previous_time = clock.day_length - 1;
    clock.advance(1, date);
    EXPECT_EQ(clock.time, clock.day_length);
    EXPECT_EQ(clock.day, 30);
    EXPECT_TRUE(heard.events.empty());

    clock.advance(1, date);
    using enum e_world_clock_event;
    EXPECT_EQ(heard.events, (std::vector{day_began, month_began, year_began}));
    EXPECT_EQ(format_clock_date(clock.get_time()), "01/01/2033");
    EXPECT_EQ(date.day, 0);
    EXPECT_EQ(date.month, 0);
    EXPECT_EQ(date.year, 2033u);
}

TEST_F(world_clock, notifies_each_mark_once_per_day)
{
    prepare(60);
    for (int32_t i = 0; i < clock.day_length / 100; ++i)
        clock.advance(100, date);
    using enum e_world_clock_event;
    EXPECT_EQ(heard.events, (std::vector{early_mark_passed, morning_mark_passed, noon_passed}));
}

TEST_F(world_clock, time_override_freezes_time_but_not_weather)
{
    prepare(60);
    clock.set_time(0, 12);
    get_game_mode_settings().override_time = true;
    clock.advance(500, date);
    EXPECT_EQ(clock.get_day_fraction(), 0.5f);
    EXPECT_EQ(date.weather, 500u);
}

TEST_F(world_clock, restores_a_saved_date)
{
    prepare(60);
    clock.set_fast_forward(true);
    clock.advance(1000, date); // 400,000 ticks: a day and 20 hours
    c_world_clock restored;
    restored.prepare();
    restored.restore(date);
    EXPECT_EQ(format_clock_time(restored.get_time()), format_clock_time(clock.get_time()));
    EXPECT_EQ(restored.day, clock.day);
    EXPECT_EQ(restored.total_ticks, clock.total_ticks);
}

// With an odd day length, an in-game hour is not a whole number of in-game minutes.
TEST_F(world_clock, saved_date_is_accurate_at_every_tick)
{
    for (const uint32_t day_minutes : {45u, 60u, 7u})
    {
        prepare(day_minutes);
        clock.time = 0;
        c_world_clock restored;
        restored.prepare();
        while (clock.time < clock.day_length)
        {
            clock.advance(1, date);
            restored.restore(date);
            const int32_t lost = (clock.day - restored.day) * clock.day_length + clock.time - restored.time;
            ASSERT_TRUE(lost >= 0 && lost <= 3 * clock.day_length / 1440) << day_minutes << " " << clock.time;
        }
    }
}

TEST_F(world_clock, clamps_an_invalid_date)
{
    prepare(1);
    date.minute = date.hour = date.day = date.month = INT32_MAX;
    date.year = UINT32_MAX;
    clock.restore(date);
    clock.advance(1, date);
    EXPECT_LT(clock.month, 12);
    EXPECT_LT(clock.day, 31);
}

TEST(world_clock_texts, show_times_dates_and_durations)
{
    EXPECT_EQ(format_clock_time({58, 7}), "07:55");
    EXPECT_EQ(format_clock_date({0, 0, 0, 5, 987}), "01/06/0987");
    EXPECT_EQ(format_day_fraction(1), "23:59");
    EXPECT_EQ(format_day_fraction(-0.2f), "00:00");
    EXPECT_EQ(format_duration_ticks(90061 * 60), "1d 1h");
    EXPECT_EQ(format_duration_ticks(3599 * 60), "59m 59s");
    EXPECT_EQ(format_duration_ticks(216000), "1h 0m");
    EXPECT_EQ(days_in_month(1, 2032), 29);
    EXPECT_EQ(days_in_month(1, 2033), 28);
    EXPECT_EQ(days_from_civil(1, 1, 1), 1);
    EXPECT_EQ(days_from_civil(1970, 1, 1), 719163);
}
