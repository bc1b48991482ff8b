// Presses of buttons, panels and touch screens. The server applies them when its own peer receives the event.
#include "game/game_logic.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/button.h"

// Dragging a lever repeats its press with another point.
static bool is_lever_drag(c_scene_vehicle_component_base& component,
                          const c_client_to_server_request_use_vehicle_button& request)
{
    const c_scene_vehicle_component_button* const button = component.as_button();
    return button && request.press && button->is_pressed && button->get_button_type() == e_button_type::lever;
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_use_vehicle_button& request)
{
    c_scene_vehicle_component_base* const pressed = session.scene.local_vehicles->find_component(request.component);
    if (!pressed || !session.logic.held_buttons.track(sender, *pressed, request))
        return;
    if (request.press && !request.release)
        session.network.send_to_all<c_server_to_client_event_use_vehicle_button>(
            sender.peer_id, request.component, request.press, request.press_position, request.release);
    else
        session.logic.held_buttons.release(session.scene, session.network, sender.peer_id, *pressed,
                                           request.press_position);
    // Addons may open doors or pay for a press, so the name is the server's, not the one in the request.
    if (request.release || is_lever_drag(*pressed, request))
        return;
    log_use_of_vehicle(session, sender, "pressed a button", request.component.vehicle_id);
    session.scene.scripts->call_on_button_press(request.component.vehicle_id, sender.peer_id,
                                                pressed->get_tooltip_name(request.press_position), request.press);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_set_vehicle_button_float_input& request)
{
    log_use_of_vehicle(session, sender, "used a keypad", request.component.vehicle_id);
    session.network.send_to_all<c_server_to_client_event_set_vehicle_button_float_input>(
        sender.peer_id, request.component, request.value, request.input_index);
}
