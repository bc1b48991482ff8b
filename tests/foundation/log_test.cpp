#include "foundation/log.h"

#include <gtest/gtest.h>

#include "support/captured_log.h"

TEST(log, replaces_control_characters_in_arguments)
{
    const captured_log log;
    log_line("%s joined as peer %d", "a\nb\x1b[2J\xC2\x9BK é", 3);
    EXPECT_EQ(log.text(), "a b [2J  K é joined as peer 3\n");
}

TEST(log, once_writes_each_text_once_from_any_thread)
{
    const captured_log log;
    {
        const auto write = []
        {
            for (int i = 0; i < 100; ++i)
                log_once("id %d", i % 2);
        };
        const std::jthread first(write), second(write);
    }
    EXPECT_EQ(log.text(), "id 0\nid 1\n");
}

TEST(log, once_stops_after_too_many_different_lines)
{
    const captured_log log;
    for (int i = 0; i < 10000; ++i)
        log_once("id %d", i);
    EXPECT_EQ(std::ranges::count(log.text(), '\n'), 4097);
}
