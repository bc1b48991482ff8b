// For the operator's status screen.
#pragma once

#include "foundation/string.h"

// "512.0B/s", "1.5KB/s", up to "GB/s". A unit holds up to 1024 of it.
mm_string format_transfer_rate(uint32_t bytes_per_second);
