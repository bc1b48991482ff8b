// Requests for a player's own state: input, position, chat, voice, sleep, death and statistics.
#pragma once

#include "network/relayed_fields.h"
#include "network/requests/request.h"
#include "serialisation/characters/character_input.h"

struct c_client_to_server_request_set_input final : request_record<c_client_to_server_request_set_input>
{
    c_character_input input;
    int32_t spare = 0;

    auto fields() { return std::tie(input, spare); }
};

// A line that begins with "?" is a command.
struct c_client_to_server_request_send_chat_message final : request_record<c_client_to_server_request_send_chat_message>
{
    mm_string message;

    auto fields() { return std::tie(message); }
};

struct c_client_to_server_request_send_voice_message final
    : request_record<c_client_to_server_request_send_voice_message>
{
    mm_buffer voice_data;
    int32_t voice_tag = 0;

    auto fields() { return std::tie(voice_data, voice_tag); }
};

struct c_client_to_server_request_update_voice_state final
    : request_record<c_client_to_server_request_update_voice_state>
{
    bool voice_active = false;

    auto fields() { return std::tie(voice_active); }
};

struct c_client_to_server_request_set_throwing final : request_record<c_client_to_server_request_set_throwing>
{
    bool throwing = false;

    auto fields() { return std::tie(throwing); }
};

struct c_client_to_server_request_teleport final : request_record<c_client_to_server_request_teleport>
{
    mm_vec3d position;

    auto fields() { return std::tie(position); }
};

struct c_client_to_server_request_fast_travel final : request_record<c_client_to_server_request_fast_travel>
{
    mm_vec3d position;
    bool snap_pending = false;

    auto fields() { return std::tie(position, snap_pending); }
};

struct c_client_to_server_request_play_emote_index final : request_record<c_client_to_server_request_play_emote_index>
{
    int32_t emote_index = 0;

    auto fields() { return std::tie(emote_index); }
};

struct c_client_to_server_request_notify_waiting_to_spawn final
    : request_record<c_client_to_server_request_notify_waiting_to_spawn>
{
};

// Where the character is: in the world, and on the vehicle's body unless vehicle_id is 0.
struct c_client_to_server_request_set_authoritative_transform final
    : request_record<c_client_to_server_request_set_authoritative_transform>
{
    mm_vec3d local_position;
    mm_vec3d position;
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;

    auto fields() { return std::tie(local_position, position, vehicle_id, body_index); }
};

struct c_client_to_server_request_set_animation_state final
    : request_record<c_client_to_server_request_set_animation_state>,
      c_relayed_animation_state
{
    using c_relayed_animation_state::fields;
};

struct c_client_to_server_request_set_sleep final : request_record<c_client_to_server_request_set_sleep>
{
    bool sleeping = false;

    auto fields() { return std::tie(sleeping); }
};

struct c_client_to_server_request_set_net_stats final : request_record<c_client_to_server_request_set_net_stats>
{
    uint64_t client_tick = 0;
    std::array<uint32_t, 3> stats = {};

    auto fields() { return std::tie(client_tick, stats); }
};

struct c_client_to_server_request_respawn_player final : request_record<c_client_to_server_request_respawn_player>
{
};

struct c_client_to_server_request_notify_dead final : request_record<c_client_to_server_request_notify_dead>
{
};

struct c_client_to_server_request_recover_character final
    : request_record<c_client_to_server_request_recover_character>,
      c_character_recovery
{
    using c_character_recovery::fields;
};

struct c_client_to_server_request_sync_character_health final
    : request_record<c_client_to_server_request_sync_character_health>,
      c_character_health
{
    using c_character_health::fields;
};

struct c_client_to_server_request_set_parachute_open final
    : request_record<c_client_to_server_request_set_parachute_open>
{
    bool open = false;

    auto fields() { return std::tie(open); }
};

struct c_client_to_server_request_set_map_state final : request_record<c_client_to_server_request_set_map_state>
{
    bool map_open = false;

    auto fields() { return std::tie(map_open); }
};

// Kicks the account, and bans it if `ban` is set.
struct c_client_to_server_request_ban_steam_id final : request_record<c_client_to_server_request_ban_steam_id>
{
    uint64_t steam_id = 0;
    bool ban = false;

    auto fields() { return std::tie(steam_id, ban); }
};

struct c_client_to_server_request_damage_player final : request_record<c_client_to_server_request_damage_player>
{
    float damage = 0;

    auto fields() { return std::tie(damage); }
};

// The buttons of c_character_input.
struct c_client_to_server_request_set_input_buttons final : request_record<c_client_to_server_request_set_input_buttons>
{
    uint64_t buttons_low = 0;
    uint64_t buttons_high = 0;

    auto fields() { return std::tie(buttons_low, buttons_high); }
};

// One of the 8 axes of c_character_input. Other indices are relayed, and ignored by the receivers.
struct c_client_to_server_request_set_input_axis final : request_record<c_client_to_server_request_set_input_axis>
{
    uint8_t axis_index = 0;
    float value = 0;

    auto fields() { return std::tie(axis_index, value); }
};

// The move vector and the two look angles of c_character_input.
struct c_client_to_server_request_set_input_move final : request_record<c_client_to_server_request_set_input_move>
{
    mm_vec2 move_0;
    mm_vec2 move_1;

    auto fields() { return std::tie(move_0, move_1); }
};
