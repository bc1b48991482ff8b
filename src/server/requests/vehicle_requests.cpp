#include "game_states/simulation_state.h"
#include "platform/platform.h"
#include "scene/streaming/vehicle_sync.h"
#include "server/application/application_state_game.h"
#include "server/requests/request_handlers.h"

void get_vehicle_data(const c_session& session, mm_network_peer& sender,
                      c_client_to_server_request_get_vehicle_data& request)
{
    send_vehicle_data(*session.application.scene, session.platform.file_system, request.vehicle_id, sender);
}

void get_vehicle_state(const c_session& session, mm_network_peer& sender,
                       c_client_to_server_request_get_vehicle_state& request)
{
    send_vehicle_state(*session.application.scene, request.vehicle_id, sender);
}

void teleport_vehicle(const c_session& session, mm_network_peer& sender,
                      c_client_to_server_request_teleport_vehicle& request)
{
    session.application.simulation->game_logic.on_request_teleport_vehicle(session.platform.file_system, sender,
                                                                           request);
}
