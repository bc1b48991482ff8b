// Base class of the requests that clients send to the server. Each topic's header declares its requests;
// request_list.h lists them all.
//
// Requests are untrusted. The sender is the connection that a request arrived on, whatever its fields say.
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
    int32_t wire_size = 0; // in bytes, including the type id; set only when read
};

#define REQUEST_ID(id, type)                                                                                           \
    struct type;                                                                                                       \
    template <> inline constexpr int32_t network_record_id<type> = id;
CLIENT_TO_SERVER_REQUESTS(REQUEST_ID)
#undef REQUEST_ID

template <class request> using request_record = network_record<c_client_to_server_request, request>;

// The local player's requests, queued from any thread for the next request message.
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
