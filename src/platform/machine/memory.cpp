#include "platform/machine/memory.h"

#include <cstdlib>
#include <filesystem>

#include <malloc.h>
#include <sys/auxv.h>
#include <unistd.h>

// Null unless a sanitizer replaces the C library's allocator.
extern "C" [[gnu::weak]] size_t __sanitizer_get_heap_size();

void keep_freed_memory()
{
    mallopt(M_TRIM_THRESHOLD, 128 << 20);
    mallopt(M_MMAP_THRESHOLD, 32 << 20); // otherwise the line above would fix it at 128 KB
}

void prepare_free_memory()
{
    if (__sanitizer_get_heap_size)
        return; // The sanitizers' allocators return the block to the system at once, after 100 ms of page faults.
    constexpr size_t size = 8 << 20, smallest_page = 4096;
    void* const block = std::malloc(size); // at the end of the heap, unless a freed part is as large
    for (size_t i = 0; block && i < size; i += smallest_page)
        static_cast<volatile char*>(block)[i] = 0;
    std::free(block); // the C library keeps it, see keep_freed_memory
}

void restart_with_huge_pages(char** arguments)
{
    if (std::getenv("GLIBC_TUNABLES"))
        return;
    // If the program has file capabilities, newer C libraries remove the variable, and it would start itself forever.
    const bool is_privileged = getauxval(AT_SECURE) != 0;
    const bool is_started_by_linker = getauxval(AT_BASE) == 0; // "ld.so PROGRAM", where /proc/self/exe is the linker
    if (is_privileged || is_started_by_linker)
        return;
    // The library requests them only for the first heap. Vehicles are loaded on a thread that would get another one.
    constexpr const char* settings = "glibc.malloc.hugetlb=1:glibc.malloc.arena_max=1";
    std::error_code error;
    // Not by the name /proc/self/exe, which the process would be listed under.
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
    if (!error && setenv("GLIBC_TUNABLES", settings, /*overwrite*/ 1) == 0)
        execv(program.c_str(), arguments); // returns only if it fails; the program then runs without
}
