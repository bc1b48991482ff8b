// Requests that seat, carry, lead or spawn characters. A player acts only through their own character.
#include "characters/character.h"
#include "characters/character_actions.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "game/characters/attachments.h"
#include "game/characters/following.h"
#include "game/interaction/interaction_rules.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "game/requests/workbench.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static bool acts_as(const mm_network_peer& sender, uint32_t character_id)
{
    return sender.is_loopback || (sender.character && sender.character->id == character_id);
}

// Returns the seat for an absent player who has to make room for `character`, if there is any. On their feet, they
// could fall out of a plane.
static const c_scene_vehicle_component_seat* find_other_seat(const c_scene_vehicle_component_seat& taken,
                                                             const c_scene_object_character* character)
{
    const c_scene_vehicle& vehicle = *taken.body->vehicle;
    if (character && character->seat && character->seat->body->vehicle == &vehicle)
        return character->seat;
    const c_scene_vehicle_component_seat* free_seat = nullptr;
    vehicle.for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& other)
        {
            if (const auto* const seat = other.as_seat(); seat && !free_seat && !seat->has_occupant())
                free_seat = seat;
        });
    return free_seat;
}

// A player may also seat whom they carry.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_attach_character_to_seat& request)
{
    const bool is_carried_by_sender =
        sender.character && sender.character->attach_state.carrying_object.is_attached &&
        sender.character->attach_state.carrying_object.scene_object_id == request.character_id;
    if ((!acts_as(sender, request.character_id) && !is_carried_by_sender) ||
        !may_board(session, sender, request.component.vehicle_id))
        return;
    const auto seat_somebody = [&](uint32_t id, uint16_t peer_id, const c_component_address& seat)
    { session.network.send_to_all<c_server_to_client_event_attach_character_to_seat>(id, peer_id, seat); };

    // An absent player gives the seat to another one.
    c_scene_vehicle_component_base* const component = find_linked_component(session.scene, request.component);
    const c_scene_vehicle_component_seat* const seat = component ? component->as_seat() : nullptr;
    if (seat && !is_carried_by_sender && seat->has_linked_controls()) // not for passengers
        log_use_of_vehicle(session, sender, "took the controls", request.component.vehicle_id);
    if (is_carried_by_sender || !seat || !seat->character ||
        !is_player_absent(session.network, *seat->character->record))
        return seat_somebody(request.character_id, sender.peer_id, request.component);
    const uint32_t absent_id = seat->character->record->id;
    const c_scene_vehicle_component_seat* const other_seat =
        find_other_seat(*seat, session.scene.dynamics->find_character(request.character_id));
    session.network.send_to_all<c_server_to_client_event_detach_character_from_seat>(c_pseudo_object::no_peer,
                                                                                     absent_id);
    seat_somebody(request.character_id, sender.peer_id, request.component);
    if (other_seat)
        seat_somebody(absent_id, c_pseudo_object::no_peer, make_component_address(make_vehicle_link(*other_seat)));
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_attach_to_ladder& request)
{
    if (request.ladder_id != -1 || may_board(session, sender, request.component.vehicle_id)) // or it is an island's
        session.network.send_to_all<c_server_to_client_event_attach_character_to_ladder>(
            sender.peer_id, request.character_id, request.component, request.ladder_id);
}

// Somebody could couple a held connector, and so take fuel. Other handles only give a hold.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_attach_to_handle& request)
{
    c_scene_vehicle_component_base* const handle =
        request.attach ? session.scene.local_vehicles->find_component(request.component) : nullptr;
    if (handle && handle->as_connector())
        log_use_of_vehicle(session, sender, "held a connector", request.component.vehicle_id);
    session.network.send_to_all<c_server_to_client_event_attach_to_handle>(
        sender.peer_id, request.component, request.attach, request.grip_flag, request.right_hand);
}

// An absent player also gives up what they carry.
static void release_from_absent_player(const c_session& session, uint32_t object_id)
{
    const auto is_carrying = [&](const c_pseudo_object* record)
    {
        const c_attachment_scene_object& link = record->attach_state.carrying_object;
        return link.is_attached && link.scene_object_id == object_id && record->get_character() &&
               is_player_absent(session.network, *record);
    };
    const mm_ring_queue<c_pseudo_object*>& objects = session.scene.dynamics->live_objects;
    if (const auto carrier = std::ranges::find_if(objects, is_carrying); carrier != objects.end())
        session.network.send_to_all<c_server_to_client_event_pickup_movable_object>((*carrier)->id, 0u, false,
                                                                                    mm_vec3());
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_pickup_movable_object& request)
{
    if (!acts_as(sender, request.holder_id))
        return;
    if (request.pick_up)
        release_from_absent_player(session, request.object_id);
    session.network.send_to_all<c_server_to_client_event_pickup_movable_object>(request.holder_id, request.object_id,
                                                                                request.pick_up, request.grab_offset);
}

// Logs who moves the character of a player who has left, and leaves a note for that player.
static void report_moving(const c_session& session, const mm_network_peer& sender, const c_pseudo_object& character,
                          const char* verb)
{
    if (!sender.character || !has_player_left(character))
        return;
    const std::string name = character.network_name.c_str();
    session.network.warn_about_peer(
        sender,
        (verb + (" " + name) + ", account " + std::to_string(character.char_steam_id) + ", who has left").c_str());
    session.scene.vehicles->add_owner_note(character.char_steam_id, sender.name + " " + verb + " your character.");
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_attach_character_to_character& request)
{
    const c_pseudo_object* const carried = session.scene.dynamics->find_object(request.carried_id);
    if (!acts_as(sender, request.carrier_id) || !carried || request.carried_id == request.carrier_id ||
        !can_be_carried(*carried))
        return;
    release_from_absent_player(session, request.carried_id);
    report_moving(session, sender, *carried, "carried");
    session.network.send_to_all<c_server_to_client_event_attach_character_to_character>(
        sender.peer_id, request.carrier_id, request.carried_id);
    if (carried->type == e_dynamic_object_type::creature)
        session.scene.scripts->call_on_creature_pickup(request.carrier_id, request.carried_id, carried->creature_type);
    else
        session.scene.scripts->call_on_character_pickup(request.carrier_id, request.carried_id);
}

// A character that already follows the player stops. One that follows somebody else changes over.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_character_follow_character& request)
{
    const c_pseudo_object* const follower = session.scene.dynamics->find_object(request.follower_id);
    if (!acts_as(sender, request.leader_id) || !follower || !follower->is_living_thing() ||
        follower->char_type != e_char_type::npc)
        return;
    const c_scene_object_character* const character = follower->get_character();
    if (character && character->is_following() &&
        find_chain_head(*character) == session.scene.dynamics->find_character(request.leader_id))
        return send_stop_following(session.network, *character);
    report_moving(session, sender, *follower, "led");
    session.network.send_to_all<c_server_to_client_event_character_follow_character>(sender.peer_id, request.leader_id,
                                                                                     request.follower_id);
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

// Sends what the server has read instead of the sender's bytes, of which there could be any number.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_leave_wardrobe& request)
{
    c_character_visual_data look;
    mm_archive archive(e_archive_format::binary, false);
    if (!archive.load_buffer(request.outfit_data))
        return;
    look.serialize(archive);
    const mm_buffer outfit_data = write_binary([&](mm_archive& written) { look.serialize(written); });
    if (outfit_data.size == request.outfit_data.size)
        session.network.send_to_all<c_server_to_client_event_leave_wardrobe>(sender.peer_id, outfit_data);
}
