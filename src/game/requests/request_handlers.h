// The request handlers. The request table has already checked that the sender has joined and has the right.
//
// To add a handler, define its handle_request overload in a topic file and change its row in request_table.cpp.
#pragma once

#include "game/session.h"
#include "network/requests/request.h"

struct mm_network_peer;

#define DECLARE_REQUEST_HANDLER(id, type)                                                                              \
    void handle_request(const c_session& session, mm_network_peer& sender, type& request);
CLIENT_TO_SERVER_REQUESTS(DECLARE_REQUEST_HANDLER)
#undef DECLARE_REQUEST_HANDLER
