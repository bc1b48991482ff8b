// The ocean's single special wave: a tsunami (an expanding ring) or a whirlpool (a drifting funnel). It is saved with
// the scene and sent to clients.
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
    fading = 2 // Also the state of a finished wave, with magnitude 0.
};

struct c_ocean_tsunami
{
    static constexpr uint32_t full_lifetime = 18000; // Five minutes, in ticks.

    mm_vec2 origin; // x and z
    float magnitude = 0;
    float scale = 1;       // The peak magnitude.
    float offset = 0;      // Saved but otherwise unused.
    uint32_t lifetime = 0; // ticks left at full strength
    e_tsunami_state state = e_tsunami_state::fading;
    uint32_t base_time = 0; // ocean_time at the start of the wave.
    e_tsunami_type type = e_tsunami_type::tsunami;
    float growth = 0; // of the magnitude, per second
    mm_vec2 drift;    // speed of the origin, m/s

    // Advances one tick. The sea floor height at the origin, in meters, limits the strength of a whirlpool.
    void update(uint32_t tick, float sea_floor_height);

    void serialize(mm_archive& archive);
};

// The wave's contribution to the surface at one point. Its water rises and falls with the surface, so what floats stays
// afloat.
struct c_ocean_tsunami_sample
{
    double height = 0;
    mm_vec3 velocity;
    mm_vec2 lookup_offset; // Added to the position before the wave field is sampled.
    mm_vec2 displacement;  // Horizontal displacement of the surface.

    c_ocean_tsunami_sample(const c_ocean_tsunami& tsunami, uint32_t ocean_time, const mm_vec3d& position);
};
