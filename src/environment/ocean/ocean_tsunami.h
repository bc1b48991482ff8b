// The one extraordinary wave that a sea can have: a tsunami, a ring that runs outwards, or a whirlpool, a drifting
// funnel. Kept by the ocean, saved with the scene and sent to the clients.
#pragma once

#include "foundation/math/vector.h"

class mm_archive;

enum class e_tsunami_type : int32_t
{
    tsunami = 0,
    whirlpool = 1
};

enum class e_tsunami_state : uint32_t
{
    rising = 0,
    holding = 1,
    fading = 2 // or over, once the magnitude is 0
};

struct c_ocean_tsunami
{
    static constexpr uint32_t full_lifetime = 18000; // five minutes of ticks

    mm_vec2 origin; // x and z
    float magnitude = 0;
    float scale = 1;       // what the magnitude rises to
    float offset = 0;      // only saved
    uint32_t lifetime = 0; // ticks left at full strength
    e_tsunami_state state = e_tsunami_state::fading;
    uint32_t base_time = 0; // the ocean's time at its start
    e_tsunami_type type = e_tsunami_type::tsunami;

    // One tick. The height of the sea floor at the origin, in metres, bounds a whirlpool.
    void update(uint32_t tick, float sea_floor_height);

    void serialize(mm_archive& archive);
};

// What it does to the water at a point.
struct c_ocean_tsunami_sample
{
    double height = 0;
    mm_vec3 velocity;
    mm_vec2 lookup_offset; // from the point to where the waves are read
    mm_vec2 displacement;  // of the surface itself

    c_ocean_tsunami_sample(const c_ocean_tsunami& tsunami, uint32_t ocean_time, const mm_vec3d& position);
};
