// Requests about tiles, their objects, trees and volcanoes.
#include "game/interaction/interaction_rules.h"
#include "game/requests/reach.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "game/tile_actions.h"
#include "network/creative_rules.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene_object.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

// The server applies the use at once, so that a tile state sent in the same update already contains it.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_use_interactable& request)
{
    const c_pseudo_data_tile* const tile =
        sender.character ? session.scene.tiles->find_tile_at(sender.character->get_position()) : nullptr;
    const c_scene_tile_definition* const definition = tile ? tile->get_definition() : nullptr;
    c_scene_object* const object =
        definition ? definition->find_object(static_cast<uint32_t>(request.interactable_id)) : nullptr;
    const c_scene_object_interactable* const target = object ? object->as_interactable() : nullptr;
    if (!target || needs_purchase(*tile, *target) || !is_near(sender, target->get_position()))
        return;
    if (use_interactable(session.scene, sender.character->get_position(),
                         static_cast<uint32_t>(request.interactable_id), request.activate))
        session.network.send_to_remote_peers<c_server_to_client_event_use_interactable>(
            sender.peer_id, request.interactable_id, request.activate);
}

static bool purchase_and_announce(const c_session& session, c_pseudo_data_tile* tile, bool is_free)
{
    if (!purchase_tile(session.scene, tile, is_free))
        return false;
    const c_game_data& progress = *session.scene.game_data;
    session.network.send_to_all<c_server_to_client_event_purchase_island>(tile->index.x, tile->index.y);
    session.network.send_to_remote_peers<c_server_to_client_event_set_currency>(progress.currency,
                                                                                progress.research_points);
    return true;
}

// Returns whether the player is near a place where the island is offered.
static bool is_at_purchase_point(const mm_network_peer& sender, const c_pseudo_data_tile* tile)
{
    const c_scene_tile_definition* const definition = tile ? tile->get_definition() : nullptr;
    if (!definition)
        return false;
    for (const c_scene_object_interactable& interactable : definition->interactables)
        if (interactable.interact_type == c_scene_object_interactable::purchase &&
            is_near(sender, interactable.get_position()))
            return true;
    return false;
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_purchase_island& request)
{
    if (!check_workbench_right(sender, "Buying property"))
        return;
    const mm_vec2i index = {request.tile_x, request.tile_y};
    // Whoever may change the rules can unlock all islands from anywhere.
    if (!may_ask(sender, e_request_right::world) &&
        !is_at_purchase_point(sender, session.scene.tiles->find_tile_at_index(index)))
        return;
    const bool is_free =
        get_game_mode_settings().infinite_money || (request.free_of_charge && may_ask(sender, e_request_right::world));
    c_pseudo_data_tile* const tile = session.scene.tiles->find_tile_at_index(index);
    if (!purchase_and_announce(session, tile, is_free))
        return;
    const mm_string price = is_free ? "" : mm_string::from_int(static_cast<int32_t>(tile->purchase_cost), " for $%d");
    const mm_string purchase = "bought " + (tile->map_labels.empty() ? "an island" : tile->map_labels[0].text) + price;
    session.network.send_to_all<c_server_to_client_event_add_hud_notification>(
        "Property purchased", sender.name + " " + purchase + ".", notification_warning);
    log_action(sender, purchase.c_str() + (" at x " + std::to_string(std::lround(tile_index_to_world(index).x))) +
                           " m, z " + std::to_string(std::lround(tile_index_to_world(index).z)) + " m");
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_purchase_islands_all&)
{
    get_game_mode_settings().unlock_all_islands = true;
    send_unlisted_rules(session.network);
    bool has_changed = false;
    for (c_pseudo_data_tile* tile : session.scene.tiles->tiles)
        has_changed |= purchase_and_announce(session, tile, /*is_free*/ true);
    if (has_changed)
        log_action(sender, "unlocked all islands");
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_update_tile_state& request)
{
    session.scene.tiles->queue_tile_state_request(sender.peer_id, {request.tile_x, request.tile_z});
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_spawn_volcanic_eruption& request)
{
    if (!session.scene.volcano_manager->erupt_nearest(session.scene, session.network, request.position))
        sender.send<c_server_to_client_event_add_hud_notification>(get_localized_text(e_text::spawn_volcanic_eruption),
                                                                   "No volcano is near.", notification_failure);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_sync_tree_velocity& request)
{
    if (const c_tree_manager::dynamic_tree* const tree = session.scene.trees->find_dynamic_tree(request.tree_id))
        sender.send<c_server_to_client_event_sync_tree_velocity>(tree->id, tree->body->angular_velocity);
}
