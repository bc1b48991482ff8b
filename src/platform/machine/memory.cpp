#include "platform/machine/memory.h"

#include <malloc.h>

void keep_freed_memory()
{
    mallopt(M_TRIM_THRESHOLD, 128 << 20);
    mallopt(M_MMAP_THRESHOLD, 32 << 20); // otherwise the line above would fix it at 128 KB
}
