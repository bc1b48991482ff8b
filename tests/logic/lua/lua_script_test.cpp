#include "logic/lua/lua_script.h"

#include <gtest/gtest.h>
#include <lauxlib.h>
#include <lua.h>

// Passes matrices through read_lua_matrix and push_lua_matrix.
static int copy_matrix(lua_State* lua)
{
    push_lua_matrix(lua, read_lua_matrix(lua, -1));
    return 1;
}

static const luaL_Reg matrix_functions[] = {{"copy", copy_matrix}, {nullptr, nullptr}};

struct c_matrix_script final : c_lua_script
{
    c_matrix_script() : c_lua_script(1 << 20) { EXPECT_TRUE(create_script_state()); }
    void register_api(lua_State* lua) override { register_functions(lua, "matrix", matrix_functions, nullptr); }
};

TEST(lua_script, matrices_pass_column_by_column)
{
    c_matrix_script script;
    ASSERT_TRUE(script.run_source("function check(m) local c = matrix.copy(m)\n"
                                  "  if c[13] ~= 7 or c[1] ~= 1 or #c ~= 16 then fail() end\n"
                                  "  c = matrix.copy({['14'] = '2.5', [0] = 1, [17] = 1, [-5] = 1, x = 1})\n"
                                  "  if c[14] ~= 2.5 or c[16] ~= 1 then fail() end end"));
    c_lua_script_argument moved = {.type = c_lua_script_argument::e_type::matrix};
    moved.matrix[12] = 7;
    EXPECT_TRUE(script.call_function("check", {moved})) << script.errors.back().c_str();

    const char* const failures[][2] = {{"matrix.copy(nil)", " 1: matrix was nil (in copy)"},
                                       {"matrix.copy(true)", " bad matrix input type: 1 (in copy)"},
                                       {"matrix.copy({1, 'x'})", " bad value in matrix: x (in copy)"}};
    for (const auto& [source, message] : failures)
    {
        EXPECT_FALSE(script.run_source(source));
        EXPECT_EQ(script.errors.back(), message);
    }
}

// The words of a chat line become arguments, so there may be more than the Lua stack can hold.
TEST(lua_script, takes_any_number_of_arguments_or_fails)
{
    c_matrix_script script;
    ASSERT_TRUE(script.run_source("function last(...) if ({...})[300] ~= 5 then fail() end end number = 3"));
    mm_ring_queue<c_lua_script_argument> arguments;
    for (int i = 0; i < 300; ++i)
        arguments.push_back({.type = c_lua_script_argument::e_type::integer, .integer = 5});
    EXPECT_TRUE(script.call_function("last", arguments));
    EXPECT_TRUE(script.call_function("number", arguments)) << "is no function, which is no failure";
    EXPECT_TRUE(script.call_function("missing", arguments));

    // Running out of memory while pushing the arguments fails only that call.
    for (uint32_t i = 0; i < arguments.size(); ++i)
        arguments[i] = {.type = c_lua_script_argument::e_type::string,
                        .text = std::to_string(i) + std::string(9999, 'x')};
    EXPECT_FALSE(script.call_function("last", arguments));
    EXPECT_EQ(script.errors.back(), "not enough memory");
}

TEST(lua_script, skips_a_byte_order_mark_and_an_interpreter_line)
{
    c_matrix_script script;
    for (const char* const header : {"\xEF\xBB\xBF", "#!/usr/bin/lua\n", "\xEF\xBB\xBF#!/usr/bin/lua\r\n"})
    {
        EXPECT_TRUE(script.run_source((std::string(header) + "x = 1").c_str())) << header;
        EXPECT_FALSE(script.run_source((std::string(header) + "\nnothing()").c_str()));
        const std::string line = header[0] == '#' || header[3] == '#' ? "3: " : "2: ";
        EXPECT_TRUE(script.errors.back().view().starts_with(line)) << script.errors.back().c_str();
    }
}

TEST(lua_script, keeps_the_last_eleven_errors)
{
    c_matrix_script script;
    for (int i = 1; i <= 13; ++i)
        EXPECT_FALSE(script.run_source((std::string(static_cast<size_t>(i), '\n') + "nothing()").c_str()));
    ASSERT_EQ(script.errors.size(), 11u);
    EXPECT_EQ(script.errors.front(), "4: attempt to call a nil value (global 'nothing')");
}
