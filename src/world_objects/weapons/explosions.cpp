#include "world_objects/weapons/explosions.h"

#include "environment/expiring_records.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "tiles/tree_manager.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/impact_damage.h"
#include "world_objects/weapons/projectiles.h"

// ---- Pressure waves ----

void c_scene_explosions::queue_explosion_record(const mm_vec3d& position, float magnitude, float base_intensity,
                                                const c_attacker& attacker)
{
    const std::string variant = std::to_string(mm_rand() % 3 + 1);
    c_explosion_record& record = records.emplace_back();
    record.position = limit_position(position);
    record.magnitude = clamped(magnitude, 0.0f, c_explosion_record::max_magnitude);
    record.base_intensity = base_intensity;
    record.attacker = attacker;
    record.close_sound = mm_string("audio/fx2/tidewright_explosion_large_close_0" + variant + ".ogg");
    record.distant_sound = mm_string("audio/fx2/tidewright_explosion_large_distant_0" + variant + ".ogg");
}

static constexpr float seconds_per_tick = 0.01666f;

bool push_body_in_shell(mm_physics_scene& physics, mm_physics_scene_object& body, const c_explosion_record& explosion,
                        float inner_squared, float outer_squared)
{
    const mm_vec3 offset = vec3_init_from_vec3d(mat4d_get_translation(body.transform) - explosion.position);
    const float distance_squared = vec3_length_squared(offset);
    if (!(distance_squared > inner_squared && distance_squared < outer_squared))
        return false;
    const mm_vec3 direction = vec3_normalized(offset);
    // What flies along with the front is pushed only once.
    const float travel = vec3_dot(body.linear_velocity, direction) * seconds_per_tick;
    if (inner_squared > 0 && travel > 0 && std::sqrt(distance_squared) - travel < std::sqrt(inner_squared))
        return false;
    const float strength = min(explosion.magnitude / explosion.radius * 500000, body.mass * max_force_per_kg);
    physics.set_impulse(&body, direction * strength, {}, true);
    return true;
}

static void start_explosion_wave(const c_explosion_record& wave, c_scene& scene)
{
    scene.projectiles
        ->add_impact(projectile_bertha_cannon, e_ammunition::high_explosive, nullptr, wave.position, {0, -1, 0}, {},
                     wave.magnitude * 3)
        ->attacker = wave.attacker;
    scene.particles->add_light_flash(wave.position, {2400, 2200, 1600}, wave.magnitude * 250, 10);
    scene.particles->add_light_flash(wave.position, {2400, 1400, 400}, wave.magnitude * 50, 30);
}

static void stoke_fires_within(const c_explosion_record& wave, c_scene_emitter_registry& registry)
{
    for (const mm_shared_ptr<c_scene_fire_source>& fire : registry.fire_sources)
    {
        if (!(vec3d_distance_squared(fire->position, wave.position) < wave.radius * wave.radius))
            continue;
        fire->is_lit = true;
        fire->ignition = 1;
        fire->magnitude += random_range_f32(0.4f, 0.6f);
    }
}

void c_scene_explosions::update_explosions(c_scene& scene, mm_network_api& network)
{
    constexpr float speed_of_sound = 343;
    const auto advance = [&](c_explosion_record& wave)
    {
        if (wave.countdown == c_explosion_record::lifetime)
            start_explosion_wave(wave, scene);
        wave.age += seconds_per_tick;
        wave.radius = wave.age * speed_of_sound;
        wave.intensity = (1 - clamped(wave.radius / (wave.magnitude * 250), 0.0f, 1.0f)) * wave.base_intensity;

        const float inner = max(wave.radius - seconds_per_tick * speed_of_sound, 0.0f);
        for (const c_pseudo_object* const object : scene.dynamics->live_objects)
        {
            if (mm_physics_scene_object* const body = object->live->get_body())
                push_body_in_shell(*scene.physics, *body, wave, inner * inner, wave.radius * wave.radius);
        }
        if (wave.radius < wave.magnitude * 20)
        {
            if (scene.trees->on_explosion(scene, wave.position, wave.radius, wave.magnitude))
                log_forest_fire(scene, network, wave.attacker, wave.position);
            stoke_fires_within(wave, *scene.env_data);
        }
        scene.wildlife->add_disturbance(wave.position, wave.radius);
        return wave.countdown-- == 0;
    };
    remove_ended(records, advance);
}

// ---- Bombs ----

void c_scene_explosions::trigger_bomb(uint32_t object_id, int32_t ticks, uint16_t peer_id)
{
    for (c_pending_detonation& pending : pending_detonations)
    {
        if (pending.object_id == object_id)
        {
            pending = {object_id, min(pending.ticks, ticks), peer_id};
            return;
        }
    }
    pending_detonations.push_back({object_id, ticks, peer_id});
}

void c_scene_explosions::update_pending_detonations(c_scene& scene, mm_network_api& network)
{
    const auto count_down = [&](c_pending_detonation& pending)
    {
        if (pending.ticks-- > 0)
            return false;
        const c_pseudo_object* const bomb = scene.dynamics->find_object(pending.object_id);
        if (bomb && !bomb->is_marked_for_removal())
            network.send_to_all<c_server_to_client_event_detonate_bomb>(bomb->id,
                                                                        static_cast<int16_t>(pending.peer_id));
        return true;
    };
    remove_ended(pending_detonations, count_down);
}

// ---- Impacts ----

// Fragments have a generator of their own, so that machines that see the same impacts throw the same fragments.
void c_scene_explosions::throw_fragments(c_scene& scene, const c_projectile_impact& impact, const mm_vec3d& origin,
                                         int32_t type, uint32_t count)
{
    constexpr float speed = 800;
    const auto draw = [&]
    {
        fragment_random_state = fragment_random_state * 1103515245 + 12345;
        return static_cast<float>(fragment_random_state >> 16 & 0x7FFF) / 32767 * 2 - 1;
    };
    for (uint32_t i = 0; i < count; ++i)
    {
        const float z = draw(), y = draw(), x = draw();
        const mm_vec3 direction = vec3_normalized(impact.direction * 0.5f + mm_vec3{x, y, z});
        scene.projectiles
            ->add_projectile(type, e_ammunition::kinetic, origin, direction * speed, direction, c_projectile::no_owner)
            ->attacker = impact.attacker;
    }
}

static void add_impact_feedback(c_scene_projectiles& projectiles, const c_projectile_impact& impact,
                                const mm_vec3d& origin)
{
    constexpr uint32_t bullet_sound = 129, first_shell_sound = 57, first_heavy_sound = 63;
    if (impact.type < projectile_spear)
        return;
    const float loudness = std::log(impact.damage + 1);
    if (impact.type < projectile_heavy_autocannon)
    {
        projectiles.explosion_feedback.push_back({origin, loudness * 500, impact.damage * 0.5f, bullet_sound});
        return;
    }
    const uint32_t first_sound = impact.type < projectile_artillery_cannon ? first_shell_sound : first_heavy_sound;
    projectiles.explosion_feedback.push_back(
        {origin, loudness * 1000, impact.damage, first_sound + static_cast<uint32_t>(mm_rand() % 3)});
}

static void show_impact(c_particle_manager& particles, const c_projectile_impact& impact, const mm_vec3d& origin,
                        bool is_under_water)
{
    // Particle definitions.
    constexpr uint32_t impact_smoke = 11, fireball = 18, smoke = 19, explosion_splash = 20, smoke_plume = 21,
                       fire_plume = 22, impact_splash = 28;
    constexpr mm_vec3 flash_color = {24, 22, 16};
    const float damage = impact.damage;
    const float smoke_share = is_under_water ? 0.25f : 1;
    if (impact.type < projectile_small_rocket)
    {
        const bool is_shell = impact.type >= projectile_machine_gun;
        const c_particle_source source = {.position = origin, .extents = mm_vec3{1, 1, 1} * (is_shell ? 1 : 0.05f)};
        const float magnitude = damage * (is_shell ? 6 : 2);
        particles.emit_once(impact_smoke, source, magnitude * smoke_share);
        if (is_under_water)
            particles.emit_once(impact_splash, source, magnitude);
        if (is_shell)
            particles.add_light_flash(origin, flash_color, damage * 40, 4);
        return;
    }
    const c_particle_source source = {.position = origin, .extents = {damage * 4, damage * 4, damage}};
    particles.emit_once(fireball, {.position = origin, .extents = source.extents, .size = 0.5f}, damage * smoke_share);
    if (is_under_water)
        particles.emit_once(explosion_splash, source, damage);
    if (!is_under_water && impact.type >= projectile_artillery_cannon)
        particles.emit_once(smoke, source, damage);
    if (!is_under_water && impact.type >= projectile_bertha_cannon)
    {
        particles.emit_once(smoke_plume, source, damage);
        particles.emit_once(fire_plume, source, damage);
    }
    particles.add_light_flash(origin, flash_color, damage * 200, 8);
}

mm_ring_queue<c_engulfed_vehicle> c_scene_explosions::process_explosions(c_scene& scene, mm_network_api& network)
{
    mm_ring_queue<c_engulfed_vehicle> engulfed_vehicles;
    if (g_is_server)
        update_pending_detonations(scene, network);
    for (const c_projectile_impact& impact : scene.projectiles->impacts)
    {
        // Shells explode just outside the surface, so that their fragments start in the open.
        const float set_back = impact.type >= projectile_machine_gun ? 0.2f : 0;
        const mm_vec3d origin = impact.point - vec3d_init_from_vec3(impact.direction * set_back);
        scene.env_data->add_influence_sphere(impact.damage * 500, origin);
        if (g_is_server)
        {
            apply_impact_hit(scene, network, impact);
            if (is_explosive_ammunition(impact.kind))
            {
                apply_blast_damage(scene, network, impact, engulfed_vehicles);
                scene.env_data->blast_markers.push_back({impact.point, get_blast_marker_radius(impact.damage)});
            }
        }
        const c_projectile_type_data& type = projectile_types[impact.type];
        if (impact.kind == e_ammunition::fragmentation)
            throw_fragments(scene, impact, origin, type.fragment_type, type.fragment_count);
        if (impact.type == projectile_bertha_cannon)
            throw_fragments(scene, impact, origin, projectile_medium_fragment,
                            clamped(truncate_to_u32(impact.damage * 5), 5u, 20u));
        add_impact_feedback(*scene.projectiles, impact, origin);
        scene.wildlife->add_disturbance(impact.point, impact.damage * 50);
        if (!g_is_dedicated_server)
            show_impact(*scene.particles, impact, origin,
                        scene.ocean->get_surface_height(impact.point) > impact.point.y);
    }
    scene.projectiles->impacts.clear();
    return engulfed_vehicles;
}
