// Players opening and closing manual doors.
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/propulsion/doors/door_manual.h"

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_set_manual_door& request)
{
    const c_component_address& address = request.component;
    const c_scene_vehicle_body* const body =
        session.scene.local_vehicles->find_body(address.vehicle_id, static_cast<uint32_t>(address.body_index));
    const auto* const door =
        body ? find_manual_door(body->find_component_at_voxel(address.voxel), request.is_sliding) : nullptr;
    if (!door)
        return;
    log_use_of_vehicle(session, sender, "used a door", address.vehicle_id);
    if (door->can_set_open(request.open))
        session.network.send_to_all<c_server_to_client_event_set_manual_door>(sender.peer_id, address, request.open,
                                                                              request.is_sliding);
    else // the asking client has moved its door already
        sender.send<c_server_to_client_event_set_manual_door>(sender.peer_id, address, door->is_open,
                                                              request.is_sliding);
}
