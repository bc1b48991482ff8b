// Requests for items, tools and weapons.
#pragma once

#include "network/relayed_fields.h"
#include "network/requests/request.h"
#include "serialisation/characters/item_data.h"
#include "serialisation/world/component_address.h"

struct c_client_to_server_request_use_vehicle_inventory final
    : request_record<c_client_to_server_request_use_vehicle_inventory>
{
    int32_t slot_index = 0;
    c_component_address component;
    c_item_data item;

    auto fields() { return std::tie(slot_index, component, item); }
};

struct c_client_to_server_request_sync_item_slot final : request_record<c_client_to_server_request_sync_item_slot>
{
    int32_t slot_index = 0;
    c_item_data item;

    auto fields() { return std::tie(slot_index, item); }
};

struct c_client_to_server_request_collect_dynamic_item final
    : request_record<c_client_to_server_request_collect_dynamic_item>
{
    int32_t slot_index = 0; // the destination slot
    c_item_data slot_item;  // the client's untrusted view of that slot
    uint32_t object_id = 0;
    int32_t held_slot_index = 0; // the slot of the item that the player puts away for it
    c_item_data held_item;

    auto fields() { return std::tie(slot_index, slot_item, object_id, held_slot_index, held_item); }
};

struct c_client_to_server_request_discard_inventory_item final
    : request_record<c_client_to_server_request_discard_inventory_item>
{
    int32_t slot_index = 0;
    c_item_data item;
    uint32_t character_id = 0;
    c_wire_matrix transform;
    mm_vec3 velocity;

    auto fields() { return std::tie(slot_index, item, character_id, transform, velocity); }
};

struct c_client_to_server_request_set_active_inventory_slot final
    : request_record<c_client_to_server_request_set_active_inventory_slot>
{
    int32_t slot_index = 0;

    auto fields() { return std::tie(slot_index); }
};

struct c_client_to_server_request_on_use_inventory_equipment final
    : request_record<c_client_to_server_request_on_use_inventory_equipment>
{
    int32_t slot_index = 0;
    c_item_data item;
    mm_vec3 target;

    auto fields() { return std::tie(slot_index, item, target); }
};

struct c_client_to_server_request_play_equipment_sfx final
    : request_record<c_client_to_server_request_play_equipment_sfx>
{
    int32_t item_type = 0;
    mm_string sound_name;
    bool play = false;
    float volume = 0;
    float sound_param = 0;

    auto fields() { return std::tie(item_type, sound_name, play, volume, sound_param); }
};

struct c_client_to_server_request_use_rope_hook final : request_record<c_client_to_server_request_use_rope_hook>
{
    c_component_address component;
    int32_t slot_index = 0;
    c_item_data item;
    bool attach = false;

    auto fields() { return std::tie(component, slot_index, item, attach); }
};

struct c_client_to_server_request_reload_ammo_belt final : request_record<c_client_to_server_request_reload_ammo_belt>,
                                                           c_component_load
{
    using c_component_load::fields;
};

struct c_client_to_server_request_load_coal final : request_record<c_client_to_server_request_load_coal>,
                                                    c_component_load
{
    using c_component_load::fields;
};

// The object flies off with the velocity. launch_value is only relayed.
struct c_client_to_server_request_launch_flare final : request_record<c_client_to_server_request_launch_flare>
{
    mm_vec3d position;
    mm_vec3 velocity;
    float launch_value = 0;
    int32_t flare_color = -1;
    bool flare = false;
    bool alt_kind = false;
    bool smoke = false;
    bool parachute = false;
    bool infrared = false;
    bool special_kind = false;
    uint32_t vehicle_id = 0; // of the launcher; set only by the server's vehicles, and never sent

    auto fields()
    {
        return std::tie(position, velocity, launch_value, flare_color, flare, alt_kind, smoke, parachute, infrared,
                        special_kind);
    }
};

struct c_client_to_server_request_launch_glowstick final : request_record<c_client_to_server_request_launch_glowstick>
{
    mm_vec3d position;
    mm_vec3 velocity;
    int32_t color = -1;

    auto fields() { return std::tie(position, velocity, color); }
};

// Placed free in the world when the vehicle or body is -1.
struct c_client_to_server_request_place_bomb final : request_record<c_client_to_server_request_place_bomb>
{
    c_component_address component;
    bool is_on_component = false;
    int32_t stuck_object_id = 0;
    c_wire_matrix transform;

    auto fields() { return std::tie(component, is_on_component, stuck_object_id, transform); }
};

// Detonates all of the sender's bombs.
struct c_client_to_server_request_detonate_bomb final : request_record<c_client_to_server_request_detonate_bomb>
{
    int32_t spare = 0;

    auto fields() { return std::tie(spare); }
};

struct c_client_to_server_request_spawn_projectile final : request_record<c_client_to_server_request_spawn_projectile>,
                                                           c_projectile_launch
{
    using c_projectile_launch::fields;
};

struct c_client_to_server_request_spawn_grenade final : request_record<c_client_to_server_request_spawn_grenade>
{
    mm_vec3d position;
    mm_vec3 velocity;

    auto fields() { return std::tie(position, velocity); }
};

struct c_client_to_server_request_spawn_coal final : request_record<c_client_to_server_request_spawn_coal>
{
    mm_vec3d position;
    mm_vec3 velocity;
    int32_t ore_kind = 0;
    uint32_t vehicle_id = 0; // of the drill; set only by the server's vehicles, and never sent

    auto fields() { return std::tie(position, velocity, ore_kind); }
};

struct c_client_to_server_request_reload_handheld_equipment final
    : request_record<c_client_to_server_request_reload_handheld_equipment>
{
    uint32_t character_id = 0;
    int32_t item_type = 0;

    auto fields() { return std::tie(character_id, item_type); }
};

struct c_client_to_server_request_damage_raycast final : request_record<c_client_to_server_request_damage_raycast>
{
    mm_vec3d ray_start;
    mm_vec3d ray_end;
    float damage = 0;

    auto fields() { return std::tie(ray_start, ray_end, damage); }
};
