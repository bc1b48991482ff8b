// The field serialization shared by messages, events and requests.
//
// A record names its fields once, in wire order. Its serialize and the function that queues it follow from that:
//
//     struct c_server_to_client_event_use_interactable final : event_record<c_server_to_client_event_use_interactable>
//     {
//         uint16_t peer_id = 0;
//         int32_t interactable_id = 0;
//         bool activate = false;
//
//         auto fields() { return std::tie(peer_id, interactable_id, activate); }
//     };
//     inline constexpr record_sender<c_server_to_client_event_use_interactable> queue_event_use_interactable{};
//
//     queue_event_use_interactable(peer.events, sender_id, request.interactable_id, request.activate);
//
// Most events pass a request on with the sender's id in front. They take the request's fields as they are:
//
//     std::apply([&](auto&... field) { queue_event_set_throwing(peer.events, sender_id, field...); },
//     request.fields());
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

// Creates a record from its fields in wire order, and appends it to a list or a locked_queue.
template <class record, class fields = decltype(std::declval<record&>().fields())> struct record_sender;
template <class record, class... field> struct record_sender<record, std::tuple<field&...>>
{
    template <class list_type> record& operator()(list_type& list, const field&... values) const
    {
        auto made = std::make_unique<record>();
        record& sent = *made;
        sent.fields() = std::tie(values...);
        if constexpr (requires { list.push(std::move(made)); })
            list.push(std::move(made));
        else
            list.push_back(std::move(made));
        return sent;
    }
};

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
