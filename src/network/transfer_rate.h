// Formats transfer rates for the status screen.
#pragma once

#include "foundation/string.h"

// Returns "512.0B/s", "1.5KB/s" and so on up to "GB/s". The next unit is used above 1024.
mm_string format_transfer_rate(uint32_t bytes_per_second);
