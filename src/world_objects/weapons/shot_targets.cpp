#include "world_objects/weapons/shot_targets.h"

#include <algorithm>

#include "characters/character.h"
#include "environment/expiring_records.h"
#include "network/network_peer.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "physics/solid_ray.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/fish/fish.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/object_motion.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// Returns the way between two places that a client reported, in the world. It is zero if they are on different bodies.
static mm_vec3d get_way(const c_scene& scene, const c_network_position& from, const c_network_position& to)
{
    const mm_vec3d way = to.position - from.position;
    if (from.vehicle_id != to.vehicle_id || from.body_index != to.body_index)
        return {};
    if (to.vehicle_id == 0)
        return way;
    mm_mat4d body;
    return scene.local_vehicles->get_body_transform(to.vehicle_id, to.body_index, body)
               ? mat4d_transform_vector(body, way)
               : mm_vec3d();
}

mm_vec3d get_shooter_lead(const c_scene& scene, const c_scene_object_character& shooter)
{
    const c_network_path& path = shooter.network_path;
    return g_is_server && shooter.is_driven && !shooter.is_seated() && !shooter.is_held()
               ? get_way(scene, path.get_place(), path.get_reported_place())
               : mm_vec3d();
}

// ---- Targets ----

// Returns how far the body moves the point in a tick.
static mm_vec3d get_step(const mm_physics_scene_object& body, const mm_vec3d& point)
{
    const mm_vec3 offset = vec3_init_from_vec3d(point - mat4d_get_translation(body.transform));
    return vec3d_init_from_vec3(body.get_point_velocity(offset) / ticks_per_second);
}

void c_shot_targets::add_vehicles(const c_scene& scene)
{
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        const c_scene_vehicle& vehicle = *entry->vehicle;
        mm_aabb bounds;
        if (!entry->is_ready() || !vehicle.get_bounds(bounds))
            continue;
        const mm_physics_scene_object& body = *vehicle.bodies[0]->physics_object;
        const mm_vec3d center = vehicle.transform * ((bounds.min + bounds.max) / 2);
        targets.push_back({body.owner, center, vec3d_distance(bounds.min, bounds.max) / 2, entry->vehicle_id,
                           get_step(body, center)});
    }
}

// Returns the vehicle body that a character or an animal moves with, or null.
static const c_scene_vehicle_body* find_carrier(const c_scene& scene, const c_pseudo_object_live& live)
{
    c_body_link link;
    if (!live.character)
        link = {live.get_motion()->ground.vehicle_id, live.get_motion()->ground.body_index};
    else if (live.character->is_driven && !live.character->is_seated())
    {
        const c_network_position place = live.character->network_path.get_place();
        link = {place.vehicle_id, place.body_index};
    }
    else
        link = live.character->get_support();
    return link.vehicle_id != 0 ? scene.local_vehicles->find_body(link.vehicle_id, link.body_index) : nullptr;
}

void c_shot_targets::add_living_things(const c_scene& scene)
{
    constexpr double head_size = 0.35; // meters beyond the bounds
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        const c_pseudo_object_live& live = *object->live;
        const c_scene_object_character* const character = live.character.get();
        const bool is_free = character ? !character->is_held() : (live.animal || live.creature) && live.get_motion();
        mm_aabb bounds;
        if (!is_free || !live.get_local_bounds(bounds))
            continue;
        const mm_physics_scene_object& body = *live.get_body();
        if (live.creature) // its usual bounds are far wider
            bounds = body.local_bounds;
        target& added = targets.emplace_back(body.owner, mat4d_get_translation(body.transform),
                                             vec3d_distance(bounds.min, bounds.max) / 2 + head_size);
        added.own_step = vec3d_init_from_vec3(body.linear_velocity / ticks_per_second);
        added.has_snapshots = !character;
        added.player = character && character->is_driven ? character : nullptr;
        if (const c_scene_vehicle_body* const carrier = find_carrier(scene, live))
        {
            added.vehicle_id = carrier->physics_object->owner->id;
            added.vehicle_step = get_step(*carrier->physics_object, added.center);
            added.own_step = character && character->is_seated() ? mm_vec3d() : added.own_step - added.vehicle_step;
        }
    }
}

void c_shot_targets::collect(const c_scene& scene)
{
    targets.clear();
    add_vehicles(scene);
    add_living_things(scene);
    for (const std::unique_ptr<c_fish>& fish : scene.wildlife->fish)
    {
        if (!fish->body)
            continue;
        target& added = targets.emplace_back(fish->body->owner, fish->get_position(), fish->body->radius);
        added.own_step = vec3d_init_from_vec3(fish->body->linear_velocity / ticks_per_second);
        added.has_snapshots = true;
    }
}

// ---- Shots ----

// Returns how many ticks pass from an update of the server until a shot at what it shows comes back, without the time
// for which a client holds positions back. The client reports it, so it is limited.
static double get_line_delay(const mm_network_peer& shooter)
{
    constexpr uint32_t max_ticks = 24;
    return min(shooter.statistics[4], max_ticks) - 1.0;
}

// Returns how long ago the server's copy of the vehicle was where the shooter saw it, in ticks.
static double get_vehicle_delay(const mm_network_peer& shooter, uint32_t vehicle_id)
{
    constexpr uint32_t max_interval = 30; // between two motions of a vehicle in range
    const auto known = std::ranges::find(shooter.loaded_vehicles, vehicle_id, &c_peer_vehicle::vehicle_id);
    const uint32_t interval = known != shooter.loaded_vehicles.end() ? known->motion.interval : 0;
    return get_line_delay(shooter) + min(interval, max_interval);
}

// Returns how far the vehicle that the shooter is on moves them in a tick.
static mm_vec3d get_shooter_step(const mm_network_peer& shooter, const c_scene& scene)
{
    const c_scene_vehicle_body* const body =
        shooter.attached_vehicle_id != 0
            ? scene.local_vehicles->find_body(shooter.attached_vehicle_id, shooter.attached_body_index)
            : nullptr;
    return body ? get_step(*body->physics_object, shooter.sync_position) : mm_vec3d();
}

static double get_distance(const mm_ray& segment, const mm_vec3d& point)
{
    mm_vec3d nearest;
    float share;
    segment_closest_point(point, segment, static_cast<float>(vec3d_distance(segment.from, segment.to)), nearest, share);
    return vec3d_distance(nearest, point);
}

static bool is_vehicle(const c_physics_user_record& owner)
{
    return owner.kind == e_physics_user::vehicle_body || owner.kind == e_physics_user::component;
}

// Returns the usual time between two snapshots of the target that are sent to the shooter, in ticks.
static double get_snapshot_gap(const c_physics_user_record& owner, double distance)
{
    return owner.kind == e_physics_user::fish ? 11 : max(7.0, 6 + distance / 10);
}

// Returns how far the target has moved on since the shooter saw it, if that was `deviation` ticks earlier than usual.
mm_vec3d c_shot_targets::get_lead(const target& target, const mm_network_peer& shooter, const c_scene& scene,
                                  double deviation)
{
    constexpr double relay_ticks = 9;     // for which a client holds back the positions of other players
    constexpr double max_way_on_foot = 5; // meters; who is farther from where they were seen was teleported
    constexpr double buffered_gaps = 2.25, uncertain_gaps = 0.22; // of a client's snapshots; the latter per tick
    const double delay = get_line_delay(shooter) + deviation;
    mm_vec3d lead;
    if (target.vehicle_id != shooter.attached_vehicle_id)
        lead = target.vehicle_step * (get_vehicle_delay(shooter, target.vehicle_id) + deviation) -
               get_shooter_step(shooter, scene) * (get_vehicle_delay(shooter, shooter.attached_vehicle_id) + deviation);
    if (target.player)
    {
        const c_network_path& path = target.player->network_path;
        const auto ticks = static_cast<uint32_t>(max(delay + relay_ticks, 0.0));
        const mm_vec3d way =
            target.player->is_seated() ? mm_vec3d() : get_way(scene, path.get_earlier_place(ticks), path.get_place());
        return vec3d_length(way) > max_way_on_foot ? lead : lead + way;
    }
    if (!target.has_snapshots)
        return lead + target.own_step * delay;
    const double gap = get_snapshot_gap(*target.owner, vec3d_distance(shooter.sync_position, target.center));
    return lead + target.own_step * (delay + gap * (buffered_gaps + uncertain_gaps * deviation));
}

void c_shot_targets::hit_as_seen(const mm_network_peer& shooter, const mm_ray& ray, const c_scene& scene,
                                 mm_ring_queue<mm_raycast_hit>& hits) const
{
    constexpr double max_lead = 30, min_lead = 0.05; // meters; faster targets are hit where they are
    for (const target& target : targets)
    {
        if (get_distance(ray, target.center) > target.radius + max_lead ||
            (shooter.character && target.owner->object_id == shooter.character->id))
            continue;
        const auto is_elsewhere = [&](const mm_physics_scene_object& object)
        {
            const c_physics_user_record* const owner = object.owner;
            const bool is_sensor = owner && owner->kind == e_physics_user::creature &&
                                   (object.collision_flags & physics_flag_no_contact_response) != 0;
            return !owner || is_sensor ||
                   (is_vehicle(*target.owner) ? !is_vehicle(*owner) || owner->id != target.vehicle_id
                                              : owner != target.owner);
        };
        const mm_vec3d usual_lead = get_lead(target, shooter, scene, 0);
        if (vec3d_length(usual_lead) < min_lead || vec3d_length(usual_lead) > max_lead)
            continue;
        remove_ended(hits, [&](const mm_raycast_hit& hit) { return hit.object && !is_elsewhere(*hit.object); });
        for (const double deviation : {0.0, -1.5, 1.5, -3.0, 3.0}) // a client's reserve varies
        {
            const mm_vec3d lead = get_lead(target, shooter, scene, deviation);
            const mm_ray shifted = {ray.from + lead, ray.to + lead};
            if (get_distance(shifted, target.center) > target.radius)
                continue;
            mm_raycast_hit seen;
            if (!raycast_body(*scene.physics, shifted, is_elsewhere, seen))
                continue;
            hits.push_back(seen);
            break;
        }
    }
    std::ranges::stable_sort(hits, {}, &mm_raycast_hit::distance_squared);
}
