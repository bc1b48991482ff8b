// Lets a thread do short pieces of other work during its long copies.
#pragma once

#include <functional>

// If set, mm_file_system::copy_directory_tree calls it without the lock: before each file that this thread copies, and
// repeatedly while the copy is synced.
inline thread_local std::function<void()> copy_pause;
