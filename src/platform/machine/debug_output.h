// Debug output from scripts. Players control its content, so it is dropped unless the operator enables it.
#pragma once

#include <string_view>

inline bool g_show_debug_output = false; // set once at start

void write_debug_output(std::string_view text); // one line
// The same for scripts in players' vehicles. Lines beyond 1 MB at once and 32 KB per second are dropped. Thread-safe.
void write_vehicle_debug_output(std::string_view text);
