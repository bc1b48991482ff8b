// What the record of a land creature takes from its type.
#pragma once

#include <cstdint>

inline constexpr int32_t creature_type_count = 105;

struct c_creature_definition
{
    float capsule_radius; // of the body, in units of the model, as the next one
    float leg_height;     // from the body down to the feet
    float scale;          // of the model
    float health;         // in hundreds of points
};

const c_creature_definition* get_creature_definition(int32_t type); // null for a type that there isn't
