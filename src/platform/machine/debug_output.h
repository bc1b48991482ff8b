// What scripts write for who debugs them. It comes from players, so it never gets into the server's own messages, and
// is dropped unless the operator asks to see it.
#pragma once

#include <string_view>

inline bool g_show_debug_output = false; // set once at start

void write_debug_output(std::string_view text); // one line
