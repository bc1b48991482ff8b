#include "world_objects/pseudo_objects/detach.h"

#include "characters/character_actions.h"
#include "environment/hazards/fire_source.h"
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
    if (removal != e_removal::permanent || !is_vehicle(fire.fire_vehicle_parent_id))
        return;
    fire.fire_vehicle_parent_id = 0;
    if (fire.live && fire.live->fire)
        fire.live->fire->parent_id = 0;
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
    if (removal != e_removal::permanent)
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
