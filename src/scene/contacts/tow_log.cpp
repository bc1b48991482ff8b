#include "scene/contacts/tow_log.h"

#include <algorithm>

#include "characters/carriers.h"
#include "characters/character.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/contacts/contact_log.h"
#include "scene/events/notification_kind.h"
#include "scene/events/player_warning.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/ropes/ropes.h"

namespace
{
constexpr uint32_t check_interval = 15;         // ticks
constexpr uint32_t log_interval_ticks = 37'500; // ten minutes
constexpr float report_distance = 10;           // meters
constexpr float seconds_per_check = check_interval / ticks_per_second;
constexpr float kept_part = 1 - seconds_per_check / 30; // of a path; boats that drift slower than 1/3 m/s don't count

using c_vehicle_links = std::map<uint32_t, std::set<uint32_t>>; // the ids of the vehicles that each is joined to

// Returns which vehicles pull each other. Those that can't move, such as docks, pull nobody.
c_vehicle_links find_links(const c_scene& scene)
{
    c_vehicle_links links;
    const auto add = [&](const mm_physics_scene_object* a, const mm_physics_scene_object* b)
    {
        const auto is_mobile = [](const mm_physics_scene_object* object)
        {
            return object && object->mass != 0 && object->owner &&
                   (object->owner->kind == e_physics_user::vehicle_body ||
                    object->owner->kind == e_physics_user::component);
        };
        if (!is_mobile(a) || !is_mobile(b) || a->owner->id == b->owner->id)
            return;
        links[a->owner->id].insert(b->owner->id);
        links[b->owner->id].insert(a->owner->id);
    };
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
        if (entry->is_ready())
            for (const std::unique_ptr<c_scene_vehicle_body>& body : entry->vehicle->bodies)
                for (const mm_physics_joint* const joint : body->physics_object->constraints)
                    add(joint->object_a, joint->object_b);
    for (const std::unique_ptr<c_rope>& rope : scene.ropes->active)
        if (!rope->is_held() && !rope->pays_out())
            add(rope->anchor_a.hook->body->physics_object, rope->anchor_b.hook->body->physics_object);
    return links;
}

// Removes the vehicles that are joined to the first one from `links`, and returns them all.
std::vector<uint32_t> take_group(c_vehicle_links& links)
{
    std::vector<uint32_t> group = {links.begin()->first};
    for (size_t i = 0; i < group.size(); ++i)
        if (const auto node = links.extract(group[i]))
            for (const uint32_t id : node.mapped())
                if (links.contains(id) && std::ranges::find(group, id) == group.end())
                    group.push_back(id);
    return group;
}

// Returns whether the player sits in one of the vehicles or stands on it.
bool is_aboard_any(const c_scene& scene, const mm_network_api& network, uint64_t account,
                   const std::vector<uint32_t>& vehicles)
{
    const mm_network_peer* const player = network.find_joined_account(account);
    const c_scene_object_character* const character =
        player && player->character ? player->character->get_character() : nullptr;
    return character && std::ranges::any_of(vehicles,
                                            [&](uint32_t id)
                                            {
                                                const c_scene_vehicle* const vehicle =
                                                    scene.local_vehicles->find_vehicle(id);
                                                return vehicle && is_aboard(*scene.physics, *character, *vehicle);
                                            });
}

// Returns zero for a vehicle that isn't in the world or rests.
mm_vec3 get_velocity(const c_scene& scene, uint32_t vehicle_id)
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(vehicle_id);
    const mm_physics_scene_object* const body = vehicle ? vehicle->bodies[0]->physics_object : nullptr;
    return body && !body->is_asleep ? body->linear_velocity : mm_vec3();
}

bool is_moving(const mm_vec3& velocity)
{
    constexpr float min_speed = 0.3f; // m/s
    return vec3_length(velocity) > min_speed;
}

// Returns the vehicle and those that it moves, directly or through others. What is on a ferry is moved by the ferry,
// not by a driver in one of the cars.
template <class driver_map>
std::vector<uint32_t> find_moved_vehicles(const c_vehicle_links& links, uint32_t vehicle_id, const driver_map& drivers)
{
    std::vector<uint32_t> found = {vehicle_id};
    std::set<uint32_t> known = {vehicle_id};
    for (size_t i = 0; i < found.size(); ++i)
        if (i == 0 || !drivers.contains(found[i]))
            for (const uint32_t id : links.at(found[i]))
                if (known.insert(id).second)
                    found.push_back(id);
    return found;
}

uint64_t get_owner(const c_scene& scene, uint32_t vehicle_id)
{
    const c_vehicle_record* const record = scene.vehicles->find_record(vehicle_id);
    return record ? record->spawner_account : 0;
}

bool involves(const c_attacker& driver, uint64_t account)
{
    return driver.remote_pilot == account || std::ranges::count(driver.crew, account) != 0;
}

// Returns whether the player has tied a vehicle of theirs to somebody else's.
bool has_tied_own_vehicle(const c_scene& scene, uint64_t account, const std::vector<uint32_t>& vehicles)
{
    const auto is_joined = [&](const c_rope_anchor& anchor)
    { return std::ranges::find(vehicles, anchor.vehicle_id) != vehicles.end(); };
    const auto is_own = [&](const c_rope_anchor& anchor) { return get_owner(scene, anchor.vehicle_id) == account; };
    return std::ranges::any_of(scene.ropes->active,
                               [&](const std::unique_ptr<c_rope>& rope)
                               {
                                   return rope->tied_by == account && !rope->pays_out() && is_joined(rope->anchor_a) &&
                                          is_joined(rope->anchor_b) && is_own(rope->anchor_a) != is_own(rope->anchor_b);
                               });
}

// Does nothing if the owner knows: they are aboard one of the joined vehicles, or have tied theirs to it.
void notify_owner(const c_scene& scene, mm_network_api& network, const c_attacker& driver,
                  const c_vehicle_record& moved, const std::vector<uint32_t>& joined)
{
    const std::string names = name_attackers(network, driver, moved.spawner_account);
    if (names.empty())
        return;
    const mm_string vehicle = moved.get_quoted_name();
    const mm_string text =
        mm_string(names.c_str()) + " took your vehicle" + (vehicle.empty() ? mm_string() : " " + vehicle) + " along.";
    mm_network_peer* const owner = network.find_joined_account(moved.spawner_account);
    if (!owner)
        scene.vehicles->add_owner_note(moved.spawner_account, text, moved.id);
    else if (!is_aboard_any(scene, network, moved.spawner_account, joined) &&
             !has_tied_own_vehicle(scene, moved.spawner_account, joined) &&
             network.take_text(moved.spawner_account, text.c_str(), log_interval_ticks))
        warn(*owner, escape_style_tags(text));
}

void report_tow(const c_scene& scene, mm_network_api& network, const c_attacker& driver, const c_vehicle_record& moved,
                const std::vector<uint32_t>& joined)
{
    const std::string subject = describe_attacker(scene, network, driver, moved.spawner_account);
    const std::string line = subject + " took along " + moved.describe_for_log(network) + ".";
    if (subject.empty() || !network.take_text(driver.account, line.c_str(), log_interval_ticks))
        return;
    log_line("%s", line.c_str());
    notify_owner(scene, network, driver, moved, joined);
}

// Names both sides, if nobody or somebody in each of them drives.
void report_joint_motion(const c_scene& scene, mm_network_api& network, const c_attacker& a, const c_attacker& b)
{
    const auto& [first, second] = std::minmax(
        a, b, [](const c_attacker& left, const c_attacker& right) { return left.vehicle_id < right.vehicle_id; });
    std::string other = describe_attacker(scene, network, second, /*victim_account*/ 0);
    other[0] = 'v';
    const std::string line = describe_attacker(scene, network, first, /*victim_account*/ 0) + " and " + other +
                             " moved while they were joined.";
    if (network.take_text(first.account, line.c_str(), log_interval_ticks))
        log_line("%s", line.c_str());
}

} // namespace

bool c_tow_log::c_tow::advance(const c_scene& scene, uint32_t vehicle_id)
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(vehicle_id);
    if (!vehicle)
        return false;
    paths.resize(vehicle->bodies.size());
    bool has_moved = false;
    for (size_t i = 0; i < paths.size(); ++i)
    {
        const mm_physics_scene_object& body = *vehicle->bodies[i]->physics_object;
        paths[i] = paths[i] * kept_part;
        if (!body.is_asleep)
            paths[i] = paths[i] + body.linear_velocity * seconds_per_check;
        has_moved |= vec3_length(paths[i]) >= report_distance;
    }
    return has_moved;
}

void c_tow_log::update_group(const c_scene& scene, mm_network_api& network, const std::vector<uint32_t>& group,
                             const std::map<uint32_t, c_attacker>& drivers, std::map<uint32_t, c_tow>& previous)
{
    constexpr size_t max_drivers = 4; // that are named
    std::vector<c_attacker> present;
    for (const uint32_t id : group)
        if (const auto driver = drivers.find(id); driver != drivers.end() && present.size() < max_drivers)
            present.push_back(driver->second);

    for (const uint32_t id : group)
    {
        const c_vehicle_record* const record = scene.vehicles->find_record(id);
        const uint64_t owner = record ? record->spawner_account : 0;
        if (owner == 0)
            continue;
        c_tow& tow = tows[id] = std::move(previous[id]);
        if (!present.empty() && present != tow.drivers)
            tow = {.drivers = present};
        if (tow.is_logged || !tow.advance(scene, id))
            continue;
        tow.is_logged = true;

        const auto own = std::ranges::find(tow.drivers, id, &c_attacker::vehicle_id);
        if (tow.drivers.empty())
        {
            const auto is_others = [&](uint32_t other)
            {
                const uint64_t account = get_owner(scene, other);
                return account != 0 && account != owner;
            };
            if (const auto other = std::ranges::find_if(group, is_others); other != group.end())
                report_joint_motion(scene, network, {.account = owner, .vehicle_id = id},
                                    {.account = get_owner(scene, *other), .vehicle_id = *other});
        }
        else if (own != tow.drivers.end() ||
                 std::ranges::none_of(tow.drivers, [&](const c_attacker& driver) { return involves(driver, owner); }))
            for (const c_attacker& driver : tow.drivers)
                if (driver.vehicle_id != id && driver.account != owner) // whoever takes an owner's vehicle is logged
                    own != tow.drivers.end() ? report_joint_motion(scene, network, *own, driver)
                                             : report_tow(scene, network, driver, *record, group);
    }
}

void c_tow_log::update_recent_drivers(const c_scene& scene, uint32_t network_tick,
                                      const std::map<uint32_t, c_attacker>& drivers)
{
    constexpr uint32_t remembered_ticks = 3750; // one minute
    for (const auto& [id, driver] : drivers)
        recent_drivers[id] = {driver, network_tick};
    for (auto& [id, recent] : recent_drivers)
        if (is_moving(get_velocity(scene, id)))
            recent.network_tick = network_tick;
    std::erase_if(recent_drivers,
                  [&](const auto& entry) { return network_tick - entry.second.network_tick > remembered_ticks; });
}

void c_tow_log::update_pushes(const c_scene& scene, mm_network_api& network, c_vehicle_links links,
                              const std::map<uint32_t, c_attacker>& drivers)
{
    constexpr float min_path = 0.1f;  // meters
    constexpr float min_share = 0.5f; // of the moved vehicle's speed, for a driver's vehicle that takes it along
    update_recent_drivers(scene, network.network_tick, drivers);
    for (auto& [ids, path] : pushes)
        path = path * kept_part;
    std::erase_if(pushes, [&](const auto& entry) { return vec3_length(entry.second) < min_path; });

    for (const auto& [a, b] : scene.contacts->take_touching_vehicles())
    {
        links[a].insert(b);
        links[b].insert(a);
    }
    for (const auto& [driver_id, recent] : recent_drivers)
    {
        const c_attacker& driver = recent.driver;
        const mm_vec3 driver_velocity = get_velocity(scene, driver_id);
        if (!links.contains(driver_id) || !is_moving(driver_velocity))
            continue;
        const std::vector<uint32_t> moved_ids = find_moved_vehicles(links, driver_id, recent_drivers);
        for (const uint32_t id : moved_ids)
        {
            const c_vehicle_record* const moved = scene.vehicles->find_record(id);
            const uint64_t owner = moved ? moved->spawner_account : 0;
            const mm_vec3 velocity = get_velocity(scene, id);
            if (owner == 0 || owner == driver.account || // whoever takes an owner's vehicle is logged
                drivers.contains(id) || involves(driver, owner) || !is_moving(velocity) ||
                vec3_dot(driver_velocity, velocity) < min_share * vec3_dot(velocity, velocity))
                continue;
            mm_vec3& path = pushes[{driver_id, id}];
            path = path + velocity * seconds_per_check;
            if (vec3_length(path) < report_distance)
                continue;
            path = {};
            if (!is_aboard_any(scene, network, owner, moved_ids)) // a tug or a ferry that helps the owner
                report_tow(scene, network, driver, *moved, moved_ids);
        }
    }
}

void c_tow_log::update(const c_scene& scene, mm_network_api& network)
{
    if (ticks_until_check-- > 0)
        return;
    ticks_until_check = check_interval - 1;
    std::map<uint32_t, c_tow> previous = std::exchange(tows, {});
    c_vehicle_links links = find_links(scene);
    const std::map<uint32_t, c_attacker> drivers = find_drivers(scene, network);
    update_pushes(scene, network, links, drivers);
    while (!links.empty())
    {
        const std::vector<uint32_t> group = take_group(links);
        const uint64_t owner = get_owner(scene, group[0]);
        if (std::ranges::all_of(group, [&](uint32_t id) { return get_owner(scene, id) == owner; }))
            continue;
        update_group(scene, network, group, drivers, previous);
    }
}
