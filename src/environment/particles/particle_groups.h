// Splashes where bodies and projectiles enter the water, the droplets that go with them, and the specks that float
// around the viewer. Only a viewer needs them: a dedicated server has the records, but no particles in them.
#pragma once

#include "foundation/containers/array.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/vector.h"

struct c_particle_splash
{
    mm_vec3d position;
    mm_vec3 velocity; // metres a tick, as everywhere here
    uint32_t ticks_left = 0;
};

struct c_particle_droplet
{
    mm_vec3d position;
    mm_vec3 velocity;
    uint32_t ticks_left = 0;
};

using c_particle_droplets = mm_ring_queue<c_particle_droplet>; // oldest first

// One tick: those that have ended leave, the others move.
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
    // The handle is the caller's share. Once it lets go and the last particle has ended, the group is gone.
    mm_shared_ptr<c_particle_group> create_particle_group(const mm_vec3d& position, float magnitude);

    void update(); // once a tick

    mm_ring_queue<mm_shared_ptr<c_particle_group>> groups;

private:
    static constexpr double margin = 1; // metres, on each side of the particles
};

// Specks that drift in a cube, which is drawn again and again around the camera.
class c_particle_ambient_field
{
public:
    static constexpr float cell_size = 5; // metres, the side of the cube

    struct mote
    {
        mm_vec3d position; // 0 to 1
        mm_vec3 velocity;  // sides a tick
    };

    void initialise();
    void update(); // once a tick

    mm_array<mote> motes;
};
