// Events for character interactions, damage and respawning.
#pragma once

#include "network/events/event.h"
#include "network/relayed_fields.h"
#include "serialisation/world/component_address.h"

// Without a peer_id, the follower stops. Older clients and servers don't know that: for them, each event for a
// character that follows somebody ends it. So leader_id always names a character.
struct c_server_to_client_event_character_follow_character final
    : event_record<c_server_to_client_event_character_follow_character>
{
    uint16_t peer_id = 0;
    uint32_t leader_id = 0;
    uint32_t follower_id = 0;

    auto fields() { return std::tie(peer_id, leader_id, follower_id); }
};

struct c_server_to_client_event_attach_character_to_character final
    : event_record<c_server_to_client_event_attach_character_to_character>
{
    uint16_t peer_id = 0;
    uint32_t carrier_id = 0;
    uint32_t carried_id = 0;

    auto fields() { return std::tie(peer_id, carrier_id, carried_id); }
};

// Refers to a vehicle's ladder if ladder_id is -1, and otherwise to the world ladder with that id.
struct c_server_to_client_event_attach_character_to_ladder final
    : event_record<c_server_to_client_event_attach_character_to_ladder>
{
    uint16_t peer_id = 0;
    uint32_t character_id = 0;
    c_component_address component;
    int32_t ladder_id = -1;

    auto fields() { return std::tie(peer_id, character_id, component, ladder_id); }
};

struct c_server_to_client_event_detach_character_from_ladder final
    : event_record<c_server_to_client_event_detach_character_from_ladder>
{
    uint16_t peer_id = 0;
    uint32_t character_id = 0;
    mm_vec3 exit_velocity;

    auto fields() { return std::tie(peer_id, character_id, exit_velocity); }
};

struct c_server_to_client_event_attach_to_handle final : event_record<c_server_to_client_event_attach_to_handle>
{
    uint16_t peer_id = 0;
    c_component_address component;
    bool attach = false;
    bool grip_flag = false;
    bool right_hand = false;

    auto fields() { return std::tie(peer_id, component, attach, grip_flag, right_hand); }
};

// The character comes before the peer here.
struct c_server_to_client_event_attach_character_to_seat final
    : event_record<c_server_to_client_event_attach_character_to_seat>
{
    uint32_t character_id = 0;
    uint16_t peer_id = 0;
    c_component_address component;

    auto fields() { return std::tie(character_id, peer_id, component); }
};

struct c_server_to_client_event_detach_character_from_seat final
    : event_record<c_server_to_client_event_detach_character_from_seat>
{
    uint16_t peer_id = 0;
    uint32_t character_id = 0;

    auto fields() { return std::tie(peer_id, character_id); }
};

struct c_server_to_client_event_use_interactable final : event_record<c_server_to_client_event_use_interactable>
{
    uint16_t peer_id = 0;
    int32_t interactable_id = 0;
    bool activate = false;

    auto fields() { return std::tie(peer_id, interactable_id, activate); }
};

struct c_server_to_client_event_pickup_movable_object final
    : event_record<c_server_to_client_event_pickup_movable_object>
{
    uint32_t holder_id = 0;
    uint32_t object_id = 0;
    bool pick_up = false;
    mm_vec3 grab_offset;

    auto fields() { return std::tie(holder_id, object_id, pick_up, grab_offset); }
};

struct c_server_to_client_event_set_character_data final : event_record<c_server_to_client_event_set_character_data>
{
    uint32_t object_id = 0;
    float health = 0;
    bool is_interactable = false;
    bool is_ai = false;

    auto fields() { return std::tie(object_id, health, is_interactable, is_ai); }
};

// Lets a non-player character walk to a point.
struct c_server_to_client_event_set_character_move_target final
    : event_record<c_server_to_client_event_set_character_move_target>
{
    uint32_t character_id = 0;
    mm_vec3d target;

    auto fields() { return std::tie(character_id, target); }
};

struct c_server_to_client_event_use_wardrobe final : event_record<c_server_to_client_event_use_wardrobe>
{
    uint16_t peer_id = 0;

    auto fields() { return std::tie(peer_id); }
};

struct c_server_to_client_event_leave_wardrobe final : event_record<c_server_to_client_event_leave_wardrobe>
{
    uint16_t peer_id = 0;
    mm_buffer outfit_data;

    auto fields() { return std::tie(peer_id, outfit_data); }
};

struct c_server_to_client_event_respawn_character final : event_record<c_server_to_client_event_respawn_character>
{
    uint16_t peer_id = 0;
    mm_vec3d position;

    auto fields() { return std::tie(peer_id, position); }
};

struct c_server_to_client_event_kill_character final : event_record<c_server_to_client_event_kill_character>
{
    uint32_t character_id = 0;

    auto fields() { return std::tie(character_id); }
};

struct c_server_to_client_event_recover_character final : event_record<c_server_to_client_event_recover_character>,
                                                          c_character_recovery
{
    using c_character_recovery::fields;
};

struct c_server_to_client_event_damage_character final : event_record<c_server_to_client_event_damage_character>
{
    uint32_t character_id = 0;
    float damage = 0;
    bool is_burning = false;
    bool is_severe = false;
    bool is_blunt = false;
    mm_vec3 impact_point;
    mm_vec3 impact_direction;

    auto fields()
    {
        return std::tie(character_id, damage, is_burning, is_severe, is_blunt, impact_point, impact_direction);
    }
};

struct c_server_to_client_event_sync_character_health final
    : event_record<c_server_to_client_event_sync_character_health>,
      c_character_health
{
    using c_character_health::fields;
};
