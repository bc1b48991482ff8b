#include "logic/lua/lua_script.h"

#include <random>

#include <gtest/gtest.h>
#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>

// show(...) appends its arguments to a string.
static int show(lua_State* lua)
{
    std::string& text = *static_cast<std::string*>(lua_touserdata(lua, lua_upvalueindex(1)));
    const int count = lua_gettop(lua);
    for (int i = 1; i <= count; ++i)
    {
        size_t length;
        const char* const value = luaL_tolstring(lua, i, &length);
        text += "[" + std::string(value, length) + "]";
        lua_pop(lua, 1);
    }
    return 0;
}

static const luaL_Reg test_functions[] = {{"show", show}, {nullptr, nullptr}};

struct c_test_script final : c_lua_script
{
    c_test_script() : c_lua_script(32 << 20) { EXPECT_TRUE(create_script_state()); }
    void register_api(lua_State* lua) override { register_functions(lua, "test", test_functions, &shown); }

    std::string shown;
};

static std::string run_here(const std::string& source)
{
    static c_test_script script; // one state is shared by all cases
    script.shown.clear();
    const bool succeeded = script.run_source(source);
    return script.shown + (succeeded ? "" : "error:" + std::string(script.errors.back().view()));
}

// Runs the source with the standard Lua library, for comparison.
static std::string run_installed(const std::string& source)
{
    static lua_State* const lua = []
    {
        lua_State* const state = luaL_newstate();
        luaL_openlibs(state);
        return state;
    }();
    std::string shown;
    lua_newtable(lua);
    lua_pushlightuserdata(lua, &shown);
    luaL_setfuncs(lua, test_functions, 1);
    lua_setglobal(lua, "test");
    if (luaL_dostring(lua, source.c_str()))
    {
        const std::string message = lua_tostring(lua, -1);
        const size_t last = message.rfind(':');
        const size_t before = last == 0 || last == message.npos ? message.npos : message.rfind(':', last - 1);
        shown += "error:" + (before == message.npos ? message : message.substr(before + 1));
    }
    lua_settop(lua, 0);
    return shown;
}

TEST(script_library, matches_standard_library_results_and_errors)
{
    const char* const calls[] = {
        "('abc'):gsub('%w*', 'x')",
        "('hello world'):gsub('o*', 'x')",
        "('abc'):gsub('$', 'x')",
        "('abc'):gsub('', '-')",
        "('abc'):gsub('^.', '%0%0')",
        "('abc'):gsub('b', 'x', 0)",
        "('a b'):gsub('(%a) (%a)', '%2 %1%%')",
        "('a'):gsub('()a', '%1')",
        "('a'):gsub('a', '%2')",
        "('a'):gsub('a', '%x')",
        "('a'):gsub('a', '%')",
        "('a'):gsub('a', true)",
        "('a'):gsub('a')",
        "('a'):gsub('a', function() return {} end)",
        "('a-b'):gsub('%a', function(c) return c:upper() end)",
        "('a-b'):gsub('%a', {a = 1, b = false})",
        "('a'):gsub('a', {a = true})",
        "('aZ\\0\\228 b1'):upper()",
        "('aZ\\0\\228 b1'):lower()",
        "('aZ\\0 b1'):reverse()",
        "(''):reverse()",
        "string.upper()",
        "string.rep('x', 2^62)",
        "string.rep('x', -1)",
        "string.rep('ab', 3, ',')",
        "string.rep('x', 'y')",
        "string.rep()",
        "('a'):find('[a')",
        "('a'):find('%')",
        "('a'):find('[%')",
        "('a'):find('[]')",
        "('a]'):find('[]]')",
        "('a^'):find('[b^]')",
        "('a'):find('%f')",
        "('THE (quick) fox'):find('%f[%a]%a+%f[%A]', 5)",
        "('a(b(c)d)e'):match('%b()')",
        "('a'):find('%bx')",
        "('a'):find('(a')",
        "('a)'):find('a)')",
        "('b'):match('b)')",
        "('a'):find('%1')",
        "('aa'):find('(a)%1')",
        "('aa'):find('(a%1)')",
        "('a'):rep(40):find(('(a)'):rep(33))",
        "('a'):rep(300):find(('a?'):rep(300) .. 'b')",
        "string.find('abc', 'b', 10)",
        "string.find('abc', '', 4)",
        "string.find('abc', '', 5)",
        "string.find('abc', 'b', -2)",
        "string.find('abc', 'b', -10)",
        "string.find('a.c', '.', 1, true)",
        "string.find('abcabc', 'ca', 1, true)",
        "string.find('a\\0b', '%z')",
        "('a\\0b'):find('\\0b')",
        "string.match('key = 5', '(%w+) = (%d+)')",
        "string.match('abc', '()b()')",
        "string.match('2024-05', '^(%d+)%-(%d+)$')",
        "string.match(12345, '3.')",
        "('abc'):gmatch()",
        "table.insert({}, 1, 2, 3)",
        "table.insert({}, 5, 2)",
        "table.insert({})",
        "table.insert(5, 5)",
        "table.remove({}, 5)",
        "table.remove({1, 2, 3}, 4)",
        "table.remove({1, 2, 3}, 5)",
        "table.remove({}, 0)",
        "table.remove({1, 2, 3}, 1)",
        "table.remove({})",
        "table.remove({1, 2}, 'x')",
        "table.concat({1, 2, {}})",
        "table.concat({1, 2, 3}, ',', 2, 3)",
        "table.concat({}, ',', 1, 2)",
        "table.concat({}, ',', 3)",
        "table.concat({1.5, 'a'}, 'x')",
        "table.sort({3, 1, 'x'})",
        "table.sort({1, 2, 3}, 5)",
        "table.sort({3, 2, 1, 4, 5, 6}, function() return true end)",
        "table.unpack(table.move({1, 2, 3}, 2, 3, 1))",
        "table.unpack(table.move({1, 2, 3}, 1, 3, 2))",
        "table.unpack(table.move({1, 2, 3}, 1, 3, 3, {7, 8}))",
        "table.move({1}, -1, math.maxinteger, 2)",
        "table.move({}, 1, 2)",
        "table.move({}, 1, 3, math.maxinteger)",
        "table.unpack({1, 2, 3}, -1, 4)",
        "table.unpack({1, 2, 3}, 3, 2)",
        "table.unpack({}, 1, math.maxinteger)",
        "table.unpack({}, math.mininteger, math.maxinteger)",
        "table.unpack({}, math.maxinteger, math.maxinteger)",
        "table.unpack(5)",
        "table.unpack('abc')",
        "string.format('%5.2f %q %s', 1.5, 'a\\0', true)",
        "string.format('%d', 'x')",
        "string.format()",
        "string.char(65, '66', 300)",
        "string.pack('i2z', 3, 'ab')",
        "math.max(1, 5.5, 2), math.min(4, 2)",
        "math.max()",
        "math.random(0)",
        "math.random(5, 1)",
        "math.random(1, 2, 3)",
        "math.random(-5, math.maxinteger)",
        "math.random(1.5)",
        "math.random(7, 7)",
        "math.randomseed()",
    };
    for (const char* call : calls)
    {
        const std::string source = std::string("test.show(") + call + ")";
        EXPECT_EQ(run_here(source), run_installed(source)) << call;
    }
    const char* const chunks[] = {
        "for a, b in ('k=v, x=y,'):gmatch('(%w+)=(%w*)') do test.show(a, b) end",
        "for w in ('abc'):gmatch('%a*') do test.show(w) end for p in ('ab'):gmatch('()') do test.show(p) end",
        "local t = {1, 2, 3} table.insert(t, 4) table.insert(t, 1, 0) table.insert(t, 3, 9) test.show(table.unpack(t))",
        "local t = {1, 2, 3, 4} test.show(table.remove(t, 2), table.remove(t), #t, table.unpack(t))",
    };
    for (const char* chunk : chunks)
        EXPECT_EQ(run_here(chunk), run_installed(chunk)) << chunk;
}

TEST(script_library, matches_random_patterns_like_the_standard_library)
{
    std::mt19937 random(7);
    const auto pick = [&](std::initializer_list<const char*> pieces)
    { return std::string(pieces.begin()[random() % pieces.size()]); };
    for (int round = 0; round < 20'000; ++round)
    {
        std::string text, pattern;
        for (uint32_t i = random() % 12; i > 0; --i)
            text += pick({"a", "b", "1", " ", "(", ")", "-", "A"});
        for (uint32_t i = random() % 8; i > 0; --i)
            pattern += pick({"a",  "b", ".", "%a", "%d", "%s", "%W", "[ab]", "[^a]", "[a-]",   "[%d-b]", "(", ")",
                             "()", "*", "+", "-",  "?",  "^",  "$",  "%1",   "%b()", "%f[%a]", "%",      "["});
        const std::string arguments = "'" + text + "', '" + pattern + "'";
        const std::string source = "test.show(string." + pick({"find", "match", "gsub"}) + "(" + arguments + ", " +
                                   pick({"'<%0>'", "'%1'", "3", "-2"}) + "))";
        ASSERT_EQ(run_here(source), run_installed(source)) << source;
    }
}

TEST(script_library, sorts_any_input_order)
{
    const char* const source =
        "local seed = 5\n"
        "for n = 0, 300, 7 do\n"
        "  local t, u = {}, {}\n"
        "  for i = 1, n do seed = seed * 48271 % 2147483647; t[i] = seed % (n + 1); u[i] = 'k' .. t[i] end\n"
        "  table.sort(t, function(a, b) return a > b end) table.sort(u)\n"
        "  test.show(table.concat(t, ' '), table.concat(u, ' '))\n"
        "end";
    EXPECT_EQ(run_here(source), run_installed(source));
}

// Equal seeds give equal numbers, and seeding one script does not affect another.
TEST(script_library, each_script_has_its_own_random_generator)
{
    c_test_script a, b;
    const char* const draw = "for i = 1, 3 do test.show(math.random(1000000)) end";
    EXPECT_TRUE(a.run_source("math.randomseed(4)") && b.run_source("math.randomseed(4)"));
    EXPECT_TRUE(a.run_source(draw) && a.run_source(draw) && b.run_source(draw));
    EXPECT_EQ(a.shown.substr(0, b.shown.size()), b.shown);
    EXPECT_TRUE(b.run_source(draw));
    EXPECT_EQ(a.shown, b.shown);

    EXPECT_TRUE(a.run_source(
        "math.randomseed(1) local least, most = 9, 0\n"
        "for i = 1, 1000 do local n = math.random(2, 5) least = math.min(least, n) most = math.max(most, n)\n"
        "  local r = math.random() if r < 0 or r >= 1 then least = -1 end end\n"
        "bounds = least .. ' ' .. most test.show(bounds)"));
    EXPECT_TRUE(a.shown.ends_with("[2 5]")) << a.shown;
}
