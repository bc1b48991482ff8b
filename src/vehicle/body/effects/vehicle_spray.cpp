#include "vehicle/body/effects/vehicle_spray.h"

#include "foundation/math/random.h"
#include "foundation/math/values.h"

#include "foundation/math/values.h"

static const c_spray_source& pick(const std::vector<c_spray_source>& sources)
{
    return sources[static_cast<size_t>(mm_rand()) % sources.size()];
}

void c_spray_sources::clear()
{
    spray.clear();
    trail.clear();
    splash.clear();
}

// ---- Spray ----

// Creates a particle that moves with the hull and flies mostly sideways.
static c_spray_particle throw_flat(const c_spray_source& source, float speed)
{
    mm_vec3 velocity = source.direction * speed + source.velocity / ticks_per_second;
    velocity.y *= 0.2f;
    return {source.position, velocity, random_range_u16(10, 20)};
}

void c_spray_particle_system::add_spray(const c_spray_source& source)
{
    c_spray_particle& particle = particles.push_back(throw_flat(source, random_range_f32(0.04f, 0.2f)));
    particle.jitter_b = random_range_f32(-0.5f, 0.5f);
    particle.jitter_a = random_range_f32(-0.5f, 0.5f);
}

void c_spray_particle_system::add_trail(const c_spray_source& source)
{
    particles.push_back(throw_flat(source, random_range_f32(0.005f, 0.02f) * source.magnitude));
}

// Splash particles fly in a cone around the source's direction.
void c_spray_particle_system::add_splash(const c_spray_source& source)
{
    const float angle = random_range_f32(0, 2 * pi);
    const mm_vec3 outwards = vec3_normalized(vec3_cross(source.direction, {std::cos(angle), 0, -std::sin(angle)}));
    const mm_vec3 thrown = (outwards * random_range_f32(0.05f, 0.3f) + source.direction * 0.1f) * source.magnitude;
    const mm_vec3 carried = {source.velocity.x, 0, source.velocity.z};
    particles.push_back({source.position, (thrown + carried) / ticks_per_second, random_range_u16(20, 40)});
}

void c_spray_particle_system::advance()
{
    while (!particles.empty() && particles.front().life == 0)
        particles.pop_front();
    for (c_spray_particle& particle : particles)
    {
        particle.position += vec3d_init_from_vec3(particle.velocity);
        particle.velocity *= 0.995f;
        particle.life -= particle.life > 0;
    }
}

void c_spray_particle_system::update_animal_spray(float strength, const std::vector<mm_vec3d>& sources)
{
    advance();
    const uint32_t wanted = truncate_to_u32(static_cast<float>(sources.size()) * max(strength, 0.0f) / 200);
    for (uint32_t left = min(wanted, get_room() / 3); left > 0; --left)
        add_spray({.position = sources[static_cast<size_t>(mm_rand()) % sources.size()], .direction = {0, 10, 0}});
}

void c_spray_particle_system::update_body_spray(const c_spray_sources& sources, const mm_vec3& body_velocity)
{
    constexpr float calm_speed = 5; // m/s; below it there are only splashes
    constexpr float strongest_splash = 10;

    advance();
    const size_t excess_speed = truncate_to_u32(max(vec3_length(body_velocity) - calm_speed, 0.0f));
    for (size_t left = min<size_t>(sources.spray.size() * excess_speed / 200, get_room() / 3); left > 0; --left)
        add_spray(pick(sources.spray));
    for (size_t left = min<size_t>(sources.trail.size() * excess_speed / 40, get_room() / 2); left > 0; --left)
        add_trail(pick(sources.trail));
    for (const c_spray_source& source : sources.splash)
        for (uint32_t left = min(truncate_to_u32(min(source.magnitude, strongest_splash) * 2), get_room()); left > 0;
             --left)
            add_splash(source);
}

// ---- Foam ----

float c_wake_patch::get_half_size() const
{
    const float aged = static_cast<float>(age) / static_cast<float>(lifetime);
    return full_half_size * (age == 0 ? 0.2f : 0.5f + 0.5f * aged * aged);
}

void c_wake_patch_set::configure(float magnitude, uint32_t base_count)
{
    const float share = clamped(magnitude / max_magnitude, 0.0f, 1.0f);
    patches.assign(max(truncate_to_u32(static_cast<float>(base_count) * share), min_patches), {});
    scale = clamped(magnitude, min_magnitude, max_magnitude) / max_magnitude * 1.7f;
}

c_wake_patch c_wake_patch_set::make_patch(const c_spray_source& source, const mm_vec3& body_velocity) const
{
    constexpr float fast_speed = 25; // m/s; the patches keep growing beyond it
    constexpr float max_speed_factor = 25;

    const mm_vec3 offset = random_vec3(scale * 0.05f);
    const float speed = min(std::hypot(body_velocity.x, body_velocity.z) / fast_speed, max_speed_factor);
    const float size =
        random_range_f32(lerp(slow_size_min, fast_size_min, speed), lerp(slow_size_max, fast_size_max, speed));
    return {.lifetime = random_range_u16(35, 100),
            .position = source.position + mm_vec3d{offset.x, 0, offset.z},
            .velocity = body_velocity / ticks_per_second,
            .angle = random_range_f32(0, pi),
            .full_half_size = size * scale};
}

void c_wake_patch_set::update_body(const std::vector<c_spray_source>& sources, const mm_vec3& body_velocity)
{
    for (c_wake_patch& patch : patches)
    {
        if (patch.is_active())
        {
            ++patch.age;
            patch.position += vec3d_init_from_vec3(patch.velocity);
            patch.velocity *= 0.95f;
        }
        if (!patch.is_active() && !sources.empty())
            patch = make_patch(pick(sources), body_velocity);
    }
}

// An animal's foam is that of a body at rest.
void c_wake_patch_set::update_animal(const std::vector<mm_vec3d>& sources)
{
    std::vector<c_spray_source> resting;
    for (const mm_vec3d& position : sources)
        resting.push_back({position});
    update_body(resting, {});
}
