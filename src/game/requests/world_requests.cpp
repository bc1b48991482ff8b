// Requests that affect the whole world: time, weather, hazards and game rules.
#include "network/requests/world_requests.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "game/characters/attachments.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "network/creative_rules.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "scene/sky_state.h"
#include "scene/streaming/lost_vehicles.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/world_clock.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

// ---- Time ----

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_update_time_of_day&)
{
    const c_clock_time time = session.scene.clock->get_whole_minute();
    if (c_event_list* const events = sender.get_events())
        send_record<c_server_to_client_event_set_time_of_day>(*events, time.minutes, time.hours);
}

void handle_request(const c_session& session, mm_network_peer&,
                    c_client_to_server_request_set_time_of_day_percent& request)
{
    c_world_clock& clock = *session.scene.clock;
    clock.set_time_from_fraction(std::clamp(request.fraction, 0.0f, 1.0f));
    const c_clock_time time = clock.get_whole_minute();
    session.network.send_to_all<c_server_to_client_event_set_time_of_day>(time.minutes, time.hours);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_set_daylight_hours& request)
{
    limit_day(request.day_night_length, request.sunrise, request.sunset);
    const c_game_mode_settings& rules = get_game_mode_settings();
    if (std::tie(request.day_night_length, request.sunrise, request.sunset) !=
        std::tie(rules.day_night_length, rules.sunrise, rules.sunset))
    {
        char changes[100];
        std::snprintf(changes, sizeof(changes), "day_night_length=\"%u\", sunrise=\"%.3f\", sunset=\"%.3f\"",
                      request.day_night_length, request.sunrise, request.sunset);
        log_action(sender, std::string("changed the rules: ") + changes);
    }
    session.network.send_to_all<c_server_to_client_event_set_daylight_hours>(request.sunrise, request.sunset,
                                                                             request.day_night_length);
}

// ---- Weather and hazards ----

void handle_request(const c_session& session, mm_network_peer&,
                    c_client_to_server_request_set_weather_parameters& request)
{
    session.scene.weather->set_weather(request.fog, request.rain, request.wind, session.network);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_strike_lightning&)
{
    session.scene.sky_state->lightning_countdown = 0; // strikes in the next tick that allows lightning
}

// Every machine simulates hull fires independently. The first to see a fire go out ends it for all.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_extinguish_vehicle_body_fire& request)
{
    if (!sender.is_loopback && !sender.find_loaded_vehicle(request.vehicle_id))
        return;
    session.scene.local_vehicles->clear_fire(request.vehicle_id, request.body_id);
    session.network.send_to_all<c_server_to_client_event_extinguish_vehicle_body_fire>(request.vehicle_id,
                                                                                       request.body_id);
}

static mm_mat4d transform_at(const mm_vec3d& position)
{
    mm_mat4d transform;
    mat4d_get_translation(transform) = position;
    return transform;
}

static void send_tsunami(const c_session& session)
{
    const c_ocean_tsunami& wave = session.scene.ocean->tsunami;
    session.network.send_to_all<c_server_to_client_event_spawn_rogue_wave>(
        wave.origin, wave.lifetime, static_cast<uint32_t>(wave.state), wave.magnitude, wave.scale, wave.base_time,
        static_cast<int32_t>(wave.type));
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_rogue_wave& request)
{
    const c_scene& scene = session.scene;
    if (!scene.ocean->start_tsunami(e_tsunami_type::tsunami, request.position, request.magnitude))
        return;
    scene.scripts->call_on_tsunami(transform_at(request.position), scene.ocean->tsunami.scale);
    send_tsunami(session);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_whirlpool& request)
{
    const c_scene& scene = session.scene;
    if (!scene.ocean->start_tsunami(e_tsunami_type::whirlpool, request.position, request.magnitude))
        return;
    scene.scripts->call_on_whirlpool(transform_at(request.position), scene.ocean->tsunami.scale);
    send_tsunami(session);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_cancel_rogue_wave&)
{
    if (session.scene.ocean->cancel_tsunami())
        send_tsunami(session);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_tornado& request)
{
    session.scene.scripts->call_on_tornado(transform_at(request.position));
    session.network.send_to_all<c_server_to_client_event_spawn_tornado>(request.position);
}

// ---- Vehicles ----

// Removes all player vehicles. Addon vehicles stay.
void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_clear_all_vehicles&)
{
    const c_scene& scene = session.scene;
    std::vector<const c_vehicle_record*> removed;
    // scripts may add vehicles during the loop
    for (uint32_t i = 0, count = scene.vehicles->records.size(); i < count; ++i)
    {
        c_vehicle_record& vehicle = *scene.vehicles->records[i];
        if (!vehicle.player_created || vehicle.remove_requested)
            continue;
        detach_characters_from_vehicle(session, vehicle.id);
        despawn_vehicle(session.scene, vehicle, c_playlist_script_host::no_peer);
        removed.push_back(&vehicle);
    }
    for (const std::string& vehicles :
         report_lost_vehicles(*scene.vehicles, session.network, {sender.name + " removed", sender.steam_id}, removed))
        log_action(sender, "used \"Clean All Vehicles\", which removed " + vehicles);
}

// ---- Game rules ----

// A client applies a change locally first, so a sender without the right is corrected with the server's values.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_sync_creative_menu_settings& request)
{
    const bool may_change = may_ask(sender, e_request_right::world);
    const c_creative_menu_settings settings = may_change ? request.settings : get_creative_menu_settings();
    if (const std::string changes = describe_rule_changes(settings); !changes.empty())
        log_action(sender, "changed the rules: " + changes);
    c_server_to_client_event_sync_creative_menu_settings event;
    event.settings = settings;
    session.network.send_to_all<c_server_to_client_event_sync_creative_menu_settings>(event);
}
