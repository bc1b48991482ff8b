#include "game/ai/creature_ai.h"

#include "characters/character.h"
#include "characters/character_equipment.h"
#include "foundation/math/values.h"
#include "game/characters/attachments.h"
#include "network/events/character_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/seat.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/wildlife_actions.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

bool seat_creature(c_scene& scene, c_scene_object_creature& creature, c_scene_vehicle_component_seat& seat)
{
    prepare_for_seat(scene, creature.owner, seat);
    if (!attach_creature_to_seat(*scene.physics, creature, seat))
        return false;
    scene.scripts->call_on_creature_sit(creature.id, seat.vehicle_id, seat.get_name());
    return true;
}

// Releases what the record no longer names, and attaches what it names once that is loaded.
static void apply_creature_attachment_state(c_scene& scene, c_scene_object_creature& creature)
{
    c_character_attach_state& links = creature.owner.attach_state;
    if (!links.carrying_object.is_attached)
        creature_drop_movable(*scene.physics, creature);
    else if (!creature.held_object)
    {
        c_scene_object* const object = scene.dynamics->find_live_object(links.carrying_object.scene_object_id);
        if (object &&
            !(object->as_movable() && creature_pickup_movable(*scene.physics, creature, *object->as_movable())))
            links.carrying_object = {};
    }
    if (!links.vehicle_seat.is_attached)
        unseat_creature(scene, creature);
    else if (!creature.seat)
    {
        c_scene_vehicle_component_base* const component = find_linked_component(scene, links.vehicle_seat);
        if (component && !(component->as_seat() && seat_creature(scene, creature, *component->as_seat())))
            links.vehicle_seat = {};
    }
}

// Forgets the id, and returns null, unless its object is live.
static const c_pseudo_object* resolve_creature_reference(const c_scene& scene, uint32_t& id)
{
    const c_pseudo_object* const object =
        id != c_scene_object_creature::no_id ? scene.dynamics->find_object(id) : nullptr;
    if (object && object->live)
        return object;
    id = c_scene_object_creature::no_id;
    return nullptr;
}

static void update_creature_look_point(const c_scene& scene, c_scene_object_creature& creature)
{
    const c_pseudo_object* const object = resolve_creature_reference(scene, creature.look_id);
    if (creature.behaviour_mode == e_creature_mode::attack)
        creature.look_point = creature.move_target;
    else if (object)
        creature.look_point =
            object->live->character ? object->live->character->get_head_position() : object->get_position();
}

// Moves the waypoints on vehicles along with them, and adds one where the followed character stands or jumps.
static void record_creature_path(const c_scene& scene, c_scene_object_creature& creature,
                                 c_scene_object_character& leader)
{
    constexpr uint32_t max_waypoints = 1024;
    constexpr double spacing = 0.25;

    mm_mat4d body;
    for (c_creature_waypoint& waypoint : creature.waypoints)
    {
        if (waypoint.vehicle_id != 0 &&
            scene.local_vehicles->get_body_transform(waypoint.vehicle_id, waypoint.body_index, body))
            waypoint.position = body * waypoint.local_position;
    }
    const mm_vec3d& position = leader.get_position();
    if (!creature.waypoints.empty() && vec3d_distance(creature.waypoints.back().position, position) <= spacing)
        return;
    const bool is_jump = std::exchange(leader.pending_jump.is_set, false);
    if (!is_jump && (!leader.is_grounded || leader.swim_depth > 0))
        return;
    const c_body_link ground = is_jump ? leader.pending_jump.body : leader.ground;
    body = {};
    if (ground.vehicle_id != 0 && !scene.local_vehicles->get_body_transform(ground.vehicle_id, ground.body_index, body))
        return;
    if (creature.waypoints.size() == max_waypoints)
        creature.waypoints.pop_front();
    creature.waypoints.push_back(
        {is_jump, ground.vehicle_id, ground.body_index, mat4d_inverse_transform_point(body, position), position});
}

static void pick_up_fetched_object(c_scene& scene, mm_network_api& network, c_scene_object_creature& creature,
                                   const c_pseudo_object& object)
{
    c_scene_object_movable* const movable = object.live->movable.get();
    if (!movable || vec3d_distance_squared(movable->get_position(), creature.get_position()) >= 1 ||
        !creature_pickup_movable(*scene.physics, creature, *movable))
        return;
    network.send_to_remote_peers<c_server_to_client_event_pickup_movable_object>(creature.id, object.id, true,
                                                                                 mm_vec3());
    creature.set_behaviour_mode(creature.target_id == creature.no_id ? e_creature_mode::idle : e_creature_mode::follow);
}

void update_creature(c_scene& scene, mm_network_api& network, c_scene_object_creature& creature)
{
    c_pseudo_object& record = creature.owner;
    if (creature.alive && (record.id + record.time_alive) % 64 == 0)
        update_creature_perception(scene, network, creature);
    update_creature_look_point(scene, creature);
    const c_pseudo_object* const target = resolve_creature_reference(scene, creature.target_id);
    const c_pseudo_object* const fetched = resolve_creature_reference(scene, creature.fetch_id);

    if (creature.behaviour_mode == e_creature_mode::attack && target && target->pseudo_health <= 0)
        creature.set_behaviour_mode(e_creature_mode::alert);
    if (creature.behaviour_mode == e_creature_mode::follow && target && target->live->character)
        record_creature_path(scene, creature, *target->live->character);
    if (g_is_server && creature.behaviour_mode == e_creature_mode::fetch && fetched)
        pick_up_fetched_object(scene, network, creature, *fetched);
    apply_creature_attachment_state(scene, creature);

    int32_t& ticks = record.pseudo_incapacitated_ticks;
    ticks = clamped(clamped(ticks, 0, record.unharmed_ticks) + (record.pseudo_health > 0 ? 1 : -1), 0,
                    record.unharmed_ticks);
    if (g_is_server)
        update_creature_survival(scene, network, creature);
    if (std::exchange(creature.alive, record.pseudo_health > 0) && !creature.alive)
    {
        unseat_creature(scene, creature);
        detach_creature_from_all(*scene.physics, creature);
    }
}

void obey_whistle(const c_scene& scene, const c_scene_object_character& caller)
{
    constexpr double range_squared = 1000;
    const e_whistle_command command = caller.equipment->whistle_command;
    if (command == e_whistle_command::none)
        return;
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        c_scene_object_creature* const creature = object->live->creature.get();
        if (!creature || !creature->has_flag(creature_answers_whistle) ||
            vec3d_distance_squared(creature->get_position(), caller.get_position()) >= range_squared)
            continue;
        creature->set_behaviour_mode(command == e_whistle_command::come ? e_creature_mode::follow
                                                                        : e_creature_mode::idle);
        if (command == e_whistle_command::come)
            creature->set_target_id(caller.record->id);
    }
}
