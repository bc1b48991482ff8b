// What players do with the items that their characters carry. The server's own player has none.
#include "foundation/math/rigid_transform.h"
#include "game_states/simulation_state.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "server/application/application_state_game.h"
#include "server/requests/request_handlers.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// The sender's client has done it already.
template <class function> static void tell_others(mm_network_api& network, const mm_network_peer& sender, function tell)
{
    for (mm_network_peer* const peer : network.joined_peers)
    {
        if (c_event_list* const events = peer == &sender ? nullptr : peer->get_events())
            tell(*events);
    }
}

void sync_item_slot(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_sync_item_slot& request)
{
    if (!sender.character)
        return;
    sender.character->set_inventory_item(static_cast<uint32_t>(request.slot_index),
                                         request.item); // he may drop it next
    session.network.tell_all(
        [&](c_event_list& events)
        { queue_event_set_inventory_item(events, sender.character->id, request.slot_index, request.item, false); });
}

void collect_dynamic_item(const c_session& session, mm_network_peer& sender,
                          c_client_to_server_request_collect_dynamic_item& request)
{
    if (sender.character)
        session.application.simulation->game_logic.on_request_collect_dynamic_item(session.network, *sender.character,
                                                                                   request);
}

void discard_inventory_item(const c_session& session, mm_network_peer&,
                            c_client_to_server_request_discard_inventory_item& request)
{
    c_pseudo_object* const character = session.application.scene->dynamics->find_object(request.character_id);
    if (!character || character->type != e_dynamic_object_type::character)
        return;
    mm_mat4d transform = request.transform;
    transform.columns[3].xyz = limit_position(transform.columns[3].xyz);
    session.application.simulation->game_logic.on_request_discard_inventory_item(
        session.network, *character, static_cast<uint32_t>(request.slot_index), transform, request.velocity);
}

void set_active_inventory_slot(const c_session& session, mm_network_peer& sender,
                               c_client_to_server_request_set_active_inventory_slot& request)
{
    if (!sender.character)
        return;
    tell_others(session.network, sender,
                [&](c_event_list& events)
                { queue_event_set_active_inventory_slot(events, sender.character->id, request.slot_index); });
}

void on_use_inventory_equipment(const c_session& session, mm_network_peer& sender,
                                c_client_to_server_request_on_use_inventory_equipment& request)
{
    if (!sender.character)
        return;
    tell_others(session.network, sender,
                [&](c_event_list& events)
                {
                    queue_event_on_use_inventory_equipment(events, sender.character->id, request.slot_index,
                                                           request.item, request.target);
                });
}

void play_equipment_sfx(const c_session& session, mm_network_peer& sender,
                        c_client_to_server_request_play_equipment_sfx& request)
{
    if (!sender.character)
        return;
    session.network.tell_all(
        [&](c_event_list& events)
        {
            queue_event_play_equipment_sfx(events, sender.character->id, request.item_type, request.sound_name,
                                           request.play, request.volume, request.sound_param);
        });
}
