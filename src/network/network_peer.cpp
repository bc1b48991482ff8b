#include "network/network_peer.h"

#include "network/messages/messages.h"

mm_network_peer::mm_network_peer() = default;
mm_network_peer::~mm_network_peer() = default;

c_event_list* mm_network_peer::get_events()
{
    if (update_message)
        return &update_message->events;
    return state == joined ? &waiting_events : nullptr;
}

void mm_network_peer::open_update(uint32_t network_tick, uint32_t elapsed_ms)
{
    update_message = &queue_message_server_to_client_update(list_queue, network_tick, elapsed_ms);
    update_message->events = std::move(waiting_events);
}

c_peer_vehicle* mm_network_peer::find_loaded_vehicle(uint32_t vehicle_id)
{
    for (c_peer_vehicle& vehicle : loaded_vehicles)
        if (vehicle.vehicle_id == vehicle_id)
            return &vehicle;
    return nullptr;
}

c_peer_vehicle& mm_network_peer::add_loaded_vehicle(uint32_t vehicle_id)
{
    return loaded_vehicles.emplace_back(vehicle_id);
}

void mm_network_peer::remove_loaded_vehicle(uint32_t vehicle_id)
{
    for (uint32_t i = 0; i < loaded_vehicles.size(); ++i)
        if (loaded_vehicles[i].vehicle_id == vehicle_id)
            return loaded_vehicles.remove_at(i);
}

bool mm_network_peer::has_map_vehicle(uint32_t vehicle_id) const
{
    return std::find(map_vehicles.begin(), map_vehicles.end(), vehicle_id) != map_vehicles.end();
}

void mm_network_peer::add_map_addon_zone(const c_peer_map_zone& zone)
{
    map_zones.push_back(zone);
}
