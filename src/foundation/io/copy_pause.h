// Lets a thread do short pieces of other work during its long copies.
#pragma once

#include <functional>

// If set, mm_file_system calls it without the lock: before each file that this thread copies or compares with one in
// another folder, and repeatedly while a copy is synced.
inline thread_local std::function<void()> copy_pause;
