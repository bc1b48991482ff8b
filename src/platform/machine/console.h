// The terminal that the process was started from, if any.
#pragma once

#include <string_view>

// Whether standard output is shown to somebody, and not written to a file.
bool is_output_a_terminal();

// Clears the terminal and shows the text in bright white on black.
void show_on_terminal(std::string_view text);
