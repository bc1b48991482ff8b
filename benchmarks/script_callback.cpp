// Compares calling an addon script's empty callback against a bare lua_pcall of the same function.
#include "ratio.h"
#include "scripting/host/playlist_lua_script.h"

#include <lauxlib.h>
#include <lua.h>

int main()
{
    const char* const source = "function onTick() end";
    c_playlist_lua_script script;
    script.start(source);
    lua_State* const lua = luaL_newstate();
    bool has_failed = luaL_dostring(lua, source);

    ratio_report report;
    report.compare(
        "an empty script callback / lua_pcall", 3, [&] { script.call_callback("onTick", {}); },
        [&]
        {
            lua_getglobal(lua, "onTick");
            has_failed |= lua_pcall(lua, 0, 0, 0) != LUA_OK;
        });
    has_failed |= !script.errors.empty() || lua_getglobal(script.get_state(), "onTick") != LUA_TFUNCTION;
    lua_close(lua);
    return has_failed ? 1 : report.exit_code();
}
