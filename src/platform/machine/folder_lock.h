// Checks of the folder that a server is about to use.
#pragma once

// Locks the folder until the process exits. Returns false if another process holds the lock, and true if the file
// system doesn't support locks.
[[nodiscard]] bool lock_folder(const char* path);

// Returns false if the folder doesn't exist, too.
[[nodiscard]] bool is_folder_writable(const char* path);
