// Objects of the world, fires, weapons and effects.
#pragma once

#include "network/events/event.h"
#include "network/relayed_fields.h"
#include "serialisation/world/component_address.h"

struct c_server_to_client_event_add_object final : event_record<c_server_to_client_event_add_object>
{
    uint32_t object_id = 0;
    mm_buffer object_data;

    auto fields() { return std::tie(object_id, object_data); }
};

struct c_server_to_client_event_update_object final : event_record<c_server_to_client_event_update_object>
{
    uint32_t object_id = 0;
    mm_buffer object_data;

    auto fields() { return std::tie(object_id, object_data); }
};

struct c_server_to_client_event_remove_object final : event_record<c_server_to_client_event_remove_object>
{
    uint32_t object_id = 0;

    auto fields() { return std::tie(object_id); }
};

// With the id UINT32_MAX, the state is that of a tile's loose box.
struct c_server_to_client_event_sync_object_physics final : event_record<c_server_to_client_event_sync_object_physics>
{
    uint32_t object_id = 0;
    mm_buffer physics_data;

    auto fields() { return std::tie(object_id, physics_data); }
};

// Never sent.
struct c_server_to_client_event_set_flare_lit final : event_record<c_server_to_client_event_set_flare_lit>
{
    uint32_t object_id = 0;
    bool lit = false;

    auto fields() { return std::tie(object_id, lit); }
};

struct c_server_to_client_event_set_fire_lit final : event_record<c_server_to_client_event_set_fire_lit>
{
    uint32_t object_id = 0;
    bool lit = false;

    auto fields() { return std::tie(object_id, lit); }
};

// Never sent.
struct c_server_to_client_event_set_fire_explode final : event_record<c_server_to_client_event_set_fire_explode>
{
    uint32_t object_id = 0;

    auto fields() { return std::tie(object_id); }
};

struct c_server_to_client_event_sync_fire_magnitude final : event_record<c_server_to_client_event_sync_fire_magnitude>
{
    uint32_t object_id = 0;
    float magnitude = 0;
    bool is_lit = false;

    auto fields() { return std::tie(object_id, magnitude, is_lit); }
};

struct c_server_to_client_event_spawn_explosion final : event_record<c_server_to_client_event_spawn_explosion>
{
    mm_vec3d position;
    float magnitude = 0;
    float factor = 0;
    uint32_t vehicle_id = 0; // whose ammunition explodes, or 0; only for the server itself, never sent

    auto fields() { return std::tie(position, magnitude, factor); }
};

struct c_server_to_client_event_spawn_chaff final : event_record<c_server_to_client_event_spawn_chaff>
{
    mm_vec3d position;
    float value = 360;

    auto fields() { return std::tie(position, value); }
};

struct c_server_to_client_event_launch_flare final : event_record<c_server_to_client_event_launch_flare>
{
    mm_vec3d position;
    mm_vec3 velocity;
    float launch_value = 0;

    auto fields() { return std::tie(position, velocity, launch_value); }
};

// Never sent.
struct c_server_to_client_event_place_bomb final : event_record<c_server_to_client_event_place_bomb>
{
    int32_t value_0 = 0;
    int32_t value_1 = 0;

    auto fields() { return std::tie(value_0, value_1); }
};

struct c_server_to_client_event_detonate_bomb final : event_record<c_server_to_client_event_detonate_bomb>
{
    uint32_t object_id = 0;
    int16_t value = 0;

    auto fields() { return std::tie(object_id, value); }
};

struct c_server_to_client_event_detonate_grenade final : event_record<c_server_to_client_event_detonate_grenade>
{
    uint32_t object_id = 0;

    auto fields() { return std::tie(object_id); }
};

struct c_server_to_client_event_spawn_projectile final : event_record<c_server_to_client_event_spawn_projectile>,
                                                         c_projectile_launch
{
    using c_projectile_launch::fields;
};

struct c_server_to_client_event_spawn_impact final : event_record<c_server_to_client_event_spawn_impact>
{
    int32_t impact_kind = 0;
    int32_t value = 0;
    mm_vec3d position;
    mm_vec3 vector_a;
    mm_vec3 vector_b;
    float impact_value = 0;
    uint16_t shooter_peer_id = no_peer_id;
    uint32_t vehicle_id = 0; // whose ammunition explodes, or 0; only for the server itself, never sent

    auto fields() { return std::tie(impact_kind, value, position, vector_a, vector_b, impact_value, shooter_peer_id); }
};

struct c_server_to_client_event_play_sfx final : event_record<c_server_to_client_event_play_sfx>
{
    int32_t sound_id = 0;
    mm_vec3d position;
    float inner_range = 0;
    float outer_range = 0;
    float gain = 0;
    float pitch = 0;
    float priority = 0;

    auto fields() { return std::tie(sound_id, position, inner_range, outer_range, gain, pitch, priority); }
};

// Shown at ten times the magnitude.
struct c_server_to_client_event_pfx_play_once final : event_record<c_server_to_client_event_pfx_play_once>
{
    int32_t particle_kind = 0;
    mm_vec3d position;
    float magnitude = 0;
    float scale = 0;

    auto fields() { return std::tie(particle_kind, position, magnitude, scale); }
};

struct c_server_to_client_event_vehicle_weapon_detonate final
    : event_record<c_server_to_client_event_vehicle_weapon_detonate>
{
    c_component_address component;

    auto fields() { return std::tie(component); }
};

// The mood is 0 to 4.
struct c_server_to_client_event_set_audio_mood final : event_record<c_server_to_client_event_set_audio_mood>
{
    int32_t mood = 0;

    auto fields() { return std::tie(mood); }
};
