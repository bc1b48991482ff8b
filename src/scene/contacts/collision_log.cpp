#include "scene/contacts/collision_log.h"

#include <algorithm>

#include "physics/physics_scene_object.h"
#include "scene/contacts/vehicle_impacts.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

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
