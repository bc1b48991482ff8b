#include "environment/particles/particle_effects.h"

#include "foundation/math/random.h"
#include "foundation/math/values.h"

static constexpr uint32_t max_fire_particles = 4096; // in one effect
static constexpr uint32_t max_flare_particles = 1024;

// ---- Shared helpers ----

template <class particle> static void remove_oldest_ended(mm_ring_queue<particle>& particles)
{
    while (!particles.empty() && particles.front().ticks_left == 0)
        particles.pop_front();
}

template <class particle> static uint32_t get_free_count(const mm_ring_queue<particle>& particles, uint32_t most)
{
    return most - min(particles.size(), most);
}

// Adds to the accumulator, then removes and returns its integer part.
static uint32_t take_births(float& accumulator, float added)
{
    const float total = max(accumulator + added, 0.0f);
    const uint32_t births = truncate_to_u32(total);
    accumulator = total - static_cast<float>(births);
    return births;
}

static float decayed(float intensity, float factor)
{
    static constexpr float least = 1e-6f; // Repeated multiplication alone never reaches 0.
    return intensity * factor < least ? 0 : intensity * factor;
}

static c_particle_fire& add_fire_particle(mm_ring_queue<c_particle_fire>& particles, const mm_vec3d& from,
                                          const mm_vec3& velocity, float spread, float velocity_spread,
                                          uint16_t life_base)
{
    c_particle_fire& particle = particles.emplace_back();
    particle.position = from + vec3d_init_from_vec3(random_vec3(spread));
    particle.velocity = velocity + random_vec3(velocity_spread);
    particle.ticks_left = particle.ticks_total = random_range_u16(life_base, static_cast<uint16_t>(2 * life_base));
    particle.random_a = random_range_f32(0, 1);
    particle.random_b = random_range_f32(0, 1);
    return particle;
}

// ---- Fire ----

void c_particle_effect_fire::emit(const mm_vec3d& from, const mm_vec3& velocity, float new_intensity, float spread,
                                  bool force_one, float size)
{
    position = from;
    intensity = new_intensity;
    // Only a thirtieth of the accumulator is emitted per tick, so a fire takes about a second to build up or die down.
    const float total = clamped(intensity, 0.0f, 1.0f) * 5 + spawn_accumulator;
    const uint32_t births = truncate_to_u32(total) / 30;
    spawn_accumulator = total - static_cast<float>(births);
    const uint32_t count = force_one ? 1 : min(births, get_free_count(particles, max_fire_particles));
    for (uint32_t i = 0; i < count; ++i)
    {
        feed = 1;
        add_fire_particle(particles, from, velocity, spread, 0.01f, life_base).size = size;
    }
}

void c_particle_effect_fire::update(const mm_vec3& wind)
{
    intensity = decayed(intensity, 0.95f);
    feed *= 0.95f;
    const float draught = max(1.0f, intensity * feed * 0.25f);
    remove_oldest_ended(particles);
    for (c_particle_fire& particle : particles)
    {
        particle.velocity.y += draught * 0.0005f;
        particle.position += vec3d_init_from_vec3(particle.velocity + wind * (draught * 0.25f));
        particle.heat *= 0.95f;
        particle.ticks_left -= particle.ticks_left > 0;
    }
}

// ---- Forest fire ----

void c_particle_effect_forest_fire::emit(const mm_vec3d& from, const mm_vec3& velocity, float new_intensity,
                                         float new_size_scale)
{
    position = from;
    intensity = new_intensity;
    size_scale = new_size_scale;
    const uint32_t births = take_births(spawn_accumulator, intensity * 0.5f);
    for (uint32_t i = min(births, get_free_count(particles, max_fire_particles)); i > 0; --i)
        add_fire_particle(particles, from, velocity, 0.1f, 0.05f, life_base);
}

void c_particle_effect_forest_fire::update(const mm_vec3& wind)
{
    const float cooling = 0.97f - (1 - intensity) * 0.05f;
    intensity = decayed(intensity, 0.9f);
    size_scale *= 0.9f;
    const float draught = max(1.0f, intensity * size_scale * 0.25f);
    remove_oldest_ended(particles);
    for (c_particle_fire& particle : particles)
    {
        particle.velocity.y += draught * 0.0015f;
        particle.position += vec3d_init_from_vec3((particle.velocity + wind * 0.25f) * draught);
        particle.heat *= cooling;
        particle.ticks_left -= particle.ticks_left > 0;
    }
}

// ---- Flare ----

void c_particle_effect_flare::emit(const mm_vec3d& from, mm_color8 color, bool makes_smoke, float new_intensity)
{
    position = from;
    is_smoke = makes_smoke;
    active = true;
    intensity = clamped(new_intensity, 0.0f, 1.0f);
    const mm_vec3 channels = mm_vec3{float(color.r), float(color.g), float(color.b)} / 255;
    for (uint32_t i = 0; i < 3; ++i)
    {
        smoke_color[i] = lerp(0.25f, 1.0f, 0.2f * channels[i]);
        light_color[i] = lerp(0.05f, 1.0f, channels[i]) * (is_smoke ? 50 : 400);
    }
    if (intensity <= 0)
        return;
    const uint32_t births = take_births(spawn_accumulator, intensity * 0.2f);
    for (uint32_t i = min(births, get_free_count(particles, max_flare_particles)); i > 0; --i)
    {
        c_particle_flare& particle = particles.emplace_back();
        particle.position = from + vec3d_init_from_vec3(random_vec3(0.1f));
        particle.velocity = random_vec3(0.03f) * (is_smoke ? 1 : 0.1f);
        particle.ticks_total = particle.ticks_left = random_range_u16(550, 570) / (is_smoke ? 1u : 5u);
        particle.size = intensity * (is_smoke ? 20 : 2);
        particle.random_a = random_range_f32(0, 1);
        particle.random_b = random_range_f32(0, 1);
    }
}

void c_particle_effect_flare::update(const mm_vec3& wind)
{
    static constexpr float fading_in = 0.3f; // Fraction of a particle's life.

    remove_oldest_ended(particles);
    light_color_smoothed += (light_color * random_range_f32(-1, 3) - light_color_smoothed) * 0.05f;
    light_radius_smoothed += ((is_smoke ? 70 : 500) - light_radius_smoothed) * 0.05f;
    for (c_particle_flare& particle : particles)
    {
        particle.velocity.y = min(particle.velocity.y + (is_smoke ? 0.02f : 0.01f), is_smoke ? 0.2f : 0.1f);
        particle.position += vec3d_init_from_vec3(particle.velocity + wind);
        const float age = 1 - static_cast<float>(particle.ticks_left) / static_cast<float>(particle.ticks_total);
        particle.fade_in = min(age / fading_in, 1.0f);
        particle.dissolve = lerp(0.25f, 1.0f, max(age - fading_in, 0.0f) / (1 - fading_in));
        particle.color = smoke_color * (1 - 0.5f * age);
        particle.ticks_left -= particle.ticks_left > 0;
    }
}
