#include "tiles/map_data.h"

#include "foundation/math/values.h"
#include "network/events/map_events.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"

template <class entry, class key> static entry* find_entry(mm_ring_queue<entry>& list, key entry::*id, key wanted)
{
    const auto found = std::find_if(list.begin(), list.end(), [&](const entry& at) { return at.*id == wanted; });
    return found == list.end() ? nullptr : &*found;
}

template <class entry, class key> static void remove_entries(mm_ring_queue<entry>& list, key entry::*id, key unwanted)
{
    for (uint32_t i = list.size(); i-- > 0;)
    {
        if (list[i].*id == unwanted)
            list.remove_at(i);
    }
}

void c_map_data::set_map_tiles(const mm_ring_queue<c_map_island>& islands, const c_tile_streaming_manager& tiles)
{
    map_tiles.clear();
    map_tile_indices.clear();
    for (const c_map_island& island : islands)
    {
        map_tile_indices.insert({island.tile_x, island.tile_y}, static_cast<uint32_t>(map_tiles.size()));
        map_tiles.push_back({island, tiles.find_tile_library_entry(island.name)});
    }
}

c_map_data::map_tile* c_map_data::find_map_tile(const mm_vec2i& index)
{
    const uint32_t* const position = map_tile_indices.find_leaf(index);
    return position ? &map_tiles[*position] : nullptr;
}

void c_map_data::add_map_vehicle(const c_server_to_client_event_add_map_vehicle& event)
{
    if (find_entry(map_vehicles, &map_vehicle::vehicle_id, event.vehicle_id))
        return;
    map_vehicle& vehicle = map_vehicles.emplace_back();
    vehicle.vehicle_id = event.vehicle_id;
    vehicle.map_kind = event.map_kind;
    vehicle.is_editable = event.is_editable;
    vehicle.previous_position = vehicle.target_position = event.position;
    vehicle.previous_rotation = vehicle.target_rotation = event.rotation;
}

void c_map_data::update_map_vehicle(const c_server_to_client_event_update_map_vehicle& event)
{
    map_vehicle* const vehicle = find_entry(map_vehicles, &map_vehicle::vehicle_id, event.vehicle_id);
    if (!vehicle)
        return;
    vehicle->previous_position = std::exchange(vehicle->target_position, event.position);
    vehicle->previous_rotation = std::exchange(vehicle->target_rotation, event.rotation);
    vehicle->blend = 0;
}

void c_map_data::set_map_vehicle_name(uint32_t vehicle_id, const mm_string& name)
{
    if (map_vehicle* const vehicle = find_entry(map_vehicles, &map_vehicle::vehicle_id, vehicle_id))
        vehicle->name = name;
}

void c_map_data::remove_map_vehicle(uint32_t vehicle_id)
{
    if (const map_vehicle* const vehicle = find_entry(map_vehicles, &map_vehicle::vehicle_id, vehicle_id))
        leave_marks_of_vehicle(vehicle_id, vehicle->target_position);
    remove_entries(map_vehicles, &map_vehicle::vehicle_id, vehicle_id);
}

void c_map_data::update_map_vehicles(const c_vehicle_local_container& vehicles)
{
    for (map_vehicle& vehicle : map_vehicles)
    {
        if (const c_scene_vehicle* const loaded = vehicles.find_vehicle(vehicle.vehicle_id))
        {
            vehicle.transform = loaded->transform;
            if (!loaded->authors.empty() && vehicle.creator.empty())
                vehicle.creator = loaded->authors.front().username;
            vehicle.previous_position = vehicle.target_position = vehicle.transform.columns[3].xyz;
            vehicle.previous_rotation = vehicle.target_rotation = quat_from_mat4d(vehicle.transform);
            vehicle.blend = 1;
            continue;
        }
        vehicle.blend = std::min(vehicle.blend + 1 / ticks_per_second, 1.0f);
        quat_to_mat4d_rotation(quat_slerp(vehicle.previous_rotation, vehicle.target_rotation, vehicle.blend),
                               vehicle.transform);
        vehicle.transform.columns[3].xyz =
            vehicle.previous_position + (vehicle.target_position - vehicle.previous_position) * vehicle.blend;
    }
}

void c_map_data::add_map_object(const c_map_object& object)
{
    map_objects.push_back(object);
}

void c_map_data::remove_map_object(uint32_t id)
{
    remove_entries(map_objects, &c_map_object::map_object_id, id);
}

void c_map_data::leave_marks_of_vehicle(uint32_t vehicle_id, const mm_vec3d& position)
{
    for (c_map_object& mark : map_objects)
        if (mark.position_type == c_map_object::follows_vehicle && mark.vehicle_id == vehicle_id)
            mark.position = position;
}

void c_map_data::leave_marks_of_object(uint32_t object_id, const mm_vec3d& position)
{
    for (c_map_object& mark : map_objects)
        if (mark.position_type == c_map_object::follows_object && mark.object_id == object_id)
            mark.position = position;
}

void c_map_data::add_map_line(const c_map_line& line)
{
    map_lines.push_back(line);
}

void c_map_data::remove_map_line(uint32_t id)
{
    remove_entries(map_lines, &c_map_line::map_line_id, id);
}

void c_map_data::update_map_addon_zone(const c_map_addon_zone& zone)
{
    c_map_addon_zone* const known = find_entry(map_addon_zones, &c_map_addon_zone::zone_index, zone.zone_index);
    (known ? *known : map_addon_zones.emplace_back()) = zone;
}

void c_map_data::remove_map_addon_zone(int32_t zone_index)
{
    remove_entries(map_addon_zones, &c_map_addon_zone::zone_index, zone_index);
}
