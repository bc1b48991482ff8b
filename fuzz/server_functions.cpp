// Calls arbitrary functions of the addons' table "server" with arbitrary arguments in a populated world. An input is a
// list of calls. A call is the function's index, the number of arguments, and for each argument its kind and value.
#include "populated_world.h"
#include "scripting/api/script_api.h"
#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"

#include <lauxlib.h>
#include <lua.h>

namespace
{
template <class type> type read(mm_byte_stream& stream)
{
    type value{};
    stream.serialize_value(value);
    return value;
}

void push_matrix(lua_State* lua, mm_byte_stream& stream, bool is_arbitrary)
{
    mm_mat4d matrix = make_rigid_transform(ground, {});
    for (const int32_t cell : {12, 13, 14})
        matrix[cell] += read<int8_t>(stream);
    if (is_arbitrary)
        matrix[read<uint8_t>(stream) % 16] = read<double>(stream);
    lua_createtable(lua, 16, 0);
    for (int cell = 0; cell < 16; ++cell)
    {
        lua_pushnumber(lua, matrix[cell]);
        lua_rawseti(lua, -2, cell + 1);
    }
}

void push_argument(lua_State* lua, mm_byte_stream& stream)
{
    constexpr const char* texts[] = {"", "seat", "data/vehicles/car.xml", "fuzzed", "rogue_mode", "car", "0", "x=1,y"};
    const uint8_t kind = read<uint8_t>(stream);
    switch (kind % 8)
    {
    case 0:
        return lua_pushinteger(lua, read<int8_t>(stream));
    case 1:
        return lua_pushinteger(lua, read<int64_t>(stream));
    case 2:
        return lua_pushnumber(lua, read<double>(stream));
    case 3:
        return lua_pushboolean(lua, kind >= 128);
    case 4:
        lua_pushstring(lua, texts[kind / 8 % std::size(texts)]);
        return;
    case 5:
    case 6:
        return push_matrix(lua, stream, kind % 8 == 6);
    default:
        kind >= 128 ? lua_newtable(lua) : lua_pushnil(lua);
    }
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr uint32_t max_calls = 16, max_arguments = 18;
    static const uint32_t function_count = []
    {
        uint32_t count = 0;
        while (addon_server_functions[count].name)
            ++count;
        return count;
    }();
    played_session& world = get_fuzzed_world(start_populated_world);
    c_playlist_lua_script& script = world.scene.scripts->scripts[0]->script;
    script.slow_call_ms = script.max_call_time_ms = UINT32_MAX;
    lua_State* const lua = script.get_state();
    mm_buffer input(data, static_cast<uint32_t>(size));
    mm_byte_stream stream(input, false);
    for (uint32_t calls = 0; calls < max_calls && stream.bytes_left > 0; ++calls)
    {
        const std::string name = addon_server_functions[read<uint8_t>(stream) % function_count].name;
        if (name == "httpGet" || name == "save") // other programs, and files that would fill the memory
            continue;
        lua_getglobal(lua, "server");
        lua_getfield(lua, -1, name.c_str());
        const int arguments = read<uint8_t>(stream) % max_arguments;
        for (int i = 0; i < arguments; ++i)
            push_argument(lua, stream);
        static_cast<void>(lua_pcall(lua, arguments, 0, 0)); // a wrong number of arguments is an error
        lua_settop(lua, 0);
    }
    for (int tick = 0; tick < 3; ++tick)
        play_tick(world, 0, {});
    check_numbers(world.scene);
    return 0;
}
