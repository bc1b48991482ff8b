#include "scripting/api/script_api.h"

#include "platform/application_data.h"
#include "platform/machine/debug_output.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/api/server_functions.h"
#include "scripting/host/playlist_lua_script.h"

#include <initializer_list>
#include <optional>

#include <lauxlib.h>
#include <lua.h>

// The text has no colon, which would cost the players the number of the line.
[[noreturn]] static void raise_wrong_argument_count(lua_State* lua, std::initializer_list<int> accepted)
{
    mm_string counts;
    for (const int& count : accepted)
    {
        if (!counts.empty())
            counts += &count + 1 == accepted.end() ? " or " : ", ";
        counts += mm_string::from_int(count, "%d");
    }
    raise_script_error(lua, "Wrong number of args (" + get_called_name(lua) + " takes " + counts + ", not " +
                                mm_string::from_int(lua_gettop(lua), "%d") + ")");
}

void require_argument_count(lua_State* lua, int count)
{
    if (lua_gettop(lua) != count)
        raise_wrong_argument_count(lua, {count});
}

static int addon_debug_log(lua_State* lua)
{
    require_argument_count(lua, 1);
    if (lua_isstring(lua, 1))
        write_debug_output(
            (static_cast<c_playlist_lua_script&>(c_lua_script::get_script(lua)).path + ": " + lua_tostring(lua, 1))
                .view());
    return 0;
}

// The next of the values that were chosen for this addon.
static std::optional<c_addon_properties::value> take_property(lua_State* lua)
{
    const auto& context = *static_cast<c_playlist_script_context*>(lua_touserdata(lua, lua_upvalueindex(1)));
    const auto& script = static_cast<c_playlist_lua_script&>(c_lua_script::get_script(lua));
    if (!context.application_data)
        raise_script_error(lua, "appdata uninitialized");
    const mm_string addon = get_full_addon_path(script.store, script.path);
    for (c_addon_properties& properties : context.application_data->addon_properties)
    {
        if (properties.addon == addon && !properties.values.empty())
            return properties.values.pop_front();
    }
    return std::nullopt;
}

// (label, default)
static int property_checkbox(lua_State* lua)
{
    require_argument_count(lua, 2);
    const auto chosen = take_property(lua);
    lua_pushboolean(lua, chosen ? chosen->checkbox : lua_toboolean(lua, 2));
    return 1;
}

// (label, minimum, maximum, step, default)
static int property_slider(lua_State* lua)
{
    require_argument_count(lua, 5);
    const auto chosen = take_property(lua);
    lua_pushnumber(lua, chosen ? chosen->slider : read_lua_float(lua, 5));
    return 1;
}

// Checks the number of arguments and calls a function of the table "server".
template <int (*function)(const c_script_call&), int... counts> static int call_server_function(lua_State* lua)
{
    ++static_cast<c_playlist_lua_script&>(c_lua_script::get_script(lua)).server_calls;
    const c_script_call call(lua);
    if (((counts != any_argument_count && counts != call.count) && ...))
        raise_wrong_argument_count(lua, {counts...});
    return function(call);
}

#define SERVER_FUNCTION_ENTRY(name, ...) {name, call_server_function<__VA_ARGS__>},
const luaL_Reg addon_server_functions[] = {SERVER_FUNCTIONS(SERVER_FUNCTION_ENTRY){nullptr, nullptr}};
#undef SERVER_FUNCTION_ENTRY

const luaL_Reg addon_debug_functions[] = {{"log", addon_debug_log}, {nullptr, nullptr}};
const luaL_Reg addon_property_functions[] = {
    {"checkbox", property_checkbox}, {"slider", property_slider}, {nullptr, nullptr}};
