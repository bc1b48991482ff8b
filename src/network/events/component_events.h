// Events that change vehicle components. Changes made by the server itself or a script carry no_peer_id.
#pragma once

#include "network/events/event.h"
#include "network/relayed_fields.h"
#include "serialisation/characters/item_data.h"
#include "serialisation/world/component_address.h"

struct c_server_to_client_event_repair_vehicle final : event_record<c_server_to_client_event_repair_vehicle>
{
    uint16_t peer_id = 0;
    c_component_address component;
    mm_vec3d position;
    int32_t repair_mode = 2;

    auto fields() { return std::tie(peer_id, component, position, repair_mode); }
};

struct c_server_to_client_event_use_vehicle_button final : event_record<c_server_to_client_event_use_vehicle_button>
{
    uint16_t peer_id = 0;
    c_component_address component;
    bool press = false;
    mm_vec3 press_position;
    bool release = false;

    auto fields() { return std::tie(peer_id, component, press, press_position, release); }
};

struct c_server_to_client_event_set_vehicle_button_float_input final
    : event_record<c_server_to_client_event_set_vehicle_button_float_input>
{
    uint16_t peer_id = 0;
    c_component_address component;
    float value = 0;
    int32_t input_index = 0;

    auto fields() { return std::tie(peer_id, component, value, input_index); }
};

// Replaces the tank's contents, up to its capacity.
struct c_server_to_client_event_set_vehicle_tank_level final
    : event_record<c_server_to_client_event_set_vehicle_tank_level>
{
    uint16_t peer_id = no_peer_id;
    c_component_address component;
    float amount = 0;
    int32_t fluid_type = 0;

    auto fields() { return std::tie(peer_id, component, amount, fluid_type); }
};

struct c_server_to_client_event_set_vehicle_hopper_level final
    : event_record<c_server_to_client_event_set_vehicle_hopper_level>
{
    uint16_t peer_id = no_peer_id;
    c_component_address component;
    float amount = 0;
    int32_t resource_type = 0;

    auto fields() { return std::tie(peer_id, component, amount, resource_type); }
};

struct c_server_to_client_event_set_vehicle_battery_level final
    : event_record<c_server_to_client_event_set_vehicle_battery_level>
{
    uint16_t peer_id = no_peer_id;
    c_component_address component;
    float charge = 0;

    auto fields() { return std::tie(peer_id, component, charge); }
};

struct c_server_to_client_event_set_vehicle_gun final : event_record<c_server_to_client_event_set_vehicle_gun>
{
    uint16_t peer_id = no_peer_id;
    c_component_address component;
    uint32_t ammo = 0;

    auto fields() { return std::tie(peer_id, component, ammo); }
};

struct c_server_to_client_event_use_vehicle_inventory final
    : event_record<c_server_to_client_event_use_vehicle_inventory>
{
    uint16_t peer_id = 0;
    int32_t slot_index = 0;
    c_item_data item;
    c_component_address component;

    auto fields() { return std::tie(peer_id, slot_index, item, component); }
};

struct c_server_to_client_event_use_rope_hook final : event_record<c_server_to_client_event_use_rope_hook>
{
    uint16_t peer_id = 0;
    c_component_address component;
    int32_t slot_index = 0;
    c_item_data item;
    bool attach = false;

    auto fields() { return std::tie(peer_id, component, slot_index, item, attach); }
};

struct c_server_to_client_event_reload_ammo_belt final : event_record<c_server_to_client_event_reload_ammo_belt>,
                                                         c_component_load
{
    uint16_t peer_id = 0;

    auto fields() { return std::tuple_cat(std::tie(peer_id), c_component_load::fields()); }
};

struct c_server_to_client_event_load_coal final : event_record<c_server_to_client_event_load_coal>, c_component_load
{
    uint16_t peer_id = 0;

    auto fields() { return std::tuple_cat(std::tie(peer_id), c_component_load::fields()); }
};

struct c_server_to_client_event_transponder_locator_pulse final
    : event_record<c_server_to_client_event_transponder_locator_pulse>
{
    uint16_t peer_id = 0;

    auto fields() { return std::tie(peer_id); }
};

struct c_server_to_client_event_update_door_seal_state final
    : event_record<c_server_to_client_event_update_door_seal_state>
{
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0;
    int32_t seal_index = 0;
    bool is_locked = false;
    bool is_open = false;

    auto fields() { return std::tie(vehicle_id, body_id, seal_index, is_locked, is_open); }
};

struct c_server_to_client_event_update_magall_state final : event_record<c_server_to_client_event_update_magall_state>
{
    mm_vec3i voxel;
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0;
    bool on = false;
    uint32_t magnet_value = 0;

    auto fields() { return std::tie(voxel, vehicle_id, body_id, on, magnet_value); }
};

struct c_server_to_client_event_update_transponder_locator final
    : event_record<c_server_to_client_event_update_transponder_locator>
{
    mm_vec3i voxel;
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0;

    auto fields() { return std::tie(voxel, vehicle_id, body_id); }
};

struct c_server_to_client_event_set_manual_door final : event_record<c_server_to_client_event_set_manual_door>
{
    uint16_t peer_id = 0;
    c_component_address component;
    bool open = false;
    bool is_sliding = false;

    auto fields() { return std::tie(peer_id, component, open, is_sliding); }
};

struct c_server_to_client_event_set_vehicle_tooltip final : event_record<c_server_to_client_event_set_vehicle_tooltip>
{
    // Added to the id of a vehicle, it makes the text the vehicle's name on the map. Clients that don't know this find
    // no such vehicle, and ignore the event.
    static constexpr uint32_t map_name_flag = 1u << 31;

    uint32_t vehicle_id = 0;
    mm_string tooltip;

    auto fields() { return std::tie(vehicle_id, tooltip); }
};

// data_kind 0 is editable, 1 shown on the map, 2 invulnerable.
struct c_server_to_client_event_set_vehicle_data final : event_record<c_server_to_client_event_set_vehicle_data>
{
    uint32_t vehicle_id = 0;
    int32_t data_kind = 0;
    bool value = false;

    auto fields() { return std::tie(vehicle_id, data_kind, value); }
};

struct c_server_to_client_event_extinguish_vehicle_body_fire final
    : event_record<c_server_to_client_event_extinguish_vehicle_body_fire>
{
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0;

    auto fields() { return std::tie(vehicle_id, body_id); }
};

struct c_server_to_client_event_update_drill_rod_constraints final
    : event_record<c_server_to_client_event_update_drill_rod_constraints>
{
    uint32_t object_id = 0;
    c_wire_transform transform;

    auto fields() { return std::tie(object_id, transform); }
};

// Mode 0 attaches a new rod, 1 adds a constraint, 2 removes one.
struct c_server_to_client_event_component_drill_rod_constraint final
    : event_record<c_server_to_client_event_component_drill_rod_constraint>
{
    int32_t mode = 0;
    uint32_t rod_id = 0;
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0;
    mm_vec3i voxel;
    bool is_flipped = false;

    auto fields() { return std::tie(mode, rod_id, vehicle_id, body_id, voxel, is_flipped); }
};

struct c_server_to_client_event_remove_drill_rod_data final
    : event_record<c_server_to_client_event_remove_drill_rod_data>
{
    uint32_t object_id = 0;

    auto fields() { return std::tie(object_id); }
};
