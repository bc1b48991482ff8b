#include "foundation/class_row.h"
#include "network/messages/messages.h"
#include "network/record_serializer.h"

#define MESSAGE_ROW(id, type) {id, #type, mm_create<c_network_message, type>},
static constexpr mm_class_row<c_network_message> message_rows[] = {NETWORK_MESSAGES(MESSAGE_ROW)};

std::unique_ptr<c_network_message> create_message(uint32_t type_id)
{
    return mm_create_by_id(message_rows, type_id);
}

const char* get_message_name(uint32_t type_id)
{
    const auto* row = mm_find_row(message_rows, type_id);
    return row ? row->name + sizeof("c_network_message_") - 1 : "none";
}

void serialize_message_list(c_network_message_list& list, mm_byte_stream& stream)
{
    serialize_record_list(
        list, stream, create_message,
        [](uint32_t type_id)
        { return type_id == network_record_id<c_network_message_client_to_server_request_spawn_vehicle>; });
}

template <class message> static message& append_message(c_network_message_list& list)
{
    return static_cast<message&>(*list.push_back(std::make_unique<message>()));
}

c_network_message_client_to_server_handshake& queue_message_client_to_server_handshake(c_network_message_list& list,
                                                                                       const mm_string& name,
                                                                                       const mm_string& password,
                                                                                       uint32_t content_mask)
{
    auto& message = append_message<c_network_message_client_to_server_handshake>(list);
    message.name = name;
    message.version = network_version;
    message.password = password;
    message.content_mask = content_mask;
    return message;
}

c_network_message_server_to_client_fail_handshake& queue_fail_handshake(c_network_message_list& list, uint32_t reason)
{
    auto& message = append_message<c_network_message_server_to_client_fail_handshake>(list);
    message.reason = reason;
    message.version = network_version;
    return message;
}

c_network_message_client_to_server_request& queue_message_client_to_server_request(c_network_message_list& list,
                                                                                   uint16_t peer_id)
{
    auto& message = append_message<c_network_message_client_to_server_request>(list);
    message.peer_id = peer_id;
    return message;
}

c_network_message_server_to_client_update&
queue_message_server_to_client_update(c_network_message_list& list, uint32_t network_tick, uint32_t elapsed_ms)
{
    auto& message = append_message<c_network_message_server_to_client_update>(list);
    message.network_tick = network_tick;
    message.elapsed_ms = elapsed_ms;
    return message;
}

c_network_message_client_to_server_request_spawn_vehicle& queue_message_client_to_server_request_spawn_vehicle(
    c_network_message_list& list, const mm_mat4d& transform, const mm_string& edit_grid_id,
    const mm_vec3d& edit_grid_position, const mm_buffer& vehicle_data,
    const mm_ring_queue<c_spawn_vehicle_entry>& entries, uint16_t peer_id, const mm_string& vehicle_name)
{
    auto& message = append_message<c_network_message_client_to_server_request_spawn_vehicle>(list);
    message.transform = transform;
    message.vehicle_data = vehicle_data;
    message.edit_grid_id = edit_grid_id;
    message.edit_grid_position = edit_grid_position;
    message.entries = entries;
    message.peer_id = peer_id;
    message.vehicle_name = vehicle_name;
    return message;
}

#define INSTANTIATE_RECORD(id, type) template struct network_record<c_network_message, type>;
NETWORK_MESSAGES(INSTANTIATE_RECORD)
#undef INSTANTIATE_RECORD
