// Events for adding, changing and removing vehicles, and motion samples for all moving things.
#pragma once

#include "network/events/event.h"

// One body of a vehicle in a motion sample.
struct c_body_motion
{
    enum e_kind : uint8_t
    {
        rigid,    // moves with the main body: nothing else is sent
        absolute, // in the world: the position as three f64
        relative  // to the main body: the position as three f32
    };

    e_kind kind = rigid;
    mm_quat rotation;
    mm_vec3d position;

    void serialize(mm_byte_stream& stream);
    bool operator==(const c_body_motion&) const = default;
};

// Announces a vehicle. The client responds by requesting its data.
struct c_server_to_client_event_add_vehicle final : event_record<c_server_to_client_event_add_vehicle>
{
    c_wire_transform transform;
    mm_string edit_grid_id;
    mm_string custom_tooltip;
    mm_vec3d edit_grid_position;
    uint32_t vehicle_id = 0;
    uint32_t on_map = 0;
    bool is_static = false;
    bool is_render_vehicle = false;
    bool is_first_spawn = false;
    bool is_editable = false;
    bool is_invulnerable = false;

    auto fields()
    {
        return std::tie(transform, edit_grid_id, custom_tooltip, edit_grid_position, vehicle_id, on_map, is_static,
                        is_render_vehicle, is_first_spawn, is_editable, is_invulnerable);
    }
};

struct c_server_to_client_event_remove_vehicle final : event_record<c_server_to_client_event_remove_vehicle>
{
    uint32_t vehicle_id = 0;

    auto fields() { return std::tie(vehicle_id); }
};

struct c_server_to_client_event_set_initial_vehicle_state final
    : event_record<c_server_to_client_event_set_initial_vehicle_state>
{
    uint32_t vehicle_id = 0;
    mm_buffer state;

    auto fields() { return std::tie(vehicle_id, state); }
};

// The changes since the last state.
struct c_server_to_client_event_delta_update_vehicle_state final
    : event_record<c_server_to_client_event_delta_update_vehicle_state>
{
    uint32_t vehicle_id = 0;
    mm_buffer state;

    auto fields() { return std::tie(vehicle_id, state); }
};

struct c_server_to_client_event_sync_vehicle_physics final : event_record<c_server_to_client_event_sync_vehicle_physics>
{
    uint32_t vehicle_id = 0;
    mm_buffer physics_state;

    auto fields() { return std::tie(vehicle_id, physics_state); }
};

struct c_server_to_client_event_create_connection final : event_record<c_server_to_client_event_create_connection>
{
    uint32_t vehicle_a_id = 0;
    mm_vec3i voxel_a;
    uint32_t vehicle_b_id = 0;
    mm_vec3i voxel_b;

    auto fields() { return std::tie(vehicle_a_id, voxel_a, vehicle_b_id, voxel_b); }
};

struct c_server_to_client_event_destroy_connection final : event_record<c_server_to_client_event_destroy_connection>
{
    uint32_t vehicle_id = 0;
    mm_vec3i voxel;

    auto fields() { return std::tie(vehicle_id, voxel); }
};

struct c_server_to_client_event_set_train_connector_state final
    : event_record<c_server_to_client_event_set_train_connector_state>
{
    uint32_t vehicle_id = 0;
    mm_vec3i voxel;
    mm_vec3d track_point;
    mm_vec3 track_direction;
    bool is_attached = false;

    auto fields() { return std::tie(vehicle_id, voxel, track_point, track_direction, is_attached); }
};

// A character pulls on a handle.
struct c_server_to_client_event_handle_force final : event_record<c_server_to_client_event_handle_force>
{
    uint32_t vehicle_id = 0;
    int32_t body_index = 0;
    mm_vec3 force;
    mm_vec3 position;

    auto fields() { return std::tie(vehicle_id, body_index, force, position); }
};

struct c_server_to_client_event_add_vehicle_physics_contact final
    : event_record<c_server_to_client_event_add_vehicle_physics_contact>
{
    int32_t contact_kind = 0;
    uint32_t vehicle_id = 0;
    int32_t body_index = 0;
    mm_vec3 point;
    mm_vec3 second_point;
    float strength = 0;
    bool is_incendiary = false;
    float radius = 0;

    auto fields()
    {
        return std::tie(contact_kind, vehicle_id, body_index, point, second_point, strength, is_incendiary, radius);
    }
};

// The tank gets the amount, which is below 0 when the station takes fuel. A price of -1 pays the player.
struct c_server_to_client_event_purchase_fuel_from_vehicle final
    : event_record<c_server_to_client_event_purchase_fuel_from_vehicle>
{
    uint32_t vehicle_id = 0;
    int32_t body_index = 0;
    int32_t tank_index = 0;
    float amount = 0;
    int32_t price = 0;
    int32_t fluid_type = 0;
    mm_vec3d position;

    auto fields() { return std::tie(vehicle_id, body_index, tank_index, amount, price, fluid_type, position); }
};

// Has one entry per body in the vehicle's order, then one for each body that its components drive.
struct c_server_to_client_event_set_vehicle_body_motion_state final
    : event_record<c_server_to_client_event_set_vehicle_body_motion_state>
{
    uint32_t vehicle_id = 0;
    uint32_t tick = 0;
    mm_ring_queue<c_body_motion> entries;

    auto fields() { return std::tie(vehicle_id, tick, entries); }
};

struct c_server_to_client_event_set_dynamic_motion_state final
    : event_record<c_server_to_client_event_set_dynamic_motion_state>
{
    uint32_t object_id = 0;
    uint32_t tick = 0;
    mm_vec3d position;
    mm_quat rotation;

    auto fields() { return std::tie(object_id, tick, position, rotation); }
};

struct c_server_to_client_event_set_dynamic_motion_state_grounded_vehicle final
    : event_record<c_server_to_client_event_set_dynamic_motion_state_grounded_vehicle>
{
    uint32_t object_id = 0;
    uint32_t tick = 0;
    mm_vec3d position;
    mm_quat rotation;
    uint32_t ground_vehicle_id = 0;
    uint32_t ground_body_index = 0;
    mm_vec3 ground_offset;

    auto fields()
    {
        return std::tie(object_id, tick, position, rotation, ground_vehicle_id, ground_body_index, ground_offset);
    }
};

struct c_server_to_client_event_set_wildlife_motion_state final
    : event_record<c_server_to_client_event_set_wildlife_motion_state>
{
    uint32_t fish_id = 0;
    uint32_t tick = 0;
    mm_vec3d position;
    mm_quat rotation;

    auto fields() { return std::tie(fish_id, tick, position, rotation); }
};
