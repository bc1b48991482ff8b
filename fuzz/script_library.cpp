// Runs the bounded Lua library functions on arbitrary input, and compares their results with stock Lua.
#include "logic/lua/lua_script.h"
#include "require.h"

#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>

#include <string>

namespace
{

struct c_fuzzed_script final : c_lua_script
{
    c_fuzzed_script() : c_lua_script(64 << 20) { require(create_script_state()); }

    // Aborts long-running calls, which are not compared.
    void test_time(lua_State* lua) override
    {
        if (++tests > 20)
        {
            is_late = true;
            luaL_error(lua, "late");
        }
    }

    int tests = 0;
    bool is_late = false;
};

// Collects the results, or the error, of one call.
constexpr const char* program = R"(
function call(which, text, pattern, replacement, number)
    local f = ({string.find, string.match, string.gsub,
        function(s, p) local t = {} for a, b in string.gmatch(s, p) do t[#t + 1] = tostring(a) .. tostring(b) end
            return table.concat(t, '|') end,
        function(s, p) return string.rep(s, number % 50, p) end})[which % 5 + 1]
    local r = {f(text, pattern, which % 5 > 1 and replacement or number)}
    for i = 1, 40 do r[i] = tostring(r[i]) end
    return table.concat(r, ',')
end)";

std::string call(lua_State* lua, int which, std::string_view text, std::string_view pattern,
                 std::string_view replacement, int number)
{
    lua_getglobal(lua, "call");
    lua_pushinteger(lua, which);
    for (const std::string_view argument : {text, pattern, replacement})
        lua_pushlstring(lua, argument.data(), argument.size());
    lua_pushinteger(lua, number);
    const bool succeeded = lua_pcall(lua, 5, 1, 0) == LUA_OK;
    size_t length;
    const char* const result = lua_tolstring(lua, -1, &length);
    const std::string copy = (succeeded ? "" : "error ") + std::string(result ? result : "", result ? length : 0);
    lua_settop(lua, 0);
    return copy;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size < 4 || size > 64) // stock Lua can take exponential time on longer input
        return 0;
    static lua_State* const installed = []
    {
        lua_State* const lua = luaL_newstate();
        luaL_openlibs(lua);
        require(luaL_dostring(lua, program) == 0);
        return lua;
    }();
    static c_fuzzed_script* const script = []
    {
        auto* const created = new c_fuzzed_script;
        require(created->run_source(program));
        return created;
    }();
    const std::string_view all(reinterpret_cast<const char*>(data) + 4, size - 4);
    const size_t first = data[1] % (all.size() + 1), second = first + data[2] % (all.size() - first + 1);
    const std::string_view text = all.substr(0, first), pattern = all.substr(first, second - first);
    const std::string_view replacement = all.substr(second);
    const int number = static_cast<int8_t>(data[3]);
    script->tests = 0;
    script->is_late = false;
    const std::string ours = call(script->get_state(), data[0], text, pattern, replacement, number);
    if (!script->is_late)
        require(ours == call(installed, data[0], text, pattern, replacement, number));
    return 0;
}
