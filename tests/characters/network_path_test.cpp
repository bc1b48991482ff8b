#include "characters/network_path.h"

#include <gtest/gtest.h>

namespace
{

constexpr uint32_t period = 5; // ticks

struct walked_path
{
    // The player walks a meter per tick. Their report of each fifth tick arrives `delay` ticks later.
    void advance(const std::function<uint32_t(uint32_t tick)>& delay)
    {
        ++now;
        if (now % period == 0)
            arrivals.emplace(std::max(now + delay(now), arrivals.empty() ? 0 : arrivals.rbegin()->first), now);
        for (; !arrivals.empty() && arrivals.begin()->first <= now; arrivals.erase(arrivals.begin()))
            path.add({.position = {static_cast<double>(arrivals.begin()->second), 0, 0}}, period);
        path.advance();
    }
    double get_position() const { return path.get_place().position.x; }

    c_network_path path;
    uint32_t now = 0;
    std::multimap<uint32_t, uint32_t> arrivals; // the reported tick by its arrival
};

} // namespace

TEST(network_path, is_even_although_reports_arrive_unevenly)
{
    walked_path walk;
    const auto delay = [](uint32_t tick) { return tick * 7 / period % 5; };
    while (walk.now < 100)
        walk.advance(delay);
    while (walk.now < 5000)
    {
        const double before = walk.get_position();
        walk.advance(delay);
        ASSERT_NEAR(walk.get_position() - before, 1, 0.2) << "in tick " << walk.now;
    }
    EXPECT_LT(walk.now - walk.get_position(), 2 * period + 4);
}

TEST(network_path, is_not_far_behind_after_a_pause_of_the_line)
{
    walked_path walk;
    while (walk.now < 200)
        walk.advance([](uint32_t) { return 0; });
    while (walk.now < 300)
        walk.advance([](uint32_t tick) { return 300 - tick; });
    while (walk.now < 320)
        walk.advance([](uint32_t) { return 0; });
    EXPECT_LT(walk.now - walk.get_position(), 4 * period);
    while (walk.now < 2500)
        walk.advance([](uint32_t) { return 0; });
    EXPECT_LT(walk.now - walk.get_position(), period + 3) << "the reserve was given up";
}

TEST(network_path, remembers_earlier_places_since_the_last_reset)
{
    walked_path walk;
    walk.path.reset({});
    std::vector<double> places(c_network_path::memory_ticks);
    while (walk.now < 3 * c_network_path::memory_ticks)
    {
        walk.advance([](uint32_t) { return 0; });
        places.push_back(walk.get_position());
        for (uint32_t ticks = 0; ticks < c_network_path::memory_ticks; ++ticks)
            ASSERT_EQ(walk.path.get_earlier_place(ticks).position.x, places[places.size() - 1 - ticks])
                << ticks << " ticks before tick " << walk.now;
    }
}
