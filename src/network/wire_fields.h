// The field serialization shared by messages, events and requests.
//
// A record names its fields once, in wire order. Its serialize and the arguments of send_record follow from that:
//
//     struct c_server_to_client_event_use_interactable final : event_record<c_server_to_client_event_use_interactable>
//     {
//         uint16_t peer_id = 0;
//         int32_t interactable_id = 0;
//         bool activate = false;
//
//         auto fields() { return std::tie(peer_id, interactable_id, activate); }
//     };
//
//     send_record<c_server_to_client_event_use_interactable>(events, sender_id, request.interactable_id, true);
//
// Numbers are little-endian and unpadded; see mm_byte_stream::serialize for the format of each type. A number from
// the wire that isn't finite reads as 0 and fails the stream, so that a list's reader can drop its record.
#pragma once

#include <array>
#include <memory>
#include <tuple>

#include "foundation/io/byte_stream.h"
#include "foundation/math/finite.h"
#include "foundation/math/matrix.h"

inline constexpr uint16_t no_peer_id = 65535; // the server itself, or a script

template <class record> inline constexpr int32_t network_record_id = 0; // specialized by each family's list

template <class value_type> void serialize_network_field(mm_byte_stream& stream, value_type& value)
{
    if constexpr (requires { value.serialize_stream(stream); })
        value.serialize_stream(stream);
    else
        stream.serialize(value);

    constexpr bool is_made_of_floats = mm_is_any_of<value_type, float, mm_vec2, mm_vec3, mm_quat> ||
                                       mm_is_any_of<value_type, double, mm_vec3d, mm_mat4d>;
    if constexpr (is_made_of_floats)
    {
        using number = std::conditional_t<mm_is_any_of<value_type, double, mm_vec3d, mm_mat4d>, double, float>;
        number* const numbers = reinterpret_cast<number*>(&value);
        for (uint32_t i = 0; !stream.writing && i < sizeof(value_type) / sizeof(number); ++i)
            stream.failed |= !make_finite(numbers[i]);
    }
}

template <class element, size_t count>
void serialize_network_field(mm_byte_stream& stream, std::array<element, count>& values)
{
    for (element& value : values)
        stream.serialize(value);
}

template <class family, class record> struct network_record : family
{
    network_record() : family(network_record_id<record>) {}

    void serialize(mm_byte_stream& stream) final; // see record_serializer.h

    std::tuple<> fields() { return {}; }
};

template <class record, class fields = decltype(std::declval<record&>().fields())> struct record_sender;
template <class record, class... field> struct record_sender<record, std::tuple<field&...>>
{
    template <class list_type> decltype(auto) operator()(list_type& list, const field&... values) const
    {
        record made;
        made.fields() = std::tie(values...);
        return (*this)(list, std::move(made));
    }
    template <class list_type> decltype(auto) operator()(list_type& list, record&& made) const
    {
        auto sent = std::make_unique<record>(std::move(made));
        if constexpr (requires { list.push(std::move(sent)); })
            list.push(std::move(sent));
        else
            return static_cast<record&>(*list.emplace_back(std::move(sent)));
    }
};

// Appends an event, request or message to a list or a locked_queue. Takes its fields in wire order, or a filled record.
// Returns the record if it is in a list, where it can be filled further:
//
//     send_record<c_client_to_server_request_set_sleep>(network.requests, false);
template <class record> inline constexpr record_sender<record> send_record{};

// A world transform without scale or shear, in 40 bytes: the position, and the rotation as a quaternion.
struct c_wire_transform : mm_mat4d
{
    c_wire_transform() = default;
    c_wire_transform(const mm_mat4d& transform) : mm_mat4d(transform) {}
    void serialize(mm_byte_stream& stream);
};

// A full world transform in 128 bytes. Reading replaces an invalid rotation with the identity, to protect the physics.
struct c_wire_matrix : mm_mat4d
{
    c_wire_matrix() = default;
    c_wire_matrix(const mm_mat4d& transform) : mm_mat4d(transform) {}
    void serialize(mm_byte_stream& stream);
};
