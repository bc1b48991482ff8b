// All messages, and the functions that queue those with more than one sender.
#pragma once

#include "foundation/containers/shared_buffer.h"
#include "network/events/event.h"
#include "network/messages/message.h"
#include "network/requests/request.h"

inline constexpr const char* network_version = "v1.8.8"; // client and server must have the same version

// ---- From the client ----

struct c_network_message_client_to_server_handshake final : message_record<c_network_message_client_to_server_handshake>
{
    mm_string name; // the player's
    mm_string version;
    mm_string password;
    mm_string auth_ticket;     // upper-case hexadecimal digits
    uint32_t content_mask = 0; // c_content_pack_mask

    auto fields() { return std::tie(name, version, password, auth_ticket, content_mask); }
};

// Signals that the client has loaded the static world data and is ready for updates.
struct c_network_message_client_to_server_set_loaded final
    : message_record<c_network_message_client_to_server_set_loaded>
{
};

struct c_network_message_client_to_server_request final : message_record<c_network_message_client_to_server_request>
{
    uint16_t peer_id = 0;
    c_request_list requests;

    auto fields() { return std::tie(peer_id, requests); }
};

// Never sent.
struct c_network_message_client_to_server_set_controlling_peer final
    : message_record<c_network_message_client_to_server_set_controlling_peer>
{
};

struct c_network_message_client_to_server_disconnect final
    : message_record<c_network_message_client_to_server_disconnect>
{
};

struct c_spawn_vehicle_entry
{
    mm_string component;
    int32_t count = 0;

    void serialize(mm_byte_stream& stream) { stream.serialize(component, count); }
    bool operator==(const c_spawn_vehicle_entry&) const = default;
};

struct c_network_message_client_to_server_request_spawn_vehicle final
    : message_record<c_network_message_client_to_server_request_spawn_vehicle>
{
    c_wire_transform transform;
    mm_buffer vehicle_data; // compressed XML
    mm_string edit_grid_id;
    mm_vec3d edit_grid_position;
    mm_ring_queue<c_spawn_vehicle_entry> entries; // the client's untrusted component counts
    uint16_t peer_id = 0;
    static constexpr const char* no_name = "Error"; // an empty name stands for the one of the vehicle that was edited
    mm_string vehicle_name = no_name;
    uint32_t extra_a = 0;
    uint32_t extra_b = 0;
    uint32_t extra_c = 0;
    uint32_t extra_d = 0;

    auto fields()
    {
        return std::tie(transform, vehicle_data, edit_grid_id, edit_grid_position, entries, peer_id, vehicle_name,
                        extra_a, extra_b, extra_c, extra_d);
    }
};

// ---- From the server ----

struct c_network_message_server_to_client_fail_handshake final
    : message_record<c_network_message_server_to_client_fail_handshake>
{
    uint32_t reason = 0;
    mm_string version; // the server's

    auto fields() { return std::tie(reason, version); }
};

struct c_network_message_server_to_client_handshake final : message_record<c_network_message_server_to_client_handshake>
{
    uint32_t seed = 0; // of the world
    uint32_t peer_id = 0;
    uint32_t world_sync_value = 0; // not read by clients
    uint32_t max_players = 0;
    uint32_t content_mask = 0; // c_content_pack_mask
    mm_buffer game_settings;   // c_game_settings as a binary archive

    auto fields() { return std::tie(seed, peer_id, world_sync_value, max_players, content_mask, game_settings); }
};

// The events of one tick.
struct c_network_message_server_to_client_update final : message_record<c_network_message_server_to_client_update>
{
    uint32_t network_tick = 0;
    uint32_t elapsed_ms = 0; // since the previous update, at most 100; 0 in a peer's first update
    c_event_list events;

    auto fields() { return std::tie(network_tick, elapsed_ms, events); }
};

struct c_network_message_server_to_client_set_network_tick final
    : message_record<c_network_message_server_to_client_set_network_tick>
{
    uint32_t network_tick = 0;
    uint32_t total_ticks = 0; // of the world clock

    auto fields() { return std::tie(network_tick, total_ticks); }
};

struct c_connected_player
{
    uint16_t peer_id = 0;
    mm_string name;
    bool is_host = false;
    bool is_admin = false;
    bool is_authorized = false;

    void serialize(mm_byte_stream& stream) { stream.serialize(peer_id, name, is_host, is_admin, is_authorized); }
    bool operator==(const c_connected_player&) const = default;
};

struct c_network_message_server_to_client_connected_players final
    : message_record<c_network_message_server_to_client_connected_players>
{
    mm_ring_queue<c_connected_player> players;

    auto fields() { return std::tie(players); }
};

struct c_network_message_server_to_client_player_disconnected final
    : message_record<c_network_message_server_to_client_player_disconnected>
{
    uint16_t peer_id = 0;
    uint32_t reason = 0;

    auto fields() { return std::tie(peer_id, reason); }
};

struct c_network_message_server_to_client_set_vehicle_data final
    : message_record<c_network_message_server_to_client_set_vehicle_data>
{
    uint32_t vehicle_id = 0;
    bool is_first_spawn = false;
    bool player_created = false;
    mm_shared_buffer vehicle_data; // compressed XML
    mm_shared_buffer vehicle_state;

    auto fields() { return std::tie(vehicle_id, is_first_spawn, player_created, vehicle_data, vehicle_state); }
};

struct c_network_message_server_to_client_use_workbench final
    : message_record<c_network_message_server_to_client_use_workbench>
{
    uint16_t peer_id = 0;
    mm_vec3d position;
    uint32_t edit_grid_key = 0;
    mm_buffer data; // the vehicle to edit, compressed XML

    auto fields() { return std::tie(peer_id, position, edit_grid_key, data); }
};

// Each appends one message and returns it.
inline constexpr record_sender<c_network_message_client_to_server_set_loaded>
    queue_message_client_to_server_set_loaded{};
inline constexpr record_sender<c_network_message_server_to_client_use_workbench>
    queue_message_server_to_client_use_workbench{};
c_network_message_client_to_server_handshake& queue_message_client_to_server_handshake(c_network_message_list& list,
                                                                                       const mm_string& name,
                                                                                       const mm_string& password,
                                                                                       uint32_t content_mask);
c_network_message_server_to_client_fail_handshake& queue_fail_handshake(c_network_message_list& list, uint32_t reason);
c_network_message_client_to_server_request& queue_message_client_to_server_request(c_network_message_list& list,
                                                                                   uint16_t peer_id);
c_network_message_server_to_client_update&
queue_message_server_to_client_update(c_network_message_list& list, uint32_t network_tick, uint32_t elapsed_ms);
c_network_message_client_to_server_request_spawn_vehicle& queue_message_client_to_server_request_spawn_vehicle(
    c_network_message_list& list, const mm_mat4d& transform, const mm_string& edit_grid_id,
    const mm_vec3d& edit_grid_position, const mm_buffer& vehicle_data,
    const mm_ring_queue<c_spawn_vehicle_entry>& entries, uint16_t peer_id, const mm_string& vehicle_name);
