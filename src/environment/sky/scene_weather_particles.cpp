#include "environment/sky/scene_weather_particles.h"

#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "platform/role.h"

#include <cmath>

static constexpr float half_side = c_scene_weather_particles::cube_side / 2;

namespace
{

struct pool_kind
{
    uint32_t capacity;
    mm_vec3 slow, fast; // Velocity range in meters per tick.
    float wind_share;
};

constexpr pool_kind kinds[3] = {{4000, {-0.01f, -4.64f, -0.01f}, {0.01f, -8.83f, 0.01f}, 0.5f},
                                {16000, {-0.1f, 0, -0.1f}, {0.1f, -0.2f, 0.1f}, 0.5f},
                                {16000, {-0.02f, 0, -0.02f}, {0.02f, -0.01f, 0.02f}, 0.25f}};

template <class draw_function>
void fill(c_scene_weather_particles::pool& pool, const pool_kind& kind, draw_function draw)
{
    pool.particles.resize(kind.capacity);
    for (c_weather_particle& particle : pool.particles)
    {
        for (uint32_t axis = 0; axis < 3; ++axis)
            particle.position[axis] = draw(-half_side, half_side);
        for (uint32_t axis = 0; axis < 3; ++axis)
            particle.velocity[axis] = draw(kind.slow[axis], kind.fast[axis]);
    }
}

} // namespace

void c_scene_weather_particles::initialise(uint32_t& random_state)
{
    if (g_is_dedicated_server)
        return;
    const auto seeded = [&](float min, float max) { return random_lcg_range_f32(random_state, min, max); };
    fill(pools[0], kinds[0], seeded);
    fill(pools[1], kinds[1], seeded);
    fill(pools[2], kinds[2], random_range_f32);
}

void c_scene_weather_particles::update(const mm_vec3d& centre)
{
    if (g_is_dedicated_server)
        return;
    for (uint32_t i = 0; i < 3; ++i)
    {
        for (uint32_t n = 0; n < pools[i].active_count; ++n)
        {
            c_weather_particle& particle = pools[i].particles[n];
            particle.position += vec3d_init_from_vec3(particle.velocity + wind * kinds[i].wind_share);
        }
    }
    wrap(centre);

    for (burst_accumulator += burst_rate; burst_accumulator >= 60; burst_accumulator -= 60)
    {
        c_weather_particle_burst& burst = bursts.emplace_back();
        const float x = random_range_f32(-half_side, half_side), z = random_range_f32(-half_side, half_side);
        burst.origin = centre + mm_vec3d{x, 0, z};
        for (c_weather_particle_burst_particle& drop : burst.particles)
        {
            const float sideways = random_range_f32(-0.01f, 0.01f), up = random_range_f32(0.01f, 0.02f);
            drop.velocity = {sideways, up, random_range_f32(-0.01f, 0.01f)};
        }
    }
    for (uint32_t i = 0; i < bursts.size();)
    {
        bool is_alive = false;
        for (c_weather_particle_burst_particle& drop : bursts[i].particles)
        {
            if (drop.remaining_life == 0)
                continue;
            --drop.remaining_life;
            drop.position += vec3d_init_from_vec3(drop.velocity);
            drop.velocity.y -= 0.001f;
            is_alive = true;
        }
        if (is_alive)
            ++i;
        else
            bursts.remove_at(i);
    }
}

void c_scene_weather_particles::wrap(const mm_vec3d& centre)
{
    for (pool& pool : pools)
    {
        for (uint32_t n = 0; n < min(pool.active_count, pool.particles.size()); ++n)
        {
            mm_vec3d& position = pool.particles[n].position;
            for (uint32_t axis = 0; axis < 3; ++axis)
                position[axis] -= cube_side * std::round((position[axis] - centre[axis]) / cube_side);
        }
    }
}
