#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/sky/scene_lightning.h"
#include "environment/weather/scene_weather.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "server/application_state_game.h"
#include "server/events/event_handlers.h"

void apply_event(const c_session& session, c_server_to_client_event_spawn_rogue_wave& event)
{
    if (g_is_server)
        return; // it has gone on since
    c_ocean_tsunami& wave = session.application.scene->ocean->tsunami;
    wave.origin = event.origin;
    wave.lifetime = event.lifetime;
    wave.state = static_cast<e_tsunami_state>(std::min(event.state, 2u));
    wave.magnitude = event.magnitude;
    wave.scale = event.scale;
    wave.base_time = event.base_time;
    wave.type = event.type == 1 ? e_tsunami_type::whirlpool : e_tsunami_type::tsunami;
}

static double find_ground(mm_physics_scene& physics, double x, double z)
{
    mm_ring_queue<mm_raycast_hit> hits;
    physics.raycast_all({{x, 3000, z}, {x, 0, z}}, hits, 127, 255);
    for (const mm_raycast_hit& hit : hits)
    {
        const c_physics_user_record* const owner = hit.object ? hit.object->get_owner() : nullptr;
        if (!owner || owner->kind == e_physics_user::none)
            return hit.point.y;
    }
    return 0;
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_tornado& event)
{
    const c_scene& scene = *session.application.scene;
    const mm_vec3d& place = event.position;
    scene.weather->spawn_tornado(place.x, find_ground(*scene.physics, place.x, place.z), place.z);
}

void apply_event(const c_session& session, c_server_to_client_event_despawn_tornado&)
{
    session.application.scene->weather->despawn_tornadoes();
}

void apply_event(const c_session& session, c_server_to_client_event_strike_lightning& event)
{
    session.application.scene->lightning->strike(event.position);
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_chaff& event)
{
    session.application.scene->env_data->radar_returns.push_back({event.position, event.value});
}

void apply_event(const c_session& session, c_server_to_client_event_clear_radiation&)
{
    session.application.scene->env_data->fallout_spots.clear();
}
