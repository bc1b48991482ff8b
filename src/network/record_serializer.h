// The definition of network_record::serialize. Only the three factories include it and instantiate it for their lists:
// every file that includes an event's header would otherwise compile it again.
#pragma once

#include "network/wire_fields.h"

template <class family, class record> void network_record<family, record>::serialize(mm_byte_stream& stream)
{
    std::apply([&](auto&... field) { (serialize_network_field(stream, field), ...); },
               static_cast<record&>(*this).fields());
}
