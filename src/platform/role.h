// The role of this process. The flags change when a session starts or ends, so tasks that outlast a tick must copy
// them.
#pragma once

inline bool g_is_server = false;           // runs the authoritative simulation
inline bool g_is_dedicated_server = false; // has no local player, graphics or sound
