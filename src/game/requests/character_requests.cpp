// Requests that seat, carry, lead or spawn characters. A player acts only through their own character.
#include "characters/character_actions.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "game/characters/attachments.h"
#include "game/requests/request_handlers.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "serialisation/characters/item_definition.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static bool acts_as(const mm_network_peer& sender, uint32_t character_id)
{
    return sender.is_loopback || (sender.character && sender.character->id == character_id);
}

// A player may also seat whom they carry.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_attach_character_to_seat& request)
{
    const bool is_carried_by_sender =
        sender.character && sender.character->attach_state.carrying_object.is_attached &&
        sender.character->attach_state.carrying_object.scene_object_id == request.character_id;
    if (acts_as(sender, request.character_id) || is_carried_by_sender)
        session.network.send_to_all<c_server_to_client_event_attach_character_to_seat>(
            request.character_id, sender.peer_id, request.component);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_pickup_movable_object& request)
{
    if (acts_as(sender, request.holder_id))
        session.network.send_to_all<c_server_to_client_event_pickup_movable_object>(
            request.holder_id, request.object_id, request.pick_up, request.grab_offset);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_attach_character_to_character& request)
{
    const c_pseudo_object* const carried = session.scene.dynamics->find_object(request.carried_id);
    if (!acts_as(sender, request.carrier_id) || !carried || request.carried_id == request.carrier_id ||
        !can_be_carried(*carried))
        return;
    if (carried->type == e_dynamic_object_type::creature)
        session.scene.scripts->call_on_creature_pickup(request.carrier_id, request.carried_id, carried->creature_type);
    else
        session.scene.scripts->call_on_character_pickup(request.carrier_id, request.carried_id);
    session.network.send_to_all<c_server_to_client_event_attach_character_to_character>(
        sender.peer_id, request.carrier_id, request.carried_id);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_character_follow_character& request)
{
    const c_pseudo_object* const follower = session.scene.dynamics->find_object(request.follower_id);
    if (acts_as(sender, request.leader_id) && follower && follower->is_living_thing() &&
        follower->char_type == e_char_type::npc)
        session.network.send_to_all<c_server_to_client_event_character_follow_character>(
            sender.peer_id, request.leader_id, request.follower_id);
}

void handle_request(const c_session& session, mm_network_peer&,
                    c_client_to_server_request_debug_spawn_character& request)
{
    mm_mat4d transform = make_rigid_transform(request.transform);
    transform.columns[3].xyz = limit_position(transform.columns[3].xyz);
    c_pseudo_object& character =
        session.scene.dynamics->spawn_character(transform, e_char_type::npc, request.outfit_kind,
                                                static_cast<uint32_t>(request.color_seed), request.char_orientation);
    character.visual_data.is_male = request.is_male;
    if (request.outfit_item <= 0 || request.outfit_item >= c_item_data::item_count)
        return;
    c_item_data outfit = make_full_item(c_item_data::e_item(request.outfit_item));
    const float saturation = random_range_f32(0, 1);
    outfit.color = color8_from_hsv(random_range_f32(0, 1), saturation, 1);
    character.set_inventory_item(c_character_inventory::outfit_slot, outfit);
}
