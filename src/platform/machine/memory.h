// The C library's memory settings.
#pragma once

// Has the process keep up to 128 MB of freed memory. By default the call that frees the last block of a large snapshot
// returns its pages to the system, which takes over 10 ms, and the next snapshot requests them again one by one.
void keep_freed_memory();
