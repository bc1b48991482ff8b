// Where a player's voice is heard. The program plays no voices, so only the place is tracked.
#pragma once

#include "foundation/math/vector.h"

struct mm_player_audio_stream
{
    mm_vec3d position;
    mm_vec3 offset;   // from the listener
    float range = 15; // meters
};
