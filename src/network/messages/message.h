// What server and client say to each other: one list of messages is one payload of the transport.
#pragma once

#include "network/record_list.h"

struct c_network_message
{
    explicit c_network_message(int32_t id) : type_id(id) {}
    virtual ~c_network_message() = default;

    virtual void serialize(mm_byte_stream& stream) {} // all fields in wire order, in both directions

    const int32_t type_id;
};

using c_network_message_list = record_list<c_network_message>;

void serialize_message_list(c_network_message_list& list, mm_byte_stream& stream);
