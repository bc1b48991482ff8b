// The mouse position.
#pragma once

#include "foundation/math/vector.h"

struct mm_pointer_event
{
    mm_vec2 position; // -1 to 1 across the window; y grows downwards
};
