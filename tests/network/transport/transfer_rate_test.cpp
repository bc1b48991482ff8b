#include "network/transfer_rate.h"

#include <gtest/gtest.h>

TEST(transfer_rate, takes_the_next_unit_above_1024)
{
    const struct
    {
        uint32_t bytes;
        const char* text;
    } cases[] = {{0, "0.0B/s"},           {512, "512.0B/s"},    {1024, "1024.0B/s"},    {1536, "1.5KB/s"},
                 {1048576, "1024.0KB/s"}, {1048577, "1.0MB/s"}, {4294967295, "4.0GB/s"}};
    for (const auto& expected : cases)
        EXPECT_STREQ(format_transfer_rate(expected.bytes).c_str(), expected.text);
}
