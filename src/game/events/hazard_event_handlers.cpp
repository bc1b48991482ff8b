#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "environment/sky/scene_lightning.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/random.h"
#include "game/events/event_handlers.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/object_events.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void apply_event(const c_session& session, c_server_to_client_event_spawn_rogue_wave& event)
{
    if (g_is_server)
        return; // the server's wave has advanced since the event was sent
    c_ocean_tsunami& wave = session.scene.ocean->tsunami;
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
    physics.raycast_all({{x, 3000, z}, {x, 0, z}}, hits);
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
    const c_scene& scene = session.scene;
    const mm_vec3d& place = event.position;
    scene.weather->spawn_tornado(place.x, find_ground(*scene.physics, place.x, place.z), place.z);
}

void apply_event(const c_session& session, c_server_to_client_event_despawn_tornado&)
{
    session.scene.weather->despawn_tornadoes();
}

void apply_event(const c_session& session, c_server_to_client_event_strike_lightning& event)
{
    session.scene.lightning->strike(event.position);
}

void apply_event(const c_session& session, c_server_to_client_event_extinguish_vehicle_body_fire& event)
{
    session.scene.local_vehicles->clear_fire(event.vehicle_id, event.body_id);
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_chaff& event)
{
    const c_scene& scene = session.scene;
    scene.env_data->radar_returns.push_back({event.position, event.value});
    c_particle_source source = {.position = event.position, .extents = {1, 1, 1}, .size = 2};
    source.axis_x = {1, 0, 0};
    source.axis_y = {0, 0, 1};
    source.axis_z = {0, 1, 0};
    scene.particles->emit_once(11, source, 1);
}

void apply_event(const c_session& session, c_server_to_client_event_clear_radiation&)
{
    session.scene.env_data->fallout_spots.clear();
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_emp& event)
{
    const c_scene& scene = session.scene;
    scene.particles->add_light_flash(event.position, {10, 11, 15}, event.outer_radius, 15);
    for (const auto& entry : scene.local_vehicles->entries)
    {
        if (entry->is_ready())
            entry->vehicle->apply_emp(event.position, event.duration, event.outer_radius, event.inner_radius);
    }
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        c_scene_object_character* const character = object->get_character();
        if (!character)
            continue;
        const double beyond_core = vec3d_distance(character->get_position(), event.position) - event.inner_radius;
        const double strength =
            1 - clamped(beyond_core / max(event.outer_radius - event.inner_radius, 0.001f), 0.0, 1.0);
        character->emp_ticks =
            static_cast<uint32_t>(clamped<double>(character->emp_ticks + strength * event.duration, 0, INT32_MAX));
    }
}

void apply_event(const c_session& session, c_server_to_client_event_launch_flare& event)
{
    c_particle_manager& particles = *session.scene.particles;
    particles.add_light_flash(event.position, {24, 22, 16}, 5, 5);

    const float velocity = vec3_length(event.velocity);
    const mm_vec3 direction = velocity > 0 ? event.velocity * (1 / velocity) : mm_vec3{1, 0, 0};
    c_particle_source smoke = {.position = event.position, .scale = 0.1f, .size = 0.5f};
    smoke.axis_x = {1, 0, 0};
    smoke.axis_y = direction;
    smoke.axis_z = {0, 0, 1};
    particles.emit_once(23, smoke, 1);

    const mm_shared_ptr<c_particle_spark_set> sparks = particles.add_spark_set();
    for (int i = 0; i < 10; ++i)
    {
        const float time = random_range_f32(0.1f, 0.2f);
        const float length_of_spark = random_range_f32(0.1f, 0.4f);
        const float speed = random_range_f32(10, 15);
        particles.add_spark(sparks, event.position, direction + random_vec3(0.2f), speed, length_of_spark, time);
    }
}

void apply_event(const c_session& session, c_server_to_client_event_pfx_play_once& event)
{
    const c_particle_source source = {.position = event.position, .extents = {1, 1, 1}, .scale = event.scale};
    session.scene.particles->emit_once(static_cast<uint32_t>(event.particle_kind), source, 10 * event.magnitude);
}
