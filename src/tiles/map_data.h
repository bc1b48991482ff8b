// What a client's map shows, as the server says: vehicles, marks and lines of scripts, and zones of addons.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "serialisation/world/map_marks.h"

class c_vehicle_local_container;
struct c_server_to_client_event_add_map_vehicle;
struct c_server_to_client_event_update_map_vehicle;

class c_map_data
{
public:
    // Glides from one place to the next, unless it is loaded here.
    struct map_vehicle
    {
        uint32_t vehicle_id = 0;
        uint8_t map_kind = 0;
        bool is_editable = false;
        mm_vec3d previous_position, target_position;
        mm_quat previous_rotation, target_rotation;
        float blend = 1;
        mm_mat4d transform; // that it's drawn with
    };

    void add_map_vehicle(const c_server_to_client_event_add_map_vehicle& event);
    void update_map_vehicle(const c_server_to_client_event_update_map_vehicle& event);
    void remove_map_vehicle(uint32_t vehicle_id);
    void update_map_vehicles(const c_vehicle_local_container& vehicles); // once a tick

    void add_map_object(const c_map_object& object);
    void remove_map_object(uint32_t id); // all that have it
    void add_map_line(const c_map_line& line);
    void remove_map_line(uint32_t id);
    void update_map_addon_zone(const c_map_addon_zone& zone);
    void remove_map_addon_zone(int32_t zone_index);

    mm_ring_queue<map_vehicle> map_vehicles;
    mm_ring_queue<c_map_object> map_objects;
    mm_ring_queue<c_map_line> map_lines;
    mm_ring_queue<c_map_addon_zone> map_addon_zones;
};
