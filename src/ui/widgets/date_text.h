// The date of a file, as lists show it.
#pragma once

#include "foundation/string.h"

// "31-12-99 23:59", in UTC. Empty for a time that no calendar has.
mm_string format_date_time(int64_t seconds_since_1970);
