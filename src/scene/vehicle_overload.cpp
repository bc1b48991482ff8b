#include "scene/vehicle_overload.h"

#include "foundation/log.h"
#include "logic/lua/script_account.h"
#include "logic/lua/script_schedule.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "platform/role.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_warnings.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <BulletDynamics/ConstraintSolver/btTypedConstraint.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <algorithm>
#include <cctype>
#include <cmath>
#include <set>

namespace
{
// Vehicles, addons and objects are the main cause of a slow server if they take up at least this share of the time.
// They are a cause if they need the same share of a normal tick.
constexpr double main_cause_share = 0.5;

constexpr double nanoseconds_per_millisecond = 1e6;
constexpr uint32_t normal_rate = 62;     // ticks per second
constexpr uint32_t min_normal_rate = 50; // a busy machine reaches 55 to 62

void announce(c_vehicle_record_list& vehicles, mm_network_api& network, const c_vehicle_record& record,
              const mm_string& reason)
{
    const auto describe = [&](uint64_t reader)
    {
        mm_string text = describe_vehicle_to(reader, record, network);
        text[0] = static_cast<char>(std::toupper(text[0]));
        return text;
    };
    for (mm_network_peer* const peer : network.joined_peers)
        if (peer->steam_id == record.spawner_account || peer->is_admin || peer->is_loopback)
            peer->send<c_server_to_client_event_add_hud_notification>(
                escape_style_tags(describe(peer->steam_id)) + " is switched off", reason, notification_failure);
    if (record.spawner_account != 0 && !network.find_joined_account(record.spawner_account))
        vehicles.add_owner_note(record.spawner_account,
                                describe(record.spawner_account) + " was switched off. " + reason, record.id);
}

// The record has an entry.
void switch_off(c_scene& scene, mm_network_api& network, c_vehicle_record& record, const char* reason)
{
    record.is_switched_off = true;
    record.entry->remove_requested = true; // it is loaded again in its resting state, also by the players
    c_scene_vehicle& vehicle = *record.entry->vehicle;
    vehicle.is_switched_off = true; // until then
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        scene.physics->set_mass(0, body->physics_object);
    announce(*scene.vehicles, network, record, reason);
}

void switch_off_expensive(c_scene& scene, mm_network_api& network, const c_vehicle_load& load)
{
    c_vehicle_record* const record = scene.vehicles->find_record(load.vehicle_id);
    if (!record || !record->entry)
        return;
    const std::string cause =
        record->spawner_account == 0
            ? "it slows the server"
            : "the vehicles of " + network.describe_account(record->spawner_account) + " slow the server";
    log_line("Because %s, %s is switched off. It needs %.1f ms of CPU time per tick.", cause.c_str(),
             record->describe_for_log(network).c_str(), load.cost);
    switch_off(scene, network, *record,
               "It needs too much computing time, which slowed the game down for everybody. Return it to a workbench, "
               "and give it fewer parts.");
}

// Leaves out vehicles that have gone or are switched off.
std::vector<c_vehicle_load> get_loads(const c_scene& scene, const c_load_sum& sum)
{
    std::vector<c_vehicle_load> loads;
    for (const auto& [id, time] : sum.vehicles)
    {
        const c_vehicle_record* const record = scene.vehicles->find_record(id);
        if (record && record->entry && record->entry->is_ready() && !record->is_switched_off)
            loads.push_back({id, record->spawner_account, time / sum.ticks});
    }
    return loads;
}

constexpr const char* vehicle_advice =
    " To stop a player's vehicle, click it on the map and choose \"Take to workbench\".";
constexpr const char* addon_advice = " To stop an addon, remove its folder and its entry in the config, and restart.";
constexpr const char* object_advice = " To remove objects, use the script \"?clear\" in docs/addons.md.";

struct c_named_cost
{
    double cost = 0; // milliseconds of CPU time per tick
    std::string name;
    const char* advice = ""; // what an administrator can do
};

// Returns the costs of the vehicles. Those of one owner are summed, except for vehicles that need most of it alone.
std::vector<c_named_cost> sum_by_owner(const c_scene& scene, const mm_network_api& network,
                                       std::vector<c_vehicle_load> loads)
{
    struct owner_load
    {
        double cost = 0;
        const char* advice = "";
        std::vector<c_vehicle_load> vehicles; // the most expensive last
    };
    std::ranges::sort(loads, {}, &c_vehicle_load::cost);
    std::map<std::string, owner_load> owners; // by description
    for (const c_vehicle_load& load : loads)
    {
        const c_vehicle_record& record = *scene.vehicles->find_record(load.vehicle_id);
        owner_load& owner = owners[describe_owner(record, network)];
        owner.advice = record.spawner_account != 0           ? vehicle_advice
                       : !record.parent_mission_path.empty() ? addon_advice
                                                             : "";
        owner.cost += load.cost;
        owner.vehicles.push_back(load);
    }

    std::vector<c_named_cost> costs;
    for (auto& [name, owner] : owners)
    {
        std::vector<c_vehicle_load>& rest = owner.vehicles;
        const size_t count = rest.size();
        while (!rest.empty() && (rest.size() <= 2 || rest.back().cost > owner.cost / 2))
        {
            const c_vehicle_load& load = rest.back();
            costs.push_back(
                {load.cost, describe_vehicle(*scene.vehicles->find_record(load.vehicle_id), network), owner.advice});
            owner.cost -= load.cost;
            rest.pop_back();
        }
        if (!rest.empty())
            costs.push_back({owner.cost,
                             std::to_string(rest.size()) + (rest.size() < count ? " other" : "") + " vehicles" +
                                 (name.empty() ? " without an owner" : name),
                             owner.advice});
    }
    return costs;
}

// Returns the costs of the objects, summed by owner, and where those are that cost most. Players don't count.
std::vector<c_named_cost> sum_objects(const c_scene& scene, const mm_network_api& network, const c_load_sum& sum)
{
    constexpr double cell_size = 50; // meters
    struct heap
    {
        double cost = 0;
        mm_vec3d position; // of its first object
    };
    struct owner_load
    {
        double cost = 0;
        uint32_t count = 0;
        std::map<std::pair<double, double>, heap> heaps; // by cell
    };
    std::map<std::pair<uint64_t, std::string>, owner_load> owners; // by account and addon
    for (const auto& [id, time] : sum.objects)
    {
        const c_pseudo_object* const object = scene.dynamics->find_object(id);
        if (!object || (object->type == e_dynamic_object_type::character && object->char_type == e_char_type::player))
            continue;
        owner_load& owner = owners[{object->creator_account, object->parent_mission_path.c_str()}];
        const mm_vec3d& position = object->get_position();
        heap& heap =
            owner.heaps
                .try_emplace({std::floor(position.x / cell_size), std::floor(position.z / cell_size)}, 0, position)
                .first->second;
        heap.cost += time / sum.ticks;
        owner.cost += time / sum.ticks;
        ++owner.count;
    }

    std::vector<c_named_cost> costs;
    for (const auto& [key, owner] : owners)
    {
        const mm_vec3d& place =
            std::ranges::max_element(owner.heaps, {}, [](const auto& entry) { return entry.second.cost; })
                ->second.position;
        char text[100]; // as the map shows a position
        std::snprintf(text, sizeof(text), " (mainly near X: %.0f, Y: %.0f on the map)", place.x, place.z);
        costs.push_back({owner.cost,
                         std::to_string(owner.count) + (owner.count == 1 ? " object" : " objects") +
                             describe_owner(key.first, key.second.c_str(), network) + text,
                         object_advice});
    }
    return costs;
}

// Names the most expensive vehicles, owners, addons and objects, and what can be done about them, unless all together
// need only a small part of a normal tick.
std::string find_cause_of_slowness(const c_scene& scene, const mm_network_api& network, const c_load_sum& sum)
{
    constexpr size_t max_named = 3;
    constexpr double min_share = 0.1; // of what all need, to be named

    const std::vector<c_vehicle_load> loads = get_loads(scene, sum);
    std::vector<c_named_cost> costs = sum_by_owner(scene, network, loads);
    double vehicles = 0, addons = 0, objects = 0;
    for (const c_vehicle_load& load : loads)
        vehicles += load.cost;
    for (const auto& [path, time] : sum.addons)
    {
        addons += time / sum.ticks;
        costs.push_back({time / sum.ticks, "addon \"" + path + "\"", addon_advice});
    }
    for (c_named_cost& cost : sum_objects(scene, network, sum))
    {
        objects += cost.cost;
        costs.push_back(std::move(cost));
    }
    const double total = vehicles + addons + objects;

    char text[160];
    std::snprintf(text, sizeof(text),
                  "Per slow tick, vehicles (%zu loaded) need %.0f ms of CPU time, addons %.0f ms and objects %.0f ms",
                  loads.size(), vehicles, addons, objects);
    std::string cause = text;
    const bool is_main_cause = total * sum.get_tick_rate() >= main_cause_share * 1000;
    if (total * normal_rate < main_cause_share * 1000)
        return cause +
               ", so they aren't the main cause. The machine is too slow for this world or busy with other programs.";
    const std::string other_cause =
        is_main_cause ? "."
                      : ". Most of the time goes elsewhere: the machine is also too slow for this world or busy with "
                        "other programs.";
    std::erase_if(costs, [&](const c_named_cost& cost) { return cost.cost < total * min_share; });
    if (costs.empty())
        return cause + ". No player or addon causes much of it alone" + other_cause;
    std::ranges::sort(costs, std::greater(), &c_named_cost::cost);
    cause += ", most of all ";
    for (size_t i = 0; i < std::min(costs.size(), max_named); ++i)
    {
        std::snprintf(text, sizeof(text), ": %.1f ms", costs[i].cost);
        cause += (i > 0 ? ", " : "") + costs[i].name + text;
    }
    return cause + other_cause + costs[0].advice;
}

void report_slowness(const c_scene& scene, mm_network_api& network, double tick_rate, const c_load_sum& slow_ticks)
{
    const std::string text = "It runs at " +
                             (tick_rate < 2 ? "less than 2" : std::to_string(static_cast<uint32_t>(tick_rate))) +
                             " ticks per second instead of " + std::to_string(normal_rate) + ". " +
                             find_cause_of_slowness(scene, network, slow_ticks);
    log_line("[WARNING] The server is slow. %s", text.c_str());
    for (mm_network_peer* const peer : network.joined_peers)
        if (peer->is_admin || peer->is_loopback)
            peer->send<c_server_to_client_event_add_hud_notification>(
                "The server is slow", escape_style_tags(text.c_str()), notification_warning);
}

bool has_player_other_than(uint64_t account, const mm_network_api& network)
{
    return std::ranges::any_of(network.joined_peers, [&](const mm_network_peer* peer)
                               { return peer->steam_id != account && !(peer->is_loopback && g_is_dedicated_server); });
}

// Returns the vehicles to switch off because one account's vehicles have slowed the server for a while. Whoever plays
// alone may prefer a slow game to a vehicle that is switched off.
std::vector<c_vehicle_load> find_nuisances(const mm_network_api& network, double tick_rate,
                                           std::vector<c_vehicle_load> loads)
{
    std::erase_if(loads, [&](const c_vehicle_load& load) { return !has_player_other_than(load.account, network); });
    c_vehicle_cost_limits limits;
    limits.total = limits.account = std::max(limits.account, main_cause_share * 1000 / tick_rate);
    std::set<uint64_t> accounts;
    for (const c_vehicle_load& load : find_excessive_vehicles(loads, limits))
        accounts.insert(load.account);
    std::erase_if(loads, [&](const c_vehicle_load& load) { return !accounts.contains(load.account); });
    limits.total = limits.account = c_vehicle_cost_limits{}.account; // or the rest would be the next main cause
    return find_excessive_vehicles(loads, limits);
}
} // namespace

void c_load_sum::add(const c_load_sum& other)
{
    ticks += other.ticks;
    duration += other.duration;
    physics_time += other.physics_time;
    for (const auto& [id, time] : other.vehicles)
        vehicles[id] += time;
    for (const auto& [id, time] : other.objects)
        objects[id] += time;
    for (const auto& [path, time] : other.addons)
        addons[path] += time;
}

void c_load_sum::scale(double factor)
{
    ticks *= factor;
    duration *= factor;
    physics_time *= factor;
    for (auto& [id, time] : vehicles)
        time *= factor;
    for (auto& [id, time] : objects)
        time *= factor;
    for (auto& [path, time] : addons)
        time *= factor;
}

void c_load_sum::assign_physics(const c_physics_shares& shares)
{
    for (const auto& [id, share] : shares.vehicles)
        vehicles[id] += share * physics_time;
    for (const auto& [id, share] : shares.objects)
        objects[id] += share * physics_time;
    physics_time = 0;
}

double c_load_sum::get_vehicle_time() const
{
    double time = physics_time;
    for (const auto& [id, needed] : vehicles)
        time += needed;
    return time;
}

double c_load_sum::get_cost() const
{
    double time = get_vehicle_time();
    for (const auto& [id, needed] : objects)
        time += needed;
    for (const auto& [path, needed] : addons)
        time += needed;
    return ticks > 0 ? time / ticks : 0;
}

c_physics_shares share_physics(const mm_physics_scene& physics)
{
    constexpr double body_weight = 2, pair_weight = 2, manifold_weight = 1, contact_weight = 8, joint_weight = 4,
                     rope_node_weight = 4;
    c_physics_shares shares;
    double total = 0;
    const auto add = [&](const mm_physics_scene_object* object, double weight)
    {
        total += weight;
        const c_physics_user_record* const owner = object ? object->owner : nullptr;
        if (owner && (owner->kind == e_physics_user::vehicle_body || owner->kind == e_physics_user::component))
            shares.vehicles[owner->id] += weight;
        else if (owner && owner->object_id != 0)
            shares.objects[owner->object_id] += weight;
    };

    const auto add_object = [&](const btCollisionObject& object, double weight)
    {
        if (object.getInternalType() != btCollisionObject::CO_SOFT_BODY) // a rope, whose user pointer isn't an object
            add(static_cast<const mm_physics_scene_object*>(object.getUserPointer()), weight);
    };

    // Static and sleeping objects cause no work. A vehicle that moves on the ground causes all of what they share.
    const auto add_pair = [&](const btCollisionObject& a, const btCollisionObject& b, double weight)
    {
        const int active_count = a.isActive() + b.isActive();
        for (const btCollisionObject* const object : {&a, &b})
            if (object->isActive())
                add_object(*object, weight / active_count);
    };

    btSoftRigidDynamicsWorld& world = *physics.library_world();
    const btCollisionObjectArray& objects = world.getCollisionObjectArray();
    for (int i = 0; i < objects.size(); ++i)
        if (objects[i]->isActive() && !objects[i]->isStaticObject())
            add_object(*objects[i], body_weight);
    const btBroadphasePairArray& pairs = world.getPairCache()->getOverlappingPairArray();
    for (int i = 0; i < pairs.size(); ++i)
        add_pair(*static_cast<const btCollisionObject*>(pairs[i].m_pProxy0->m_clientObject),
                 *static_cast<const btCollisionObject*>(pairs[i].m_pProxy1->m_clientObject), pair_weight);
    for (int i = 0; i < world.getDispatcher()->getNumManifolds(); ++i)
    {
        const btPersistentManifold& manifold = *world.getDispatcher()->getManifoldByIndexInternal(i);
        add_pair(*manifold.getBody0(), *manifold.getBody1(),
                 manifold_weight + contact_weight * manifold.getNumContacts());
    }
    for (int i = 0; i < world.getNumConstraints(); ++i)
        add_object(world.getConstraint(i)->getRigidBodyA(), joint_weight);
    for (const std::unique_ptr<mm_physics_rope>& rope : physics.ropes)
        for (const mm_physics_rope_anchor& anchor : rope->anchors)
            add(anchor.object, rope_node_weight * rope->nodes.size() / rope->anchors.size());
    for (std::map<uint32_t, double>* const weights : {&shares.vehicles, &shares.objects})
        for (auto& [id, weight] : *weights)
            weight /= total;
    return shares;
}

std::vector<c_vehicle_load> find_excessive_vehicles(std::span<const c_vehicle_load> loads,
                                                    const c_vehicle_cost_limits& limits)
{
    struct account_load
    {
        double cost = 0;
        std::vector<c_vehicle_load> vehicles; // the most expensive last
    };
    std::map<std::pair<uint64_t, uint32_t>, account_load> accounts;
    std::vector<c_vehicle_load> sorted(loads.begin(), loads.end());
    std::ranges::sort(sorted, {}, &c_vehicle_load::cost);
    double total = 0;
    for (const c_vehicle_load& load : sorted)
    {
        account_load& account = accounts[{load.account, load.account != 0 ? 0 : load.vehicle_id}];
        account.cost += load.cost;
        account.vehicles.push_back(load);
        total += load.cost;
    }

    std::vector<c_vehicle_load> excessive;
    while (total > limits.total)
    {
        account_load& worst =
            std::ranges::max_element(accounts, {}, [](const auto& entry) { return entry.second.cost; })->second;
        if (worst.cost <= limits.account)
            break;
        excessive.push_back(worst.vehicles.back());
        worst.vehicles.pop_back();
        worst.cost -= excessive.back().cost;
        total -= excessive.back().cost;
    }
    return excessive;
}

void c_vehicle_overload_guard::measure_tick(const c_scene& scene, uint32_t duration)
{
    constexpr uint32_t max_duration = 4000; // milliseconds; a pause of the machine counts no longer

    const auto take = [](uint64_t& time) { return double(std::exchange(time, 0)) / nanoseconds_per_millisecond; };
    c_load_sum& sum = duration * min_normal_rate > 1000 ? long_ticks : normal_ticks;
    ++sum.ticks;
    sum.duration += std::min(duration, max_duration);
    sum.physics_time += take(scene.physics->step_time);
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
        if (entry->state == e_vehicle_entry_state::ready)
            sum.vehicles[entry->vehicle_id] += take(entry->vehicle->tick_time);
    for (const std::unique_ptr<c_playlist_script_instance>& script : scene.scripts->scripts)
        if (script->tick_time != 0)
            sum.addons[get_full_addon_path(script->store, script->path).c_str()] += take(script->tick_time);
}

void c_vehicle_overload_guard::take_object_times(const c_scene& scene, c_load_sum& all, c_load_sum& long_ones)
{
    const double long_share = long_ones.duration / std::max(all.duration, 1.0);
    for (c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        const double time = double(std::exchange(object->tick_time, 0)) / nanoseconds_per_millisecond;
        all.objects[object->id] += time;
        long_ones.objects[object->id] += time * long_share;
    }
}

void c_vehicle_overload_guard::check_scripts(c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t max_nuisances = 4; // together they hold up the game for about 0.2 s

    std::map<uint32_t, uint32_t> counts;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        const std::shared_ptr<c_script_account>& account = entry->vehicle->script_account;
        c_vehicle_record* const record = scene.vehicles->find_record(entry->vehicle_id);
        if (!account || account->get_stopped_scripts() == 0 || !entry->is_ready() || !record ||
            record->entry != entry.get() || record->is_switched_off)
            continue;
        const uint32_t count = account->get_stopped_scripts();
        uint32_t& reported = counts[entry->vehicle_id] = stopped_scripts[entry->vehicle_id];
        if (count / 2 >= reported) // the first, and then whenever the number has doubled
        {
            log_line("[WARNING] Scripts stopped so far because they took too much computing time, in %s: %u",
                     record->describe_for_log(network).c_str(), count);
            reported = count;
        }
        if (account->get_nuisances() < max_nuisances || !has_player_other_than(record->spawner_account, network))
            continue;
        log_line("Because its scripts hold up the server again and again, %s is switched off.",
                 record->describe_for_log(network).c_str());
        switch_off(scene, network, *record,
                   "Its microcontrollers' scripts took too long again and again, which held up the game for everybody. "
                   "Return it to a workbench, and correct them.");
    }
    stopped_scripts = std::move(counts);
}

// Logs each owner once.
void c_vehicle_overload_guard::check_script_memory(const c_scene& scene, const mm_network_api& network)
{
    constexpr size_t much = c_script_share::max_memory / 4;

    bool was_refused = false;
    std::map<uint64_t, const c_vehicle_local_container_entry*> users; // one vehicle of each owner
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        const std::shared_ptr<c_script_account>& account = entry->vehicle->script_account;
        if (!account || !account->share)
            continue;
        was_refused |= account->share->take_refusal();
        if (account->share->get_memory_taken() >= much)
            users[entry->vehicle->get_owner_key()] = entry.get();
    }
    if (!was_refused)
        return;
    for (const auto& [key, entry] : users)
    {
        const c_vehicle_record* const record = scene.vehicles->find_record(entry->vehicle_id);
        if (!record || !reported_memory_users.insert(key).second)
            continue;
        const std::string user = record->spawner_account != 0 ? "the vehicles" + describe_owner(*record, network)
                                                              : describe_vehicle(*record, network);
        log_line("[WARNING] Some microcontrollers' scripts get no more memory. Those in %s use %zu of %zu MB.",
                 user.c_str(), entry->vehicle->script_account->share->get_memory_taken() >> 20,
                 c_script_share::max_total_memory >> 20);
    }
}

void c_vehicle_overload_guard::update(c_scene& scene, mm_network_api& network, uint32_t now)
{
    constexpr uint32_t period = 1000;                                         // milliseconds
    constexpr double max_expensive_time = 3000;                               // milliseconds of CPU time
    constexpr double min_expensive_duration = 2000;                           // milliseconds
    constexpr double slow_time_to_report = 10'000, slow_time_to_act = 20'000; // milliseconds
    constexpr uint32_t silence = 300'000;                                     // milliseconds
    constexpr uint32_t recovery = 4; // so many normal seconds make up for a slow one

    if (measurement_start == 0)
        measurement_start = last_tick = now;
    measure_tick(scene, now - std::exchange(last_tick, now));
    const uint32_t passed = now - measurement_start;
    if (passed < period)
        return;
    measurement_start = now;
    c_load_sum measured = std::exchange(normal_ticks, {}), measured_long = std::exchange(long_ticks, {});
    measured.add(measured_long);
    take_object_times(scene, measured, measured_long);
    check_scripts(scene, network);
    check_script_memory(scene, network);
    const double time = measured.get_vehicle_time();
    const bool is_expensive = time / measured.ticks > c_vehicle_cost_limits{}.total;
    const bool is_slow = measured.ticks * 1000 < double(min_normal_rate) * passed;
    if (is_slow || is_expensive)
    {
        const c_physics_shares shares = share_physics(*scene.physics);
        measured.assign_physics(shares);
        measured_long.assign_physics(shares);
    }
    silence_left -= std::min(passed, silence_left);
    if (is_slow)
    {
        slow.add(measured);
        slow_ticks.add(measured_long);
    }
    else if (const double faded = double(passed) / recovery; faded < slow.duration)
    {
        slow_ticks.scale(1 - faded / slow.duration);
        slow.scale(1 - faded / slow.duration);
    }
    else
        slow = slow_ticks = {};
    if (is_expensive)
        expensive.add(measured);
    expensive_time += time;

    const bool is_overloaded =
        is_expensive && expensive_time >= max_expensive_time && expensive.duration >= min_expensive_duration;
    std::vector<c_vehicle_load> excessive;
    if (is_overloaded)
        excessive = find_excessive_vehicles(get_loads(scene, expensive));
    if (is_overloaded || !is_expensive)
    {
        expensive = {};
        expensive_time = 0;
    }
    const bool is_slow_for_long = is_slow && slow.duration >= slow_time_to_act;
    if (excessive.empty() && is_slow_for_long)
        excessive = find_nuisances(network, slow_ticks.get_tick_rate(), get_loads(scene, slow_ticks));
    for (const c_vehicle_load& load : excessive)
        switch_off_expensive(scene, network, load);
    if (excessive.empty() && is_slow && slow.duration >= slow_time_to_report && silence_left == 0)
    {
        // Vehicles that have just come cost little on average.
        const bool has_risen = measured_long.get_cost() > slow_ticks.get_cost();
        report_slowness(scene, network, slow.get_tick_rate(), has_risen ? measured_long : slow_ticks);
        silence_left = silence;
    }
    // The cause is gone, or whoever joins an owner who was alone doesn't stop their vehicles at once.
    if (!excessive.empty() || is_slow_for_long)
        slow = slow_ticks = {};
}
