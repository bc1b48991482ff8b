// Replacements for the Lua library functions that can run for hours on a short input. They count their work so that the
// time limit can stop them, and give the same results and error messages. Each script also gets its own random number
// generator, so that one script cannot seed another's.
#pragma once

struct luaL_Reg;

extern const luaL_Reg script_string_functions[]; // find, match, gmatch, gsub, rep
extern const luaL_Reg script_table_functions[];  // insert, remove, move, sort, concat
extern const luaL_Reg script_math_functions[];   // random, randomseed
