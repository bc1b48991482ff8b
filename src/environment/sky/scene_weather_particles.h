// Rain, snow and volcanic ash in a cube centered on the viewer. Particles wrap around at its faces.
#pragma once

#include "foundation/containers/array.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

struct c_weather_particle
{
    mm_vec3d position;
    mm_vec3 velocity; // Meters per tick, like all velocities in this file.
};

struct c_weather_particle_burst_particle
{
    uint8_t remaining_life = 20; // ticks
    mm_vec3d position;           // Relative to the burst's origin.
    mm_vec3 velocity;
};

// A splash of drops from one point.
struct c_weather_particle_burst
{
    c_weather_particle_burst_particle particles[16];
    mm_vec3d origin;
};

class c_scene_weather_particles
{
public:
    static constexpr double cube_side = 75; // meters

    struct pool
    {
        mm_array<c_weather_particle> particles;
        uint32_t active_count = 0; // Number of particles in use; set every tick.
    };

    void initialise(uint32_t& random_state);
    void update(const mm_vec3d& centre);
    void wrap(const mm_vec3d& centre); // Wraps every particle into the cube around `centre`.

    mm_vec3 wind = {-0.9f, 0, 0.4f};
    int32_t burst_rate = 0; // Bursts per 60 ticks.
    pool pools[3];          // 4000 raindrops, 16000 snowflakes and 16000 flakes of ash.
    mm_ring_queue<c_weather_particle_burst> bursts;

private:
    int32_t burst_accumulator = 0;
};
