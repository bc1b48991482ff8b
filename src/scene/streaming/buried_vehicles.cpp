#include "scene/streaming/buried_vehicles.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "foundation/log.h"
#include "foundation/math/values.h"
#include "network/events/character_control_events.h"
#include "network/network_api.h"
#include "physics/solid_ray.h"
#include "scene/scene.h"
#include "scene/streaming/stream_search.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
struct buried_vehicle
{
    c_vehicle_record* record;
    mm_mat4d upright; // its transform, before it is raised
    mm_aabb bounds;   // in the world, likewise
    double lift;      // that puts it above the ground everywhere
};

std::optional<double> find_ground(const c_scene& scene, const mm_vec3d& position)
{
    return find_ground_above(*scene.physics, position, scene.tiles->compute_sea_floor_height(position));
}

// Keeps only the heading of a vehicle that has fallen over.
mm_mat4d make_upright(const mm_mat4d& transform)
{
    constexpr double max_tilt = pi_f64 / 3;
    if (transform.columns[1].xyz.y > std::cos(max_tilt))
        return transform;
    mm_mat4d upright = transform;
    const mm_vec3d& forward = transform.columns[2].xyz;
    mat4d_set_rotation_y(upright, std::atan2(forward.x, forward.z));
    return upright;
}

// Returns nothing for a vehicle whose center is above the ground: the ground pushes it up.
std::optional<buried_vehicle> examine(const c_scene& scene, c_vehicle_record& record)
{
    constexpr int32_t intervals = 4; // on each axis of the area that it covers
    constexpr double clearance = 0.2;
    mm_vec3d center = record.get_position();
    if (record.is_first_spawn) // its bounds aren't known yet, and its position is the origin of its voxel grid
    {
        record.entry->vehicle->get_bounds(record.bounds);
        center = record.transform * ((record.bounds.min + record.bounds.max) * 0.5);
    }
    const std::optional<double> ground = find_ground(scene, center);
    if (!ground)
        return {};
    const mm_mat4d upright = make_upright(record.transform);
    const mm_aabb bounds = aabb_transform(upright, record.bounds);
    double highest = *ground;
    for (int32_t i = 0; i <= intervals; ++i)
        for (int32_t j = 0; j <= intervals; ++j)
        {
            const mm_vec3d at = {bounds.min.x + (bounds.max.x - bounds.min.x) * i / intervals, center.y,
                                 bounds.min.z + (bounds.max.z - bounds.min.z) * j / intervals};
            highest = max(highest, find_ground(scene, at).value_or(highest));
        }
    return buried_vehicle{&record, upright, bounds, highest + clearance - bounds.min.y};
}

bool are_touching(const mm_aabb& a, const mm_aabb& b)
{
    constexpr double reach = 0.3; // over the gap between coupled vehicles
    const mm_vec3d gap = vec3d_max(a.min - b.max, b.min - a.max);
    return max(gap.x, max(gap.y, gap.z)) < reach;
}

// Removes the last vehicle and those that touch it from the list, directly or over others. They may be coupled, or
// stand on each other, so they are raised together.
std::vector<buried_vehicle> take_group(std::vector<buried_vehicle>& vehicles)
{
    std::vector<buried_vehicle> group = {vehicles.back()};
    vehicles.pop_back();
    for (size_t i = 0; i < group.size(); ++i)
    {
        const auto touching =
            std::partition(vehicles.begin(), vehicles.end(),
                           [&](const buried_vehicle& other) { return !are_touching(group[i].bounds, other.bounds); });
        group.insert(group.end(), touching, vehicles.end());
        vehicles.erase(touching, vehicles.end());
    }
    return group;
}

void raise_group(const c_scene& scene, const c_stream_batch& batch, const std::vector<buried_vehicle>& group)
{
    double lift = 0;
    for (const buried_vehicle& vehicle : group)
        lift = max(lift, vehicle.lift);
    for (const uint32_t id : batch.objects)
    {
        c_pseudo_object* const object = scene.dynamics->find_object(id);
        if (object && std::ranges::any_of(group, [&](const buried_vehicle& vehicle)
                                          { return are_touching(object->get_world_bounds(), vehicle.bounds); }))
            object->transform.columns[3].xyz.y += lift;
    }
    for (const buried_vehicle& vehicle : group)
    {
        vehicle.record->transform = vehicle.upright;
        mm_vec3d& position = vehicle.record->transform.columns[3].xyz;
        position.y += lift;
        if (vehicle.record->is_first_spawn) // others are moved to their records once they are built
            vehicle.record->entry->vehicle->transform = vehicle.record->transform;
        log_line("Vehicle %u was inside the ground at x %.0f m, z %.0f m. It was raised by %.1f m.", vehicle.record->id,
                 position.x, position.z, lift);
    }
}
} // namespace

void raise_buried_vehicles(const c_scene& scene, const c_stream_batch& batch)
{
    std::vector<buried_vehicle> buried;
    for (const uint32_t id : batch.vehicles)
    {
        c_vehicle_record* const record = scene.vehicles->find_record(id);
        const c_pseudo_data_tile* const tile = record ? scene.tiles->find_tile_at(record->get_position()) : nullptr;
        if (!tile || !tile->is_simulating() || record->is_static || record->is_awaiting_reset || !record->entry ||
            record->entry->vehicle->load_failed || !std::exchange(record->is_restored, false))
            continue;
        if (const std::optional<buried_vehicle> found = examine(scene, *record))
            buried.push_back(*found);
    }
    while (!buried.empty())
        raise_group(scene, batch, take_group(buried));
}

void raise_buried_objects(const c_scene& scene, const c_stream_batch& batch, mm_network_api& network)
{
    constexpr double standing_height = 1; // of a character's center; others fall the rest of the way
    constexpr double overlap = 0.1;       // of a small object that lies on the ground
    for (const uint32_t id : batch.objects)
    {
        c_pseudo_object* const object = scene.dynamics->find_object(id);
        if (!object || !std::exchange(object->is_restored, false))
            continue;
        mm_vec3d& position = object->transform.columns[3].xyz;
        const std::optional<double> ground = find_ground(scene, position + mm_vec3d{0, overlap, 0});
        if (!ground)
            continue;
        const double lift = *ground + standing_height - position.y;
        position.y += lift;
        log_line("Object %u was inside the ground at x %.0f m, z %.0f m. It was raised by %.1f m.", id, position.x,
                 position.z, lift);
        if (object->char_network_peer_id != c_pseudo_object::no_peer)
            network.send_to_all<c_server_to_client_event_teleport_player>(object->char_network_peer_id, position,
                                                                          false);
    }
}
