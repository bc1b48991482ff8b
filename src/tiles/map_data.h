// What the map shows, as received from the server: islands, vehicles, scripts' marks and lines, and addon zones.
#pragma once

#include <optional>

#include "foundation/containers/cell_tree.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "network/events/map_events.h"
#include "serialisation/world/map_marks.h"

class c_tile_streaming_manager;
class c_vehicle_local_container;
struct c_tile_library_entry;

class c_map_data
{
public:
    struct map_tile
    {
        c_map_island island;
        const c_tile_library_entry* library_entry = nullptr; // has the map geometry; null if the tile isn't installed
    };

    // Interpolates between the server's updates, unless the vehicle is loaded on this machine.
    struct map_vehicle
    {
        uint32_t vehicle_id = 0;
        uint8_t map_kind = 0;
        bool is_editable = false;
        mm_string creator; // Empty until the vehicle has been loaded on this machine.
        mm_string name;    // see c_vehicle_record::get_display_name
        mm_vec3d previous_position, target_position;
        mm_quat previous_rotation, target_rotation;
        float blend = 1;
        mm_mat4d transform; // where it is drawn
    };

    void set_map_tiles(const mm_ring_queue<c_map_island>& islands, const c_tile_streaming_manager& tiles);
    map_tile* find_map_tile(const mm_vec2i& index); // null for open ocean

    void add_map_vehicle(const c_server_to_client_event_add_map_vehicle& event);
    void update_map_vehicle(const c_server_to_client_event_update_map_vehicle& event);
    void set_map_vehicle_name(uint32_t vehicle_id, const mm_string& name);
    void remove_map_vehicle(uint32_t vehicle_id);
    void update_map_vehicles(const c_vehicle_local_container& vehicles); // once per tick

    void add_map_object(const c_map_object& object);
    void remove_map_object(uint32_t id); // removes every object with that id
    // Call before the vehicle or object leaves this machine. It rests where it was last, and so do the marks that
    // follow it.
    void leave_marks_of_vehicle(uint32_t vehicle_id, const mm_vec3d& position);
    void leave_marks_of_object(uint32_t object_id, const mm_vec3d& position);
    void add_map_line(const c_map_line& line);
    void remove_map_line(uint32_t id);
    void update_map_addon_zone(const c_map_addon_zone& zone);
    void remove_map_addon_zone(int32_t zone_index);

    std::vector<map_tile> map_tiles;
    mm_ring_queue<map_vehicle> map_vehicles;
    mm_ring_queue<c_map_object> map_objects;
    mm_ring_queue<c_map_line> map_lines;
    mm_ring_queue<c_map_addon_zone> map_addon_zones;
    // The answer to a click on a vehicle, until the map screen takes it: the number of vehicles on its workbench.
    std::optional<uint32_t> pending_vehicle_popup;

private:
    mm_grid_quadtree<uint32_t> map_tile_indices;
};
