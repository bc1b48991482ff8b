// Events for chat, voice, the player list and session state.
#pragma once

#include "network/events/event.h"

struct c_server_to_client_event_chat_message final : event_record<c_server_to_client_event_chat_message>
{
    mm_string message;
    mm_string sender_name;

    auto fields() { return std::tie(message, sender_name); }
};

// Encoded voice data from peer_id, heard directly (range in meters) or by radio (a radio_level of 1 has no noise).
struct c_server_to_client_event_voice_message final : event_record<c_server_to_client_event_voice_message>
{
    mm_buffer voice_data;
    mm_string label;
    int32_t voice_tag = 0;
    uint32_t peer_id = 0;
    float range = 0;
    mm_vec3 source_position;
    float radio_level = 0;
    bool via_radio = false;

    auto fields()
    {
        return std::tie(voice_data, label, voice_tag, peer_id, range, source_position, radio_level, via_radio);
    }
};

struct c_server_to_client_event_player_connected final : event_record<c_server_to_client_event_player_connected>
{
    uint16_t peer_id = 0;
    mm_string name;
    bool is_local = false;
    bool admin = false;
    bool authorised = false;

    auto fields() { return std::tie(peer_id, name, is_local, admin, authorised); }
};

// Never sent: departures use a separate message.
struct c_server_to_client_event_player_disconnected final : event_record<c_server_to_client_event_player_disconnected>
{
    uint16_t peer_id = 0;

    auto fields() { return std::tie(peer_id); }
};

// The measured tick rate of the server, and one player's statistics.
struct c_server_to_client_event_set_net_stats final : event_record<c_server_to_client_event_set_net_stats>
{
    uint32_t tick_rate = 0;
    uint16_t peer_id = 0;
    std::array<uint32_t, 5> stats = {};
    uint32_t round_trip_ms = 0;

    auto fields() { return std::tie(tick_rate, peer_id, stats, round_trip_ms); }
};

// Spawns a player's character.
struct c_server_to_client_event_spawn_player final : event_record<c_server_to_client_event_spawn_player>
{
    uint16_t peer_id = 0;
    uint32_t object_id = 0;
    mm_buffer object_data;

    auto fields() { return std::tie(peer_id, object_id, object_data); }
};

// Never sent.
struct c_server_to_client_event_set_camera_position final : event_record<c_server_to_client_event_set_camera_position>
{
    mm_vec3 position;
    mm_quat rotation;

    auto fields() { return std::tie(position, rotation); }
};

// Signals that the world around the joining player is loaded.
struct c_server_to_client_event_notify_ready_to_spawn final
    : event_record<c_server_to_client_event_notify_ready_to_spawn>
{
};

// While all players sleep, the world clock runs fast.
struct c_server_to_client_event_set_sleep final : event_record<c_server_to_client_event_set_sleep>
{
    bool all_sleeping = false;

    auto fields() { return std::tie(all_sleeping); }
};

struct c_server_to_client_event_set_master_data final : event_record<c_server_to_client_event_set_master_data>
{
    uint32_t peer_id = 0;
    uint32_t mode = 0;

    auto fields() { return std::tie(peer_id, mode); }
};

struct c_server_to_client_event_update_peer_data final : event_record<c_server_to_client_event_update_peer_data>
{
    uint16_t peer_id = 0;
    bool admin = false;
    bool authorised = false;

    auto fields() { return std::tie(peer_id, admin, authorised); }
};
