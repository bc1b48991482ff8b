// One function for each request that isn't simply passed on. The sender has joined, and may ask for it.
#pragma once

#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "server/session.h"

struct mm_network_peer;

// ---- Chat and commands ----

void send_chat_message(const c_session& session, mm_network_peer& sender,
                       c_client_to_server_request_send_chat_message& request);

// ---- The state of the player ----

void notify_waiting_to_spawn(const c_session& session, mm_network_peer& sender,
                             c_client_to_server_request_notify_waiting_to_spawn& request);
void set_authoritative_transform(const c_session& session, mm_network_peer& sender,
                                 c_client_to_server_request_set_authoritative_transform& request);
void set_animation_state(const c_session& session, mm_network_peer& sender,
                         c_client_to_server_request_set_animation_state& request);
void set_sleep(const c_session& session, mm_network_peer& sender, c_client_to_server_request_set_sleep& request);
void set_net_stats(const c_session& session, mm_network_peer& sender,
                   c_client_to_server_request_set_net_stats& request);
void set_input(const c_session& session, mm_network_peer& sender, c_client_to_server_request_set_input& request);
void teleport(const c_session& session, mm_network_peer& sender, c_client_to_server_request_teleport& request);
void fast_travel(const c_session& session, mm_network_peer& sender, c_client_to_server_request_fast_travel& request);
void respawn_player(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_respawn_player& request);
void notify_dead(const c_session& session, mm_network_peer& sender, c_client_to_server_request_notify_dead& request);
void recover_character(const c_session& session, mm_network_peer& sender,
                       c_client_to_server_request_recover_character& request);
void sync_character_health(const c_session& session, mm_network_peer& sender,
                           c_client_to_server_request_sync_character_health& request);
void set_map_state(const c_session& session, mm_network_peer& sender,
                   c_client_to_server_request_set_map_state& request);
void ban_steam_id(const c_session& session, mm_network_peer& sender, c_client_to_server_request_ban_steam_id& request);
void set_master_data(const c_session& session, mm_network_peer& sender,
                     c_client_to_server_request_set_master_data& request);
void damage_player(const c_session& session, mm_network_peer& sender,
                   c_client_to_server_request_damage_player& request);

// ---- What he carries ----

void sync_item_slot(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_sync_item_slot& request);
void collect_dynamic_item(const c_session& session, mm_network_peer& sender,
                          c_client_to_server_request_collect_dynamic_item& request);
void discard_inventory_item(const c_session& session, mm_network_peer& sender,
                            c_client_to_server_request_discard_inventory_item& request);
void set_active_inventory_slot(const c_session& session, mm_network_peer& sender,
                               c_client_to_server_request_set_active_inventory_slot& request);
void on_use_inventory_equipment(const c_session& session, mm_network_peer& sender,
                                c_client_to_server_request_on_use_inventory_equipment& request);
void play_equipment_sfx(const c_session& session, mm_network_peer& sender,
                        c_client_to_server_request_play_equipment_sfx& request);

// ---- What players throw and place ----

void launch_flare(const c_session& session, mm_network_peer& sender, c_client_to_server_request_launch_flare& request);
void launch_glowstick(const c_session& session, mm_network_peer& sender,
                      c_client_to_server_request_launch_glowstick& request);
void spawn_coal(const c_session& session, mm_network_peer& sender, c_client_to_server_request_spawn_coal& request);
void place_bomb(const c_session& session, mm_network_peer& sender, c_client_to_server_request_place_bomb& request);

// ---- Drill rods ----

void weld_drill_rods(const c_session& session, mm_network_peer& sender,
                     c_client_to_server_request_weld_drill_rods& request);
void unweld_drill_rods(const c_session& session, mm_network_peer& sender,
                       c_client_to_server_request_unweld_drill_rods& request);

// ---- Voice ----

void send_voice_message(const c_session& session, mm_network_peer& sender,
                        c_client_to_server_request_send_voice_message& request);
void update_voice_state(const c_session& session, mm_network_peer& sender,
                        c_client_to_server_request_update_voice_state& request);

// ---- The world ----

void update_time_of_day(const c_session& session, mm_network_peer& sender,
                        c_client_to_server_request_update_time_of_day& request);
void set_time_of_day_percent(const c_session& session, mm_network_peer& sender,
                             c_client_to_server_request_set_time_of_day_percent& request);
void set_daylight_hours(const c_session& session, mm_network_peer& sender,
                        c_client_to_server_request_set_daylight_hours& request);
void set_weather_parameters(const c_session& session, mm_network_peer& sender,
                            c_client_to_server_request_set_weather_parameters& request);
void strike_lightning(const c_session& session, mm_network_peer& sender,
                      c_client_to_server_request_strike_lightning& request);
void spawn_rogue_wave(const c_session& session, mm_network_peer& sender,
                      c_client_to_server_request_spawn_rogue_wave& request);
void spawn_whirlpool(const c_session& session, mm_network_peer& sender,
                     c_client_to_server_request_spawn_whirlpool& request);
void spawn_tornado(const c_session& session, mm_network_peer& sender,
                   c_client_to_server_request_spawn_tornado& request);
void cancel_rogue_wave(const c_session& session, mm_network_peer& sender,
                       c_client_to_server_request_cancel_rogue_wave& request);
void extinguish_vehicle_body_fire(const c_session& session, mm_network_peer& sender,
                                  c_client_to_server_request_extinguish_vehicle_body_fire& request);
void clear_all_vehicles(const c_session& session, mm_network_peer& sender,
                        c_client_to_server_request_clear_all_vehicles& request);
void sync_creative_menu_settings(const c_session& session, mm_network_peer& sender,
                                 c_client_to_server_request_sync_creative_menu_settings& request);

// ---- Vehicles ----

void get_vehicle_data(const c_session& session, mm_network_peer& sender,
                      c_client_to_server_request_get_vehicle_data& request);
void get_vehicle_state(const c_session& session, mm_network_peer& sender,
                       c_client_to_server_request_get_vehicle_state& request);
void teleport_vehicle(const c_session& session, mm_network_peer& sender,
                      c_client_to_server_request_teleport_vehicle& request);

// ---- Research ----

void begin_research(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_begin_research& request);
