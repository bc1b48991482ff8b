#include "foundation/assert.h"

#include "foundation/log.h"

#ifdef MM_ASSERTS
void mm_assert_failed(const char* statement, const char* file, int line)
{
    log_fatal("%s:%d: assert failed: %s", file, line, statement);
}
#endif
