// Events for research, money and stock. The server applies these changes before it sends them.
#include "game/events/event_handlers.h"
#include "network/events/interface_events.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/framework/definition/definition_library.h"

void apply_event(const c_session& session, c_server_to_client_event_set_unlocked_research& event)
{
    if (g_is_server)
        return;
    const c_scene& scene = session.scene;
    scene.game_data->unlocked_research = event.research_ids;
    scene.tech_tree->update_unlock_states(*scene.game_data);
}

template <class event> static c_active_research get_research(const event& named, uint32_t ticks = 0)
{
    return {static_cast<e_research_node_type>(named.kind), static_cast<int32_t>(named.research_id), named.research_name,
            ticks};
}

void apply_event(const c_session& session, c_server_to_client_event_add_local_research& event)
{
    session.scene.tech_tree->add_local_research(get_research(event, event.value));
    post_event(session.logic_to_game,
               c_event_logic_to_game_set_active_research{event.kind, static_cast<int32_t>(event.research_id),
                                                         event.research_name, event.value});
}

void apply_event(const c_session& session, c_server_to_client_event_remove_local_research& event)
{
    session.scene.tech_tree->remove_local_research(get_research(event));
    post_event(session.logic_to_game, c_event_logic_to_game_set_active_research{});
}

void apply_event(const c_session& session, c_server_to_client_event_unlock_research& event)
{
    c_scene& scene = session.scene;
    const auto type = static_cast<e_research_node_type>(event.kind);
    if (const c_research_node* const node =
            scene.tech_tree->find_research_node(type, event.research_id, event.research_name))
    {
        scene.tech_tree->unlock_research(*node, *scene.game_data);
        if (node->type == e_research_node_type::technology)
            post_event(session.logic_to_game,
                       c_event_logic_to_game_research_complete{static_cast<int32_t>(node->tech_id)});
    }
    post_event(session.logic_to_game, c_event_logic_to_game_refresh_research_ui{});
}

void apply_event(const c_session& session, c_server_to_client_event_set_inventory& event)
{
    if (g_is_server)
        return;
    const c_scene& scene = session.scene;
    scene.game_data->unlocked_components.clear();
    for (const c_available_component& component : event.entries)
    {
        if (component.is_available)
            scene.game_data->add_unlocked_component(component.name);
    }
    scene.tech_tree->update_unlock_states(*scene.game_data);
}

void apply_event(const c_session& session, c_server_to_client_event_set_currency& event)
{
    if (g_is_server)
        return;
    c_game_data& game_data = *session.scene.game_data;
    game_data.currency = event.currency;
    game_data.research_points = event.research_points;
}

void apply_event(const c_session& session, c_server_to_client_event_update_workbench_inventory& event)
{
    if (!g_is_server)
        session.scene.tiles->get_tile_inventory({event.tile_x, event.tile_z}) = {
            {event.tile_x, event.tile_z}, event.coal, event.uranium_ingots, event.diesel, event.jet_fuel};
}
