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

TEST(server_options, bind_all_addresses_only_if_told_to)
{
    const std::pair<const char*, bool> cases[] = {
        {"0.0.0.0", true}, {"", true}, {"10.0.0.5", true}, {"localhost", false}, {"::1", false}};
    for (const auto& [value, is_valid] : cases)
    {
        const char* const arguments[] = {"server", "+bind_ip", value};
        EXPECT_EQ(c_server_options(3, arguments).is_bind_address_valid, is_valid) << value;
    }
}
