// mm_assert states what our own code guarantees; it never checks outside input, which is checked in every build.
#pragma once

#ifdef MM_ASSERTS
// Prints the failed statement to standard error and aborts.
[[noreturn]] void mm_assert_failed(const char* statement, const char* file, int line);

#define mm_assert(statement) ((statement) ? static_cast<void>(0) : mm_assert_failed(#statement, __FILE__, __LINE__))
#else
// The statement is compiled but not evaluated, which avoids unused-variable warnings.
#define mm_assert(statement) static_cast<void>(sizeof((statement) ? 1 : 0))
#endif
