#include "server/host/version_exempt_accounts.h"

TEST(version_exempt_accounts, contain_no_real_account)
{
    const mm_ring_queue<uint64_t>& accounts = version_exempt_accounts();
    EXPECT_EQ(accounts.size(), 7u);
    for (const uint64_t account : accounts)
        EXPECT_EQ(account, 0x0110000100000000u);
    EXPECT_EQ(&accounts, &version_exempt_accounts());
}
