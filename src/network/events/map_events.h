// Events for the map's contents.
#pragma once

#include "network/events/event.h"
#include "serialisation/world/island_position.h"
#include "serialisation/world/map_marks.h"

struct c_map_label
{
    mm_vec3d position;
    mm_string text;
    int32_t icon = 0; // 1 to 14, others have none

    void serialize(mm_byte_stream& stream) { stream.serialize(position, text, icon); }
    bool operator==(const c_map_label&) const = default;
};

// A label that a script created, with the id that the script uses to remove it.
struct c_map_script_label
{
    mm_vec3d position;
    mm_string text;
    int32_t icon = 0;
    uint32_t label_id = 0;

    void serialize(mm_byte_stream& stream) { stream.serialize(position, text, icon, label_id); }
    bool operator==(const c_map_script_label&) const = default;
};

struct c_map_fuel_station
{
    mm_vec3d position;
    int32_t fluid_type = 0;
    bool is_sell = false;
    float price = 0; // per unit: 1 / price factor

    void serialize(mm_byte_stream& stream) { stream.serialize(position, fluid_type, is_sell, price); }
    bool operator==(const c_map_fuel_station&) const = default;
};

struct c_map_island
{
    mm_string name; // of its tile file
    int32_t tile_x = 0;
    int32_t tile_y = 0;
    // These and the labels and stations are empty for an island that isn't for sale.
    mm_ring_queue<mm_vec3d> fast_travel_points;
    mm_ring_queue<mm_vec3d> purchase_points;
    bool is_purchased = false;
    int32_t purchase_cost = 0;
    mm_ring_queue<c_map_label> labels;
    mm_ring_queue<c_map_fuel_station> fuel_stations;

    void serialize(mm_byte_stream& stream)
    {
        stream.serialize(name, tile_x, tile_y, fast_travel_points, purchase_points, is_purchased, purchase_cost, labels,
                         fuel_stations);
    }
    bool operator==(const c_map_island&) const = default;
};

// map_kind is 2 for a vehicle of a mission and 1 for any other.
struct c_server_to_client_event_add_map_vehicle final : event_record<c_server_to_client_event_add_map_vehicle>
{
    uint32_t vehicle_id = 0;
    mm_vec3d position;
    mm_quat rotation;
    uint8_t map_kind = 0;
    bool is_editable = false;

    auto fields() { return std::tie(vehicle_id, position, rotation, map_kind, is_editable); }
};

struct c_server_to_client_event_remove_map_vehicle final : event_record<c_server_to_client_event_remove_map_vehicle>
{
    uint32_t vehicle_id = 0;

    auto fields() { return std::tie(vehicle_id); }
};

struct c_server_to_client_event_update_map_vehicle final : event_record<c_server_to_client_event_update_map_vehicle>
{
    uint32_t vehicle_id = 0;
    mm_vec3d position;
    mm_quat rotation;

    auto fields() { return std::tie(vehicle_id, position, rotation); }
};

struct c_server_to_client_event_add_map_object final : event_record<c_server_to_client_event_add_map_object>,
                                                       c_map_object
{
    using c_map_object::fields;
};

struct c_server_to_client_event_remove_map_object final : event_record<c_server_to_client_event_remove_map_object>
{
    uint32_t map_object_id = 0;

    auto fields() { return std::tie(map_object_id); }
};

struct c_server_to_client_event_add_map_line final : event_record<c_server_to_client_event_add_map_line>, c_map_line
{
    using c_map_line::fields;
};

struct c_server_to_client_event_remove_map_line final : event_record<c_server_to_client_event_remove_map_line>
{
    uint32_t map_line_id = 0;

    auto fields() { return std::tie(map_line_id); }
};

struct c_server_to_client_event_initialise_island_positions final
    : event_record<c_server_to_client_event_initialise_island_positions>
{
    mm_ring_queue<c_island_position> islands;

    auto fields() { return std::tie(islands); }
};

// A list holds 32,768 tiles; more of them follow as reveal_tile.
struct c_server_to_client_event_initialise_map_data final : event_record<c_server_to_client_event_initialise_map_data>
{
    mm_ring_queue<c_map_island> islands;
    mm_ring_queue<mm_vec2i> discovered_tiles;

    auto fields() { return std::tie(islands, discovered_tiles); }
};

struct c_server_to_client_event_reveal_tile final : event_record<c_server_to_client_event_reveal_tile>
{
    int32_t tile_x = 0;
    int32_t tile_y = 0;

    auto fields() { return std::tie(tile_x, tile_y); }
};

struct c_server_to_client_event_purchase_island final : event_record<c_server_to_client_event_purchase_island>
{
    int32_t tile_x = 0;
    int32_t tile_y = 0;

    auto fields() { return std::tie(tile_x, tile_y); }
};

struct c_server_to_client_event_set_map_label final : event_record<c_server_to_client_event_set_map_label>
{
    mm_ring_queue<c_map_script_label> labels;

    auto fields() { return std::tie(labels); }
};

struct c_server_to_client_event_remove_map_label final : event_record<c_server_to_client_event_remove_map_label>
{
    uint32_t label_id = 0;

    auto fields() { return std::tie(label_id); }
};

struct c_server_to_client_event_clear_fow final : event_record<c_server_to_client_event_clear_fow>
{
};

struct c_server_to_client_event_update_map_addon_zone final
    : event_record<c_server_to_client_event_update_map_addon_zone>,
      c_map_addon_zone
{
    using c_map_addon_zone::fields;
};

struct c_server_to_client_event_set_map_vehicle_popup final
    : event_record<c_server_to_client_event_set_map_vehicle_popup>
{
    uint32_t vehicle_id = 0;

    auto fields() { return std::tie(vehicle_id); }
};

struct c_server_to_client_event_remove_map_addon_zone final
    : event_record<c_server_to_client_event_remove_map_addon_zone>
{
    int32_t zone_index = 0;

    auto fields() { return std::tie(zone_index); }
};
