// Library calls that run no Lua instructions, and so must check the time limit themselves.
#include "foundation/clock.h"
#include "logic/lua/lua_script.h"

#include <gtest/gtest.h>
#include <lauxlib.h>

namespace
{

struct time_limited_script final : c_lua_script
{
    explicit time_limited_script(size_t max_memory = 64 << 20) : c_lua_script(max_memory)
    {
        EXPECT_TRUE(create_script_state());
    }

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
    const char* const colliding = "t = {} for i = 1, 900 do t[-i * 8192] = 1 end";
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
        {"t = {} for i = 1, 3000 do t[i] = 1e308 end", "('%99.99f'):rep(3000):format(table.unpack(t))", "too many"},
        {"s = ('\\1'):rep(4e6)", "('%q'):format(s)", "too long"},
        {"s = '[' .. ('a'):rep(8e6) .. ']?'",
         "(''):find(('.-'):rep(3) .. s .. 'b'); ('b'):rep(1e4):find('b*' .. s .. 'c')", "out of time"},
        {"s = '.*[' .. ('a'):rep(8e6) .. ']'", "while true do (''):find(s) end", "out of time"},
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

// A single instruction can't be interrupted, so the strings and chains that it can work on are limited.
TEST(script_time_limit_slow, instructions_end_within_a_tenth_of_a_second_of_the_limit)
{
    constexpr uint64_t limit = 20'000'000, allowance = 100'000'000; // nanoseconds
    // All of these keys collide, since Lua doesn't hash the digits.
    const char* const long_keys = "s = ('a'):rep(4000) t = {} for i = 1, 400 do t[s .. i + 10000 .. 'x'] = i end "
                                  "k = s .. 'bbbbbx'";
    const char* const large_string = "s = '\\0' for i = 1, 22 do s = s .. s end u = s .. '1'";
    const struct
    {
        const char* setup;
        const char* call;
        const char* error;
    } attacks[] = {
        {long_keys, "while true do t[k] = nil end", "out of time"},
        {long_keys, "u = {} for i = 1, 1e4 do u[i] = k end while true do ('b'):gsub('b', {b = t[k]}) end",
         "out of time"},
        {long_keys, "for i = 401, 1e6 do t[s .. i + 10000 .. 'x'] = i end", ""},
        {large_string, "while true do local b = s < u end", "out of time"},
        {large_string, "while true do s:upper() end", "out of time"},
        {large_string, "while true do s = s .. s end", "not enough memory"},
        {large_string, "s = s:rep(12)", "not enough memory"},
    };
    for (const auto& attack : attacks)
    {
        time_limited_script script(256 << 20);
        ASSERT_TRUE(script.run_source(attack.setup)) << attack.setup << script.errors.back().c_str();
        const uint64_t start = get_thread_time_nanoseconds();
        script.deadline = start + limit;
        EXPECT_FALSE(script.run_source(attack.call)) << attack.call;
        EXPECT_LT(get_thread_time_nanoseconds() - start, limit + allowance) << attack.call;
        EXPECT_NE(script.errors.back().view().find(attack.error), std::string_view::npos)
            << attack.call << ": " << script.errors.back().c_str();
    }
}

// Lua then collects all garbage in every few instructions.
TEST(script_time_limit_slow, scripts_near_the_memory_limit_end_in_time)
{
    constexpr uint64_t limit = 20'000'000, allowance = 100'000'000; // nanoseconds
    constexpr size_t max_memory = 32 << 20;
    time_limited_script script(max_memory);
    ASSERT_TRUE(
        script.run_source("function add() list = {list} end function spin() while true do x = {} end end x = {} "
                          "for i = 1, 4.6e5 do add() end"));
    lua_gc(script.get_state(), LUA_GCCOLLECT, 0); // what compiling has left
    while (script.get_memory_used() + 300 < max_memory)
        ASSERT_TRUE(script.call_function("add"));
    const uint64_t start = get_thread_time_nanoseconds();
    script.deadline = start + limit;
    EXPECT_FALSE(script.call_function("spin"));
    EXPECT_LT(get_thread_time_nanoseconds() - start, limit + allowance);
    EXPECT_NE(script.errors.back().view().find("out of time"), std::string_view::npos) << script.errors.back().c_str();
}

// Growing such a table is one instruction, and a script could spread the work of filling it over many calls.
TEST(script_time_limit_slow, tables_of_colliding_keys_stop_growing)
{
    // The second one puts harmless keys at regular places first.
    for (const char* const key : {"n << 40", "n < 1024 and n << 6 or n << 40 | 1", "s .. n + 100000 .. 'x'"})
    {
        time_limited_script script;
        ASSERT_TRUE(script.run_source(
            ("s, t, n = ('a'):rep(200), {}, 0 function add() n = n + 1 t[" + std::string(key) + "] = n end").c_str()));
        uint64_t longest = 0;
        for (bool is_added = true; is_added;)
        {
            const uint64_t start = get_thread_time_nanoseconds();
            is_added = script.call_function("add");
            longest = std::max(longest, get_thread_time_nanoseconds() - start);
        }
        EXPECT_EQ(script.errors.back(), "not enough memory");
        EXPECT_LT(longest, 250'000'000u) << key;
        EXPECT_TRUE(script.run_source("u = {} for i = 1, 1500 do u[i + 0.5] = i end")) << "other tables still grow";
        EXPECT_TRUE(script.run_source("t = nil for i = 1, 40000 do u[i + 0.5] = i u['key ' .. i] = i end"))
            << "it can be replaced: " << script.errors.back().c_str();
    }
}

TEST(script_time_limit_slow, few_very_long_strings_that_collide_are_not_moved)
{
    time_limited_script script(256 << 20);
    ASSERT_TRUE(
        script.run_source("s, t, n = ('a'):rep(3 << 20), {}, 100 function add() n = n + 1 t[s .. n .. s] = n end"));
    uint64_t longest = 0;
    for (bool is_added = true; is_added;)
    {
        const uint64_t start = get_thread_time_nanoseconds();
        is_added = script.call_function("add");
        longest = std::max(longest, get_thread_time_nanoseconds() - start);
    }
    EXPECT_LT(longest, 250'000'000u);
}

// A constructor enlarges the array for its last values, and then also replaces the nodes, which needn't be full.
TEST(script_time_limit_slow, constructors_do_not_move_colliding_keys)
{
    std::string source = "n = 0 function f() n = n + 1 return n << 40, 0 end function g() return {";
    for (int i = 0; i < 17000; ++i)
        source += "[f()]=0,";
    time_limited_script script;
    ASSERT_TRUE(script.run_source((source + "f()} end").c_str())) << script.errors.back().c_str();
    EXPECT_FALSE(script.call_function("g") && script.run_source("t = g()"));
    EXPECT_EQ(script.errors.back(), "not enough memory");
}

// Lua moves the keys of a full table to a new one, which isn't larger if enough keys were removed.
TEST(script_time_limit_slow, full_tables_are_not_rebuilt_if_their_keys_collide)
{
    const char* const attacks[] = {
        // Replaces half of the harmless keys.
        "for i = 1, 16385 do t[i + 0.5] = i end function add() t[n + 0.5] = nil t[n << 40] = n end",
        // Lua hashes only every other character of these strings.
        "for i = 1, 16385 do t[i + 0.5] = i end "
        "function add() t[n + 0.5] = nil t[('%016d'):format(n):gsub('.', '%0a') .. 'aa'] = n end",
        // 16 chains become four in the smaller table.
        "for i = 1, 229376 do t[i + 0.5] = i end for i = 1, 229376 do t[i + 0.5] = nil end "
        "function add() t[n << 14] = n end",
        // Lua takes the hash of a float modulo one less than the size. These collide only in a table of 65536 nodes.
        "function add() local e = n % 4 t[(65535 * (16385 + n // 4) - e) * 2.0 ^ (e - 31)] = n end",
    };
    for (const char* const attack : attacks)
    {
        time_limited_script script;
        ASSERT_TRUE(script.run_source(
            (std::string("t, n = {}, 0 ") + attack + " function add_some() for i = 1, 50 do n = n + 1 add() end end")
                .c_str()))
            << attack;
        uint64_t longest = 0;
        bool is_added = true;
        for (int i = 0; i < 1000 && is_added; ++i)
        {
            const uint64_t start = get_thread_time_nanoseconds();
            is_added = script.call_function("add_some");
            longest = std::max(longest, get_thread_time_nanoseconds() - start);
        }
        EXPECT_FALSE(is_added) << attack;
        EXPECT_LT(longest, 250'000'000u) << attack;
    }
}

TEST(script_time_limit_slow, large_tables_of_honest_scripts_work)
{
    const char* const sources[] = {
        // a queue, whose table is rebuilt at the same size
        "for i = 1, 300000 do t[i * 7.5] = i t[(i - 40000) * 7.5] = nil end",
        // a grid
        "for x = 1, 300 do for y = 1, 300 do t[x << 16 | y] = x end end",
        // the same with keys that are further apart, next to a table that grows
        "for x = 1, 512 do for y = 1, 512 do t[x << 17 | y << 8] = x end end u = {} "
        "for i = 1, 40000 do u[i + 0.5] = i end",
        // Multiples of a power of two form chains, but tolerable ones.
        "for i = 1, 20000 do t[i << 11] = i end",
        // a large table that is emptied and used for other keys
        "for i = 1, 70000 do t['a' .. i] = i end for i = 1, 70000 do t['a' .. i] = nil end "
        "for i = 1, 70000 do t[i << 4] = i end",
        // Arrays that Lua creates at their full size. The copied keys bring along their places in the chain of a table.
        "local ids = {} for id in pairs({[100] = 1, [104] = 1, [108] = 1, [112] = 1}) do ids[#ids + 1] = id end "
        "for n = 1, 4 do local a = {} t[n] = a for i = 32768, 1, -1 do a[i] = i < 32700 and ids[n] or ids[4] end end "
        "for i = 1, 40000 do t[i + 0.5] = i end",
        // Arrays of distinct numbers that would collide as keys.
        "for n = 1, 4 do local a = {} t[n] = a for i = 32768, 1, -1 do a[i] = i << 24 end end "
        "for i = 1, 70000 do t[i + 0.5] = i end",
    };
    for (const char* const source : sources)
    {
        time_limited_script script(32 << 20);
        EXPECT_TRUE(script.run_source((std::string("t = {} ") + source).c_str()))
            << source << ": " << script.errors.back().c_str();
    }
}
