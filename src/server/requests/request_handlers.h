// One function for each request that isn't simply passed on. The sender has joined, and may ask for it.
#pragma once

#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "server/session.h"

struct mm_network_peer;

// ---- Chat and commands ----

void send_chat_message(const c_session& session, mm_network_peer& sender,
                       c_client_to_server_request_send_chat_message& request);
