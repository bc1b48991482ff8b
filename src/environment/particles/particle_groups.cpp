#include "environment/particles/particle_groups.h"

#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "platform/role.h"

#include "foundation/math/values.h"
#include <cmath>

static constexpr uint32_t max_splash_particles = 128;
static constexpr uint32_t max_droplets = 1024;

// ---- Droplets ----

void update_droplets(c_particle_droplets& droplets)
{
    while (!droplets.empty() && droplets.front().ticks_left == 0)
        droplets.pop_front();
    for (c_particle_droplet& droplet : droplets)
    {
        droplet.position += vec3d_init_from_vec3(droplet.velocity);
        droplet.ticks_left -= droplet.ticks_left > 0;
    }
}

// Returns the wanted count, limited to the remaining capacity.
static uint32_t get_droplet_count(const c_particle_droplets& droplets, float wanted)
{
    if (g_is_dedicated_server)
        return 0;
    return min(truncate_to_u32(clamped(wanted, 0.0f, float(max_droplets))),
               max_droplets - min(droplets.size(), max_droplets));
}

void emit_droplet_box(c_particle_droplets& droplets, float magnitude, const mm_vec3d& position, const mm_vec3& velocity,
                      const mm_vec3& extents)
{
    for (uint32_t i = get_droplet_count(droplets, magnitude * 5); i > 0; --i)
    {
        const mm_vec3d from = position + vec3d_init_from_vec3(extents * random_vec3(0.5f));
        const mm_vec3 own_velocity = velocity + random_vec3(0.004f);
        droplets.push_back({from, own_velocity, random_range_u16(15, 30)});
    }
}

static void add_rising_droplet(c_particle_droplets& droplets, const mm_vec3d& position, float radius)
{
    const mm_vec3d from = position + vec3d_init_from_vec3(random_vec3(radius));
    const mm_vec3 velocity = random_vec3(0.004f) + mm_vec3{0, 0.004f, 0};
    droplets.push_back({from, velocity, random_range_u16(120, 240)});
}

void c_particle_group::emit_particle_burst(float magnitude, float radius, const mm_vec3d& position)
{
    for (uint32_t i = get_droplet_count(droplets, min(magnitude, 10.0f) * 2); i > 0; --i)
        add_rising_droplet(droplets, position, radius);
}

void c_particle_group::emit_particle_line(float magnitude, const mm_vec3d& from, const mm_vec3d& to, float radius)
{
    const float length = static_cast<float>(vec3d_distance(from, to));
    for (uint32_t i = get_droplet_count(droplets, 10 * length * max(1.0f, magnitude)); i > 0; --i)
        add_rising_droplet(droplets, lerp(from, to, random_range_f32(0, 1)), radius);
}

// ---- Groups ----

mm_shared_ptr<c_particle_group> c_particle_group_list::create_particle_group(const mm_vec3d& position, float magnitude)
{
    const mm_shared_ptr<c_particle_group> group = groups.emplace_back(new c_particle_group);
    group->bounds_min = position - mm_vec3d{margin, margin, margin};
    group->bounds_max = position + mm_vec3d{margin, margin, margin};
    const float wanted = g_is_dedicated_server ? 0 : clamped(magnitude, 0.0f, 10.0f) * 20;
    for (uint32_t i = min(truncate_to_u32(wanted), max_splash_particles); i > 0; --i)
    {
        const float angle = random_range_f32(0, 2 * pi);
        const float outwards = 0.005f * (random_range_f32(0, magnitude) + 1);
        const float up = 0.02f * (random_range_f32(0, magnitude) + 1);
        const mm_vec3 velocity = {std::cos(angle) * outwards, up, std::sin(angle) * outwards};
        group->splash.push_back({position, velocity, random_range_u16(15, 30)});
    }
    return group;
}

static void update_group(c_particle_group& group, double margin)
{
    while (!group.splash.empty() && group.splash.front().ticks_left == 0)
        group.splash.pop_front();
    for (c_particle_splash& drop : group.splash)
    {
        drop.position += vec3d_init_from_vec3(drop.velocity);
        drop.velocity *= 0.995f;
        drop.ticks_left -= drop.ticks_left > 0;
    }
    update_droplets(group.droplets);

    if (group.splash.empty() && group.droplets.empty())
        return;
    group.bounds_min = group.bounds_max =
        group.splash.empty() ? group.droplets.front().position : group.splash.front().position;
    const auto include = [&](const auto& particles)
    {
        for (const auto& particle : particles)
        {
            group.bounds_min = vec3d_min(group.bounds_min, particle.position);
            group.bounds_max = vec3d_max(group.bounds_max, particle.position);
        }
    };
    include(group.splash);
    include(group.droplets);
    group.bounds_min -= {margin, margin, margin};
    group.bounds_max += {margin, margin, margin};
}

void c_particle_group_list::update()
{
    for (uint32_t i = 0; i < groups.size();)
    {
        update_group(*groups[i], margin);
        if (groups[i].owner_count() <= 1 && groups[i]->splash.empty() && groups[i]->droplets.empty())
            groups.remove_at(i);
        else
            ++i;
    }
}

// ---- Motes ----

void c_particle_ambient_field::initialise()
{
    static constexpr float drift_speed = 0.0002f;
    if (g_is_dedicated_server)
        return;

    motes.resize(512);
    for (mote& speck : motes)
    {
        speck.position = vec3d_init_from_vec3(random_vec3(0.5f) + mm_vec3{0.5f, 0.5f, 0.5f});
        speck.velocity = random_vec3(drift_speed);
    }
}

void c_particle_ambient_field::update()
{
    if (g_is_dedicated_server)
        return;
    for (mote& speck : motes)
    {
        speck.position += vec3d_init_from_vec3(speck.velocity);
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            double& coordinate = speck.position[axis];
            coordinate += (coordinate < 0) - (coordinate > 1);
        }
    }
}
