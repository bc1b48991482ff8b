#include "server/host/version_exempt_accounts.h"

const mm_ring_queue<uint64_t>& version_exempt_accounts()
{
    // Account number 0 can't belong to a player, so no account is currently exempt.
    constexpr uint64_t nobody = 0x0110'0001'0000'0000;
    static const mm_ring_queue<uint64_t> accounts = {nobody, nobody, nobody, nobody, nobody, nobody, nobody};
    return accounts;
}
