// One function for each request that isn't simply passed on. The sender has joined, and may ask for it.
#pragma once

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

// ---- Research ----

void begin_research(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_begin_research& request);
