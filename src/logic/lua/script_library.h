// The functions of Lua's libraries whose own versions can run for hours on a line of text, written so that they count
// what they do and are stopped in time. Results and messages are the same. The generator of random numbers is the
// script's own: nobody decides what others draw.
#pragma once

struct luaL_Reg;

extern const luaL_Reg script_string_functions[]; // find, match, gmatch, gsub, rep
extern const luaL_Reg script_table_functions[];  // insert, remove, move, sort, concat
extern const luaL_Reg script_math_functions[];   // random, randomseed
