// One kind of particle, as its file describes it. Distances are metres, and speeds metres a tick.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"

class mm_archive;
class mm_file_system;

struct c_particle_definition
{
    mm_string name; // of its file below "graphics/particles/"
    uint32_t index = 0;
    float spawn_magnitude = 1; // particles a call, for a magnitude of 0.6
    float velocity_damping = 1;
    float wind_factor = 1; // the share of the way to the wind's velocity that a particle makes in a tick
    mm_vec3 velocity_base = {0, 1, 0};
    mm_vec3 velocity_variation;
    mm_vec3 velocity_acceleration;
    float scale_start = 0;
    float scale_end = 1;
    mm_color8 color_start = {255, 255, 255, 255};
    mm_color8 color_end = {255, 255, 255, 255};
    mm_color8 color_variation; // a: common to the three channels
    float lifetime = 1;        // seconds
    float lifetime_variation = 0;
    bool is_dissolve = true;
    bool is_strip = false; // its particles form ribbons
    bool is_fire = false;
    float strip_threshold = 1; // the length of a ribbon's piece

    void load(mm_file_system& files); // a file that can't be read leaves the defaults
    void serialize(mm_archive& archive);
};
