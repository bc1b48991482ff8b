// The accounts that may join with a program version other than the server's.
#pragma once

#include "foundation/containers/ring_queue.h"

const mm_ring_queue<uint64_t>& version_exempt_accounts();
