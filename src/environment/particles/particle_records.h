// The particle manager's records for sparks, light flashes, glows and queued explosions.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

// A bright streak of the given length that moves in a straight line.
struct c_particle_spark
{
    mm_vec3d position;
    mm_vec3 direction;
    mm_vec3 side;     // Perpendicular to `direction`.
    mm_vec3 binormal; // Perpendicular to both.
    float speed = 0;  // meters a tick
    float length = 0;
    float time_left = 0; // seconds
};

struct c_particle_spark_set
{
    bool update(); // true when no sparks are left

    mm_ring_queue<c_particle_spark> sparks;
    mm_vec3d bounds_min, bounds_max;
    bool is_listed = false; // Whether the manager lists it. Empty sets are dropped from the list.
};

// The light of an explosion or a shot. It fades as ticks_left runs out.
struct c_particle_light_flash
{
    mm_vec3d position;
    mm_vec3d previous_position; // Position in the previous frame.
    mm_vec3 color = {1, 1, 1};  // may be above 1
    float radius = 10;
    uint32_t ticks_left = 60;
    uint32_t ticks_total = 60;
    bool minor = false; // Drawn only at the highest light setting.
    bool expired = false;
};

// The glow of a jet engine or rocket. Its owner moves it every tick; it ends when the owner releases the handle.
struct c_particle_exhaust_glow
{
    mm_vec3d position;
    mm_vec3 axis;
    float size = 0;
};

struct c_particle_explosion_request
{
    mm_vec3d position;
    float magnitude = 0; // 0 for an EMP without an explosion.
    float emp_radius = 0;
    uint32_t emp_ticks = 0; // 0 for no EMP.
};
