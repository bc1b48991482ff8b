#include "world_objects/pseudo_objects/letting_go.h"

#include "environment/hazards/fire_source.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// One function for each kind of holder.
struct c_letting_go
{
    void of_bomb(const c_pseudo_object& bomb) const;
    void of_fire(c_pseudo_object& fire) const;
    void of_living_thing(c_character_attach_state& holds) const;
    void of_drill_rod(c_env_drill_rod& rod) const;

    bool is_object(uint32_t id) const { return thing.kind == c_held_thing::object && thing.id == id; }
    bool is_vehicle(uint32_t id) const { return thing.kind == c_held_thing::vehicle && thing.id == id; }

    c_held_thing thing;
    e_parting parting;
    mm_physics_scene& physics;
};

// Its record goes on naming the holder, whose id is never used again: one that names none would hang in the air.
void c_letting_go::of_bomb(const c_pseudo_object& bomb) const
{
    const bool is_held = bomb.is_bomb_on_vehicle() ? is_vehicle(bomb.bomb_vehicle_id) : is_object(bomb.bomb_unique_id);
    if (is_held && bomb.live && bomb.live->movable)
        bomb.live->movable->detach(physics);
}

void c_letting_go::of_fire(c_pseudo_object& fire) const
{
    if (parting != e_parting::for_good || !is_vehicle(fire.fire_vehicle_parent_id))
        return;
    fire.fire_vehicle_parent_id = 0;
    if (fire.live && fire.live->fire)
        fire.live->fire->parent_id = 0;
}

void c_letting_go::of_living_thing(c_character_attach_state& holds) const
{
    if (parting != e_parting::for_good)
        return;
    // The id of a ladder counts among the objects of its tile.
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

void c_letting_go::of_drill_rod(c_env_drill_rod& rod) const
{
    for (c_env_vehicle_constraint& hold : rod.vehicle_constraints)
    {
        if (is_vehicle(hold.vehicle_id))
            hold.component = nullptr;
    }
}

} // namespace

// All records, not only the live list: one that is unloaded in the same batch has left that list with its joint intact.
void let_go_of(const c_held_thing& thing, e_parting parting, c_pseudo_object_table& holders, mm_physics_scene& physics)
{
    const c_letting_go letting_go = {thing, parting, physics};
    for (const std::unique_ptr<c_pseudo_object>& holder : holders.objects)
    {
        if (holder->type == e_dynamic_object_type::bomb)
            letting_go.of_bomb(*holder);
        else if (holder->type == e_dynamic_object_type::fire)
            letting_go.of_fire(*holder);
        else if (holder->is_living_thing())
            letting_go.of_living_thing(holder->attach_state);
        else if (holder->type == e_dynamic_object_type::drill_rod && holder->drill_rod)
            letting_go.of_drill_rod(*holder->drill_rod);
    }
}
