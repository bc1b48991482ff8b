// Monotonic clocks, unrelated to the time of day. Thread-safe.
#pragma once

#include <cstdint>

uint64_t get_time_nanoseconds();
uint32_t get_time_milliseconds(); // since the first call; wraps after 49.7 days

// Returns the calling thread's CPU time. Slower than the other clocks, because it makes a system call.
uint64_t get_thread_time_nanoseconds();
// Returns the same to within 0.1 ms, for many short measurements. It makes at most one system call in that time.
uint64_t get_rough_thread_time_nanoseconds();
