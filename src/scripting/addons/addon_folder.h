// Where an addon's files lie. Its path comes from the settings or from a save, so it never leads out of the game's data
// and the user data folder.
#pragma once

#include "foundation/io/file_system.h"

// Of a world, as of its scripts: a damaged save could name one folder without end.
inline constexpr uint32_t max_addon_count = 1024;

// As the settings name it: "rom/..." for the game's own.
mm_string get_full_addon_path(mm_file_root store, const mm_string& path);

// A path "as given" serves only where it begins with "rom/". On failure the text stays as it is, and `is_missing` is
// whether the file doesn't exist or is empty.
[[nodiscard]] bool read_addon_file(mm_file_system& files, mm_file_root store, const mm_string& path, mm_string& text,
                                   bool* is_missing = nullptr);
[[nodiscard]] bool read_addon_script(mm_file_system& files, mm_file_root store, const mm_string& folder,
                                     mm_string& text, bool* is_missing = nullptr);

// The root and the path below it under which such a file is read. False when there are none.
[[nodiscard]] bool confine_addon_path(mm_file_root& store, mm_string& path);
