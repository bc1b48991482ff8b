// Lets out particles of one kind and moves them.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

struct c_particle_definition;

struct c_particle
{
    mm_vec3d position;
    float size = 0;
    mm_vec3 velocity;   // metres a tick
    float life = 1;     // falls to 0
    float lifetime = 1; // seconds
    float random_a = 0; // 0 to 1, for the shaders
    float random_b = 0;
    mm_color8 color_start = {255, 255, 255, 255};
    mm_color8 color_end = {255, 255, 255, 255};
    bool chain_start = false; // of a ribbon
    bool chain_end = false;
};

// What lets out the particles. Its axes are the frame in which their definition gives velocities.
struct c_particle_source
{
    mm_vec3d position;
    mm_vec3 velocity; // metres a second
    mm_vec3 extents;  // of the box that they come from, along the axes
    float scale = 1;  // of their own velocity
    mm_vec3 axis_x = {0, 0, 1};
    mm_vec3 axis_y = {0, 1, 0};
    mm_vec3 axis_z = {1, 0, 0};
    float size = 1;
};

class c_particle_emitter
{
public:
    explicit c_particle_emitter(const c_particle_definition& kind) : definition(kind) {}

    // Once a tick while the source is active. Strips are closed by a magnitude of 0. On a dedicated server, where
    // nobody sees them, there are no particles.
    void emit(const c_particle_source& source, float magnitude);
    void emit_single(const c_particle_source& source);

    void update(const mm_vec3& wind); // metres a tick

    const c_particle_definition& definition;
    mm_ring_queue<c_particle> particles; // oldest first
    mm_vec3d bounds_min, bounds_max;     // of their positions after the last update

private:
    void emit_strip(const c_particle_source& source, float magnitude);
    c_particle& add_particle(const c_particle_source& source, const mm_vec3& own_velocity);

    float spawn_accumulator = 1; // so that the first call lets out at least one
    uint32_t strip_run = 0;      // calls since the ribbon got its newest point
};

// The base with a random offset for each channel and one, the variation's alpha, for all three. Opaque.
mm_color8 vary_color(mm_color8 base, mm_color8 variation);
