#include "scene/contacts/collision_log.h"

#include <algorithm>

#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "scene/contacts/vehicle_impacts.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// Returns null for a vehicle that isn't in the world.
static const c_scene_vehicle* find_vehicle(const c_scene& scene, uint32_t id)
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(id);
    return vehicle && !vehicle->bodies.empty() && vehicle->bodies[0]->physics_object ? vehicle : nullptr;
}

bool c_collision_log::is_overturned(const c_scene_vehicle& vehicle)
{
    constexpr double max_up = -0.4; // of the vertical part of its up axis, at about 114 degrees
    return vehicle.bodies[0]->physics_object->transform.columns[1].xyz.y < max_up;
}

c_collision_log::c_condition c_collision_log::examine(const c_scene_vehicle& vehicle)
{
    c_condition condition = {.is_overturned = is_overturned(vehicle)};
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        condition.holes += static_cast<uint32_t>(body->breaches.get().size());
    vehicle.for_each_dynamic_component([&](const c_scene_vehicle_component_dynamic_base& part)
                                       { condition.broken_parts += part.get_condition() == 0 || part.lacks_blade(); });
    return condition;
}

// Returns what the collision did to the vehicle, or null if it was only scratched so far.
const char* c_collision_log::find_effect(const c_watch& watch, const c_scene_vehicle& vehicle)
{
    constexpr uint32_t damage_ticks = 60; // Later damage has another cause.
    if (watch.ticks <= damage_ticks)
        if (const c_condition now = examine(vehicle);
            now.holes > watch.before.holes || now.broken_parts > watch.before.broken_parts)
            return "badly damaged";
    return !watch.before.is_overturned && is_overturned(vehicle) ? "overturned" : nullptr;
}

void c_collision_log::update(const c_scene& scene, mm_network_api& network,
                             const std::vector<c_vehicle_collision>& collisions)
{
    constexpr uint32_t check_interval = 15, max_ticks = 600;
    const auto report = [&](c_watch& watch, const char* effect)
    {
        watch.is_logged = true;
        if (const c_vehicle_record* const victim = scene.vehicles->find_record(watch.victim_id))
            log_collision(scene, network, watch.causer, *victim, effect);
    };

    for (const c_vehicle_collision& collision : collisions)
    {
        const c_scene_vehicle* const victim = find_vehicle(scene, collision.victim_id);
        if (!victim)
            continue;
        const auto is_same = [&](const c_watch& watch)
        { return watch.victim_id == collision.victim_id && watch.causer.vehicle_id == collision.causer_id; };
        auto watch = std::ranges::find_if(watches, is_same);
        if (watch == watches.end())
            watch = watches.insert(
                watch, {.victim_id = collision.victim_id,
                        .causer = find_collision_causer(scene, network, collision.causer_id, collision.victim_id),
                        .before = examine(*victim)});
        watch->ticks = 0;
        if (collision.is_heavy && !watch->is_logged)
            report(*watch, "badly damaged");
    }
    for (c_watch& watch : watches)
    {
        if (++watch.ticks % check_interval != 0 || watch.is_logged)
            continue;
        const c_scene_vehicle* const victim = find_vehicle(scene, watch.victim_id);
        if (const char* const effect = victim ? find_effect(watch, *victim) : nullptr)
            report(watch, effect);
    }
    std::erase_if(watches, [](const c_watch& watch) { return watch.ticks >= max_ticks; });
}

// Ignores the unmanned vehicles of the world, and those whose crew the victim has joined.
static bool is_to_blame(const c_attacker& causer, uint64_t victim_account)
{
    return (causer.account != 0 || causer.is_manned()) && std::ranges::count(causer.crew, victim_account) == 0;
}

// Players report their health themselves, so that a wound may show here a little before the contact. Somebody who is
// thrown into the air is only wounded when they land.
void c_collision_log::update_players(const c_scene& scene, mm_network_api& network,
                                     const std::set<std::pair<uint32_t, uint32_t>>& hit_characters)
{
    constexpr uint32_t max_report_lead = 60, max_flight = 180; // ticks
    const uint32_t now = network.network_tick;

    std::set<std::pair<uint32_t, uint32_t>> contacts = hit_characters;
    for (const c_vehicle_contact_effect& effect : scene.local_vehicles->contact_effects)
        if (const c_physics_user_record* const owner = effect.object->owner;
            owner && owner->kind == e_physics_user::character && effect.is_harmful())
            contacts.insert({owner->object_id, effect.vehicle_id});
    for (const auto& contact : contacts)
    {
        const auto [hit, is_new] = hits.try_emplace(contact);
        hit->second.network_tick = now;
        if (is_new)
            hit->second.causer = find_attacker(scene, network, contact.second);
    }
    std::erase_if(hits, [&](const auto& hit) { return now - hit.second.network_tick > max_flight; });

    std::map<uint32_t, c_player_health> previous = std::exchange(players, {});
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        if (!object->get_character() || object->char_steam_id == UINT64_MAX)
            continue;
        c_player_health& player = players[object->id] = previous[object->id];
        if (object->pseudo_health < std::exchange(player.health, object->pseudo_health))
            player.wound_tick = now;
        if (!player.wound_tick || now - *player.wound_tick > max_report_lead)
            continue;
        for (auto hit = hits.lower_bound({object->id, 0}); hit != hits.end() && hit->first.first == object->id; ++hit)
            if (!std::exchange(hit->second.is_logged, true) && is_to_blame(hit->second.causer, object->char_steam_id))
                log_attack(scene, network, hit->second.causer, *object);
    }
}
