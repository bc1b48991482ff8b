#include "server/server_options.h"

#include <gtest/gtest.h>

TEST(server_options, are_parsed_in_any_position)
{
    const char* const arguments[] = {"server",    "+script_http_port", "8080", "+server_dir", "C:\\worlds", "+bind_ip",
                                     "127.0.0.1", "+script_http_port", "9000", "unknown",     "+server_dir"};
    const c_server_options options(static_cast<int>(std::size(arguments)), arguments);
    EXPECT_EQ(options.server_directory, "C:/worlds/");
    EXPECT_EQ(options.bind_address, 0x7F000001u);
    EXPECT_EQ(options.script_http_ports, (mm_ring_queue<uint32_t>{8080, 9000}));
    EXPECT_FALSE(options.show_debug_output);
}
