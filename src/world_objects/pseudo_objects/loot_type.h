// How loot is packed.
#pragma once

#include <cstdint>

enum e_loot_type : int32_t
{
    loot_floating_crate = 0,
    loot_sinking_chest = 1
};
