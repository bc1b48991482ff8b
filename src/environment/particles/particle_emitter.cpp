#include "environment/particles/particle_emitter.h"

#include "environment/particles/particle_definition.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "platform/role.h"

mm_color8 vary_color(mm_color8 base, mm_color8 variation)
{
    const auto offset = [](uint8_t spread) { return spread ? mm_rand() % (2 * spread) - spread : 0; };
    const int32_t brightness = offset(variation.a);
    const auto vary = [&](uint8_t channel, uint8_t spread)
    { return static_cast<uint8_t>(clamped(channel + offset(spread) + brightness, 0, 255)); };
    return {vary(base.r, variation.r), vary(base.g, variation.g), vary(base.b, variation.b), 255};
}

static mm_vec3 to_world(const c_particle_source& source, const mm_vec3& v)
{
    return source.axis_x * v.x + source.axis_y * v.y + source.axis_z * v.z;
}

c_particle& c_particle_emitter::add_particle(const c_particle_source& source, const mm_vec3& own_velocity)
{
    static constexpr float shortest_life = 1 / ticks_per_second; // A zero lifetime would divide by zero.

    c_particle& particle = particles.emplace_back();
    const mm_vec3 moved = source.velocity / ticks_per_second;
    particle.velocity = moved + to_world(source, own_velocity) * source.scale;
    particle.position = source.position + vec3d_init_from_vec3(moved) +
                        vec3d_init_from_vec3(to_world(source, source.extents * random_vec3(0.5f)));
    particle.size = source.size;
    particle.lifetime =
        max(definition.lifetime + definition.lifetime_variation * random_range_f32(-1, 1), shortest_life);
    particle.random_a = random_range_f32(0, 1);
    particle.random_b = random_range_f32(0, 1);
    particle.color_start = vary_color(definition.color_start, definition.color_variation);
    particle.color_end = vary_color(definition.color_end, definition.color_variation);
    return particle;
}

void c_particle_emitter::emit(const c_particle_source& source, float magnitude)
{
    static constexpr float max_births = 4096; // The capacity of the draw buffers.

    if (g_is_dedicated_server)
        return;
    if (definition.is_strip)
        return emit_strip(source, magnitude);
    const float births = clamped(definition.spawn_magnitude * magnitude * 100 / ticks_per_second, 0.0f, max_births);
    spawn_accumulator = min(spawn_accumulator + births, max_births);
    if (particles.empty() && spawn_accumulator >= 1) // many emitters emit once, and a queue grows in large steps
        particles.set_capacity(static_cast<uint32_t>(spawn_accumulator));
    while (spawn_accumulator >= 1)
    {
        spawn_accumulator -= 1;
        const mm_vec3 direction = vec3_normalized(random_vec3(1));
        c_particle& particle = add_particle(source, definition.velocity_base + definition.velocity_variation *
                                                                                   direction * random_range_f32(0, 1));
        // Spread the particles as if they were emitted evenly during the tick.
        if (births > 0)
            particle.position += vec3d_init_from_vec3(particle.velocity * (spawn_accumulator / births));
    }
}

// The newest point of a ribbon follows the source until it is far enough from the previous point.
void c_particle_emitter::emit_strip(const c_particle_source& source, float magnitude)
{
    static constexpr uint32_t longest_run = 16;

    if (!(magnitude > 0))
    {
        if (!particles.empty())
            particles.back().chain_end = true;
        return;
    }
    const mm_vec3 own_velocity = definition.velocity_base + definition.velocity_variation * random_vec3(1);
    ++strip_run;
    if (particles.size() >= 2 && strip_run < longest_run)
    {
        c_particle& head = particles.back();
        const c_particle& previous = particles[particles.size() - 2];
        if (!head.chain_end && !previous.chain_end &&
            vec3d_distance_squared(head.position, previous.position) <=
                definition.strip_threshold * definition.strip_threshold)
        {
            const mm_vec3 moved = source.velocity / ticks_per_second;
            head.position = source.position + vec3d_init_from_vec3(moved);
            head.velocity = moved + to_world(source, own_velocity) * source.scale;
            head.life = 1;
            return;
        }
    }
    strip_run = 0;
    const bool is_new_chain = particles.empty() || particles.back().chain_end;
    add_particle(source, own_velocity).chain_start = is_new_chain;
}

void c_particle_emitter::emit_single(const c_particle_source& source)
{
    if (!g_is_dedicated_server)
        add_particle(source, definition.velocity_base + definition.velocity_variation * random_vec3(1));
}

void c_particle_emitter::update(const mm_vec3& wind)
{
    while (!particles.empty() && particles.front().life <= 0)
        particles.pop_front();
    for (uint32_t i = 0; i < particles.size(); ++i)
    {
        c_particle& particle = particles[i];
        particle.position += vec3d_init_from_vec3(particle.velocity);
        particle.life = max(particle.life - 1 / (particle.lifetime * ticks_per_second), 0.0f);
        particle.velocity += (wind - particle.velocity) * definition.wind_factor + definition.velocity_acceleration;
        particle.velocity *= definition.velocity_damping;
        bounds_min = i ? vec3d_min(bounds_min, particle.position) : particle.position;
        bounds_max = i ? vec3d_max(bounds_max, particle.position) : particle.position;
    }
}
