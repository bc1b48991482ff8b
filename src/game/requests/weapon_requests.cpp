// Requests to fire projectiles, detonate bombs and start meteor showers.
#include "characters/character.h"
#include "environment/hazards/meteors.h"
#include "foundation/log.h"
#include "foundation/math/rigid_transform.h"
#include "game/requests/reach.h"
#include "game/requests/request_handlers.h"
#include "network/events/environment_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/world_requests.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

// Returns the speed at which a handheld weapon fires this type, in m/s, or 0 if only vehicles fire it.
static float get_handheld_speed(int32_t projectile_type)
{
    return projectile_type == projectile_spear    ? 80
           : projectile_type == projectile_pistol ? 650
           : projectile_type == projectile_rifle  ? 800
                                                  : 0;
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_spawn_projectile& request)
{
    constexpr float rounding = 1;                         // m/s
    constexpr ptrdiff_t max_projectiles_per_player = 256; // in flight; an automatic weapon has about 20
    if (!is_projectile_type(request.projectile_kind))
        return;
    c_projectile_launch launch = request;
    if (!sender.is_loopback)
    {
        // Only the server's own vehicle guns fire without a shooter, at a position in the world.
        launch.shooter_peer_id = sender.peer_id;
        if (!(vec3d_length(launch.offset) < max_request_distance)) // from the shooter
            return;
        const float speed = get_handheld_speed(launch.projectile_kind);
        if (speed == 0 || !(vec3_length(launch.velocity) < speed + rounding) ||
            launch.ammunition_kind != static_cast<int32_t>(e_ammunition::kinetic))
            return log_once("Player %u fires what no handheld weapon does; such shots are dropped.", sender.peer_id);
        if (std::ranges::count(session.scene.projectiles->projectiles, sender.peer_id, &c_projectile::owner) >=
            max_projectiles_per_player)
            return log_once("Player %u has too many projectiles in flight; further shots are dropped.", sender.peer_id);
    }
    // The requested velocity is relative to the shooter.
    if (const c_scene_object_character* const shooter = sender.character ? sender.character->get_character() : nullptr)
        launch.velocity += shooter->get_carrying_velocity();
    session.network.send_to_all<c_server_to_client_event_spawn_projectile>(
        launch.projectile_kind, launch.ammunition_kind, launch.offset, launch.velocity, launch.heading,
        launch.shooter_peer_id);
}

// Detonates the bombs of the sender's account, since each connection has another peer id.
void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_detonate_bomb&)
{
    constexpr int32_t ticks_between_bombs = 10;
    int32_t delay = 0;
    for (const c_pseudo_object* const object : session.scene.dynamics->live_objects)
    {
        if (object->type != e_dynamic_object_type::bomb || object->char_steam_id != sender.steam_id)
            continue;
        session.scene.explosions->trigger_bomb(object->id, delay, sender.peer_id);
        delay += ticks_between_bombs;
    }
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_meteor& request)
{
    const mm_vec3d target = limit_position(request.position);
    for (const c_env_meteor& meteor : plan_meteor_shower(target, request.magnitude))
        session.network.send_to_all<c_server_to_client_event_spawn_meteor>(meteor.pos, vec3_init_from_vec3d(meteor.vel),
                                                                           meteor.scale, meteor.tsunami_impact);
    session.scene.scripts->call_on_meteor(make_rigid_transform(target, {}), request.magnitude);
}
