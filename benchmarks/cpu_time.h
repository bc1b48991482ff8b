// The CPU time that a thread or the process has used.
#pragma once

#include <ctime>

inline double get_cpu_ms(clockid_t clock = CLOCK_THREAD_CPUTIME_ID)
{
    timespec time = {};
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}
