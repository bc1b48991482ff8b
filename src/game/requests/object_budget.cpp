#include "game/requests/object_budget.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "network/account_budget.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// Forgets the objects that are gone. Returns those of the others that are loose, oldest first. A rod that a rig holds
// is part of a vehicle's work.
std::vector<c_pseudo_object*> find_loose_objects(const c_pseudo_object_table& table, c_account_budget& budget)
{
    std::vector<c_pseudo_object*> loose;
    std::erase_if(budget.loose_objects,
                  [&](uint32_t id)
                  {
                      c_pseudo_object* const object = table.find_object(id);
                      if (!object || object->is_marked_for_removal())
                          return true;
                      if (!object->drill_rod || object->drill_rod->vehicle_constraints.empty())
                          loose.push_back(object);
                      return false;
                  });
    return loose;
}

// Any number of accounts may join, drop things and leave, and thousands of things in a heap slow the server down.
bool is_crowded(const c_pseudo_object_table& table)
{
    constexpr uint32_t max_live_objects = 1024; // a busy world has a few hundred
    return table.live_objects.size() > max_live_objects;
}

} // namespace

c_pseudo_object* add_player_object(c_scene& scene, mm_network_api& network, const mm_network_peer& player,
                                   const mm_mat4d& transform, e_dynamic_object_type type)
{
    constexpr uint32_t max_loose_objects_in_crowd = 16;
    c_pseudo_object_table& table = *scene.dynamics;
    if (player.is_loopback)
        return &table.add_object(transform, type);
    c_account_budget& budget = network.get_budget(player);
    if (!budget.objects.take(network.network_tick))
    {
        network.warn_about_peer(player, "creates objects too quickly; some are not created");
        return nullptr;
    }

    const std::vector<c_pseudo_object*> loose = find_loose_objects(table, budget);
    if (loose.size() >= (is_crowded(table) ? max_loose_objects_in_crowd : c_account_budget::max_loose_objects))
        loose[0]->mark_for_removal();
    c_pseudo_object& added = table.add_object(transform, type);
    budget.loose_objects.push_back(added.id);
    return &added;
}

void clean_up_after_player(const c_scene& scene, mm_network_api& network, const mm_network_peer& leaving)
{
    const bool is_crowd = is_crowded(*scene.dynamics);
    const bool was_removed = leaving.leave_reason != e_leave_reason::disconnected;
    if (leaving.is_loopback || (!is_crowd && !was_removed))
        return;
    for (c_pseudo_object* const object : find_loose_objects(*scene.dynamics, network.get_budget(leaving)))
        if (is_crowd || object->is_flare() || object->type == e_dynamic_object_type::glow_stick)
            object->mark_for_removal();
}
