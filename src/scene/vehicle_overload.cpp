#include "scene/vehicle_overload.h"

#include "foundation/log.h"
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

#include <BulletDynamics/ConstraintSolver/btTypedConstraint.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <algorithm>

namespace
{
// Vehicles and addons are the main cause of a slow server if they take up at least this share of the time.
constexpr double main_cause_share = 0.5;

constexpr double nanoseconds_per_millisecond = 1e6;

void announce(mm_network_api& network, const c_vehicle_record& record)
{
    const mm_string known_name = record.get_display_name();
    const mm_string name = known_name.empty() ? "A vehicle" : "The vehicle \"" + escape_style_tags(known_name) + "\"";
    for (mm_network_peer* const peer : network.joined_peers)
        if (peer->steam_id == record.spawner_account || peer->is_admin || peer->is_loopback)
            peer->send<c_server_to_client_event_add_hud_notification>(
                name + " is switched off",
                "It needs too much computing time, which slowed the game down for everybody. Return it to a "
                "workbench, and give it fewer parts.",
                notification_failure);
}

void switch_off(c_scene& scene, mm_network_api& network, const c_vehicle_load& load)
{
    c_vehicle_record* const record = scene.vehicles->find_record(load.vehicle_id);
    if (!record || !record->entry)
        return;
    const std::string cause =
        record->spawner_account == 0
            ? "it slows the server"
            : "the vehicles of account " + std::to_string(record->spawner_account) + " slow the server";
    log_line("Because %s, %s is switched off. It needs %.1f ms of CPU time per tick.", cause.c_str(),
             describe_vehicle(*record, network).c_str(), load.cost);
    record->is_switched_off = true;
    record->entry->remove_requested = true; // it is loaded again in its resting state, also by the players
    c_scene_vehicle& vehicle = *record->entry->vehicle;
    vehicle.is_switched_off = true; // until then
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        scene.physics->set_mass(0, body->physics_object);
    announce(network, *record);
}

// Names the most expensive vehicles and addons, unless all together need only a small part of the time.
std::string find_cause_of_slowness(const c_scene& scene, const mm_network_api& network, double tick_rate,
                                   uint32_t measured_ticks, std::vector<c_vehicle_load> loads)
{
    constexpr size_t max_named = 3;
    constexpr double min_share = 0.1; // of the highest cost, to be named

    struct named_cost
    {
        double cost; // milliseconds of CPU time per tick
        std::string name;
    };
    std::vector<named_cost> costs;
    double vehicles = 0, addons = 0;
    std::ranges::sort(loads, std::greater(), &c_vehicle_load::cost);
    for (const c_vehicle_load& load : loads)
    {
        vehicles += load.cost;
        if (costs.size() < max_named)
            costs.push_back({load.cost, describe_vehicle(*scene.vehicles->find_record(load.vehicle_id), network)});
    }
    for (const std::unique_ptr<c_playlist_script_instance>& script : scene.scripts->scripts)
    {
        const double cost = static_cast<double>(script->tick_time) / nanoseconds_per_millisecond / measured_ticks;
        addons += cost;
        costs.push_back(
            {cost, std::string("addon \"") + get_full_addon_path(script->store, script->path).c_str() + "\""});
    }

    char text[160];
    std::snprintf(text, sizeof(text), "Per tick, vehicles (%zu loaded) need %.0f ms of CPU time and addons %.0f ms",
                  loads.size(), vehicles, addons);
    std::string cause = text;
    if ((vehicles + addons) * tick_rate < main_cause_share * 1000)
        return cause +
               ", so they aren't the main cause. The machine is too slow for this world or busy with other programs.";
    std::ranges::sort(costs, std::greater(), &named_cost::cost);
    cause += ", most of all ";
    for (size_t i = 0; i < std::min(costs.size(), max_named) && costs[i].cost >= costs[0].cost * min_share; ++i)
    {
        std::snprintf(text, sizeof(text), ": %.1f ms", costs[i].cost);
        cause += (i > 0 ? ", " : "") + costs[i].name + text;
    }
    return cause + ".";
}

void report_slowness(const c_scene& scene, mm_network_api& network, double tick_rate, uint32_t measured_ticks,
                     std::span<const c_vehicle_load> loads)
{
    const std::string text =
        "It runs at " + (tick_rate < 2 ? "less than 2" : std::to_string(static_cast<uint32_t>(tick_rate))) +
        " ticks per second instead of " + std::to_string(c_tick_rate_watch::normal_rate) + ". " +
        find_cause_of_slowness(scene, network, tick_rate, measured_ticks, {loads.begin(), loads.end()});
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
    return find_excessive_vehicles(loads, limits);
}
} // namespace

void c_tick_rate_watch::count_tick(uint32_t now)
{
    constexpr uint32_t window = 2000;        // milliseconds
    constexpr uint32_t max_counted = 4000;   // milliseconds of a window, which a long tick extends
    constexpr uint32_t min_normal_rate = 50; // a busy machine reaches 55 to 62

    ++ticks;
    const uint32_t passed = now - window_start;
    if (passed < window)
        return;
    const bool is_slow = uint64_t{ticks} * 1000 < uint64_t{min_normal_rate} * passed;
    slow_time = is_slow ? slow_time + std::min(passed, max_counted) : 0;
    silence_left -= std::min(passed, silence_left);
    window_start = now;
    ticks = 0;
}

std::map<uint32_t, double> share_physics(const mm_physics_scene& physics)
{
    constexpr double body_weight = 2, pair_weight = 2, manifold_weight = 1, contact_weight = 8, joint_weight = 4,
                     rope_node_weight = 4;
    std::map<uint32_t, double> weights;
    double total = 0;
    const auto add = [&](const mm_physics_scene_object* object, double weight)
    {
        total += weight;
        const c_physics_user_record* const owner = object ? object->owner : nullptr;
        if (owner && (owner->kind == e_physics_user::vehicle_body || owner->kind == e_physics_user::component))
            weights[owner->id] += weight;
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
    for (auto& [id, weight] : weights)
        weight /= total;
    return weights;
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

std::vector<c_vehicle_load> c_vehicle_overload_guard::measure_loads(const c_scene& scene, uint64_t physics_time,
                                                                    uint32_t ticks)
{
    const std::map<uint32_t, double> physics_shares = share_physics(*scene.physics);
    std::vector<c_vehicle_load> loads;
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        if (!record->entry || !record->entry->is_ready() || record->is_switched_off)
            continue;
        const auto share = physics_shares.find(record->id);
        const double time = static_cast<double>(record->entry->vehicle->tick_time) +
                            (share != physics_shares.end() ? share->second * static_cast<double>(physics_time) : 0);
        loads.push_back({record->id, record->spawner_account, time / nanoseconds_per_millisecond / ticks});
    }
    return loads;
}

void c_vehicle_overload_guard::update(c_scene& scene, mm_network_api& network, uint32_t now)
{
    constexpr uint32_t period = 125;             // ticks, which is 2 s if the server keeps its rate
    constexpr double patience = 3000;            // milliseconds of CPU time
    constexpr uint32_t min_measured_time = 2000; // milliseconds, for a report

    ++ticks;
    physics_time += scene.physics->take_step_time();
    const bool was_slow = rate_watch.is_slow();
    rate_watch.count_tick(now);
    if (!was_slow && rate_watch.is_slow())
        return restart_measurement(scene, now); // a report doesn't average slow ticks with fast ones
    double time = static_cast<double>(physics_time);
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
        time += entry->state == e_vehicle_entry_state::ready ? static_cast<double>(entry->vehicle->tick_time) : 0;
    time /= nanoseconds_per_millisecond;

    const bool is_overloaded = time >= patience && time / ticks > c_vehicle_cost_limits{}.total;
    const uint32_t measured_time = now - measurement_start;
    const bool is_complete = is_overloaded || ticks >= period;
    const double tick_rate = ticks * 1000.0 / std::max(measured_time, 1u);
    std::vector<c_vehicle_load> excessive;
    if (is_overloaded)
        excessive = find_excessive_vehicles(measure_loads(scene, physics_time, ticks));
    if (excessive.empty() && is_complete && rate_watch.is_slow_for_long())
    {
        excessive = find_nuisances(network, tick_rate, measure_loads(scene, physics_time, ticks));
        rate_watch.forget_slow_time(); // whoever joins an owner who was alone doesn't stop their vehicles at once
    }
    for (const c_vehicle_load& load : excessive)
        switch_off(scene, network, load);
    if (!excessive.empty())
        rate_watch.forget_slow_time(); // the cause is gone, and has been reported
    else if (rate_watch.is_report_due() && (is_complete || measured_time >= min_measured_time))
    {
        report_slowness(scene, network, tick_rate, ticks, measure_loads(scene, physics_time, ticks));
        rate_watch.start_silence();
    }
    if (is_complete)
        restart_measurement(scene, now);
}

void c_vehicle_overload_guard::restart_measurement(const c_scene& scene, uint32_t now)
{
    measurement_start = now;
    ticks = 0;
    physics_time = 0;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
        if (entry->state == e_vehicle_entry_state::ready)
            entry->vehicle->tick_time = 0;
    for (const std::unique_ptr<c_playlist_script_instance>& script : scene.scripts->scripts)
        script->tick_time = 0;
}
