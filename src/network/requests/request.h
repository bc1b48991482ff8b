// One thing that a player's client asks of the server. Each topic's header holds its requests and the functions that
// send them; request_list.h holds them all.
//
// All of it is outside input. The sender is the connection that a request came through, whatever its fields say.
#pragma once

#include "foundation/threads/locked_queue.h"
#include "network/record_list.h"
#include "network/requests/request_list.h"
#include "network/wire_fields.h"

struct c_client_to_server_request
{
    explicit c_client_to_server_request(int32_t id) : type_id(id) {}
    virtual ~c_client_to_server_request() = default;

    virtual void serialize(mm_byte_stream& stream) = 0;

    const int32_t type_id;
    int32_t wire_size = 0; // bytes that it took, with its type id; only set on what was read
};

#define REQUEST_ID(id, type)                                                                                           \
    struct type;                                                                                                       \
    template <> inline constexpr int32_t network_record_id<type> = id;
CLIENT_TO_SERVER_REQUESTS(REQUEST_ID)
#undef REQUEST_ID

template <class request> using request_record = network_record<c_client_to_server_request, request>;

// What the own player asks, from whichever thread, until the next request message takes it along.
using c_request_queue = locked_queue<c_client_to_server_request>;

// The requests of one message, oldest first.
using c_request_list = record_list<c_client_to_server_request>;

void serialize_request_list(c_request_list& list, mm_byte_stream& stream); // reading appends
inline void serialize_network_field(mm_byte_stream& stream, c_request_list& list)
{
    serialize_request_list(list, stream);
}

std::unique_ptr<c_client_to_server_request> create_request(uint32_t type_id); // empty for an unknown id
const char* get_request_name(uint32_t type_id); // as "set_input"; "none" for an unknown id
