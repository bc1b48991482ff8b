// The operator's wish that the process end: Ctrl-C, a closed terminal, or whatever supervises it.
#pragma once

// From now on such a wish only shows in is_stop_requested, and a broken output pipe no longer ends the process. Call it
// before any other thread runs.
void watch_stop_signals();

// A second wish then ends the process at once.
bool is_stop_requested();
