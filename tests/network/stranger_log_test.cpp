#include "network/stranger_log.h"

#include <gtest/gtest.h>

TEST(stranger_log, flood_from_one_address_leaves_lines_for_others)
{
    constexpr uint32_t ticks_per_second = 62, ticks_per_minute = 3750;
    c_stranger_log log;
    uint32_t tick = 0, flood_lines = 0, friend_lines = 0;
    for (; tick < 10 * ticks_per_minute; ++tick)
    {
        flood_lines += log.take(tick, "192.0.2.1");
        if (tick % ticks_per_minute == ticks_per_minute / 2)
            friend_lines += log.take(tick, "192.0.2.2");
    }
    EXPECT_EQ(friend_lines, 10);
    EXPECT_LE(flood_lines, tick / ticks_per_second + 50);

    uint32_t lines = 0;
    for (uint32_t address = 0; address < 1000; ++address)
        lines += log.take(tick, std::to_string(address));
    EXPECT_EQ(lines, 32);
}
