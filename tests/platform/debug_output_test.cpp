#include "platform/machine/debug_output.h"

#include <gtest/gtest.h>

#include "support/captured_log.h"

// Otherwise one player's vehicle could fill the server's disk.
TEST(debug_output, of_players_vehicles_is_limited)
{
    const captured_log log;
    g_show_debug_output = true;
    const std::string line(4000, 'x');
    for (int i = 0; i < 2000; ++i)
        write_vehicle_debug_output(line);
    EXPECT_GT(log.text().size(), 900'000u);
    EXPECT_LT(log.text().size(), 2'000'000u);
    EXPECT_NE(log.text().find("print too much"), std::string::npos);
    write_debug_output("an addon's line");
    EXPECT_NE(log.text().find("an addon's line"), std::string::npos);
    g_show_debug_output = false;
}
