#include "game/requests/object_budget.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "network/account_budget.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// A rod that a rig holds is part of a vehicle's work.
bool is_loose(const c_pseudo_object& object)
{
    return !object.is_marked_for_removal() && (!object.drill_rod || object.drill_rod->vehicle_constraints.empty());
}

// Forgets the objects that are gone. Returns those of the others that are loose, oldest first.
std::vector<c_pseudo_object*> find_loose_objects(const c_pseudo_object_table& table, c_account_budget& budget)
{
    std::vector<c_pseudo_object*> loose;
    std::erase_if(budget.loose_objects,
                  [&](uint32_t id)
                  {
                      c_pseudo_object* const object = table.find_object(id);
                      if (object && is_loose(*object))
                          loose.push_back(object);
                      return !object || object->is_marked_for_removal();
                  });
    return loose;
}

// Any number of accounts may join, drop things and leave, and thousands of things in a heap slow the server down.
bool is_crowded(const c_pseudo_object_table& table)
{
    constexpr uint32_t max_live_objects = 1024; // a busy world has a few hundred
    return table.live_objects.size() > max_live_objects;
}

// Returns the oldest live object of whoever has the most. New accounts cost nothing, so those of one address count
// together. Returns null if players have so few that others fill the world.
c_pseudo_object* find_excess_object(const c_pseudo_object_table& table)
{
    constexpr uint32_t min_objects_of_players = 256;
    struct c_owner
    {
        uint32_t count = 0;
        c_pseudo_object* oldest = nullptr;
    };
    std::unordered_map<uint64_t, c_owner> owners; // by account
    uint32_t total = 0;
    for (c_pseudo_object* const object : table.live_objects)
    {
        if (object->creator_account == 0 || !is_loose(*object))
            continue;
        c_owner& owner = owners[object->creator_account];
        if (!owner.oldest || object->id < owner.oldest->id)
            owner.oldest = object;
        ++owner.count;
        ++total;
    }
    if (total < min_objects_of_players)
        return nullptr;

    std::map<std::string_view, uint32_t> counts; // by address
    for (const auto& [account, owner] : owners)
        counts[owner.oldest->creator_address.view()] += owner.count;
    const auto get_rank = [&](const auto& entry)
    {
        const c_owner& owner = entry.second;
        return std::tuple(counts[owner.oldest->creator_address.view()], owner.count, owner.oldest->id);
    };
    return std::ranges::max_element(owners, {}, get_rank)->second.oldest;
}

} // namespace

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

    const std::vector<c_pseudo_object*> loose = find_loose_objects(table, budget);
    if (loose.size() >= c_account_budget::max_loose_objects)
        loose[0]->mark_for_removal();
    else if (c_pseudo_object* const excess = is_crowded(table) ? find_excess_object(table) : nullptr)
        excess->mark_for_removal();
    c_pseudo_object& added = table.add_object(transform, type);
    added.creator_account = player.steam_id;
    added.creator_address = network.get_address(player);
    budget.loose_objects.push_back(added.id);
    return &added;
}

void clean_up_after_player(const c_scene& scene, mm_network_api& network, const mm_network_peer& leaving)
{
    if (leaving.is_loopback || leaving.leave_reason == e_leave_reason::disconnected)
        return;
    const bool is_crowd = is_crowded(*scene.dynamics);
    for (c_pseudo_object* const object : find_loose_objects(*scene.dynamics, network.get_budget(leaving)))
        if (is_crowd || object->is_flare() || object->type == e_dynamic_object_type::glow_stick)
            object->mark_for_removal();
}
