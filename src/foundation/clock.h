// The process's clocks. Neither is the time of day, and neither ever runs backwards. Safe from any thread.
#pragma once

#include <cstdint>

uint64_t get_time_nanoseconds();
uint32_t get_time_milliseconds(); // since its own first call; wraps after 49.7 days

// What the calling thread has computed so far. Dearer than the others, since it asks the system.
uint64_t get_thread_time_nanoseconds();
