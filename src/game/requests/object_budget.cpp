#include "game/requests/object_budget.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "network/account_budget.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// A rod that a rig holds is part of a vehicle's work.
static bool is_held_by_rig(const c_pseudo_object& object)
{
    return object.drill_rod && !object.drill_rod->vehicle_constraints.empty();
}

c_pseudo_object* add_player_object(c_scene& scene, mm_network_api& network, const mm_network_peer& player,
                                   const mm_mat4d& transform, e_dynamic_object_type type)
{
    c_pseudo_object_table& table = *scene.dynamics;
    if (player.is_loopback)
        return &table.add_object(transform, type);
    c_account_budget& budget = network.get_budget(player);
    if (!budget.objects.take(network.network_tick))
    {
        network.warn_about_peer(player, "creates objects too quickly; some are not created");
        return nullptr;
    }

    std::vector<uint32_t>& loose = budget.loose_objects;
    std::erase_if(loose,
                  [&](uint32_t id)
                  {
                      const c_pseudo_object* const object = table.find_object(id);
                      return !object || object->is_marked_for_removal();
                  });
    const auto is_loose = [&](uint32_t id) { return !is_held_by_rig(*table.find_object(id)); };
    if (std::ranges::count_if(loose, is_loose) >= c_account_budget::max_loose_objects)
        table.find_object(*std::ranges::find_if(loose, is_loose))->mark_for_removal();
    c_pseudo_object& added = table.add_object(transform, type);
    loose.push_back(added.id);
    return &added;
}
