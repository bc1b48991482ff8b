// The process's standard output and standard error. All functions are thread-safe.
#pragma once

#include <string_view>

// While it exists, log lines begin with the local date and time, and a background thread writes the log and the
// functions below, so that a paused terminal or a full pipe never blocks the caller. If the output stays blocked, the
// newest lines are dropped and counted.
class mm_background_console
{
public:
    mm_background_console();
    ~mm_background_console(); // waits up to two seconds for the remaining output
    mm_background_console(const mm_background_console&) = delete;
    mm_background_console& operator=(const mm_background_console&) = delete;
};

// Writes a line to standard output.
void print_line(std::string_view line);

bool is_output_a_terminal();

// Shows the text, which ends with a line end, below all other output and in place of the previous one. An empty text
// removes it.
void show_on_terminal(std::string_view text);
