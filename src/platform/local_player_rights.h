// The local player's rights that the texts of vehicles depend on.
#pragma once

// Whether the local player may use workbenches, and so take vehicles back to them. The logic step refreshes it.
inline bool g_may_local_player_use_workbench = true;
