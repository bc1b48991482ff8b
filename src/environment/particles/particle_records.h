// Sparks, flashes and glows: what the particle manager keeps besides emitters and effects.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

// A bright streak that flies straight on, from its position to `length` further.
struct c_particle_spark
{
    mm_vec3d position;
    mm_vec3 direction;
    mm_vec3 side;     // across it
    mm_vec3 binormal; // across both
    float speed = 0;  // metres a tick
    float length = 0;
    float time_left = 0; // seconds
};

struct c_particle_spark_set
{
    bool update(); // true when no sparks are left

    mm_ring_queue<c_particle_spark> sparks;
    mm_vec3d bounds_min, bounds_max;
    bool is_listed = false; // by the manager, which lets go of it whenever it's empty
};

// The light of an explosion or a shot. It fades with the ticks that are left.
struct c_particle_light_flash
{
    mm_vec3d position;
    mm_vec3d previous_position; // in the frame before
    mm_vec3 color = {1, 1, 1};  // may be above 1
    float radius = 10;
    uint32_t ticks_left = 60;
    uint32_t ticks_total = 60;
    bool minor = false; // drawn only where the player wants all lights
    bool expired = false;
};

// Of a jet engine or a rocket. Its owner moves it every tick, and it ends when the owner lets go.
struct c_particle_exhaust_glow
{
    mm_vec3d position;
    mm_vec3 axis;
    float size = 0;
};

struct c_particle_explosion_request
{
    mm_vec3d position;
    float magnitude = 0; // 0: only the pulse
    float emp_radius = 0;
    uint32_t emp_ticks = 0; // 0: no pulse
};
