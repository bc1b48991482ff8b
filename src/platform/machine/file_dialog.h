// The operating system's open-file dialog.
#pragma once

#include "foundation/string.h"

// Lets the user choose an existing file, starting in a folder. False if nothing was chosen, which is always the case
// on a system without a native dialog, such as Linux.
[[nodiscard]] bool choose_existing_file(const mm_string& initial_folder, mm_string& out_path);
