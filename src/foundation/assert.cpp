#include "foundation/assert.h"

#ifdef MM_ASSERTS
#include <cstdio>
#include <cstdlib>

void mm_assert_failed(const char* statement, const char* file, int line)
{
    std::fprintf(stderr, "%s:%d: assert failed: %s\n", file, line, statement);
    std::abort();
}
#endif
