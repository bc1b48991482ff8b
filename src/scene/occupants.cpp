#include "scene/occupants.h"

#include "characters/character_actions.h"
#include "network/events/character_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "vehicle/components/crew/seat.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/wildlife_actions.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void call_seat_callbacks(const c_scene& scene, const c_scene_object_character& character, uint32_t vehicle_id,
                         const mm_string& seat_name, bool is_sitting_down)
{
    const uint32_t id = character.record->id;
    if (is_sitting_down)
    {
        if (character.is_player())
            scene.scripts->call_on_player_sit(character.peer_id, vehicle_id, seat_name);
        scene.scripts->call_on_character_sit(id, vehicle_id, seat_name);
    }
    else
    {
        if (character.is_player())
            scene.scripts->call_on_player_unsit(character.peer_id, vehicle_id, seat_name);
        scene.scripts->call_on_character_unsit(id, vehicle_id, seat_name);
    }
}

void unseat_character(c_scene& scene, c_scene_object_character& character, const std::function<void()>& on_detached)
{
    if (!character.seat)
        return;
    const uint32_t vehicle_id = character.seat_link.vehicle_id;
    const mm_string seat_name = character.seat->get_name();
    detach_character_from_seat(*scene.physics, character);
    if (on_detached)
        on_detached();
    call_seat_callbacks(scene, character, vehicle_id, seat_name, /*is_sitting_down*/ false);
}

void unseat_creature(c_scene& scene, c_scene_object_creature& creature)
{
    const c_scene_vehicle_component_seat* const seat = creature.seat;
    if (!seat)
        return;
    detach_creature_from_seat(*scene.physics, creature);
    scene.scripts->call_on_creature_unsit(creature.id, seat->vehicle_id, seat->get_name());
}

void leave_ladder(c_scene& scene, c_scene_object_character& character, const mm_vec3& exit_velocity)
{
    if (!character.is_on_ladder())
        return;
    const uint32_t vehicle_id = get_ladder_vehicle_id(character);
    detach_character_from_ladder(*scene.physics, character, exit_velocity);
    call_seat_callbacks(scene, character, vehicle_id, "", /*is_sitting_down*/ false);
}

void unseat_occupants(c_scene& scene, uint32_t vehicle_id, e_removal removal)
{
    const auto get_vehicle_id = [](const c_pseudo_object& object)
    {
        if (const c_scene_object_character* const character = object.get_character())
            return character->seat             ? character->seat->vehicle_id
                   : character->is_on_ladder() ? get_ladder_vehicle_id(*character)
                                               : 0;
        const c_scene_object_creature* const creature = object.live ? object.live->creature.get() : nullptr;
        return creature && creature->seat ? creature->seat->vehicle_id : 0;
    };
    std::vector<uint32_t> ids; // collected first, because the callbacks may add and remove objects
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
        if (get_vehicle_id(*object) == vehicle_id)
            ids.push_back(object->id);
    for (const uint32_t id : ids)
    {
        c_pseudo_object* const object = scene.dynamics->find_object(id);
        if (!object || !object->live || get_vehicle_id(*object) != vehicle_id)
            continue;
        const c_character_attach_state links = object->attach_state;
        if (c_scene_object_character* const character = object->get_character())
        {
            unseat_character(scene, *character);
            leave_ladder(scene, *character, {});
        }
        else
            unseat_creature(scene, *object->live->creature);
        if (c_pseudo_object* const kept = scene.dynamics->find_object(id); kept && removal == e_removal::temporary)
            kept->attach_state = links;
    }
}

void vacate_seat(c_scene& scene, mm_network_api& network, const c_scene_vehicle_component_seat& seat)
{
    if (!seat.has_occupant())
        return;
    network.send_to_remote_peers<c_server_to_client_event_detach_character_from_seat>(
        no_peer_id, seat.character ? seat.character->record->id : seat.creature_link);
    if (seat.creature)
        unseat_creature(scene, *seat.creature);
}
