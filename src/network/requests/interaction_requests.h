// Requests for interactables, seats, ladders, handles, vehicles, islands and drill rods.
#pragma once

#include "network/requests/request.h"
#include "serialisation/world/component_address.h"

struct c_client_to_server_request_use_interactable final : request_record<c_client_to_server_request_use_interactable>
{
    int32_t interactable_id = 0;
    bool activate = false;

    auto fields() { return std::tie(interactable_id, activate); }
};

struct c_client_to_server_request_pickup_movable_object final
    : request_record<c_client_to_server_request_pickup_movable_object>
{
    uint32_t holder_id = 0;
    uint32_t object_id = 0;
    bool pick_up = false;
    mm_vec3 grab_offset;

    auto fields() { return std::tie(holder_id, object_id, pick_up, grab_offset); }
};

struct c_client_to_server_request_collect_loot final : request_record<c_client_to_server_request_collect_loot>
{
    uint32_t loot_id = 0;

    auto fields() { return std::tie(loot_id); }
};

struct c_client_to_server_request_repair_vehicle final : request_record<c_client_to_server_request_repair_vehicle>
{
    c_component_address component;
    mm_vec3d position;
    int32_t repair_mode = 2;

    auto fields() { return std::tie(component, position, repair_mode); }
};

struct c_client_to_server_request_use_vehicle_button final
    : request_record<c_client_to_server_request_use_vehicle_button>
{
    c_component_address component;
    bool press = false;
    mm_vec3 press_position;
    bool release = false;
    mm_string button_name;

    auto fields() { return std::tie(component, press, press_position, release, button_name); }
};

struct c_client_to_server_request_set_vehicle_button_float_input final
    : request_record<c_client_to_server_request_set_vehicle_button_float_input>
{
    c_component_address component;
    float value = 0;
    int32_t input_index = 0;

    auto fields() { return std::tie(component, value, input_index); }
};

struct c_client_to_server_request_attach_character_to_seat final
    : request_record<c_client_to_server_request_attach_character_to_seat>
{
    uint32_t character_id = 0;
    c_component_address component;

    auto fields() { return std::tie(character_id, component); }
};

struct c_client_to_server_request_detach_character_from_seat final
    : request_record<c_client_to_server_request_detach_character_from_seat>
{
    uint32_t character_id = 0;

    auto fields() { return std::tie(character_id); }
};

// Refers to a vehicle's ladder if ladder_id is -1, and otherwise to the world ladder with that id.
struct c_client_to_server_request_attach_to_ladder final : request_record<c_client_to_server_request_attach_to_ladder>
{
    uint32_t character_id = 0;
    c_component_address component;
    int32_t ladder_id = 0;

    auto fields() { return std::tie(character_id, component, ladder_id); }
};

struct c_client_to_server_request_detach_from_ladder final
    : request_record<c_client_to_server_request_detach_from_ladder>
{
    uint32_t character_id = 0;
    mm_vec3 exit_velocity;

    auto fields() { return std::tie(character_id, exit_velocity); }
};

struct c_client_to_server_request_attach_to_handle final : request_record<c_client_to_server_request_attach_to_handle>
{
    c_component_address component;
    bool attach = false;
    bool grip_flag = false;
    bool right_hand = false;

    auto fields() { return std::tie(component, attach, grip_flag, right_hand); }
};

struct c_client_to_server_request_attach_character_to_character final
    : request_record<c_client_to_server_request_attach_character_to_character>
{
    uint32_t carrier_id = 0;
    uint32_t carried_id = 0;

    auto fields() { return std::tie(carrier_id, carried_id); }
};

struct c_client_to_server_request_character_follow_character final
    : request_record<c_client_to_server_request_character_follow_character>
{
    uint32_t leader_id = 0;
    uint32_t follower_id = 0;

    auto fields() { return std::tie(leader_id, follower_id); }
};

// The object key of the workbench's edit grid.
struct c_client_to_server_request_use_workbench final : request_record<c_client_to_server_request_use_workbench>
{
    int32_t edit_grid_key = 0;

    auto fields() { return std::tie(edit_grid_key); }
};

struct c_client_to_server_request_use_wardrobe final : request_record<c_client_to_server_request_use_wardrobe>
{
};

struct c_client_to_server_request_leave_wardrobe final : request_record<c_client_to_server_request_leave_wardrobe>
{
    mm_buffer outfit_data;

    auto fields() { return std::tie(outfit_data); }
};

struct c_client_to_server_request_purchase_island final : request_record<c_client_to_server_request_purchase_island>
{
    int32_t tile_x = 0;
    int32_t tile_y = 0;
    bool free_of_charge = false;

    auto fields() { return std::tie(tile_x, tile_y, free_of_charge); }
};

struct c_client_to_server_request_purchase_islands_all final
    : request_record<c_client_to_server_request_purchase_islands_all>
{
};

struct c_client_to_server_request_get_vehicle_data final : request_record<c_client_to_server_request_get_vehicle_data>
{
    uint32_t vehicle_id = 0;

    auto fields() { return std::tie(vehicle_id); }
};

struct c_client_to_server_request_edit_vehicle final : request_record<c_client_to_server_request_edit_vehicle>
{
    uint32_t vehicle_id = 0;

    auto fields() { return std::tie(vehicle_id); }
};

// With remove set the vehicle is removed after the move, otherwise the player is moved to it.
struct c_client_to_server_request_teleport_vehicle final : request_record<c_client_to_server_request_teleport_vehicle>
{
    uint32_t vehicle_id = 0;
    bool remove = false;

    auto fields() { return std::tie(vehicle_id, remove); }
};

// Removes the vehicles that players created.
struct c_client_to_server_request_clear_all_vehicles final
    : request_record<c_client_to_server_request_clear_all_vehicles>
{
};

struct c_client_to_server_request_get_vehicle_state final : request_record<c_client_to_server_request_get_vehicle_state>
{
    uint32_t vehicle_id = 0;

    auto fields() { return std::tie(vehicle_id); }
};

struct c_client_to_server_request_set_manual_door final : request_record<c_client_to_server_request_set_manual_door>
{
    c_component_address component;
    bool open = false;
    bool is_sliding = false;

    auto fields() { return std::tie(component, open, is_sliding); }
};

struct c_client_to_server_request_map_vehicle_pressed final
    : request_record<c_client_to_server_request_map_vehicle_pressed>
{
    uint32_t vehicle_id = 0;

    auto fields() { return std::tie(vehicle_id); }
};

struct c_client_to_server_request_extinguish_vehicle_body_fire final
    : request_record<c_client_to_server_request_extinguish_vehicle_body_fire>
{
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0;

    auto fields() { return std::tie(vehicle_id, body_id); }
};

struct c_client_to_server_request_weld_drill_rods final : request_record<c_client_to_server_request_weld_drill_rods>
{
    c_wire_transform transform;
    uint32_t rod_a_id = 0;
    uint32_t rod_b_id = 0;
    uint8_t segments_a = 0;
    uint8_t segments_b = 0;

    auto fields() { return std::tie(transform, rod_a_id, rod_b_id, segments_a, segments_b); }
};

struct c_client_to_server_request_unweld_drill_rods final : request_record<c_client_to_server_request_unweld_drill_rods>
{
    uint32_t rod_id = 0;
    bool keeps_far_end = false;
    uint8_t segments_kept = 0;
    uint8_t segments_split = 0;

    auto fields() { return std::tie(rod_id, keeps_far_end, segments_kept, segments_split); }
};

struct c_client_to_server_request_spawn_drill_rod_storage final
    : request_record<c_client_to_server_request_spawn_drill_rod_storage>
{
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0;
    mm_vec3i voxel;

    auto fields() { return std::tie(vehicle_id, body_id, voxel); }
};
