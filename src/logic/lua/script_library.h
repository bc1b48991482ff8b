// Replacements for the Lua library functions that can run for hours on a short input. They count their work so that the
// time limit can stop them, and give the same results and error messages. Each script also gets its own random number
// generator, so that one script cannot seed another's.
#pragma once

struct luaL_Reg;
struct lua_State;

extern const luaL_Reg script_string_functions[]; // find, match, gmatch, gsub, rep, upper, lower, reverse
extern const luaL_Reg script_table_functions[];  // insert, remove, move, sort, concat, unpack
extern const luaL_Reg script_math_functions[];   // random, randomseed

// Wraps the stock functions that scan each of any number of arguments: math.min, math.max, string.char, string.format
// and string.pack. They can't be interrupted, so a call that could take too long raises an error instead.
void guard_variadic_functions(lua_State* lua);
