#include "world_objects/pseudo_objects/detach.h"

#include "characters/character_actions.h"
#include "environment/hazards/fire_source.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "vehicle/components/machinery/plants/oil_rig.h"
#include "wildlife/wildlife_actions.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// Has one function per kind of holder.
struct c_detacher
{
    void detach_bomb(const c_pseudo_object& bomb) const;
    void detach_fire(c_pseudo_object& fire) const;
    void detach_character(c_scene_object_character& character) const;
    void detach_living_thing(c_character_attach_state& holds) const;
    void detach_drill_rod(c_env_drill_rod& rod) const;

    bool is_object(uint32_t id) const { return target.kind == c_detach_target::object && target.id == id; }
    bool is_vehicle(uint32_t id) const { return target.kind == c_detach_target::vehicle && target.id == id; }

    c_detach_target target;
    const c_scene_object* target_object; // null for a vehicle, and for an object without a body
    e_removal removal;
    mm_physics_scene& physics;
};

// The record keeps the holder's id, which is never reused: a bomb without a holder id would be static in mid-air.
void c_detacher::detach_bomb(const c_pseudo_object& bomb) const
{
    const bool is_held = bomb.is_bomb_on_vehicle() ? is_vehicle(bomb.bomb_vehicle_id) : is_object(bomb.bomb_unique_id);
    if (is_held && bomb.live && bomb.live->movable)
        bomb.live->movable->detach(physics);
}

void c_detacher::detach_fire(c_pseudo_object& fire) const
{
    if (removal == e_removal::permanent && is_vehicle(fire.fire_vehicle_parent_id))
        fire.mark_for_removal();
}

void c_detacher::detach_character(c_scene_object_character& character) const
{
    const c_character_attach_state links = character.record->attach_state;
    if (target.kind == c_detach_target::vehicle)
        detach_character_from_vehicle(physics, character, target.id);
    else if (character.carried_object == target_object)
        drop_carried_object(physics, character, false);
    character.record->attach_state = links;
}

void c_detacher::detach_living_thing(c_character_attach_state& holds) const
{
    if (removal == e_removal::temporary)
        return;
    // The scene ladder is skipped: its id belongs to its tile's objects, not to the pseudo objects.
    for (c_attachment_scene_object* const hold : {&holds.carrying_object, &holds.animal})
    {
        if (is_object(hold->scene_object_id))
            *hold = {};
    }
    for (c_attachment_vehicle* const hold :
         {&holds.vehicle_seat, &holds.vehicle_ladder, &holds.vehicle_handle_left, &holds.vehicle_handle_right})
    {
        if (is_vehicle(hold->vehicle_id))
            *hold = {};
    }
}

void c_detacher::detach_drill_rod(c_env_drill_rod& rod) const
{
    for (c_env_vehicle_constraint& hold : rod.vehicle_constraints)
    {
        if (is_vehicle(hold.vehicle_id))
            hold.component = nullptr;
    }
}

} // namespace

// Visits all records, not only the live list: an object unloaded in the same batch has left that list but still has its
// joint.
void detach_all_from(const c_detach_target& target, e_removal removal, c_pseudo_object_table& holders,
                     mm_physics_scene& physics)
{
    const c_pseudo_object* const object =
        target.kind == c_detach_target::object ? holders.find_object(target.id) : nullptr;
    const c_detacher detacher = {target, object && object->live ? object->live->get_scene_object() : nullptr, removal,
                                 physics};
    for (const std::unique_ptr<c_pseudo_object>& holder : holders.objects)
    {
        if (c_scene_object_character* const character = holder->get_character())
            detacher.detach_character(*character);
        detach_wildlife_from(physics, *holder, target);
        if (holder->type == e_dynamic_object_type::bomb)
            detacher.detach_bomb(*holder);
        else if (holder->type == e_dynamic_object_type::fire)
            detacher.detach_fire(*holder);
        else if (holder->is_living_thing())
            detacher.detach_living_thing(holder->attach_state);
        else if (holder->type == e_dynamic_object_type::drill_rod && holder->drill_rod)
            detacher.detach_drill_rod(*holder->drill_rod);
    }
}

// A bomb without a holder is static.
static void free_bomb(c_pseudo_object& bomb, mm_physics_scene& physics)
{
    bomb.bomb_vehicle_id = bomb.bomb_body_id = bomb.bomb_unique_id = c_pseudo_object::no_id;
    bomb.bomb_component = false;
    if (!bomb.live || !bomb.live->movable)
        return;
    bomb.live->movable->detach(physics);
    physics.set_linear_velocity(bomb.live->movable->body, {});
    physics.set_angular_velocity(bomb.live->movable->body, {});
    physics.set_collision_flags(bomb.live->movable->body, physics_flag_no_contact_response | physics_flag_static);
}

static void free_drill_rod(c_env_drill_rod& rod, mm_physics_scene& physics)
{
    const mm_ring_queue<c_env_vehicle_constraint> links = rod.vehicle_constraints; // each release removes its link
    for (const c_env_vehicle_constraint& link : links)
        if (link.component)
            link.component->as_oil_rig()->unweld_rod(physics);
    rod.vehicle_constraints.clear(); // the others belong to vehicles that aren't loaded
}

static void move_object_to(c_pseudo_object& object, const mm_vec3d& position, c_pseudo_object_table& objects,
                           mm_physics_scene& physics)
{
    if (object.live)
        object.live->set_position(physics, position);
    objects.move_object(object, position);
}

// Scripts may move many objects in a tick, and the search for holders visits all records.
static bool may_have_links(const c_pseudo_object& object)
{
    const c_scene_object_movable* const movable = object.live ? object.live->movable.get() : nullptr;
    return !movable || movable->carrier || object.drill_rod || object.type == e_dynamic_object_type::bomb ||
           !movable->body->constraints.empty() || !movable->body->removal_callbacks.empty();
}

void detach_for_move(c_pseudo_object& object, const mm_vec3d& destination, c_pseudo_object_table& objects,
                     mm_physics_scene& physics)
{
    if (!may_have_links(object))
        return;
    detach_all_from({c_detach_target::object, object.id}, e_removal::permanent, objects, physics);
    object.attach_state = {};
    if (object.type == e_dynamic_object_type::bomb)
        free_bomb(object, physics);
    object.fire_vehicle_parent_id = 0;
    if (object.live && object.live->fire)
        object.live->fire->parent_id = 0;
    if (object.drill_rod)
        free_drill_rod(*object.drill_rod, physics);
    if (mm_physics_scene_object* const body = object.live ? object.live->get_body() : nullptr)
        body->notify_of_removal(physics); // releases magnets
    move_bombs_with(object, destination, objects, physics);
}

void move_bombs_with(const c_pseudo_object& object, const mm_vec3d& destination, c_pseudo_object_table& objects,
                     mm_physics_scene& physics)
{
    const mm_vec3d shift = destination - object.get_position();
    for (const std::unique_ptr<c_pseudo_object>& other : objects.objects)
        if (other->type == e_dynamic_object_type::bomb && !other->is_bomb_on_vehicle() &&
            other->bomb_unique_id == object.id && other.get() != &object)
            move_object_to(*other, other->get_position() + shift, objects, physics);
}

void move_fires_with_vehicle(uint32_t vehicle_id, const mm_mat4d& from, const mm_mat4d& to,
                             c_pseudo_object_table& objects, mm_physics_scene& physics)
{
    const mm_mat4d change = to * mat4d_inverse(from);
    for (const std::unique_ptr<c_pseudo_object>& fire : objects.objects)
        if (fire->type == e_dynamic_object_type::fire && fire->fire_vehicle_parent_id == vehicle_id)
            move_object_to(*fire, change * fire->get_position(), objects, physics);
}
