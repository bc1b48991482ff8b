// The desktop's open-file dialog.
#pragma once

#include "foundation/string.h"

// Lets the user choose an existing file, starting in a folder, and blocks until then. Uses the program zenity. Returns
// false if nothing was chosen, or if there is no desktop or no such program.
[[nodiscard]] bool choose_existing_file(const mm_string& initial_folder, mm_string& out_path);
