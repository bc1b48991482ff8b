// Requests about characters' health, death and respawning.
#include "characters/character.h"
#include "foundation/math/rigid_transform.h"
#include "game/game_logic.h"
#include "game/requests/inventory_requests.h"
#include "game/requests/request_handlers.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/player_requests.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/arrival.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "tiles/tile_streaming_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static constexpr uint32_t outfit_slot = c_character_inventory::slot_count - 1;

// Says what an incapacitated player has lost and where it is, also to whoever carries them.
static void report_loss(mm_network_api& network, mm_network_peer& player, const mm_vec3d& respawn_point,
                        bool has_dropped_items, bool has_lost_outfit)
{
    const auto notify = [](mm_network_peer& reader, const mm_string& text)
    {
        reader.send<c_server_to_client_event_add_hud_notification>(get_localized_text(e_text::respawn), text,
                                                                   notification_warning);
    };
    const c_scene_object_character* const body = player.character->get_character();
    const c_scene_object_character* const holder = body && body->carrier ? body->carrier->as_character() : nullptr;
    mm_network_peer* const carrier =
        holder && holder->is_player() ? network.find_peer(holder->record->char_network_peer_id) : nullptr;
    const double distance = vec3d_distance(player.character->get_position(), respawn_point);
    mm_string text = "You weren't revived.";
    if (!carrier && network.count_players() > 1)
        text += " You last ten times as long while another player is within 5 m.";
    if (has_dropped_items)
        text += " Your equipment lies " + (carrier ? "beside " + carrier->name : mm_string("where you fell")) +
                mm_string::from_float(static_cast<float>(distance), ", %.0f m from here.");
    if (has_lost_outfit)
        text += " The outfit that you wore is lost.";
    if (!has_dropped_items && !has_lost_outfit)
        text += " You have lost nothing.";
    notify(player, text);
    if (carrier)
        notify(*carrier, player.name + " wasn't revived and is back on land." +
                             (has_dropped_items ? " Their equipment lies beside you." : ""));
}

void c_game_logic::on_request_respawn_player(const c_session& session, mm_network_peer& sender)
{
    c_pseudo_object& character = *sender.character;
    const mm_vec3d respawn_point = scene.tiles->find_respawn_point(character.get_position());
    if (character.is_incapacitated() || character.pseudo_health <= 0)
    {
        const c_scene_object_character* const body = character.get_character();
        for (uint32_t slot = 0; slot < outfit_slot; ++slot)
            on_request_discard_inventory_item(session, sender, character, slot, character.transform,
                                              body ? body->get_carrying_velocity() : mm_vec3());
        const bool has_lost_outfit = character.inventory.slots[outfit_slot].item != c_item_data::inventory_none;
        fill_slot(session, character, outfit_slot, {});
        // The player's client may have dropped the items already.
        report_loss(session.network, sender, respawn_point, std::exchange(character.has_dropped_inventory, false),
                    has_lost_outfit);
    }
    session.network.send_to_all<c_server_to_client_event_respawn_character>(
        sender.peer_id, find_standing_place(scene, respawn_point, &character));
}

void c_game_logic::on_request_notify_dead(mm_network_api& network, const c_pseudo_object& character)
{
    script_operators.kill_character(
        network, character.id,
        character.char_type == e_char_type::player ? network.find_peer(character.char_network_peer_id) : nullptr);
}

void c_game_logic::on_request_recover_character(mm_network_api& network, const c_character_recovery& recovery)
{
    network.send_to_all<c_server_to_client_event_recover_character>(recovery.character_id, recovery.value,
                                                                    recovery.revive);
}

void c_game_logic::on_request_sync_character_health(mm_network_api& network, const c_character_health& health)
{
    c_server_to_client_event_sync_character_health event;
    static_cast<c_character_health&>(event) = health;
    network.send_to_all<c_server_to_client_event_sync_character_health>(event);
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_respawn_player&)
{
    if (!sender.character || !get_game_mode_settings().respawning)
        return;
    session.logic.on_request_respawn_player(session, sender);
    session.scene.scripts->call_on_player_respawn(sender.peer_id);
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_notify_dead&)
{
    if (sender.character)
        session.logic.on_request_notify_dead(session.network, *sender.character);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_recover_character& request)
{
    session.logic.on_request_recover_character(session.network, request);
}

void handle_request(const c_session& session, mm_network_peer&,
                    c_client_to_server_request_sync_character_health& request)
{
    session.logic.on_request_sync_character_health(session.network, request);
}
