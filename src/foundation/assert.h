// mm_assert states what our own code guarantees; it never checks outside input, which is checked in every build.
#pragma once

#ifdef MM_ASSERTS
// Prints the broken statement to standard error and ends the process with SIGABRT.
[[noreturn]] void mm_assert_failed(const char* statement, const char* file, int line);

#define mm_assert(statement) ((statement) ? static_cast<void>(0) : mm_assert_failed(#statement, __FILE__, __LINE__))
#else
// Not evaluated, but still compiled, so that what only a statement uses doesn't count as unused.
#define mm_assert(statement) static_cast<void>(sizeof((statement) ? 1 : 0))
#endif
