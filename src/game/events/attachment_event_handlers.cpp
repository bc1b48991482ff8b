// Events that attach characters to seats, ladders, handles and each other. Links are written to the record first, so
// one whose target isn't loaded here yet takes effect later.
#include "characters/character_actions.h"
#include "game/characters/attachments.h"
#include "game/characters/following.h"
#include "game/events/event_handlers.h"
#include "game/interaction/interaction.h"
#include "network/events/character_events.h"
#include "network/network_api.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/framework/definition/component_definition.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/wildlife_actions.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static c_attachment_vehicle make_attachment(const c_component_address& address)
{
    return {address.vehicle_id, static_cast<uint32_t>(address.body_index), address.voxel, true};
}

// Goes by the records: they also know who has a seat of a vehicle that isn't loaded here yet.
static bool is_taken_by_another(const c_scene& scene, const c_attachment_vehicle& seat, uint32_t character_id)
{
    return std::ranges::any_of(scene.dynamics->live_objects, [&](const c_pseudo_object* other)
                               { return other->id != character_id && other->attach_state.vehicle_seat == seat; });
}

void apply_event(const c_session& session, c_server_to_client_event_attach_character_to_seat& event)
{
    if (is_taken_by_another(session.scene, make_attachment(event.component), event.character_id))
        return;
    // A creature sits down in its next update.
    if (c_scene_object_creature* const creature = session.scene.dynamics->find_creature(event.character_id))
    {
        const c_attachment_vehicle seat = make_attachment(event.component);
        if (creature->owner.attach_state.vehicle_seat != seat)
            unseat_creature(session.scene, *creature);
        creature->owner.attach_state.vehicle_seat = seat;
    }
    c_scene_object_character* const character = session.scene.dynamics->find_character(event.character_id);
    if (!character)
        return;
    c_scene_vehicle_component_base* const component = find_linked_component(session.scene, event.component);
    if (!component)
        character->record->attach_state.vehicle_seat = make_attachment(event.component);
    else if (c_scene_vehicle_component_seat* const seat = component->as_seat())
        seat_character(session, *character, *seat);
}

void apply_event(const c_session& session, c_server_to_client_event_detach_character_from_seat& event)
{
    if (c_scene_object_creature* const creature = session.scene.dynamics->find_creature(event.character_id))
        creature->owner.attach_state.vehicle_seat = {};
    c_scene_object_character* const character = session.scene.dynamics->find_character(event.character_id);
    if (!character)
        return;
    unseat_character(session, *character);
    character->record->attach_state.vehicle_seat = {};
}

void apply_event(const c_session& session, c_server_to_client_event_attach_character_to_ladder& event)
{
    c_scene_object_character* const character = session.scene.dynamics->find_character(event.character_id);
    if (!character || character->is_on_ladder())
        return;
    c_character_attach_state& links = character->record->attach_state;
    links.vehicle_ladder = {};
    links.scene_ladder = {};
    if (event.ladder_id == -1)
        links.vehicle_ladder = make_attachment(event.component);
    else
        links.scene_ladder = {static_cast<uint32_t>(event.ladder_id), true};
    apply_character_attachment_state(session, *character);
}

void apply_event(const c_session& session, c_server_to_client_event_detach_character_from_ladder& event)
{
    c_scene_object_character* const character = session.scene.dynamics->find_character(event.character_id);
    if (!character)
        return;
    const bool was_aboard = character->ladder.on_vehicle.is_attached;
    leave_ladder(session.scene, *character, event.exit_velocity);
    character->record->attach_state.scene_ladder = {};
    character->record->attach_state.vehicle_ladder = {};
    // The first-person look angles were relative to the body, which turned with the vehicle and is upright again.
    if (was_aboard && character->is_local && !character->third_person_view)
        post_event(session.logic_to_game,
                   c_event_logic_to_game_set_camera_orientation{character->look_yaw, character->look_pitch});
}

void apply_event(const c_session& session, c_server_to_client_event_attach_to_handle& event)
{
    c_scene_object_character* const character = find_player_character(session.network, event.peer_id);
    if (!character)
        return;
    if (event.attach && event.component.vehicle_id == 0) // only the grip changes
    {
        (event.right_hand ? character->grip_flag_1 : character->grip_flag_2) = event.grip_flag;
        return;
    }
    event.right_hand ? character->release_handle_1() : character->release_handle_2();
    if (!event.attach)
        return;
    c_character_attach_state& links = character->record->attach_state;
    (event.right_hand ? links.vehicle_handle_right : links.vehicle_handle_left) = make_attachment(event.component);
    (event.right_hand ? character->grip_flag_1 : character->grip_flag_2) = event.grip_flag;
    apply_character_attachment_state(session, *character);

    c_scene_vehicle_component_base* const component = find_linked_component(session.scene, event.component);
    c_scene_vehicle_component_connector* const connector = component ? component->as_connector() : nullptr;
    if (connector && event.grip_flag &&
        connector->definition->flags & c_scene_vehicle_component_connector::flag_latching)
        connector->release_timer = 120;
}

void apply_event(const c_session& session, c_server_to_client_event_attach_character_to_character& event)
{
    c_scene_object_character* const carrier = session.scene.dynamics->find_character(event.carrier_id);
    c_scene_object_character* const carried = session.scene.dynamics->find_character(event.carried_id);
    if (c_scene_object_creature* const creature =
            carrier ? session.scene.dynamics->find_creature(event.carried_id) : nullptr)
    {
        unseat_creature(session.scene, *creature);
        creature->owner.attach_state.vehicle_seat = {}; // also a seat that isn't loaded here yet
        pickup_creature(*session.scene.physics, *carrier, *creature);
    }
    if (!carrier || !carried || !can_pickup_character(*carrier, *carried))
        return;
    get_up(session, *carried);
    pickup_character(*session.scene.physics, *carrier, *carried);
}

void apply_event(const c_session& session, c_server_to_client_event_character_follow_character& event)
{
    c_scene_object_character* const leader = session.scene.dynamics->find_character(event.leader_id);
    c_scene_object_character* const follower = session.scene.dynamics->find_character(event.follower_id);
    if (!follower || leader == follower)
        return;
    const c_scene_object_character* const old_leader = find_chain_head(*follower);
    stop_following(*session.scene.physics, *follower);
    if (leader && leader != old_leader && event.peer_id != c_pseudo_object::no_peer)
    {
        leave_ladder(session.scene, *follower, {});
        start_following(*session.scene.physics, *follower, *leader);
    }
    const c_scene_object_character* const player = session.scene.get_local_character();
    if (!player || (player != leader && player != old_leader))
        return;
    interactable_tooltip_data tooltip;
    compose_interaction_prompt(session, *player, tooltip);
    post_event(session.logic_to_game, c_event_logic_to_game_set_interactable_label{tooltip.text});
}

void apply_event(const c_session& session, c_server_to_client_event_pickup_movable_object& event)
{
    const c_scene& scene = session.scene;
    c_scene_object_character* const character = scene.dynamics->find_character(event.holder_id);
    if (c_scene_object_creature* const creature = scene.dynamics->find_creature(event.holder_id))
        creature->owner.attach_state.carrying_object = {event.object_id, event.pick_up}; // its next update follows this
    if (!character)
        return;
    if (!event.pick_up)
    {
        drop_carried_object(*scene.physics, *character, true);
        character->record->attach_state.carrying_object = {}; // also what hasn't been taken up here yet
        return;
    }
    c_scene_object* const object = scene.dynamics->find_live_object(event.object_id);
    c_scene_object_movable* const movable = object ? object->as_movable() : nullptr;
    if (!movable)
        return;
    if (movable->carrier && movable->carrier->as_creature())
        creature_drop_movable(*scene.physics, *movable->carrier->as_creature());
    pickup_movable(*scene.physics, *character, *movable, event.grab_offset);
}
