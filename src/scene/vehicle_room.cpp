#include "scene/vehicle_room.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <memory>
#include <vector>

#include "foundation/math/geometry.h"
#include "foundation/math/values.h"
#include "foundation/math/vector.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "physics/solid_ray.h"
#include "scene/scene.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_queries.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/scene_vehicle_body.h"

namespace
{
constexpr double max_distance = 100; // meters

void append_boxes(const c_vehicle_record& record, std::vector<mm_oriented_box>& boxes)
{
    const c_vehicle_local_container_entry* const entry = record.entry;
    if (!entry || !entry->is_ready() || entry->remove_requested)
    {
        boxes.push_back(get_centered_box(record.transform, record.bounds));
        return;
    }
    for (const std::unique_ptr<c_scene_vehicle_body>& body : entry->vehicle->bodies)
        boxes.push_back(get_centered_box(entry->vehicle->transform * mat4d_init_from_mat4(body->local_transform),
                                         body->local_bounds));
}

std::vector<mm_oriented_box> get_vehicle_boxes(const c_scene& scene, const c_vehicle_record* ignored)
{
    std::vector<mm_oriented_box> boxes;
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
        if (!record->remove_requested && record.get() != ignored)
            append_boxes(*record, boxes);
    return boxes;
}

bool is_clear(const std::vector<mm_oriented_box>& obstacles, const mm_oriented_box& box)
{
    return std::ranges::none_of(obstacles,
                                [&](const mm_oriented_box& other) { return oriented_box_overlap(box, other); });
}

// Returns the space that the vehicle needs, in its own frame.
mm_aabb get_needed_room(const c_vehicle_record& vehicle)
{
    constexpr mm_vec3d unknown = {6, 6, 6}; // meters
    const bool has_been_loaded = vehicle.bounds.min.x < vehicle.bounds.max.x;
    return has_been_loaded ? vehicle.bounds : mm_aabb{unknown * -1.0, unknown};
}

// Whether rays pass the object: it isn't a part of the island.
bool is_movable(const mm_physics_scene_object& object)
{
    const e_physics_user kind = object.owner ? object.owner->kind : e_physics_user::none;
    return kind != e_physics_user::none && kind != e_physics_user::tree;
}

bool is_blocked(const c_scene& scene, const mm_vec3d& from, const mm_vec3d& to)
{
    mm_raycast_hit hit;
    return raycast_body(*scene.physics, {from, to}, is_movable, hit);
}

// Returns the height of the land or the building below the position, 0 over water, and nothing inside the ground.
std::optional<double> find_surface(const c_scene& scene, const mm_vec3d& position)
{
    if (find_ground_above(*scene.physics, position, scene.tiles->compute_sea_floor_height(position)))
        return {};
    mm_raycast_hit hit;
    const bool is_ashore =
        position.y > 0 && raycast_body(*scene.physics, {position, {position.x, 0, position.z}}, is_movable, hit);
    return is_ashore ? hit.point.y : 0;
}

mm_mat4d raise_from_ground(const c_scene& scene, const c_vehicle_record& vehicle, const mm_mat4d& transform)
{
    constexpr double clearance = 1; // meters
    mm_mat4d raised = transform;
    mm_vec3d& position = raised.columns[3].xyz;
    if (const std::optional<double> ground =
            find_ground_above(*scene.physics, position, scene.tiles->compute_sea_floor_height(position)))
        position.y = *ground + clearance - vehicle.bounds.min.y;
    return raised;
}

// Moves a place up or down so that the vehicle is as high above the surface as it would be at the target. Returns false
// if it doesn't fit there.
bool fit_to_surface(const c_scene& scene, const mm_aabb& room, const mm_mat4d& target, double target_surface,
                    mm_mat4d& place)
{
    constexpr double max_difference = 2; // meters
    const auto get_corner = [&](double x, double z)
    {
        const mm_vec3d middle = (room.min + room.max) * 0.5, half_size = (room.max - room.min) * 0.5;
        return place * (middle + mm_vec3d{x * half_size.x, 0, z * half_size.z});
    };
    double highest = target_surface - max_difference;
    for (const auto& [x, z] : {mm_vec2{0, 0}, {1, 1}, {-1, 1}, {1, -1}, {-1, -1}})
    {
        const std::optional<double> surface = find_surface(scene, get_corner(x, z) + mm_vec3d{0, max_difference, 0});
        if (!surface || (*surface > 0) != (target_surface > 0) || std::abs(*surface - target_surface) > max_difference)
            return false;
        highest = max(highest, *surface);
    }
    place.columns[3].xyz.y += highest - target_surface;
    return !is_blocked(scene, target.columns[3].xyz, place.columns[3].xyz) &&
           !is_blocked(scene, get_corner(-1, -1), get_corner(1, 1)) &&
           !is_blocked(scene, get_corner(-1, 1), get_corner(1, -1));
}
} // namespace

bool is_clear_of_vehicles(const c_scene& scene, const mm_oriented_box& box)
{
    return is_clear(get_vehicle_boxes(scene, nullptr), box);
}

std::optional<mm_mat4d> find_vehicle_room(const c_scene& scene, const c_vehicle_record& vehicle,
                                          const mm_mat4d& requested)
{
    constexpr double nearest = 2, growth = 1.15; // meters, and from one ring of places to the next
    constexpr int32_t directions = 16;
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(requested.columns[3].xyz);
    const bool has_ground = tile && tile->is_simulating();
    const mm_mat4d target = has_ground ? raise_from_ground(scene, vehicle, requested) : requested;
    const std::vector<mm_oriented_box> obstacles = get_vehicle_boxes(scene, &vehicle);
    mm_aabb room = get_needed_room(vehicle);
    if (is_clear(obstacles, get_centered_box(target, room)))
        return target;

    constexpr mm_vec3d gap = {0.5, 0, 0.5}; // meters, to what is beside it
    room = {room.min - gap, room.max + gap};
    const double surface = has_ground ? find_surface(scene, target.columns[3].xyz).value_or(0) : 0;
    for (double distance = nearest; distance <= max_distance; distance *= growth)
        for (int32_t i = 0; i < directions; ++i)
        {
            const double angle = 2 * pi_f64 * i / directions;
            mm_mat4d place = target;
            place.columns[3].xyz += mm_vec3d{std::sin(angle), 0, std::cos(angle)} * distance;
            if (is_clear(obstacles, get_centered_box(place, room)) &&
                (!has_ground || fit_to_surface(scene, room, target, surface, place)))
                return place;
        }
    return {};
}
