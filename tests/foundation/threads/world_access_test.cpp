#include "foundation/threads/ticket_mutex.h"
#include "foundation/threads/world_access.h"

#ifdef MM_ASSERTS
static bool may_another_thread_use_world()
{
    bool is_allowed = false;
    std::thread([&] { is_allowed = may_use_world(); }).join();
    return is_allowed;
}

TEST(world_access, belongs_to_one_thread_or_to_the_holder_of_the_lock)
{
    EXPECT_TRUE(may_use_world() && may_another_thread_use_world()) << "nobody has claimed it";
    claim_world();
    EXPECT_TRUE(may_use_world());
    EXPECT_FALSE(may_another_thread_use_world());

    mm_ticket_mutex lock;
    share_world(lock);
    EXPECT_FALSE(may_use_world()) << "not even its former owner, without the lock";
    {
        const mm_ticket_lock guard(lock);
        EXPECT_TRUE(may_use_world());
        EXPECT_FALSE(may_another_thread_use_world());
    }
    EXPECT_FALSE(may_use_world());
    release_world();
    EXPECT_TRUE(may_use_world());
}
#endif
