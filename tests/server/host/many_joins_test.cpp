#include <malloc.h>

#include "support/simulated/simulated_session.h"

// The same player joins and leaves 500 times.
TEST(many_joins_slow, leave_no_memory_behind)
{
    simulated_session session;
    const auto join_often = [&](uint32_t count)
    {
        for (uint32_t i = 0; i < count; ++i)
        {
            session.join(10).link.post_disconnect();
            session.run(3);
            session.bare_clients.clear();
            session.network.network_tick += 625; // an account may join once every ten seconds
        }
        EXPECT_TRUE(session.run_until([&] { return session.network.joined_peers.size() == 1; }));
        return mallinfo2().uordblks;
    };
    const size_t before = join_often(100);
    EXPECT_LT(join_often(400), before + 400 * 1000) << "Each join may leave at most 1,000 bytes.";
}
