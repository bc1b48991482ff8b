#include "foundation/assert.h"

#include <gtest/gtest.h>

#ifdef MM_ASSERTS
TEST(assert, prints_the_failed_statement_and_aborts)
{
    const int count = 3;
    mm_assert(count == 3);
    EXPECT_EXIT(mm_assert(count == 4), testing::KilledBySignal(SIGABRT), "assert_test.cpp:.*assert failed: count == 4");
}
#else
TEST(assert, is_not_evaluated_in_release)
{
    int evaluations = 0;
    mm_assert(++evaluations > 1);
    EXPECT_EQ(evaluations, 0);
}
#endif
