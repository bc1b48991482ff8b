#include "scene/scene.h"
#include "server/application_state_game.h"
#include "server/events/event_handlers.h"
#include "vehicle/framework/definition_library.h"

void apply_event(const c_session& session, c_server_to_client_event_unlock_research& event)
{
    c_scene& scene = *session.application.scene;
    const auto type = static_cast<e_research_node_type>(event.kind);
    if (const c_research_node* const node =
            scene.tech_tree->find_research_node(type, event.research_id, event.research_name))
        scene.tech_tree->unlock_research(*node, *scene.game_data);
}
