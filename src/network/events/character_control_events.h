// Events for the input and position of other players' characters.
#pragma once

#include "network/events/event.h"
#include "network/relayed_fields.h"
#include "serialisation/characters/character_input.h"

struct c_server_to_client_event_set_input final : event_record<c_server_to_client_event_set_input>
{
    uint16_t peer_id = 0;
    c_character_input input;

    auto fields() { return std::tie(peer_id, input); }
};

// Where a player's character is: on the body of a vehicle, or in the world when vehicle_id is 0.
struct c_server_to_client_event_set_peer_transform final : event_record<c_server_to_client_event_set_peer_transform>
{
    uint16_t peer_id = 0;
    mm_vec3d position;
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;

    auto fields() { return std::tie(peer_id, position, vehicle_id, body_index); }
};

struct c_server_to_client_event_set_animation_state final : event_record<c_server_to_client_event_set_animation_state>,
                                                            c_relayed_animation_state
{
    uint16_t peer_id = 0;

    auto fields() { return std::tuple_cat(std::tie(peer_id), c_relayed_animation_state::fields()); }
};

struct c_server_to_client_event_set_throwing final : event_record<c_server_to_client_event_set_throwing>
{
    uint16_t peer_id = 0;
    bool throwing = false;

    auto fields() { return std::tie(peer_id, throwing); }
};

struct c_server_to_client_event_set_parachute_open final : event_record<c_server_to_client_event_set_parachute_open>
{
    uint16_t peer_id = 0;
    bool open = false;

    auto fields() { return std::tie(peer_id, open); }
};

struct c_server_to_client_event_teleport_player final : event_record<c_server_to_client_event_teleport_player>
{
    uint16_t peer_id = 0;
    mm_vec3d position;
    bool snap_pending = false;

    auto fields() { return std::tie(peer_id, position, snap_pending); }
};

struct c_server_to_client_event_teleport_dynamic_object final
    : event_record<c_server_to_client_event_teleport_dynamic_object>
{
    uint32_t object_id = 0;
    mm_vec3d position;
    bool snap_pending = false;

    auto fields() { return std::tie(object_id, position, snap_pending); }
};

// Sent to the requesting player; the others receive teleport_player.
struct c_server_to_client_event_fast_travel final : event_record<c_server_to_client_event_fast_travel>
{
    mm_vec3d position;
    bool snap_pending = false;

    auto fields() { return std::tie(position, snap_pending); }
};

struct c_server_to_client_event_play_emote_index final : event_record<c_server_to_client_event_play_emote_index>
{
    uint16_t peer_id = 0;
    int32_t emote_index = 0;

    auto fields() { return std::tie(peer_id, emote_index); }
};

// The seat input of an AI pilot.
struct c_server_to_client_event_set_input_ai final : event_record<c_server_to_client_event_set_input_ai>
{
    uint32_t object_id = 0;
    std::array<bool, 48> ai_input = {};
    bool ai_flag = false;

    auto fields() { return std::tie(object_id, ai_input, ai_flag); }
};

// The buttons of c_character_input.
struct c_server_to_client_event_set_input_buttons final : event_record<c_server_to_client_event_set_input_buttons>
{
    uint16_t peer_id = 0;
    uint64_t buttons_low = 0;
    uint64_t buttons_high = 0;

    auto fields() { return std::tie(peer_id, buttons_low, buttons_high); }
};

// One of the 8 axes of c_character_input. The receiver ignores other indices.
struct c_server_to_client_event_set_input_axis final : event_record<c_server_to_client_event_set_input_axis>
{
    uint16_t peer_id = 0;
    uint8_t axis_index = 0;
    float value = 0;

    auto fields() { return std::tie(peer_id, axis_index, value); }
};

// The move vector and the two look angles of c_character_input.
struct c_server_to_client_event_set_input_move final : event_record<c_server_to_client_event_set_input_move>
{
    uint16_t peer_id = 0;
    mm_vec2 move_0;
    mm_vec2 move_1;

    auto fields() { return std::tie(peer_id, move_0, move_1); }
};
