// The C library's memory settings.
#pragma once

// Has the process keep up to 128 MB of freed memory. By default the call that frees the last block of a large snapshot
// returns its pages to the system, which takes over 10 ms, and the next snapshot requests them again one by one.
void keep_freed_memory();

// Has the system supply pages for the next 8 MB that the process allocates. A huge page takes up to 3 ms, so a worker
// calls this before the logic thread needs them.
void prepare_free_memory();

// Has the C library request huge pages, with which a busy server needs a fifth less CPU time. The library reads this
// setting only when a process starts, so the program starts itself again, in the same process. Does nothing if
// GLIBC_TUNABLES is set, for instance by the first start.
void restart_with_huge_pages(char** arguments);
