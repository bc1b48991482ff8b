// What this process is. Set once at start, before any other thread runs.
#pragma once

inline bool g_is_server = false;           // it decides what happens in the world, and tells its peers
inline bool g_is_dedicated_server = false; // nobody plays on it, so nothing is drawn or heard
