#include "wildlife/wildlife_actions.h"

#include "characters/character_actions.h"
#include "foundation/math/rigid_transform.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/crew/seat.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/sea_animals/animal.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

static constexpr int32_t creature_handling_cooldown = 10; // ticks; being handled changes its velocity at once

// A seized character has no constraint, because its body may be driven. Its holder places it every tick.
static void seize_character(c_scene& scene, c_scene_object_character& character, c_scene_object& holder,
                            uint32_t holder_id)
{
    detach_character_from_all(scene, character);
    character.end_ragdoll(*scene.physics);
    character.action_state = e_character_action::seized;
    character.carrier = &holder;
    character.record->attach_state.animal = {holder_id, true};
    character.update_collision_flags(*scene.physics);
}

static void release_seized_character(mm_physics_scene& physics, c_scene_object_character& character)
{
    character.action_state = e_character_action::free;
    character.carrier = nullptr;
    character.record->attach_state.animal = {};
    character.update_collision_flags(physics);
    character.place(physics, make_rigid_transform(character.get_position(), {}));
    character.clear_velocity(physics);
    character.reset_network_positions();
    character.stand_or_crouch(physics);
}

// ---- Sea animals ----

void animal_carry_character(c_scene& scene, c_scene_object_animal& animal, c_scene_object_character& character)
{
    release_from_carrying_animal(*scene.physics, animal);
    seize_character(scene, character, animal, animal.owner.id);
    animal.seized_character = &character;
}

void animal_drag_vehicle(mm_physics_scene& physics, c_scene_object_animal& animal, uint32_t vehicle_id,
                         c_scene_vehicle& vehicle)
{
    release_from_carrying_animal(physics, animal);
    mm_physics_scene_object* const body = vehicle.bodies[vehicle.heaviest_body_index]->physics_object;
    if (!body)
        return;
    animal.seized_vehicle_id = vehicle_id;
    if (!g_is_server) // on a client both follow the server
        return;
    const mm_mat4d in_animal = mat4d_inverse(animal.body->transform) * body->transform;
    animal.grab_constraint = physics.create_constraint_fixed(animal.body, body, in_animal, {}, true);
}

void release_from_carrying_animal(mm_physics_scene& physics, c_scene_object_animal& animal)
{
    if (animal.grab_constraint)
        physics.destroy_constraint_fixed(std::exchange(animal.grab_constraint, nullptr));
    animal.seized_vehicle_id = 0;
    if (animal.seized_character)
        release_seized_character(physics, *std::exchange(animal.seized_character, nullptr));
}

// ---- What a creature holds ----

void creature_carry_character(c_scene& scene, c_scene_object_creature& creature, c_scene_object_character& character)
{
    if (creature.held_object == &character)
        return;
    release_from_carrying_creature(*scene.physics, creature);
    creature_drop_movable(*scene.physics, creature);
    seize_character(scene, character, creature, creature.id);
    creature.held_object = &character;
}

void release_from_carrying_creature(mm_physics_scene& physics, c_scene_object_creature& creature)
{
    if (!creature.held_object || !creature.held_object->as_character())
        return;
    release_seized_character(physics, *std::exchange(creature.held_object, nullptr)->as_character());
    if (creature.behaviour_mode == e_creature_mode::attack) // otherwise it panics or obeys an order already
        creature.set_behaviour_mode(e_creature_mode::idle);
}

bool creature_pickup_movable(mm_physics_scene& physics, c_scene_object_creature& creature,
                             c_scene_object_movable& movable)
{
    if (creature.held_object || !creature.alive || movable.carrier || movable.is_attached())
        return false;
    const mm_mat4d mouth = creature.get_mouth_frame();
    physics.set_transform(movable.body, creature.body->transform * mouth);
    creature.held_object = &movable;
    creature.held_constraint = physics.create_constraint_fixed(creature.body, movable.body, mouth, {}, true);
    creature.impact_cooldown = creature_handling_cooldown;
    creature.owner.attach_state.carrying_object = {movable.body->owner->object_id, true};
    movable.carrier = &creature;
    return true;
}

void creature_drop_movable(mm_physics_scene& physics, c_scene_object_creature& creature)
{
    if (!creature.held_constraint)
        return;
    physics.destroy_constraint_fixed(std::exchange(creature.held_constraint, nullptr));
    std::exchange(creature.held_object, nullptr)->as_movable()->carrier = nullptr;
    creature.impact_cooldown = creature_handling_cooldown;
    creature.owner.attach_state.carrying_object = {};
}

// ---- What holds a creature ----

static void free_creature_for_holder(mm_physics_scene& physics, c_scene_object_creature& creature)
{
    detach_creature_from_all(physics, creature);
    creature.end_ragdoll(physics);
    creature.set_behaviour_mode(e_creature_mode::idle);
    creature.impact_cooldown = creature_handling_cooldown;
}

static void set_creature_down(mm_physics_scene& physics, c_scene_object_creature& creature, const mm_vec3d& position)
{
    creature.set_collision_mask(physics, 0);
    creature.transform = make_rigid_transform(position, {});
    creature.set_position(physics, position);
    creature.impact_cooldown = creature_handling_cooldown;
}

bool attach_creature_to_seat(mm_physics_scene& physics, c_scene_object_creature& creature,
                             c_scene_vehicle_component_seat& seat)
{
    mm_physics_scene_object* const body = seat.body->physics_object;
    if (seat.has_occupant() || !body || !seat.takes_creatures() || !creature.has_flag(creature_can_be_seated))
        return false;
    free_creature_for_holder(physics, creature);
    creature.seat = &seat;
    creature.owner.attach_state.vehicle_seat = make_vehicle_link(seat);
    creature.set_collision_mask(physics, physics_flag_no_contact_response);
    creature.transform = get_seat_frame(seat);
    creature.set_position(physics, creature.get_position());
    seat.creature = &creature;
    seat.creature_link = creature.id;
    seat.seat_constraint = physics.create_constraint_fixed(
        body, creature.body, mat4d_inverse(body->transform) * creature.transform, {}, true);
    return true;
}

void detach_creature_from_seat(mm_physics_scene& physics, c_scene_object_creature& creature)
{
    if (!creature.seat)
        return;
    c_scene_vehicle_component_seat& seat = *std::exchange(creature.seat, nullptr);
    physics.destroy_constraint_fixed(std::exchange(seat.seat_constraint, nullptr));
    seat.vacate();
    creature.owner.attach_state.vehicle_seat = {};
    set_creature_down(physics, creature, seat.get_exit_position());
}

bool pickup_creature(mm_physics_scene& physics, c_scene_object_character& carrier, c_scene_object_creature& creature)
{
    if (carrier.action_state != e_character_action::free || carrier.is_ragdoll || creature.carrier)
        return false;
    free_creature_for_holder(physics, creature);
    creature.carrier = &carrier;
    creature.set_collision_mask(physics, physics_flag_no_contact_response);
    carrier.stand_or_crouch(physics);
    carrier.action_state = e_character_action::carrying_creature;
    carrier.carried_object = &creature;
    carrier.record->attach_state.carrying_object = {creature.id, true};
    place_carried_object(physics, carrier);
    return true;
}

void put_down_creature(mm_physics_scene& physics, c_scene_object_creature& creature, const mm_vec3d& position)
{
    creature.carrier = nullptr;
    set_creature_down(physics, creature, position);
}

// ---- Everything ----

void detach_creature_from_all(mm_physics_scene& physics, c_scene_object_creature& creature)
{
    detach_creature_from_seat(physics, creature);
    if (creature.carrier)
        drop_carried_object(physics, *creature.carrier, false);
    release_from_carrying_creature(physics, creature);
    creature_drop_movable(physics, creature);
}

void detach_wildlife_from(mm_physics_scene& physics, c_pseudo_object& record, const c_detach_target& target)
{
    if (!record.live)
        return;
    const auto is_object = [&](uint32_t id) { return target.kind == c_detach_target::object && target.id == id; };
    const auto is_vehicle = [&](uint32_t id) { return target.kind == c_detach_target::vehicle && target.id == id; };
    if (c_scene_object_animal* const animal = record.live->animal.get())
    {
        if (is_object(record.id) || is_vehicle(animal->seized_vehicle_id) ||
            (animal->seized_character && is_object(animal->seized_character->record->id)))
            release_from_carrying_animal(physics, *animal);
    }
    c_scene_object_creature* const creature = record.live->creature.get();
    if (!creature)
        return;
    const c_character_attach_state links = record.attach_state;
    c_scene_object* const held = creature->held_object;
    if (is_object(record.id))
        detach_creature_from_all(physics, *creature);
    else if (creature->seat && is_vehicle(creature->seat->body->physics_user.id))
        detach_creature_from_seat(physics, *creature);
    else if (held && held->as_character() && is_object(held->as_character()->record->id))
        release_from_carrying_creature(physics, *creature);
    else if (held && held->as_movable() && is_object(held->as_movable()->body->owner->object_id))
        creature_drop_movable(physics, *creature);
    record.attach_state = links;
}
