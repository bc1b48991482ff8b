// Events about tiles, their objects, trees and volcanoes.
#include "game/events/event_handlers.h"
#include "game/events/game_to_logic_handlers.h"
#include "game/game_logic.h"
#include "game/tile_actions.h"
#include "network/events/character_events.h"
#include "network/events/environment_events.h"
#include "network/events/map_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "tiles/map_data.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

void apply_event(const c_session& session, c_server_to_client_event_initialise_island_positions& event)
{
    session.scene.tiles->on_event_initialise_island_positions(session.scene, event.islands);
}

void apply_event(const c_session& session, c_server_to_client_event_init_tile& event)
{
    session.scene.tiles->on_event_init_tile(session.scene, {event.tile_x, event.tile_y}, event.tile_file, event.flag);
}

void apply_event(const c_session& session, c_server_to_client_event_add_tile& event)
{
    session.scene.tiles->on_event_add_tile({event.tile_x, event.tile_y}, event.flag);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_tile& event)
{
    session.scene.tiles->queue_tile_removal({event.tile_x, event.tile_y});
}

void apply_event(const c_session& session, c_server_to_client_event_update_tile_state& event)
{
    session.scene.tiles->on_event_update_tile_state(session.scene, {event.tile_x, event.tile_y}, event.tile_state);
}

void apply_event(const c_session& session, c_server_to_client_event_purchase_island& event)
{
    const mm_vec2i index = {event.tile_x, event.tile_y};
    if (c_map_data::map_tile* const on_map = session.scene.map_data->find_map_tile(index))
        on_map->island.is_purchased = true;
    if (c_pseudo_data_tile* const tile = session.scene.tiles->find_tile_at_index(index))
    {
        tile->purchase(*session.scene.physics);
        session.scene.tiles->add_purchased_tile(index);
    }
}

void apply_event(const c_session& session, c_server_to_client_event_use_interactable& event)
{
    const mm_network_peer_info* const player = session.network.find_player(event.peer_id);
    if (player && player->character)
        use_interactable(session.scene, player->character->get_position(), static_cast<uint32_t>(event.interactable_id),
                         event.activate);
}

static bool is_tree_fire_change(e_tree_change kind)
{
    return kind >= e_tree_change::ignited && kind <= e_tree_change::state_changed;
}

void apply_event(const c_session& session, c_server_to_client_event_update_tree& event)
{
    c_tree_manager& trees = *session.scene.trees;
    c_tree_manager::tree_cell* const cell = trees.find_cell({event.tile_x, event.tile_y});
    const uint32_t index = static_cast<uint32_t>(event.tree_index);
    const e_tree_change kind{event.mode};
    if (!cell || index >= cell->trees.size())
        return;
    if (kind == e_tree_change::felled)
    {
        trees.fell_tree(session.scene, *cell, index, event.falling_tree_id);
        send_record<c_client_to_server_request_sync_tree_velocity>(session.network.requests, event.falling_tree_id);
    }
    else if (is_tree_fire_change(kind))
        trees.apply_update_tree(session.scene, kind, *cell, index, event.tree_state);
}

void apply_event(const c_session& session, c_server_to_client_event_update_tree_dynamic& event)
{
    if (is_tree_fire_change(e_tree_change{event.mode}))
        session.scene.trees->apply_update_tree_dynamic(event.tree_id, event.tree_state);
}

void apply_event(const c_session& session, c_server_to_client_event_sync_tree_velocity& event)
{
    if (const c_tree_manager::dynamic_tree* const tree = session.scene.trees->find_dynamic_tree(event.tree_id))
        session.scene.physics->set_angular_velocity(tree->body, event.angular_velocity);
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_volcanic_eruption& event)
{
    if (c_volcano_manager::volcano* const found =
            session.scene.volcano_manager->find_by_tile({event.tile_x, event.tile_y}))
        found->trigger_eruption();
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_ignite_tree&)
{
    session.scene.trees->ignite_nearest_tree(session.scene, session.logic.camera_position, /*radius*/ 100);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_extinguish_all_trees&)
{
    session.scene.trees->extinguish_all();
}
