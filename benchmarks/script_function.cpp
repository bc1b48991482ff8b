// Compares "server.getVehiclePos" against a bare C function that returns the same table, both called from Lua.
#include "ratio.h"
#include "scene/scene.h"
#include "scripting/host/playlist_lua_script.h"
#include "scripting/operators/script_operators.h"
#include "vehicle/assembly/vehicle_record_list.h"

#include <lua.h>

static mm_mat4d bare_transform;

static int get_bare_position(lua_State* lua)
{
    lua_createtable(lua, 16, 0);
    for (uint32_t i = 0; i < 16; ++i)
    {
        lua_pushnumber(lua, bare_transform[i]);
        lua_rawseti(lua, -2, i + 1);
    }
    lua_pushboolean(lua, true);
    return 2;
}

int main()
{
    c_scene scene;
    mat4d_get_translation(bare_transform) = {1, 2, 3};
    scene.vehicles->add_record(bare_transform);
    c_script_operators operators(scene);
    c_playlist_lua_script script;
    script.context.operators = &operators;
    script.start(R"lua(
        local function repeat_call(get)
            for i = 1, 1000 do
                local transform, is_found = get(1)
                if not is_found or transform[15] ~= 3 then fail() end
            end
        end
        function onCreate() repeat_call(server.getVehiclePos) end
        function onDestroy() repeat_call(bare) end
    )lua");
    lua_register(script.get_state(), "bare", get_bare_position);

    ratio_report report;
    report.compare(
        "server.getVehiclePos / a bare C function", 1.5, [&] { script.call_callback("onCreate", {}); },
        [&] { script.call_callback("onDestroy", {}); });
    return script.errors.empty() ? report.exit_code() : 1;
}
