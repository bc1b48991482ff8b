// What each event of the server does to the game of who gets it: a client, or the server itself, whose own player gets
// the events that all get.
//
// A new handler is an overload of apply_event in its topic's file; declared here, it is called.
#pragma once

#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/session_events.h"
#include "server/session.h"

void apply_game_events(const c_session& session, const c_event_list& events);

// ---- Who is in the session: session_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_chat_message& event);
void apply_event(const c_session& session, c_server_to_client_event_player_connected& event);
void apply_event(const c_session& session, c_server_to_client_event_set_net_stats& event);
void apply_event(const c_session& session, c_server_to_client_event_spawn_player& event);
void apply_event(const c_session& session, c_server_to_client_event_notify_ready_to_spawn& event);
void apply_event(const c_session& session, c_server_to_client_event_set_sleep& event);
void apply_event(const c_session& session, c_server_to_client_event_update_peer_data& event);
void apply_event(const c_session& session, c_server_to_client_event_add_hud_notification& event);

// ---- What players can build: research_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_unlock_research& event);

// ---- Time, weather and settings: environment_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_set_time_of_day& event);
void apply_event(const c_session& session, c_server_to_client_event_set_game_date& event);
void apply_event(const c_session& session, c_server_to_client_event_set_time_of_day_stepping& event);
void apply_event(const c_session& session, c_server_to_client_event_set_weather_parameters& event);
void apply_event(const c_session& session, c_server_to_client_event_set_weather_stepping& event);
void apply_event(const c_session& session, c_server_to_client_event_set_wind_direction& event);
void apply_event(const c_session& session, c_server_to_client_event_set_wind_direction_stepping& event);
void apply_event(const c_session& session, c_server_to_client_event_set_daylight_hours& event);
void apply_event(const c_session& session, c_server_to_client_event_sync_creative_menu_settings& event);
