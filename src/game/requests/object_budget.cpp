#include "game/requests/object_budget.h"

#include <algorithm>
#include <functional>
#include <map>

#include "characters/carriers.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/assert.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "game/interaction/interaction_rules.h"
#include "game/requests/reach.h"
#include "network/account_budget.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/events/player_warning.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/object_owners.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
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

// Returns the loose objects in the loaded world that players and vehicles have left there. Ejected cartridges soon
// disappear.
std::vector<c_pseudo_object*> find_created_objects(const c_pseudo_object_table& table)
{
    std::vector<c_pseudo_object*> found;
    for (c_pseudo_object* const object : table.live_objects)
        if (object->get_creator_key() != 0 && object->type != e_dynamic_object_type::cartridge && is_loose(*object))
            found.push_back(object);
    return found;
}

// Removes an object of whoever has the most, unless there are so few that others fill the world.
void make_room_in_crowded_world(const c_pseudo_object_table& table)
{
    constexpr size_t min_created_objects = 256;
    const std::vector<c_pseudo_object*> objects = find_created_objects(table);
    if (objects.size() >= min_created_objects)
        find_excess_object(objects)->mark_for_removal();
}

float get_weight(const std::vector<c_pseudo_object*>& objects)
{
    float sum = 0;
    for (const c_pseudo_object* const object : objects)
        sum += object->live->movable->mass;
    return sum;
}

// Returns the loose objects that players can make in any number. Coal, ammunition and drill rods cost something.
std::vector<c_pseudo_object*> find_free_objects(const c_pseudo_object_table& table)
{
    std::vector<c_pseudo_object*> found;
    for (c_pseudo_object* const object : table.live_objects)
        if (object->creator_account != 0 && object->live->movable && !object->is_marked_for_removal() &&
            object->type != e_dynamic_object_type::drill_rod && object->type != e_dynamic_object_type::cartridge &&
            !is_bulk_item(object->item))
            found.push_back(object);
    return found;
}

float get_vehicle_mass(const c_scene_vehicle& vehicle)
{
    float sum = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        sum += body->physics_object ? body->physics_object->mass : 0;
    return sum;
}

// Returns the oldest object of the account whose objects weigh most.
c_pseudo_object* find_heaviest_owners_object(const std::vector<c_pseudo_object*>& load)
{
    std::map<uint64_t, std::vector<c_pseudo_object*>> owners;
    for (c_pseudo_object* const object : load)
        owners[object->creator_account].push_back(object);
    const auto heaviest =
        std::ranges::max_element(owners, {}, [](const auto& owner) { return get_weight(owner.second); });
    return *std::ranges::min_element(heaviest->second, {}, &c_pseudo_object::id);
}

void log_removed_load(mm_network_api& network, const c_pseudo_object& object, const c_vehicle_record& vehicle)
{
    const std::string action =
        "has weighed down " + vehicle.describe_for_log(network) + "; some of the load is removed";
    for (mm_network_peer* const peer : network.joined_peers)
        if (peer->steam_id == object.creator_account)
        {
            constexpr uint32_t notice_ticks = 3750;
            if (network.take_text(peer->steam_id, "load notice", notice_ticks))
                warn(*peer,
                     "This vehicle isn't yours and carries no more of your equipment, so the first that you left "
                     "there is gone. Use lockers, or let the owner lay it down.");
            return network.warn_about_peer(*peer, action.c_str());
        }
    constexpr uint32_t interval_ticks = 625;
    if (network.take_text(object.creator_account, action.c_str(), interval_ticks))
        log_line("Account %llu, address %s, %s.", static_cast<unsigned long long>(object.creator_account),
                 object.creator_address.c_str(), action.c_str());
}

} // namespace

c_pseudo_object* find_excess_object(const std::vector<c_pseudo_object*>& objects)
{
    mm_assert(!objects.empty());
    return rank_owners(objects)[0].oldest;
}

void limit_loads_on_vehicles(c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t interval = 30;  // ticks
    constexpr float least_limit = 150; // kg; a fire extinguisher counts as 75
    constexpr float vehicle_share = 0.25f;
    if (network.network_tick % interval != 0)
        return;
    const std::vector<c_pseudo_object*> objects = find_free_objects(*scene.dynamics);
    if (get_weight(objects) <= least_limit)
        return;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        const c_vehicle_record* const record = scene.vehicles->find_record(entry->vehicle_id);
        mm_aabb box;
        const float mass = record && entry->is_ready() ? get_vehicle_mass(*entry->vehicle) : 0;
        if (mass <= 0 || !entry->vehicle->get_bounds(box))
            continue;
        const float limit = max(least_limit, mass * vehicle_share);
        const mm_mat4d to_vehicle = mat4d_inverse(entry->vehicle->transform);
        std::vector<c_pseudo_object*> load;
        for (c_pseudo_object* const object : objects)
            if (object->creator_account != record->spawner_account && !object->is_marked_for_removal() &&
                is_inside(box, to_vehicle * object->live->movable->get_position()))
                load.push_back(object);
        if (get_weight(load) <= limit)
            continue;
        const double bottom = aabb_transform(entry->vehicle->transform, box).min.y;
        std::erase_if(load,
                      [&](const c_pseudo_object* object)
                      {
                          return !object->live->movable->is_attached() &&
                                 !is_above_vehicle(*scene.physics, object->live->movable->get_position(), bottom,
                                                   entry->vehicle_id);
                      });
        while (get_weight(load) > limit)
        {
            c_pseudo_object* const excess = find_heaviest_owners_object(load);
            log_removed_load(network, *excess, *record);
            excess->mark_for_removal();
            std::erase(load, excess);
        }
    }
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

    const std::vector<c_pseudo_object*> loose = find_loose_objects(table, budget);
    if (loose.size() >= c_account_budget::max_loose_objects)
        loose[0]->mark_for_removal();
    else if (is_crowded(table))
        make_room_in_crowded_world(table);
    c_pseudo_object& added = table.add_object(transform, type);
    added.creator_account = player.steam_id;
    added.creator_address = player.address;
    budget.loose_objects.push_back(added.id);
    return &added;
}

void limit_loose_drill_rods(c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t interval = 62; // ticks
    constexpr size_t max_live = 256;  // a heap of twice as many slows the server down
    const auto& rods = scene.env_data->drill_rods;
    if (network.network_tick % interval != 0 || rods.size() <= c_account_budget::max_loose_objects)
        return;
    std::map<uint64_t, std::vector<c_pseudo_object*>> owners; // by account
    for (const mm_shared_ptr<c_env_drill_rod>& rod : rods)
    {
        c_pseudo_object* const object =
            rod && rod->vehicle_constraints.empty() ? scene.dynamics->find_object(rod->pseudo_id) : nullptr;
        if (object && !object->is_marked_for_removal())
            owners[object->creator_account].push_back(object);
    }

    std::map<uint64_t, uint32_t> removed; // by account
    const auto remove = [&](c_pseudo_object& object)
    {
        ++removed[object.creator_account];
        object.mark_for_removal();
        object.mark_discarded();
    };
    std::vector<c_pseudo_object*> live;
    for (auto& [account, objects] : owners)
    {
        std::ranges::sort(objects, std::greater(), &c_pseudo_object::id); // the latest first
        for (size_t i = 0; i < objects.size(); ++i)
        {
            if (i >= c_account_budget::max_loose_objects)
                remove(*objects[i]);
            else if (objects[i]->live)
                live.push_back(objects[i]);
        }
    }
    while (live.size() > max_live)
    {
        c_pseudo_object* const excess = find_excess_object(live);
        remove(*excess);
        std::erase(live, excess);
    }

    if (!removed.empty())
        scene.range_table->request_purge();
    constexpr uint32_t log_interval_ticks = 37'500;
    for (const auto& [account, count] : removed)
        if (network.take_text(account, "drill rods", log_interval_ticks))
            log_line("Too many drill rods%s lie around. The oldest are removed, now %u.",
                     account != 0 ? (" of " + network.describe_account(account)).c_str() : " without an owner", count);
}

void clean_up_after_player(const c_scene& scene, mm_network_api& network, const mm_network_peer& leaving)
{
    if (leaving.is_loopback || leaving.leave_reason == e_leave_reason::disconnected)
        return;
    const bool is_crowd = is_crowded(*scene.dynamics);
    for (c_pseudo_object* const object : scene.dynamics->live_objects)
        if (object->creator_account == leaving.steam_id && is_loose(*object) &&
            (is_crowd || object->is_flare() || object->type == e_dynamic_object_type::glow_stick))
            object->mark_for_removal();
}
