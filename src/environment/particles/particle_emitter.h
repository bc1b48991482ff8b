// An emitter: spawns and moves the particles of one definition.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

struct c_particle_definition;

struct c_particle
{
    mm_vec3d position;
    float size = 0;
    mm_vec3 velocity;   // meters a tick
    float life = 1;     // falls to 0
    float lifetime = 1; // seconds
    float random_a = 0; // 0 to 1, for the shaders
    float random_b = 0;
    mm_color8 color_start = {255, 255, 255, 255};
    mm_color8 color_end = {255, 255, 255, 255};
    bool chain_start = false; // Marks the first point of a ribbon.
    bool chain_end = false;
};

// Describes where particles are emitted. The definition's velocities are expressed in its axes.
struct c_particle_source
{
    mm_vec3d position;
    mm_vec3 velocity; // meters a second
    mm_vec3 extents;  // Size of the spawn box along the axes.
    float scale = 1;  // Scales the definition's velocity.
    mm_vec3 axis_x = {0, 0, 1};
    mm_vec3 axis_y = {0, 1, 0};
    mm_vec3 axis_z = {1, 0, 0};
    float size = 1;
};

class c_particle_emitter
{
public:
    explicit c_particle_emitter(const c_particle_definition& kind) : definition(kind) {}

    // Call once per tick while the source is active. A magnitude of 0 ends the current ribbon. Does nothing on the
    // dedicated server.
    void emit(const c_particle_source& source, float magnitude);
    void emit_single(const c_particle_source& source);

    void update(const mm_vec3& wind); // meters a tick

    const c_particle_definition& definition;
    mm_ring_queue<c_particle> particles; // oldest first
    mm_vec3d bounds_min, bounds_max;     // Bounds of the particles after the last update.

private:
    void emit_strip(const c_particle_source& source, float magnitude);
    c_particle& add_particle(const c_particle_source& source, const mm_vec3& own_velocity);

    float spawn_accumulator = 1; // Starts at 1 so that the first call emits a particle.
    uint32_t strip_run = 0;      // Calls since the ribbon last gained a point.
};

// Returns `base` with a random offset per channel, plus one shared offset whose range is the variation's alpha. The
// result is opaque.
mm_color8 vary_color(mm_color8 base, mm_color8 variation);
