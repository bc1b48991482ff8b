// What this process is. Set when a session starts and cleared when it ends, so work that outlasts a tick takes
// what it needs of them along.
#pragma once

inline bool g_is_server = false;           // it decides what happens in the world, and tells its peers
inline bool g_is_dedicated_server = false; // nobody plays on it, so nothing is drawn or heard
