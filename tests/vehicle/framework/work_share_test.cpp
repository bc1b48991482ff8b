#include "vehicle/framework/work_share.h"

#include <gmock/gmock.h>

using testing::Each;
using testing::Gt;

TEST(search_turns, all_search_while_a_tick_can_hold_it)
{
    c_search_turns turns;
    for (int tick = 0; tick < 10; ++tick)
    {
        turns.begin_tick();
        for (int sensor = 0; sensor < 100; ++sensor)
            EXPECT_TRUE(turns.take(max_pair_tests / 101));
    }
}

TEST(search_turns, each_gets_its_share_of_what_a_tick_can_hold)
{
    constexpr size_t sensors = 3000, tests = 1000, ticks = 1000;
    c_search_turns turns;
    std::vector<int> searches(sensors);
    for (size_t tick = 0; tick < ticks; ++tick)
    {
        turns.begin_tick();
        size_t spent = 0;
        for (int& count : searches)
            if (turns.take(tests))
            {
                ++count;
                spent += tests;
            }
        ASSERT_LE(spent, 2 * max_pair_tests + tests) << "in tick " << tick;
    }
    constexpr size_t expected = ticks * max_pair_tests / (sensors * tests);
    EXPECT_THAT(searches, Each(Gt(expected / 2)));
}

// The rays of a search are known only afterwards.
TEST(search_turns, work_that_shows_during_the_search_counts)
{
    constexpr size_t ticks = 1000, sensors = 100, rays = 100;
    c_search_turns turns;
    size_t searches = 0;
    for (size_t tick = 0; tick < ticks; ++tick)
    {
        turns.begin_tick();
        for (size_t sensor = 0; sensor < sensors; ++sensor)
            if (turns.take(1))
            {
                turns.add_tests(rays * c_search_turns::tests_per_ray);
                ++searches;
            }
    }
    const double spent = static_cast<double>(searches * rays * c_search_turns::tests_per_ray) / ticks;
    EXPECT_LE(spent, 2 * max_pair_tests);
    EXPECT_GE(spent, max_pair_tests / 4);
}
