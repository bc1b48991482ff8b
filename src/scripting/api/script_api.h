// The tables of functions that an addon's script can call, and the rules that all these functions follow:
// - a wrong number of arguments and a malformed matrix raise an error, which ends the script's call;
// - any other argument of the wrong type reads as 0, an empty text or false;
// - the game is reached through the c_playlist_script_context at lua_upvalueindex(1).
#pragma once

struct lua_State;
struct luaL_Reg;

extern const luaL_Reg addon_debug_functions[];
extern const luaL_Reg addon_server_functions[];
extern const luaL_Reg addon_matrix_functions[];
extern const luaL_Reg addon_property_functions[];

void require_argument_count(lua_State* lua, int count);
