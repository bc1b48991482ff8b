// The world as a whole: time, weather, hazards, and the session's rules.
#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "game_states/simulation_state.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scene/sky_state.h"
#include "scene/world_clock.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/creative_settings.h"
#include "server/requests/request_handlers.h"
#include "server/requests/request_table.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

// ---- Time ----

void update_time_of_day(const c_session& session, mm_network_peer& sender,
                        c_client_to_server_request_update_time_of_day&)
{
    const c_clock_time time = session.application.scene->clock->get_whole_minute();
    if (c_event_list* const events = sender.get_events())
        queue_event_set_time_of_day(*events, time.minutes, time.hours);
}

void set_time_of_day_percent(const c_session& session, mm_network_peer&,
                             c_client_to_server_request_set_time_of_day_percent& request)
{
    c_world_clock& clock = *session.application.scene->clock;
    clock.set_time_from_fraction(std::clamp(request.fraction, 0.0f, 1.0f));
    const c_clock_time time = clock.get_whole_minute();
    session.network.tell_all([&](c_event_list& events)
                             { queue_event_set_time_of_day(events, time.minutes, time.hours); });
}

void set_daylight_hours(const c_session& session, mm_network_peer&,
                        c_client_to_server_request_set_daylight_hours& request)
{
    limit_day(request.day_night_length, request.sunrise, request.sunset);
    session.network.tell_all(
        [&](c_event_list& events)
        { queue_event_set_daylight_hours(events, request.sunrise, request.sunset, request.day_night_length); });
}

// ---- Weather and hazards ----

void set_weather_parameters(const c_session& session, mm_network_peer&,
                            c_client_to_server_request_set_weather_parameters& request)
{
    session.application.scene->weather->set_weather(request.fog, request.rain, request.wind, session.network);
}

void strike_lightning(const c_session& session, mm_network_peer&, c_client_to_server_request_strike_lightning&)
{
    session.application.scene->sky_state->lightning_countdown = 0; // in the next tick in which it is possible
}

// Each machine lets a hull's fire burn by itself. The first on which it has gone out ends it for all.
void extinguish_vehicle_body_fire(const c_session& session, mm_network_peer&,
                                  c_client_to_server_request_extinguish_vehicle_body_fire& request)
{
    session.application.scene->local_vehicles->clear_fire(request.vehicle_id, request.body_id);
    session.network.tell_all(
        [&](c_event_list& events)
        { queue_event_extinguish_vehicle_body_fire(events, request.vehicle_id, request.body_id); });
}

static mm_mat4d transform_at(const mm_vec3d& position)
{
    mm_mat4d transform;
    mat4d_get_translation(transform) = position;
    return transform;
}

static void send_tsunami(const c_session& session)
{
    const c_ocean_tsunami& wave = session.application.scene->ocean->tsunami;
    session.network.tell_all(
        [&](c_event_list& events)
        {
            queue_event_spawn_rogue_wave(events, wave.origin, wave.lifetime, static_cast<uint32_t>(wave.state),
                                         wave.magnitude, wave.scale, wave.base_time, static_cast<int32_t>(wave.type));
        });
}

void spawn_rogue_wave(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_rogue_wave& request)
{
    const c_scene& scene = *session.application.scene;
    if (!scene.ocean->start_tsunami(e_tsunami_type::tsunami, request.position, request.magnitude))
        return;
    scene.scripts->call_on_tsunami(transform_at(request.position), scene.ocean->tsunami.scale);
    send_tsunami(session);
}

void spawn_whirlpool(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_whirlpool& request)
{
    const c_scene& scene = *session.application.scene;
    if (!scene.ocean->start_tsunami(e_tsunami_type::whirlpool, request.position, request.magnitude))
        return;
    scene.scripts->call_on_whirlpool(transform_at(request.position), scene.ocean->tsunami.scale);
    send_tsunami(session);
}

void cancel_rogue_wave(const c_session& session, mm_network_peer&, c_client_to_server_request_cancel_rogue_wave&)
{
    if (session.application.scene->ocean->cancel_tsunami())
        send_tsunami(session);
}

void spawn_tornado(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_tornado& request)
{
    session.application.scene->scripts->call_on_tornado(transform_at(request.position));
    session.network.tell_all([&](c_event_list& events)
                             { record_sender<c_server_to_client_event_spawn_tornado>()(events, request.position); });
}

// ---- Vehicles ----

// Those of addons stay.
void clear_all_vehicles(const c_session& session, mm_network_peer&, c_client_to_server_request_clear_all_vehicles&)
{
    const c_scene& scene = *session.application.scene;
    for (uint32_t i = 0, count = scene.vehicles->records.size(); i < count; ++i) // scripts may add some
    {
        c_vehicle_record& vehicle = *scene.vehicles->records[i];
        if (!vehicle.player_created || vehicle.remove_requested)
            continue;
        scene.scripts->call_on_vehicle_despawn(vehicle.id, c_playlist_script_host::no_peer);
        vehicle.request_removal();
    }
}

// ---- The rules ----

// Who may not change them has changed them for himself already: the answer puts his right again.
void sync_creative_menu_settings(const c_session& session, mm_network_peer& sender,
                                 c_client_to_server_request_sync_creative_menu_settings& request)
{
    const bool may_change = may_ask(sender, e_request_right::world);
    const c_creative_menu_settings settings = may_change ? request.settings : get_creative_menu_settings();
    session.network.tell_all([&](c_event_list& events) { queue_event_sync_creative_menu_settings(events, settings); });
}

// ---- Research ----

void begin_research(const c_session& session, mm_network_peer&, c_client_to_server_request_begin_research& request)
{
    session.application.simulation->game_logic.on_request_begin_research(session.network, request);
}
