// Prevents two servers from using the same folder.
#pragma once

// Locks the folder until the process exits. Returns false if another process holds the lock, and true if the file
// system doesn't support locks.
[[nodiscard]] bool lock_folder(const char* path);
