// The effects of a character's active items. They exist only while the item is in use and aren't saved.
#pragma once

#include <vector>

#include "foundation/containers/shared_ptr.h"

struct c_scene_transponder;

/// The taps of a dog whistle that haven't been interpreted yet. Server only.
struct c_whistle_taps
{
    std::vector<bool> is_long; // oldest first
    float hold_time = 0;       // seconds
    float time_since_tap = 0;
};

struct c_character_equipment
{
    mm_shared_ptr<c_scene_transponder> transponder; // server only
    c_whistle_taps whistle;
};
