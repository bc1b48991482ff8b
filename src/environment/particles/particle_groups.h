// Splashes and bubbles where bodies and projectiles enter the water, and the motes that float around the viewer. The
// dedicated server keeps the groups but spawns no particles.
#pragma once

#include "foundation/containers/array.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/vector.h"

struct c_particle_splash
{
    mm_vec3d position;
    mm_vec3 velocity; // Meters per tick, like all velocities in this file.
    uint32_t ticks_left = 0;
};

struct c_particle_droplet
{
    mm_vec3d position;
    mm_vec3 velocity;
    uint32_t ticks_left = 0;
};

using c_particle_droplets = mm_ring_queue<c_particle_droplet>; // oldest first

// Removes expired droplets and moves the rest by one tick.
void update_droplets(c_particle_droplets& droplets);

void emit_droplet_box(c_particle_droplets& droplets, float magnitude, const mm_vec3d& position, const mm_vec3& velocity,
                      const mm_vec3& extents);

// The splash of one entry into the water.
struct c_particle_group
{
    void emit_particle_burst(float magnitude, float radius, const mm_vec3d& position);
    void emit_particle_line(float magnitude, const mm_vec3d& from, const mm_vec3d& to, float radius);

    mm_ring_queue<c_particle_splash> splash;
    c_particle_droplets droplets;
    mm_vec3d bounds_min, bounds_max;
};

class c_particle_group_list
{
public:
    // Creates a splash. The group is removed once the caller has released the handle and its particles have expired.
    mm_shared_ptr<c_particle_group> create_particle_group(const mm_vec3d& position, float magnitude);

    void update(); // once a tick

    mm_ring_queue<mm_shared_ptr<c_particle_group>> groups;

private:
    static constexpr double margin = 1; // Bounds padding in meters.
};

// Motes drifting in a cube that is tiled around the camera.
class c_particle_ambient_field
{
public:
    static constexpr float cell_size = 5; // meters, the side of the cube

    struct mote
    {
        mm_vec3d position; // 0 to 1
        mm_vec3 velocity;  // Cube sides per tick.
    };

    void initialise();
    void update(); // once a tick

    mm_array<mote> motes;
};
