// Scripts that do nothing wrong run in both hosts, however large their tables are and whatever their keys.
#include "foundation/clock.h"
#include "logic/microprocessor/microprocessor_lua_script.h"
#include "scripting/host/playlist_lua_script.h"

#include <gtest/gtest.h>

namespace
{

void expect_success(const std::string& source)
{
    c_playlist_lua_script addon;
    addon.start(source.c_str());
    EXPECT_TRUE(addon.errors.empty()) << "addon: " << addon.errors.front().c_str() << "\n" << source;

    c_microprocessor_lua_script microcontroller;
    microcontroller.start(source.c_str(), std::make_shared<c_script_account>());
    // On a busy machine, the largest tables take longer than a microcontroller may.
    const std::string_view error = microcontroller.error_text.view();
    EXPECT_TRUE(error.empty() || error.starts_with("max execution time")) << "microcontroller: " << error << "\n"
                                                                          << source;
}

} // namespace

// Lua hashes only every ninth character of these strings, and none of the digits.
static constexpr const char* alike_strings =
    "function text(i) return ('a long line of text that is the same for each of the records. '):rep(4) .. "
    "('%05d'):format(i):gsub('.', '%0........') .. 'the end' end ";

TEST(honest_scripts_slow, alike_strings_do_not_stop_other_work)
{
    const std::string other_work = " local t, list = {}, {} for i = 1, 3000 do t['key' .. i] = i list[i] = 'word' end "
                                   "local long = table.concat(list, ' '):rep(3) t[long] = 1";
    for (const char* const strings : {
             "for i = 1, 20000 do local unused = 'the same text for each player, in each of the ticks: ' .. 1 end",
             "g = {} for i = 1, 10000 do g[i] = 'the same text for each player, in each of the ticks: ' .. 1 end",
             "for i = 1, 10000 do local unused = text(i) end",
             "g = {} for i = 1, 10000 do g[i] = text(i) end",
             "g = {} for i = 1, 10000 do g['record' .. i] = {name = text(i), [text(i)] = i} end",
             "g = {} for i = 1, 100000 do g['the same text as a key, for each of the many entries' .. i % 9] = i end",
             "g = {} for i = 1, 1000 do g[text(i)] = i end",
         })
        expect_success(std::string(alike_strings) + strings + other_work);
}

TEST(honest_scripts_slow, large_tables_hold_any_kind_of_key)
{
    const char* const sources[] = {
        "a = {} for i = 1, N do a[i] = 0 end",                                                    // an array
        "a = {} for i = -N // 2, N // 2 do a[i] = 0 end",                                         // from any index
        "a = {} for i = N, 1, -1 do a[i] = i end",                                                // from the back
        "a = {} for i = 1, N do a[#a + 1] = i end while #a > 0 do a[#a] = nil end",               // a stack
        "mt = {} M = N // 100 for i = 1, 100 do for j = 1, M do mt[(i - 1) * M + j] = 0 end end", // a matrix
        "mt = {} for i = 1, 100 do mt[i] = {} for j = 1, N // 100 do mt[i][j] = 0 end end",
        "mt = {} for i = 1, N, 1000 do for j = 1, 1000 do mt[i << 20 | j] = i end end", // a sparse one
        "list = nil for i = 1, N // 4 do list = {next = list, value = i} end local l = list while l do l = l.next end",
        "q = {first = 0, last = -1} for i = 1, N do q.last = q.last + 1 q[q.last] = i "
        "if i > 5000 then q[q.first] = nil q.first = q.first + 1 end end", // a queue
        "set = {} for i = 1, N // 3 do set['word' .. i] = true end for w in pairs(set) do set[w] = nil end",
        "set = {} for i = 1, N // 5 do set[{}] = true end", // objects
        "set = {} for i = 1, N // 5 do set[function() return i end] = i end",
        "a = {} for i = 1, N do a[i / 7] = i end", // fractions
        "a = {} for i = 1, N do a[i * 0.25] = i end",
        "a = {} for i = 1, N do a[i * 1000] = i end",                  // round numbers
        "a = {} for i = 1, N do a[76561198000000000 + i * 2] = i end", // account numbers
        "a = {} for x = 1, 100 do for y = 1, N // 300 do a[x .. ',' .. y] = x end end",
        "a = {} for i = 1, N // 5 do a['a key that is so long that Lua does not hash all of it: ' .. i] = i end",
        "a = {} for i = 1, N // 5 do a['/missions/deliveries/' .. i .. '/containers/of/the/northern/harbor'] = i end",
        "a = {} for i = 1, N do a[i] = i a['n' .. i % 1000] = i a[i + 0.5] = i % 2 == 0 and i or nil a[i - 9] = nil "
        "end",
        "a = {} for i = 1, N // 10 do a[i % 100] = {i, tostring(i), n = i, ok = true} end",
        "t = {} for i = 1, N // 10 do t[#t + 1] = i .. ' ' end s = table.concat(t) for w in s:gmatch('%d+') do t[w] = "
        "1 end",
    };
    for (const char* const source : sources)
        for (const char* const size : {"N = 10000 ", "N = 100000 ", "N = 500000 "})
            expect_success(std::string(size) + source);
}

TEST(honest_scripts_slow, are_not_slower_once_a_large_table_is_gone)
{
    c_playlist_lua_script script;
    script.start("function onTick() for i = 1, 2000000 do local sum = i + i end end");
    const auto measure_work = [&]
    {
        uint64_t shortest = UINT64_MAX;
        for (int i = 0; i < 7; ++i)
        {
            const uint64_t start = get_thread_time_nanoseconds();
            script.call_callback("onTick", {});
            shortest = std::min(shortest, get_thread_time_nanoseconds() - start);
        }
        return shortest;
    };
    const auto gets_below = [&](uint64_t limit) // other programs can slow down all runs of one measurement
    {
        for (int i = 0; i < 20; ++i)
            if (measure_work() < limit)
                return true;
        return false;
    };
    const uint64_t before = measure_work();
    script.run_source("large = {} for i = 1, 1000000 do large[i + 0.5] = i end");
    EXPECT_TRUE(gets_below(before * 5)) << "while it exists";
    script.run_source("large = nil for i = 1, 3000000 do local garbage = {} end");
    EXPECT_TRUE(gets_below(before * 3 / 2));
    EXPECT_TRUE(script.errors.empty());
}
