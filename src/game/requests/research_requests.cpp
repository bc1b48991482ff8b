// Research requests.
#include "game/game_logic.h"
#include "game/requests/request_handlers.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/world_requests.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "vehicle/framework/definition/definition_library.h"

void c_game_logic::on_request_begin_research(mm_network_api& network,
                                             const c_client_to_server_request_begin_research& request)
{
    const auto type = static_cast<e_research_node_type>(request.kind);
    const c_research_node* const node =
        scene.tech_tree->find_research_node(type, request.research_id, request.research_name);
    c_game_data& game_data = *scene.game_data;
    if (!node || !scene.tech_tree->begin_research(*node, game_data))
        return;
    network.send_to_all<c_server_to_client_event_add_local_research>(request.kind, node->tech_id, node->component_name,
                                                                     0u);
    network.send_to_all<c_server_to_client_event_set_currency>(game_data.currency, game_data.research_points);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_begin_research& request)
{
    // Another player may have begun research while this one was still asked to confirm.
    const c_vehicle_component_definition_library& library = *session.scene.tech_tree;
    for (const c_active_research& active : library.active_research)
        if (const c_research_node* const node =
                library.find_research_node(active.type, static_cast<uint32_t>(active.tech_id), active.component_name))
            return sender.send<c_server_to_client_event_add_hud_notification>(
                get_localized_text(e_text::warning),
                node->get_name() + " is already being researched. Only one technology can be at a time.",
                notification_warning);
    session.logic.on_request_begin_research(session.network, request);
}
