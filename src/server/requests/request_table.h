// What the server does with each thing that a player's client asks of it.
//
// A new handler is a function in its topic's file, declared in request_handlers.h, and a row in request_table.cpp.
#pragma once

#include "network/requests/request.h"
#include "server/session.h"

struct c_network_message_client_to_server_request_spawn_vehicle;
struct mm_network_peer;

// The server's own player, through whom scripts act, may do anything.
enum class e_request_right : uint8_t
{
    anyone,        // who has joined
    own_character, // who has one; a request that names a character must name that one
    workbench,     // who is authorized, while the rules let players spawn vehicles (or reset them, for that request)
    world,         // what the menu of world settings offers: administrators, or everybody while it isn't locked
    server_only
};

struct c_request_row
{
    using function = void (*)(const c_session& session, mm_network_peer& sender, c_client_to_server_request& request);

    int32_t id = 0;
    e_request_right right = e_request_right::anyone;
    function handle = nullptr; // none: the part of the world that it concerns isn't there yet
    uint32_t (*get_character_id)(const c_client_to_server_request& request) = nullptr; // where the request names one
};

bool may_ask(const mm_network_peer& sender, e_request_right right);

const c_request_row* find_request_row(int32_t id); // null for an unknown id

void handle_client_request(const c_session& session, mm_network_peer& sender, const c_request_list& requests);
// A message of its own, for its size; but right and budget are those of a request.
void handle_spawn_vehicle(const c_session& session, mm_network_peer& sender,
                          const c_network_message_client_to_server_request_spawn_vehicle& message);
