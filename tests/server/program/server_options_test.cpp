#include "server/server_options.h"

#include <gtest/gtest.h>

namespace
{

c_server_options parse_options(std::vector<const char*> arguments)
{
    arguments.insert(arguments.begin(), "server");
    return {static_cast<int>(arguments.size()), arguments.data()};
}

} // namespace

TEST(server_options, are_parsed)
{
    const c_server_options options =
        parse_options({"+script_http_port", "8080", "+server_dir", "C:\\worlds", "+bind_ip", "127.0.0.1",
                       "+script_http_port", "9000", "+show_debug_output", "yes"});
    EXPECT_EQ(options.mistake, "");
    EXPECT_EQ(options.server_directory, "C:/worlds/");
    EXPECT_EQ(options.bind_address, 0x7F000001u);
    EXPECT_EQ(options.script_http_ports, (mm_ring_queue<uint32_t>{8080, 9000}));
    EXPECT_TRUE(options.show_debug_output);
    EXPECT_FALSE(options.is_help_wanted);
}

// An option that is dropped could open a server that was meant to be closed.
TEST(server_options, that_are_not_understood_are_mistakes)
{
    for (const char* option : {"+bind_ip", "+server_dir", "+script_http_port", "+show_debug_output"})
    {
        EXPECT_NE(parse_options({option}).mistake, "") << option;
        EXPECT_NE(parse_options({option, ""}).mistake, "") << option;
    }
    for (const char* address : {"localhost", "::1", "10.0.0", "10.0.0.5.6", "10.0.0.256", "10.0.0.5x", " 10.0.0.5"})
        EXPECT_NE(parse_options({"+bind_ip", address}).mistake, "") << address;
    for (const char* port : {"0", "65536", "80x", "-1"})
        EXPECT_NE(parse_options({"+script_http_port", port}).mistake, "") << port;
    EXPECT_NE(parse_options({"+bind-ip", "10.0.0.5"}).mistake, "");
    EXPECT_NE(parse_options({"10.0.0.5"}).mistake, "");
    EXPECT_NE(parse_options({"+show_debug_output", "true"}).mistake, "");
    EXPECT_EQ(parse_options({"+bind_ip", "0.0.0.0"}).mistake, "");
    EXPECT_TRUE(parse_options({"--help"}).is_help_wanted);
}
