#include "environment/hazards/meteors.h"

#include "environment/expiring_records.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"

mm_ring_queue<c_env_meteor> plan_meteor_shower(const mm_vec3d& target, float magnitude)
{
    constexpr float speed = 20; // meters per tick
    const float strength = clamped(magnitude, 0.0f, 1.0f);
    const float pitch = random_range_f32(pi / 10, pi / 5), yaw = random_range_f32(-pi, pi);
    const mm_vec3d direction = {std::cos(pitch) * std::sin(yaw), -std::sin(pitch), std::cos(pitch) * std::cos(yaw)};
    mm_ring_queue<c_env_meteor> shower;
    shower.push_back({target - direction * 30000, direction * speed, max(1.0f, 20 * strength), true});
    for (uint32_t i = truncate_to_u32(10 * strength); i > 0; --i)
    {
        const float z = random_range_f32(-1, 1), x = random_range_f32(-1, 1);
        const mm_vec3d aim = target + mm_vec3d{x, 0, z} * (500 * strength);
        const float distance = random_range_f32(20000, 20000 + 15000 * strength);
        const float size = max(1.0f, 20 * strength * random_range_f32(0.1f, 0.4f));
        shower.push_back({aim - direction * distance, direction * random_range_f32(speed - 1, speed), size, false});
    }
    return shower;
}

static void emit_meteor_trails(c_scene_meteor& meteor, c_particle_manager& particles)
{
    constexpr uint32_t exhaust_strip = 4, exhaust = 2; // particle definitions
    const c_particle_source source = {
        .position = meteor.pos, .extents = mm_vec3{1, 1, 1} * meteor.scale, .size = meteor.scale};
    particles.renew_emitter(meteor.smoke_trail, exhaust_strip);
    meteor.smoke_trail->emit(source, 1);
    particles.renew_emitter(meteor.smoke_puffs, exhaust);
    meteor.smoke_puffs->emit(source, 1);
}

mm_ring_queue<c_env_meteor> update_meteors(mm_ring_queue<c_scene_meteor>& meteors, mm_physics_scene& physics,
                                           const c_scene_ocean& ocean, c_particle_manager& particles)
{
    mm_ring_queue<c_env_meteor> impacts;
    const auto advance = [&](c_scene_meteor& meteor)
    {
        const mm_vec3d next = limit_position(meteor.pos + meteor.vel);
        mm_vec3d point;
        mm_physics_scene_object* object = nullptr;
        const bool hits_object = physics.raycast_closest({limit_position(meteor.pos), next}, point, object);
        if (hits_object || ocean.get_surface_height(meteor.pos) > meteor.pos.y)
        {
            impacts.push_back(meteor);
            return true;
        }
        if (meteor.tsunami_impact && !particles.particles_suppressed)
            emit_meteor_trails(meteor, particles);
        meteor.pos = next;
        return false;
    };
    remove_ended(meteors, advance);
    return impacts;
}
