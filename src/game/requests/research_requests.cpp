// Research requests.
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/world_requests.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/events/player_warning.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "vehicle/framework/definition/definition_library.h"

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_begin_research& request)
{
    if (!check_workbench_right(sender, "Research"))
        return;
    // Another player may have begun research while this one was still asked to confirm.
    c_vehicle_component_definition_library& library = *session.scene.tech_tree;
    for (const c_active_research& active : library.active_research)
        if (const c_research_node* const node =
                library.find_research_node(active.type, static_cast<uint32_t>(active.tech_id), active.component_name))
            return warn(sender,
                        node->get_name() + " is already being researched. Only one technology can be at a time.");

    const c_research_node* const node = library.find_research_node(static_cast<e_research_node_type>(request.kind),
                                                                   request.research_id, request.research_name);
    c_game_data& game_data = *session.scene.game_data;
    if (!node || !library.begin_research(*node, game_data))
        return;
    mm_network_api& network = session.network;
    network.send_to_all<c_server_to_client_event_add_local_research>(request.kind, node->tech_id, node->component_name,
                                                                     0u);
    network.send_to_all<c_server_to_client_event_set_currency>(game_data.currency, game_data.research_points);
    const mm_string action =
        "began to research " + node->get_name() +
        mm_string::from_int(node->cost, node->cost == 1 ? " for %d research point" : " for %d research points");
    network.send_to_all<c_server_to_client_event_add_hud_notification>(
        "Research begun", sender.name + " " + action + ".", notification_warning);
    log_action(sender, action.c_str());
}
