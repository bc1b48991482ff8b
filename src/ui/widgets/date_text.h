// Date formatting for file lists.
#pragma once

#include "foundation/string.h"

// Formats as "31-12-99 23:59" in UTC. Returns an empty string if the time is out of range.
mm_string format_date_time(int64_t seconds_since_1970);
