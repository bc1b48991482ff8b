// Keeps a second server away from the folder of the first.
#pragma once

// For as long as the process lives. False when another one holds the folder. On a file system without locks nobody can
// be kept away, and it returns true.
[[nodiscard]] bool lock_folder(const char* path);
