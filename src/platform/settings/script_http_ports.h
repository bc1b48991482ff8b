// The localhost ports that players' scripts may send HTTP requests to on a dedicated server. Empty unless the operator
// lists some. Set once at start.
#pragma once

#include "foundation/containers/ring_queue.h"

inline mm_ring_queue<uint32_t> g_script_http_ports;
