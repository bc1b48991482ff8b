#include "logic/microprocessor/microprocessor_lua_script.h"

#include "foundation/clock.h"
#include "logic/links/logic_data.h"
#include "logic/lua/script_schedule.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/settings/script_http_ports.h"
#include "render/base/ui/bitmap_font.h"

#include <gtest/gtest.h>

#include "support/http_listener.h"

struct c_running_script
{
    explicit c_running_script(const std::string& source,
                              std::shared_ptr<c_script_account> account = std::make_shared<c_script_account>())
        : account(account)
    {
        script.io.input = &input;
        script.io.output = &output;
        script.start(source, account);
    }

    void tick()
    {
        account->refill();
        script.tick(platform);
    }

    static inline mm_platform platform;
    std::shared_ptr<c_script_account> account;
    c_vehicle_logic_data_composite input, output;
    c_microprocessor_lua_script script;
};

using e_script_state = c_microprocessor_lua_script::e_script_state;

TEST(microprocessor_lua_script, exposes_only_the_permitted_globals)
{
    c_running_script running(
        "local names = {'print', 'error', 'pcall', 'load', 'dofile', 'require', 'setmetatable', 'getmetatable',\n"
        "  'rawset', 'select', '_G', '_VERSION', 'io', 'os', 'coroutine', 'utf8', 'package', 'xpcall', "
        "'collectgarbage'}\n"
        "function onTick()\n"
        "  local values = {print, error, pcall, load, dofile, require, setmetatable, getmetatable,\n"
        "    rawset, select, _G, _VERSION, io, os, coroutine, utf8, package, xpcall, collectgarbage}\n"
        "  for i = 1, #names do if type(values[i]) ~= 'nil' then output.setNumber(1, i) end end\n"
        "  for _, f in pairs({ipairs, next, pairs, tonumber, tostring, type}) do\n"
        "    if type(f) == 'function' then output.setNumber(2, input.getNumber(2) + 1) end end\n"
        "  if math.floor(2.5) == 2 and ('x'):upper() == 'X' and table.unpack({7}) == 7 then output.setBool(3, true) "
        "end\n"
        "  if debug.getinfo == nil then output.setBool(4, true) end\n"
        "end");
    running.tick();
    EXPECT_EQ(running.script.error_text, "");
    EXPECT_EQ(running.output.channels[0], 0);
    EXPECT_EQ(running.output.channels[1], 1);
    EXPECT_EQ(running.output.mask, 12u);
}

TEST(microprocessor_lua_script, reads_and_writes_its_channels)
{
    c_running_script running("function onTick()\n"
                             "  output.setNumber(1, input.getNumber(32) * 2)\n"
                             "  output.setNumber(33, 5) output.setNumber(0, 5) output.setNumber(2)\n"
                             "  output.setBool(32, input.getBool(1)) output.setBool(0, true) output.setBool(40, true)\n"
                             "  output.setBool(2, input.getBool(40))\n"
                             "  local x, y = map.mapToScreen(0, 0, 1, 32, 32, 500, 0)\n"
                             "  output.setNumber(3, x) output.setNumber(4, y)\n"
                             "  x, y = map.screenToMap(0, 0, 1, 32, 32, 0, 0)\n"
                             "  output.setNumber(5, x) output.setNumber(6, y)\n"
                             "  output.setNumber(7, property.getNumber('speed'))\n"
                             "end");
    running.input.channels[31] = 21;
    running.input.mask = 1;
    running.tick();
    EXPECT_EQ(running.script.error_text, "");
    c_vehicle_logic_data_composite expected;
    const float numbers[] = {42, 0, 32, 16, -500, 500};
    std::copy(std::begin(numbers), std::end(numbers), expected.channels);
    expected.mask = 0x80000000;
    EXPECT_EQ(running.output, expected);
}

TEST(microprocessor_lua_script, errors_stop_it_with_their_line)
{
    const struct
    {
        const char* source;
        e_script_state state;
        const char* message;
    } cases[] = {
        {"x = \n= 2", e_script_state::source_failed, "2: unexpected symbol near '='"},
        {"\x1bLua", e_script_state::source_failed, "attempt to load a binary chunk (mode is 't')"},
        {"\ninput.getNumber(1)", e_script_state::source_failed, " 2: attempting to use input function outside onTick"},
        {"function onTick()\n screen.drawClear() end", e_script_state::tick_failed,
         " 2: attempting to use screen function outside onDraw"},
        {"function onTick() print(1) end", e_script_state::tick_failed,
         "1: attempt to call a nil value (global 'print')"},
        {"onTick = 5", e_script_state::running, ""},
        {"", e_script_state::running, ""},
        {"return table.unpack({}, 1, 200)", e_script_state::running, ""},
    };
    for (const auto& row : cases)
    {
        c_running_script running(row.source);
        running.tick();
        EXPECT_EQ(running.script.script_state, row.state) << row.source;
        EXPECT_EQ(running.script.error_text, row.message) << row.source;
    }
}

// On a dedicated server, scripts reach only the ports that the operator allows.
TEST(microprocessor_lua_script, http_requests_reach_only_allowed_ports)
{
    http_listener listener;
    const std::string port = std::to_string(listener.port);
    const std::string source = "answers = 0\n"
                               "function onTick() if not asked then asked = true\n"
                               "  for i = 1, 3 do async.httpGet(" +
                               port +
                               ", '/fish?n=' .. i) end end end\n"
                               "function httpReply(port, path, reply)\n"
                               "  answers = answers + 1 last = port .. path .. ' ' .. reply end";
    const char* const show_answers =
        "function onTick() output.setNumber(1, answers) output.setBool(1, last:find(' port not') ~= nil) end";
    g_is_dedicated_server = true;
    {
        c_running_script running(source);
        for (int i = 0; i < 4; ++i)
            running.tick();
        EXPECT_TRUE(running.script.run_source(show_answers));
        running.tick();
        EXPECT_EQ(running.output.channels[0], 3);
        EXPECT_TRUE(running.output.get_bool(0));
    }
    g_script_http_ports.push_back(listener.port);
    {
        c_running_script running(source);
        running.tick();
        for (int i = 1; i <= 3; ++i)
        {
            running.tick();
            EXPECT_NE(listener.receive().find("GET /fish?n=" + std::to_string(i)), std::string::npos);
            listener.send("HTTP/1.1 200 OK\r\n\r\nanswer");
            listener.hang_up();
        }
        EXPECT_TRUE(running.script.run_source(show_answers));
        for (int i = 0; i < 5000 && running.output.channels[0] != 3; ++i)
        {
            running.tick();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_EQ(running.output.channels[0], 3);
        EXPECT_FALSE(running.output.get_bool(0));
    }
    g_script_http_ports.clear();
    g_is_dedicated_server = false;
}

TEST(microprocessor_lua_script, scripts_share_the_memory_of_their_vehicle)
{
    const auto account = std::make_shared<c_script_account>();
    // Only a sixteenth of the memory is left, so that memory runs out before time even on a slow machine.
    ASSERT_TRUE(account->take_memory(c_script_account::max_memory / 16 * 15));
    {
        std::vector<std::unique_ptr<c_running_script>> scripts;
        for (int i = 0; i < 4; ++i)
            scripts.push_back(
                std::make_unique<c_running_script>("text = ('x'):rep(1000):rep(750) text = text .. 'y'", account));
        EXPECT_EQ(scripts[0]->script.error_text, "");
        EXPECT_NE(scripts[3]->script.error_text.view().find("not enough memory"), std::string_view::npos);
        EXPECT_LE(account->get_memory_taken(), c_script_account::max_memory);

        ASSERT_TRUE(account->take_memory(c_script_account::max_memory - account->get_memory_taken()));
        const size_t taken = account->get_memory_taken();
        const c_running_script none("", account); // there is not even enough memory for its state
        EXPECT_EQ(none.script.error_text, "not enough memory");
        EXPECT_EQ(account->get_memory_taken(), taken);
    }
}

// A vehicle is cheap, so a player can have a thousand.
TEST(microprocessor_lua_script, vehicles_share_the_memory_of_their_owner_and_of_all)
{
    constexpr size_t step = 64 << 10;
    c_script_schedule schedule;
    std::vector<std::shared_ptr<c_script_account>> accounts;
    const auto fill_vehicle = [&](uint64_t owner)
    {
        accounts.push_back(std::make_shared<c_script_account>());
        accounts.back()->join(schedule.get_share(owner));
        while (accounts.back()->take_memory(step))
        {
        }
        return accounts.back()->get_memory_taken();
    };
    size_t total = 0, previous = c_script_share::max_memory;
    for (uint64_t owner = 1; owner <= 10; ++owner)
    {
        size_t taken = 0;
        while (const size_t more = fill_vehicle(owner))
            taken += more;
        EXPECT_LE(taken, previous);
        EXPECT_TRUE(schedule.get_share(owner)->take_refusal());
        // After four greedy players, there is enough for a large vehicle.
        const size_t expected = owner == 1 ? c_script_share::max_memory : owner <= 5 ? c_script_account::max_memory : 0;
        EXPECT_GE(taken, expected) << owner;
        previous = taken;
        total += taken;
    }
    EXPECT_LE(total, c_script_share::max_total_memory);
    EXPECT_GE(fill_vehicle(100), size_t(10) << 20);

    accounts[0]->release_memory(c_script_account::max_memory);
    EXPECT_GT(fill_vehicle(10), 0u);
}

static size_t process_memory()
{
    size_t pages = 0, resident = 0;
    if (std::FILE* const file = std::fopen("/proc/self/statm", "r"))
    {
        if (std::fscanf(file, "%zu %zu", &pages, &resident) != 2)
            resident = 0;
        std::fclose(file);
    }
    return resident * 4096;
}

// Every hostile script must stop within its limits. Each gets a tenth of the time budget to keep the test short.
TEST(microprocessor_lua_script_slow, attacks_end_in_time)
{
    const char* const time_is_up = "max execution time exceeded (1000ms)";
    const char* const no_memory = "not enough memory";
    const struct
    {
        const char* work;
        const char* message; // null if the script ends without an error
    } attacks[] = {
        {"while true do end", time_is_up},
        {"while true do local t = {} end", time_is_up},
        {"string.rep('', 2^62)", nullptr},
        {"string.rep('x', 2^40)", no_memory},
        {"string.rep('', 2^62, 'x')", "too large"},
        {"('a'):rep(200):find(('a-'):rep(12) .. 'b')", time_is_up},
        {"('a'):rep(200):match(('a*'):rep(12) .. 'b')", time_is_up},
        {"('a'):rep(200):gsub(('a-'):rep(12) .. 'b', '')", time_is_up},
        {"for x in ('a'):rep(200):gmatch(('a-'):rep(12) .. 'b') do end", time_is_up},
        {"local s = ('a'):rep(2e6) while true do s:find(s:sub(1, 1e6) .. 'b', 1, true) end", time_is_up},
        {"local s = ('a'):rep(2e6) while true do s:find('[' .. s .. ']b') end", time_is_up},
        {"local s = ('('):rep(2e6) while true do s:find('%b()') end", time_is_up},
        {"local s = ('a'):rep(1e6) s:find(('(.*)%1'):rep(1) .. 'b')", time_is_up},
        {"table.move({}, 1, 2^62, 2)", time_is_up},
        {"table.move({1}, 1, math.maxinteger - 1, 2)", nullptr}, // fills a table or runs out of time
        {"local t = {[2^61] = 1} local n = 1 while n < 2^61 do t[n] = 1 n = n * 2 end t[3] = 1 table.insert(t, 1, 0)",
         nullptr},
        {"local t = {} for i = 1, 3e5 do t[i] = i end while true do table.insert(t, 1, 0) table.remove(t, 1) end",
         time_is_up},
        {"local s, t = ('a'):rep(1e6), {} for i = 1, 4 do t[i] = s .. i end "
         "local u = {} for i = 1, 2e5 do u[i] = t[i % 4 + 1] end table.sort(u)",
         time_is_up},
        {"local t = {} for i = 1, 1e5 do t[i] = i end while true do table.sort(t) end", time_is_up},
        {"table.sort({1, 2, 3, 4}, function() while true do end end)", time_is_up},
        {"('abc'):gsub('.', function() while true do end end)", time_is_up},
        {"table.concat({}, 'x', 1, 2^62)", "invalid value"},
        {"local s, t = ('a'):rep(1e6), {} for i = 1, 1e5 do t[i] = s end table.concat(t)", no_memory},
        {"local t, i = {}, 0 while true do i = i + 1 t[i] = i end", no_memory},
        {"local t = {} while true do t = {t} end", no_memory},
        {"local s = 'x' while true do s = s .. s end", no_memory},
        {"local s = 'x' while true do s = ('x'):rep(1e6) .. 'y' end", time_is_up},
        {"local s = ('0'):rep(2e6) .. '1' while true do local x = s + 1 end", time_is_up},
        {"local s = ('0'):rep(2e6) .. '1' while true do tonumber(s) end", time_is_up},
        {"local t = {} for i = 1, 5e5 do t[i + .5] = 1 end for k in pairs(t) do t[k] = nil end while true do next(t) "
         "end",
         time_is_up},
        {"while true do table.unpack({}, 1, 5e5) end", time_is_up},
        {"while true do ('x'):rep(1e5):byte(1, -1) end", time_is_up},
        {"while true do ('%99.99f'):rep(3):format(1e300, 1e300, 1e300) end", time_is_up},
        {"local s = ('x'):rep(2e6) while true do s:upper() end", time_is_up},
        {"local s = ('x'):rep(2e6) while true do s:reverse() end", time_is_up},
        {"local s, u = ('x'):rep(2e6), ('x'):rep(2e6) while true do local b = s < u end", time_is_up},
        {"local function f() return f() end f()", time_is_up},
        {"local function f() f() f() end f()", no_memory},
        {"local f f = function(s) return (s:gsub('.', f)) end f('x')", "overflow"},
    };
    // Each has 1 s, or only 0.1 s if it needs no memory. The rest is for the last instruction on a busy machine.
    for (const auto& attack : attacks)
    {
        const size_t memory_before = process_memory();
        const uint64_t start = get_thread_time_nanoseconds(); // CPU time, since the machine may be busy
        {
            c_running_script running(std::string("function onTick() ") + attack.work + " end");
            if (attack.message != no_memory)
                running.account->spend(c_script_account::max_time * 9 / 10);
            running.tick();
            const double seconds = static_cast<double>(get_thread_time_nanoseconds() - start) * 1e-9;
            EXPECT_LT(seconds, attack.message == no_memory ? 1.5 : 0.6) << attack.work;
            EXPECT_LT(process_memory(), memory_before + (200 << 20)) << attack.work;
            if (attack.message)
            {
                EXPECT_NE(running.script.error_text.view().find(attack.message), std::string_view::npos)
                    << attack.work << ": " << running.script.error_text.c_str();
            }
        }
    }
}

// The scripts of a vehicle share one account. A script that has not run is not stopped for another's overrun.
TEST(microprocessor_lua_script_slow, scripts_share_the_time_of_their_vehicle)
{
    const auto account = std::make_shared<c_script_account>();
    std::vector<std::unique_ptr<c_running_script>> scripts;
    for (int i = 0; i < 20; ++i)
        scripts.push_back(std::make_unique<c_running_script>("function onTick() while true do end end", account));
    c_running_script harmless("n = 0 function onTick() n = n + 1 output.setNumber(1, n) end", account);
    double longest_tick = 0, total = 0;
    for (int tick = 0; tick < 30; ++tick)
    {
        const uint64_t start = get_thread_time_nanoseconds();
        account->refill();
        for (auto& running : scripts)
            running->script.tick(running->platform);
        harmless.script.tick(harmless.platform);
        const double seconds = static_cast<double>(get_thread_time_nanoseconds() - start) * 1e-9;
        longest_tick = std::max(longest_tick, seconds);
        total += seconds;
    }
    for (auto& running : scripts)
        EXPECT_EQ(running->script.script_state, e_script_state::tick_failed);
    EXPECT_LT(longest_tick, 1.1);
    EXPECT_LT(total, 1.4);
    EXPECT_EQ(harmless.script.error_text, "");
    EXPECT_GT(harmless.output.channels[0], 5);
}

namespace
{
// Scripts of several players, each in a vehicle of its own.
struct scheduled_scripts
{
    c_running_script& add(uint64_t owner, const std::string& source)
    {
        const auto account = std::make_shared<c_script_account>();
        account->join(schedule.get_share(owner));
        return *scripts.emplace_back(std::make_unique<c_running_script>(source, account));
    }

    // Returns the CPU time in milliseconds.
    double tick()
    {
        const uint64_t start = get_thread_time_nanoseconds();
        schedule.begin_tick();
        for (auto& running : scripts)
            running->tick();
        return static_cast<double>(get_thread_time_nanoseconds() - start) * 1e-6;
    }

    c_script_schedule schedule;
    std::vector<std::unique_ptr<c_running_script>> scripts;
};

constexpr const char* counting_script = "n = 0 function onTick() n = n + 1 output.setNumber(1, n) end";
} // namespace

TEST(scheduled_scripts_slow, long_calls_take_several_ticks_and_give_the_same_results)
{
    const std::string work = "local t, s = {}, 0 for i = 1, 2e5 do t[i] = (i * 7919) % 100003 end "
                             "for i = 1, 20 do local u = table.pack(table.unpack(t, i, i + 2000)) "
                             "table.sort(u, function(a, b) return a > b end) s = s + u[7] end "
                             "for i = 1, 3e6 do s = s + t[i % 2e5 + 1] % 3 end "
                             "('x'):rep(500):gsub('.', function() s = s + 1 end) ";
    const std::string sources[] = {"function sum() " + work +
                                       "return s end total = sum() function onTick() "
                                       "output.setNumber(1, total) end",
                                   "function onTick() " + work + "output.setNumber(1, s) onTick = nil end"};
    for (const std::string& source : sources)
    {
        const uint64_t start = get_thread_time_nanoseconds();
        c_running_script expected(source);
        expected.tick();
        const double whole = static_cast<double>(get_thread_time_nanoseconds() - start) * 1e-6;
        ASSERT_EQ(expected.script.error_text, "");
        ASSERT_GT(expected.output.channels[0], 0);

        scheduled_scripts scheduled;
        const c_running_script& running = scheduled.add(1, source);
        uint32_t ticks = 0;
        double longest = 0;
        for (; ticks < 1000 && running.output.channels[0] == 0 && running.script.error_text.empty(); ++ticks)
            longest = std::max(longest, scheduled.tick());
        EXPECT_EQ(running.script.error_text, "");
        EXPECT_EQ(running.output.channels[0], expected.output.channels[0]);
        EXPECT_GT(ticks, 3u);
        EXPECT_LT(longest, whole / 4) << "also where other programs slow both down";
    }
}

// Instructions and library functions that process a whole string or table can't be interrupted, but the script pauses
// after a few of them. Each runs again and again, with a single large operand.
TEST(scheduled_scripts_slow, scripts_pause_in_time_after_slow_instructions)
{
    const char* const digits = "s = ('0'):rep(2e6) .. '1.5'";
    const char* const table = "t = {} for i = 1, 3e5 do t[i] = i end";
    const struct
    {
        const char* setup;
        const char* work;
    } trials[] = {
        {"s = ('!'):rep(2e6)", "for _ in string.packsize, s do end"},
        {"s = ('!'):rep(2e6)", "string.unpack(s, s)"},
        {"s = ('!'):rep(2e6)", "string.pack(s)"},
        {"s = ('\\0'):rep(2e6)", "x = s <= s"},
        {digits, "x = s + s"},
        {digits, "for i = s, s, s do end"},
        {digits, "tonumber(s)"},
        {digits, "map.screenToMap(s, s, s, s, s, s, s)"},
        {table, "table.insert(t, 1, 1)"},
        {table, "string.char(table.unpack(t, 1, 200))"},
    };
    for (const auto& trial : trials)
    {
        std::string source = std::string(trial.setup) + " function onTick() while true do ";
        for (int i = 0; i < 100; ++i)
            source += std::string(trial.work) + " ";
        scheduled_scripts scheduled;
        const c_running_script& running = scheduled.add(1, source + "end end");
        double longest = 0;
        for (int tick = 0; tick < 60; ++tick)
            longest = std::max(longest, scheduled.tick());
        EXPECT_LT(longest, 35) << trial.work;
        EXPECT_EQ(running.script.error_text, "") << trial.work;
    }
}

// A vehicle of many scripts that can't be paused makes the game falter a few times, not for minutes.
TEST(scheduled_scripts_slow, a_vehicle_whose_scripts_were_stopped_gets_shorter_turns)
{
    scheduled_scripts scheduled;
    const auto account = std::make_shared<c_script_account>();
    account->join(scheduled.schedule.get_share(1));
    for (int i = 0; i < 40; ++i)
        scheduled.scripts.push_back(std::make_unique<c_running_script>(
            "function onTick() table.sort({1, 2, 3, 4}, function() while true do end end) end", account));
    int long_ticks = 0;
    for (int i = 0; i < 400; ++i)
        long_ticks += scheduled.tick() > 40;
    for (const auto& running : scheduled.scripts)
        EXPECT_EQ(running->script.script_state, e_script_state::tick_failed);
    EXPECT_LE(long_ticks, 6);

    // One that can be paused still has all its time.
    const auto& sound = *scheduled.scripts.emplace_back(std::make_unique<c_running_script>(
        "n = 0 function onTick() for i = 1, 1e7 do end n = n + 1 output.setNumber(1, n) end", account));
    for (int i = 0; i < 200; ++i)
        scheduled.tick();
    EXPECT_EQ(sound.script.error_text, "");
    EXPECT_GT(sound.output.channels[0], 0);
}

// The screen isn't drawn meanwhile.
TEST(microprocessor_lua_script_slow, slow_drawing_stops_if_it_is_repeated)
{
    const mm_bitmap_font font;
    const auto draw = [&](c_running_script& running)
    {
        const uint64_t start = get_thread_time_nanoseconds();
        c_screen_draw_list commands;
        running.script.draw(commands, 96, 64, font, nullptr);
        return static_cast<double>(get_thread_time_nanoseconds() - start) * 1e-6;
    };
    constexpr double steps = 3e6;
    c_running_script measured("function onDraw() for i = 1, 3e6 do end end");
    const double steps_per_millisecond = steps / std::min(draw(measured), draw(measured));
    const struct
    {
        double first, later; // milliseconds
        bool is_stopped;
    } trials[] = {{90, 90, true}, {60, 5, false}, {12, 12, false}};
    for (const auto& trial : trials)
    {
        c_running_script running("n = " + std::to_string(trial.first * steps_per_millisecond) +
                                 " function onDraw() for i = 1, n do end n = " +
                                 std::to_string(trial.later * steps_per_millisecond) + " end");
        double total = 0;
        for (int i = 0; i < 20; ++i)
        {
            running.account->refill();
            total += draw(running);
        }
        EXPECT_EQ(running.script.script_state == e_script_state::draw_failed, trial.is_stopped) << trial.first;
        EXPECT_TRUE(total < 500 || !trial.is_stopped) << total;
    }
}

// However many scripts a player has, another player's run in each tick, and the tick stays short.
TEST(scheduled_scripts_slow, players_share_the_time_fairly)
{
    const struct
    {
        const char* source;
        double longest_tick; // milliseconds
        bool is_stopped;
    } attacks[] = {
        {"function onTick() for i = 1, 5e5 do local s = i * i end end", 40, false},
        {"while true do end", 40, false}, // stopped after a second of CPU time each
        {"function onTick() table.sort({1, 2, 3, 4}, function() while true do end end) end", 200, true},
    };
    for (const auto& attack : attacks)
    {
        scheduled_scripts scheduled;
        for (uint64_t i = 0; i < 40; ++i)
            scheduled.add(1 + i % 4, attack.source);
        const c_running_script& own = scheduled.add(1, counting_script);
        const c_running_script& other = scheduled.add(5, counting_script);
        double longest = 0, total = 0;
        constexpr uint32_t ticks = 250;
        for (uint32_t i = 0; i < ticks; ++i)
        {
            const double time = scheduled.tick();
            longest = std::max(longest, time);
            total += time;
        }
        EXPECT_LT(longest, attack.longest_tick) << attack.source;
        EXPECT_LT(total / ticks, attack.is_stopped ? 20 : 11) << attack.source;
        EXPECT_GT(other.output.channels[0], ticks * 0.8) << attack.source;
        if (!attack.is_stopped)
        {
            EXPECT_GE(own.output.channels[0], 2) << attack.source;
        }
        else
        {
            EXPECT_EQ(scheduled.scripts[0]->script.script_state, e_script_state::tick_failed) << attack.source;
        }
    }
}
