// What each event of the server does to the game of who gets it: a client, or the server itself, whose own player gets
// the events that all get.
//
// A new handler is an overload of apply_event in its topic's file; declared here, it is called.
#pragma once

#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/events/tile_events.h"
#include "network/events/vehicle_events.h"
#include "server/session.h"

class c_pseudo_object;

void apply_game_events(const c_session& session, const c_event_list& events);
void show_inventory(const c_session& session, const c_pseudo_object& character); // when it's the own player's

// ---- Who is in the session: session_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_chat_message& event);
void apply_event(const c_session& session, c_server_to_client_event_player_connected& event);
void apply_event(const c_session& session, c_server_to_client_event_set_net_stats& event);
void apply_event(const c_session& session, c_server_to_client_event_spawn_player& event);
void apply_event(const c_session& session, c_server_to_client_event_notify_ready_to_spawn& event);
void apply_event(const c_session& session, c_server_to_client_event_set_sleep& event);
void apply_event(const c_session& session, c_server_to_client_event_update_peer_data& event);
void apply_event(const c_session& session, c_server_to_client_event_add_hud_notification& event);
void apply_event(const c_session& session, c_server_to_client_event_set_popup& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_popup& event);
void apply_event(const c_session& session, c_server_to_client_event_create_popup& event);

// ---- What players can build: research_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_set_unlocked_research& event);
void apply_event(const c_session& session, c_server_to_client_event_add_local_research& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_local_research& event);
void apply_event(const c_session& session, c_server_to_client_event_unlock_research& event);
void apply_event(const c_session& session, c_server_to_client_event_set_inventory& event);
void apply_event(const c_session& session, c_server_to_client_event_set_currency& event);
void apply_event(const c_session& session, c_server_to_client_event_update_workbench_inventory& event);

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

// ---- Hazards: hazard_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_spawn_rogue_wave& event);
void apply_event(const c_session& session, c_server_to_client_event_spawn_tornado& event);
void apply_event(const c_session& session, c_server_to_client_event_despawn_tornado& event);
void apply_event(const c_session& session, c_server_to_client_event_strike_lightning& event);
void apply_event(const c_session& session, c_server_to_client_event_extinguish_vehicle_body_fire& event);
void apply_event(const c_session& session, c_server_to_client_event_spawn_chaff& event);
void apply_event(const c_session& session, c_server_to_client_event_clear_radiation& event);
void apply_event(const c_session& session, c_server_to_client_event_spawn_explosion& event);
void apply_event(const c_session& session, c_server_to_client_event_spawn_emp& event);
void apply_event(const c_session& session, c_server_to_client_event_launch_flare& event);
void apply_event(const c_session& session, c_server_to_client_event_pfx_play_once& event);

// ---- The environment as it is when one joins: environment_state_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_load_tree_states& event);
void apply_event(const c_session& session, c_server_to_client_event_load_oil_spill_states& event);
void apply_event(const c_session& session, c_server_to_client_event_load_env_state& event);
void apply_event(const c_session& session, c_server_to_client_event_sync_mineral_deposit& event);

// ---- The map: map_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_add_map_vehicle& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_map_vehicle& event);
void apply_event(const c_session& session, c_server_to_client_event_update_map_vehicle& event);
void apply_event(const c_session& session, c_server_to_client_event_add_map_object& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_map_object& event);
void apply_event(const c_session& session, c_server_to_client_event_add_map_line& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_map_line& event);
void apply_event(const c_session& session, c_server_to_client_event_update_map_addon_zone& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_map_addon_zone& event);
void apply_event(const c_session& session, c_server_to_client_event_initialise_map_data& event);
void apply_event(const c_session& session, c_server_to_client_event_reveal_tile& event);
void apply_event(const c_session& session, c_server_to_client_event_clear_fow& event);
void apply_event(const c_session& session, c_server_to_client_event_purchase_island& event);

// ---- Players' characters: character_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_set_input& event);
void apply_event(const c_session& session, c_server_to_client_event_set_input_move& event);
void apply_event(const c_session& session, c_server_to_client_event_set_peer_transform& event);
void apply_event(const c_session& session, c_server_to_client_event_set_animation_state& event);
void apply_event(const c_session& session, c_server_to_client_event_set_parachute_open& event);
void apply_event(const c_session& session, c_server_to_client_event_set_master_data& event);
void apply_event(const c_session& session, c_server_to_client_event_teleport_player& event);
void apply_event(const c_session& session, c_server_to_client_event_teleport_dynamic_object& event);
void apply_event(const c_session& session, c_server_to_client_event_fast_travel& event);
void apply_event(const c_session& session, c_server_to_client_event_respawn_character& event);
void apply_event(const c_session& session, c_server_to_client_event_kill_character& event);
void apply_event(const c_session& session, c_server_to_client_event_recover_character& event);
void apply_event(const c_session& session, c_server_to_client_event_sync_character_health& event);
void apply_event(const c_session& session, c_server_to_client_event_set_character_data& event);
void apply_event(const c_session& session, c_server_to_client_event_set_inventory_item& event);
void apply_event(const c_session& session, c_server_to_client_event_set_active_inventory_slot& event);
void apply_event(const c_session& session, c_server_to_client_event_on_use_inventory_equipment& event);
void apply_event(const c_session& session, c_server_to_client_event_use_wardrobe& event);
void apply_event(const c_session& session, c_server_to_client_event_leave_wardrobe& event);

// ---- Things: object_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_add_object& event);
void apply_event(const c_session& session, c_server_to_client_event_update_object& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_object& event);
void apply_event(const c_session& session, c_server_to_client_event_sync_object_physics& event);
void apply_event(const c_session& session, c_server_to_client_event_set_dynamic_motion_state& event);
void apply_event(const c_session& session, c_server_to_client_event_set_flare_lit& event);
void apply_event(const c_session& session, c_server_to_client_event_set_fire_lit& event);
void apply_event(const c_session& session, c_server_to_client_event_set_fire_explode& event);
void apply_event(const c_session& session, c_server_to_client_event_sync_fire_magnitude& event);
void apply_event(const c_session& session, c_server_to_client_event_update_drill_rod_constraints& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_drill_rod_data& event);

// ---- Vehicles: vehicle_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_add_vehicle& event);
void apply_event(const c_session& session, c_server_to_client_event_remove_vehicle& event);
void apply_event(const c_session& session, c_server_to_client_event_set_initial_vehicle_state& event);
void apply_event(const c_session& session, c_server_to_client_event_delta_update_vehicle_state& event);
void apply_event(const c_session& session, c_server_to_client_event_sync_vehicle_physics& event);
void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_body_motion_state& event);
void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_tooltip& event);
void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_data& event);

// ---- Sounds: sound_event_handlers.cpp ----

void apply_event(const c_session& session, c_server_to_client_event_play_sfx& event);
void apply_event(const c_session& session, c_server_to_client_event_set_audio_mood& event);
