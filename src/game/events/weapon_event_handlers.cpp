// Events for projectiles, bombs, explosions and meteors.
#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "foundation/math/rigid_transform.h"
#include "game/events/event_handlers.h"
#include "game/game_logic.h"
#include "network/events/environment_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

void apply_event(const c_session& session, c_server_to_client_event_spawn_projectile& event)
{
    mm_vec3d position = event.offset;
    if (event.shooter_peer_id != c_projectile::no_owner)
    {
        const mm_network_peer_info* const shooter = session.network.find_player(event.shooter_peer_id);
        const c_pseudo_object* const character = shooter ? shooter->character : nullptr;
        // The local player's weapon has added its own projectile already.
        if (!character || !character->live || character->is_local_character)
            return;
        const c_scene_object_character& body = *character->get_character();
        position += body.get_position() + get_projectile_lead(body.velocity) + get_shooter_lead(session.scene, body);
    }
    session.scene.projectiles->add_projectile(event.projectile_kind, e_ammunition(event.ammunition_kind), position,
                                              event.velocity, event.heading, event.shooter_peer_id);
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_impact& event)
{
    c_projectile_impact* const impact =
        session.scene.projectiles->add_impact(event.impact_kind, e_ammunition(event.value), nullptr, event.position,
                                              event.vector_a, event.vector_b, event.impact_value);
    if (impact && event.vehicle_id != 0)
        impact->attacker = find_attacker(session.scene, session.network, event.vehicle_id);
}

void apply_event(const c_session& session, c_server_to_client_event_detonate_bomb& event)
{
    c_pseudo_object* const bomb = session.scene.dynamics->find_object(event.object_id);
    if (!bomb)
        return;
    const mm_vec3 up = vec3_init_from_vec3d(bomb->transform.columns[1].xyz);
    c_projectile_impact* const impact = session.scene.projectiles->add_impact(
        projectile_battle_cannon, e_ammunition::high_explosive, nullptr, bomb->get_position(), up, -up, 1);
    if (bomb->char_steam_id != UINT64_MAX)
        impact->attacker.account = bomb->char_steam_id;
    bomb->mark_for_removal();
}

void apply_event(const c_session& session, c_server_to_client_event_detonate_grenade& event)
{
    c_pseudo_object* const grenade = session.scene.dynamics->find_object(event.object_id);
    if (!grenade)
        return;
    session.scene.projectiles
        ->add_impact(projectile_battle_cannon, e_ammunition::fragmentation, nullptr, grenade->get_position(),
                     {0, -1, 0}, {}, 0.75f)
        ->attacker.account = grenade->creator_account;
    grenade->mark_for_removal();
}

static void start_explosion(c_scene& scene, const mm_vec3d& position, float magnitude, float intensity,
                            const c_attacker& attacker = {})
{
    scene.explosions->queue_explosion_record(position, magnitude, intensity, attacker);
    scene.env_data->blast_markers.push_back({position, get_blast_marker_radius(magnitude)});
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_explosion& event)
{
    start_explosion(session.scene, event.position, event.magnitude, event.factor,
                    event.vehicle_id != 0 ? find_attacker(session.scene, session.network, event.vehicle_id)
                                          : c_attacker());
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_meteor& event)
{
    session.scene.env_data->meteors.push_back(
        {{event.position, vec3d_init_from_vec3(event.velocity), event.magnitude, event.is_main}});
}

// Every machine starts the same wave from the same impact, so nothing more is sent.
static void start_impact_tsunami(c_scene& scene, const mm_vec3d& position)
{
    constexpr float strength = 0.5f, min_wave_factor = 0.13f;
    constexpr uint32_t head_start_ticks = 30;
    c_scene_ocean& ocean = *scene.ocean;
    const float wave_factor = ocean.get_wave_factor(position);
    if (!(wave_factor > min_wave_factor) || !ocean.start_tsunami(e_tsunami_type::tsunami, position, strength))
        return;
    ocean.tsunami.magnitude = strength;
    ocean.tsunami.scale = wave_factor;
    ocean.tsunami.base_time -= head_start_ticks;
    scene.scripts->call_on_tsunami(make_rigid_transform(position, {}), strength);
}

void apply_event(const c_session& session, c_server_to_client_event_meteor_impact& event)
{
    constexpr uint32_t big_splash = 36; // particle definition
    c_scene& scene = session.scene;
    const float size = event.magnitude;
    if (!event.large)
    {
        start_explosion(scene, event.position, size, 1);
        scene.particles->add_light_flash(event.position, mm_vec3{10, 6, 1.5f} * size, 10 * size, 60);
        return;
    }
    start_explosion(scene, event.position, 3 * size, 1);
    scene.particles->add_light_flash(event.position, mm_vec3{500, 300, 75} * size, 100 * size, 300);
    const float distance = static_cast<float>(vec3d_distance(session.logic.camera_position, event.position));
    session.logic.camera_shake = 2 * (1 - inverse_lerp_clamped(distance, 20 * size, 200 * size));
    if (event.position.y >= scene.ocean->get_surface_height(event.position) + 3)
        return;
    scene.particles->emit_once(big_splash, {.position = event.position, .extents = {100, 0, 100}, .size = 200}, 100);
    start_impact_tsunami(scene, event.position);
}
