// Base class of the events that the server sends to clients. Each topic's header declares its events; event_list.h
// lists them all.
#pragma once

#include "network/events/event_list.h"
#include "network/record_list.h"
#include "network/wire_fields.h"

struct c_server_to_client_event
{
    explicit c_server_to_client_event(int32_t id) : type_id(id) {}
    virtual ~c_server_to_client_event() = default;

    virtual void serialize(mm_byte_stream& stream) = 0;

    const int32_t type_id;
    int32_t wire_size = 0; // in bytes, including the type id; set only when read
};

#define EVENT_ID(id, type)                                                                                             \
    struct type;                                                                                                       \
    template <> inline constexpr int32_t network_record_id<type> = id;
SERVER_TO_CLIENT_EVENTS(EVENT_ID)
#undef EVENT_ID

template <class event> using event_record = network_record<c_server_to_client_event, event>;

// The events of one peer's update, oldest first.
using c_event_list = record_list<c_server_to_client_event>;

// Builds an event from its fields in wire order, or copies a filled one.
template <class event, class... field> event make_event(const field&... fields)
{
    if constexpr (sizeof...(field) == 1 && (std::is_same_v<field, event> && ...))
        return event(fields...);
    else
    {
        event made;
        made.fields() = std::tie(fields...);
        return made;
    }
}

template <class event> std::unique_ptr<c_server_to_client_event> copy_event(const c_server_to_client_event& original)
{
    return std::unique_ptr<c_server_to_client_event>(new event(static_cast<const event&>(original)));
}

void serialize_event_list(c_event_list& list, mm_byte_stream& stream); // reading appends
inline void serialize_network_field(mm_byte_stream& stream, c_event_list& list)
{
    serialize_event_list(list, stream);
}

std::unique_ptr<c_server_to_client_event> create_event(uint32_t type_id); // empty for an unknown id
const char* get_event_name(uint32_t type_id);                             // as "chat_message"; "none" for an unknown id
