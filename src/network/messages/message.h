// Base class of the messages between server and client. One message list is one transport payload.
#pragma once

#include "network/messages/message_list.h"
#include "network/record_list.h"
#include "network/wire_fields.h"

struct c_network_message
{
    explicit c_network_message(int32_t id) : type_id(id) {}
    virtual ~c_network_message() = default;

    virtual void serialize(mm_byte_stream& stream) = 0;

    const int32_t type_id;
};

#define MESSAGE_ID(id, type)                                                                                           \
    struct type;                                                                                                       \
    template <> inline constexpr int32_t network_record_id<type> = id;
NETWORK_MESSAGES(MESSAGE_ID)
#undef MESSAGE_ID

template <class message> using message_record = network_record<c_network_message, message>;

using c_network_message_list = record_list<c_network_message>;

void serialize_message_list(c_network_message_list& list, mm_byte_stream& stream); // reading appends

std::unique_ptr<c_network_message> create_message(uint32_t type_id); // empty for an unknown id
const char* get_message_name(uint32_t type_id); // as "client_to_server_handshake"; "none" for an unknown id

// Takes ownership of a message as its concrete class. The caller must have checked the type id.
template <class message> std::unique_ptr<message> take_message(std::unique_ptr<c_network_message>& taken)
{
    return std::unique_ptr<message>(static_cast<message*>(taken.release()));
}
