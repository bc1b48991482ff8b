// Players' scripts can send requests to programs on the machine that they run on. On a dedicated server that is the
// operator's, who says which ports they may ask; there are none unless he does. Set once at start.
#pragma once

#include "foundation/containers/ring_queue.h"

inline mm_ring_queue<uint32_t> g_script_http_ports;
