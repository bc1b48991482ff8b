// Library calls that run no Lua instructions, and so must check the time limit themselves.
#include "foundation/clock.h"
#include "logic/lua/lua_script.h"

#include <gtest/gtest.h>
#include <lauxlib.h>

namespace
{

struct time_limited_script final : c_lua_script
{
    time_limited_script() : c_lua_script(64 << 20) { EXPECT_TRUE(create_script_state()); }

    void test_time(lua_State* lua) override
    {
        if (get_thread_time_nanoseconds() > deadline)
            luaL_error(lua, "out of time");
    }

    uint64_t deadline = UINT64_MAX;
};

} // namespace

TEST(script_time_limit_slow, library_calls_end_within_a_tenth_of_a_second_of_the_limit)
{
    constexpr uint64_t limit = 20'000'000, allowance = 100'000'000; // nanoseconds
    // Multiples of the table's size share one chain, which a lookup of an absent multiple walks completely.
    const char* const colliding = "t = {} for i = 1, 8000 do t[-i * 8192] = 1 end";
    const char* const long_strings = "s = ('0'):rep(4e6) .. '1' t = {} for i = 1, 2000 do t[i] = s end";
    const struct
    {
        const char* setup;
        const char* call;
        const char* error;
    } attacks[] = {
        {long_strings, "table.sort(t, string.upper)", ""}, // also an invalid order function
        {long_strings, "table.sort(t, math.ult)", "out of time"},
        {long_strings, "s:gsub('.', string.upper)", "out of time"},
        {long_strings, "math.max(table.unpack(t))", "too long"},
        {long_strings, "math.min(table.unpack(t))", "too long"},
        {long_strings, "string.char(table.unpack(t))", "too long"},
        {long_strings, "('b'):rep(2000):pack(table.unpack(t))", "too long"},
        {long_strings, "('%.1s'):rep(2000):format(table.unpack(t))", "too long"},
        {"t = {} for i = 1, 1e5 do t[i] = 1e308 end", "('%99.99f'):rep(1e5):format(table.unpack(t))", "too many"},
        {"s = ('\\1'):rep(4e6)", "('%q'):format(s)", "too long"},
        {"s = '[' .. ('a'):rep(9e6) .. ']?'",
         "(''):find(('.-'):rep(3) .. s .. 'b'); ('b'):rep(1e4):find('b*' .. s .. 'c')", "out of time"},
        {"s = '.*[' .. ('a'):rep(9e6) .. ']'", "while true do (''):find(s) end", "out of time"},
        {colliding, "while true do table.unpack(t, 1, 9e5) end", "out of time"},
        {colliding, "table.move(t, 1, 1e12, 1, {})", "out of time"},
    };
    for (const auto& attack : attacks)
    {
        time_limited_script script;
        ASSERT_TRUE(script.run_source(attack.setup)) << attack.setup;
        const uint64_t start = get_thread_time_nanoseconds();
        script.deadline = start + limit;
        ASSERT_FALSE(script.run_source(attack.call)) << attack.call;
        EXPECT_LT(get_thread_time_nanoseconds() - start, limit + allowance) << attack.call;
        EXPECT_NE(script.errors.back().view().find(attack.error), std::string_view::npos)
            << attack.call << ": " << script.errors.back().c_str();
    }
}
