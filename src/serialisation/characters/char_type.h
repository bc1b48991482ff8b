// Who controls a character.
#pragma once

#include <cstdint>

enum class e_char_type : int32_t
{
    player = 0,
    npc = 1,          // also the character of a player who has left
    inactive_npc = 2, // players can't interact with it, and it takes no damage
};
