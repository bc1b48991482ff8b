#include "server/host/version_exempt_accounts.h"

const mm_ring_queue<uint64_t>& version_exempt_accounts()
{
    // Individual accounts of the public universe with the account number 0, which no player can have: the check is
    // skipped for nobody.
    constexpr uint64_t nobody = 0x0110'0001'0000'0000;
    static const mm_ring_queue<uint64_t> accounts = {nobody, nobody, nobody, nobody, nobody, nobody, nobody};
    return accounts;
}
