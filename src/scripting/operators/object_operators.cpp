#include "scripting/operators/script_operators.h"

#include "characters/character_actions.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "physics/physics_scene_object.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "scripting/host/script_host.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/components/crew/seat.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/pseudo_objects/detach.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static c_scene_object_creature* get_live_creature(const c_pseudo_object* object)
{
    return object && object->live ? object->live->creature.get() : nullptr;
}

c_pseudo_object* c_script_operators::find_object(uint32_t id) const
{
    return scene.dynamics->find_object(id);
}

c_pseudo_object* c_script_operators::spawn_object(const mm_mat4d& transform, uint32_t type)
{
    if (type > static_cast<uint32_t>(e_dynamic_object_type::last))
        return nullptr;
    return scene.dynamics->spawn_object(transform, static_cast<e_dynamic_object_type>(type));
}

c_pseudo_object* c_script_operators::spawn_character(const mm_mat4d& transform, uint32_t outfit)
{
    return &scene.dynamics->spawn_character(transform, e_char_type::npc, static_cast<int32_t>(outfit),
                                            static_cast<uint32_t>(mm_rand()), {});
}

c_pseudo_object* c_script_operators::spawn_animal(const mm_mat4d& transform, uint32_t kind, float scale)
{
    return scene.dynamics->spawn_animal(scale, transform, static_cast<int32_t>(kind));
}

c_pseudo_object* c_script_operators::spawn_creature(const mm_mat4d& transform, uint32_t creature_type, float scale)
{
    return scene.dynamics->spawn_creature(scale, transform, static_cast<int32_t>(creature_type));
}

c_pseudo_object* c_script_operators::spawn_equipment(const mm_mat4d& transform, const c_item_data& item)
{
    c_pseudo_object* const object = scene.dynamics->spawn_object(transform, e_dynamic_object_type::item);
    object->item = item;
    return object;
}

void c_script_operators::despawn_object(uint32_t id, bool is_instant)
{
    c_pseudo_object* const object = find_object(id);
    if (!object || (object->type == e_dynamic_object_type::character && object->char_type == e_char_type::player))
        return;
    if (is_instant)
        object->mark_for_removal();
    else
        object->mark_discarded();
    scene.range_table->request_purge();
}

void c_script_operators::despawn_absent_players()
{
    for (const auto& record : scene.dynamics->objects)
    {
        if (has_player_left(*record))
            record->mark_for_removal();
    }
    scene.range_table->request_purge();
}

void c_script_operators::set_object_pos(mm_network_api& network, uint32_t id, const mm_vec3d& position)
{
    c_pseudo_object* const object = find_object(id);
    if (!object)
        return;
    mm_physics_scene& physics = *scene.physics;
    c_scene_object_character* const character = object->get_character();
    if (character)
    {
        unseat_character(scene, *character);
        leave_ladder(scene, *character, {});
        detach_character_from_all(scene, *character);
    }
    else if (c_scene_object_creature* const creature = get_live_creature(object))
        unseat_creature(scene, *creature);
    detach_for_move(*object, position, *scene.dynamics, physics);
    if (character)
    {
        character->place(physics, make_rigid_transform(position, {}));
        character->clear_velocity(physics);
        character->input.reset();
        character->reset_network_positions();
        character->snap_pending = false;
        object->live->await_ground();
    }
    else if (object->live)
        object->live->set_position(physics, position);
    scene.dynamics->move_object(*object, position);
    scene.range_table->hurry_state_sync();
    if (object->state == e_pseudo_object_state::live)
        network.send_to_all<c_server_to_client_event_teleport_dynamic_object>(id, position, false);
}

static bool fits_inventory_slot(c_item_data::e_item item, uint32_t slot)
{
    switch (get_item_definition(item).category)
    {
    case e_item_category::small:
        return slot >= c_character_inventory::first_small_slot && slot <= c_character_inventory::last_small_slot;
    case e_item_category::large:
        return slot == c_character_inventory::large_slot;
    case e_item_category::outfit:
        return slot == c_character_inventory::outfit_slot;
    case e_item_category::none:
        break;
    }
    return item == c_item_data::inventory_none && slot != 0 && slot < c_character_inventory::slot_count;
}

bool c_script_operators::set_character_item(mm_network_api& network, uint32_t id, uint32_t slot,
                                            const c_item_data& item)
{
    if (!find_object(id) || !fits_inventory_slot(item.item, slot))
        return false;
    network.send_to_all<c_server_to_client_event_set_inventory_item>(id, static_cast<int32_t>(slot), item, true);
    return true;
}

const c_item_data* c_script_operators::get_character_item(uint32_t id, uint32_t slot) const
{
    const c_pseudo_object* const object = find_object(id);
    return object && slot < c_character_inventory::slot_count ? &object->inventory.slots[slot] : nullptr;
}

bool c_script_operators::set_move_target(mm_network_api& network, uint32_t id, const mm_vec3d& target)
{
    const c_scene_object_character* const character = scene.dynamics->find_character(id);
    c_scene_object_creature* const creature = get_live_creature(find_object(id));
    const bool is_animal = !character && creature;
    if (const c_scene_vehicle_component_seat* const seat = get_seat(id); seat && (is_animal || !character->is_player()))
    {
        const c_physics_user_record& rider = is_animal ? *creature->body->get_owner() : character->user_record;
        const std::optional<mm_vec3d> ground = find_ground_exit(*scene.physics, *seat, rider);
        if (!ground)
            return false;
        set_object_pos(network, id, *ground);
    }
    if (character)
        network.send_to_all<c_server_to_client_event_set_character_move_target>(id, target);
    else if (creature)
    {
        creature->set_behaviour_mode(e_creature_mode::go_to_point);
        creature->alert_level = 0; // otherwise a hunter would go on with its hunt
        creature->move_target = target;
    }
    return true;
}

void c_script_operators::kill_character(mm_network_api& network, uint32_t id, const mm_network_peer* player)
{
    // The event is sent first, so that it doesn't undo a revival by a script.
    network.send_to_all<c_server_to_client_event_kill_character>(id);
    c_pseudo_object* const character = player ? find_object(id) : nullptr;
    if (!character)
        return;
    // The record shows the death at once, for the scripts.
    character->pseudo_health = 0;
    character->pseudo_incapacitated_ticks = min(character->pseudo_incapacitated_ticks, character->unharmed_ticks - 1);
    if (c_scene_object_character* const body = character->get_character())
        body->previous_health = 0; // otherwise a host's next survival step would report the death again
    scene.scripts->call_on_player_die(*player);
}

// Returns the seat of a character or a creature, or null.
const c_scene_vehicle_component_seat* c_script_operators::get_seat(uint32_t id) const
{
    if (const c_scene_object_character* const character = scene.dynamics->find_character(id))
        return character->seat;
    const c_scene_object_creature* const creature = get_live_creature(find_object(id));
    return creature ? creature->seat : nullptr;
}

std::optional<uint32_t> c_script_operators::get_character_vehicle(uint32_t id) const
{
    const c_scene_vehicle_component_seat* const seat = get_seat(id);
    return seat ? std::optional(seat->vehicle_id) : std::nullopt;
}

bool c_script_operators::set_seated(mm_network_api& network, uint32_t id, const c_script_component_key& key)
{
    c_scene_vehicle_component_dynamic_base* const component = find_component(e_script_component::seat, key);
    if (!component)
        return false;
    const c_scene_vehicle_component_seat& seat = *component->as_seat();
    bool may_sit = false;
    if (const c_scene_object_character* const character = scene.dynamics->find_character(id))
        may_sit = seat.character == character || (!seat.character && !(key.name && seat.creature));
    else if (const c_scene_object_creature* const creature = get_live_creature(find_object(id)))
        may_sit = creature->has_flag(creature_can_be_seated) && seat.takes_creatures() &&
                  (creature->alive || seat.get_pose() == seat.pose_lying) &&
                  (!seat.creature || seat.creature == creature);
    if (may_sit)
        send_record<c_client_to_server_request_attach_character_to_seat>(network.requests, id, seat.get_address());
    return may_sit;
}
