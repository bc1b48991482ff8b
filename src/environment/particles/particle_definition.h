// A particle type, as loaded from its definition file. Distances are in meters, velocities in meters per tick.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"

class mm_archive;
class mm_file_system;

struct c_particle_definition
{
    mm_string name; // File name under "graphics/particles/".
    uint32_t index = 0;
    float spawn_magnitude = 1; // Particles per emit call at magnitude 0.6.
    float velocity_damping = 1;
    float wind_factor = 1; // Per-tick blend factor from the particle's velocity to the wind's.
    mm_vec3 velocity_base = {0, 1, 0};
    mm_vec3 velocity_variation;
    mm_vec3 velocity_acceleration;
    float scale_start = 0;
    float scale_end = 1;
    mm_color8 color_start = {255, 255, 255, 255};
    mm_color8 color_end = {255, 255, 255, 255};
    mm_color8 color_variation; // The alpha is a variation shared by all three channels.
    float lifetime = 1;        // seconds
    float lifetime_variation = 0;
    bool is_dissolve = true;
    bool is_strip = false; // its particles form ribbons
    bool is_fire = false;
    float strip_threshold = 1; // Length of one ribbon segment.

    void load(mm_file_system& files); // Keeps the defaults if the file cannot be read.
    void serialize(mm_archive& archive);
};
