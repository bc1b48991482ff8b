// The localhost ports that all scripts in vehicles may send HTTP requests to. Empty unless the operator lists some. Set
// once at start.
#pragma once

#include "foundation/containers/ring_queue.h"

inline mm_ring_queue<uint32_t> g_script_http_ports;
