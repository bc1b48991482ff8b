#include "vehicle/framework/work_share.h"

#include <gmock/gmock.h>
#include <utility>
#include <vector>

using testing::Each;
using testing::Gt;

TEST(search_turns, all_search_while_a_tick_can_hold_it)
{
    c_search_turns turns;
    for (int tick = 0; tick < 10; ++tick)
    {
        turns.begin_tick();
        for (int sensor = 0; sensor < 100; ++sensor)
            EXPECT_TRUE(turns.take(0, max_pair_tests / 101));
    }
}

TEST(search_turns, each_gets_its_share_of_what_a_tick_can_hold)
{
    constexpr size_t sensors = 3000, tests = 1000, ticks = 1000;
    c_search_turns turns;
    constexpr size_t period = sensors * tests / max_pair_tests + 1;
    std::vector<int> searches(sensors);
    std::vector<size_t> last(sensors);
    for (size_t tick = 0; tick < ticks; ++tick)
    {
        turns.begin_tick();
        size_t spent = 0;
        for (size_t sensor = 0; sensor < sensors; ++sensor)
            if (turns.take(0, tests))
            {
                ASSERT_LE(tick - std::exchange(last[sensor], tick), 2 * period + 2);
                ++searches[sensor];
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
            if (turns.take(0, 1))
            {
                turns.add_tests(rays * c_search_turns::tests_per_ray);
                ++searches;
            }
    }
    const double spent = static_cast<double>(searches * rays * c_search_turns::tests_per_ray) / ticks;
    EXPECT_LE(spent, 2 * max_pair_tests);
    EXPECT_GE(spent, max_pair_tests / 4);
}

TEST(search_turns, accounts_that_need_little_search_in_every_tick)
{
    constexpr size_t heavy_accounts = 5, ticks = 200;
    c_search_turns turns;
    std::vector<size_t> heavy_searches(heavy_accounts);
    size_t spent = 0;
    for (size_t tick = 0; tick < ticks; ++tick)
    {
        turns.begin_tick();
        const auto search = [&](size_t account, size_t searchers, size_t tests)
        {
            size_t searches = 0;
            for (size_t i = 0; i < searchers; ++i)
                searches += turns.take(account, tests);
            spent += searches * tests;
            return searches;
        };
        for (size_t account = 0; account < heavy_accounts; ++account)
            heavy_searches[account] += search(account, 1000 << account, 1000);
        const size_t light_searches = search(heavy_accounts, 70, 100);
        if (tick > 0) // the first one finds out who needs how much
        {
            EXPECT_EQ(light_searches, 70) << "in tick " << tick;
        }
    }
    EXPECT_LE(spent, ticks * max_pair_tests * 11 / 10);
    const auto [least, most] = std::ranges::minmax(heavy_searches);
    EXPECT_GT(least * 3, most * 2) << "They have the same share, whatever they want";
}
