#include "scene/arrival.h"

#include "characters/character.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_queries.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
constexpr double half_height = c_scene_object_character::half_height;

// Returns the first solid thing on the ray that isn't a character.
std::optional<mm_vec3d> find_obstacle(mm_physics_scene& physics, const mm_vec3d& from, const mm_vec3d& to,
                                      bool passes_vehicles = false)
{
    mm_ring_queue<mm_raycast_hit> hits;
    physics.raycast_all_solid({from, to}, hits);
    for (const mm_raycast_hit& hit : hits)
    {
        const e_physics_user kind = hit.object && hit.object->owner ? hit.object->owner->kind : e_physics_user::none;
        const bool is_vehicle = kind == e_physics_user::vehicle_body || kind == e_physics_user::component;
        if (kind != e_physics_user::character && !(passes_vehicles && is_vehicle))
            return hit.point;
    }
    return {};
}

// Returns the height of the ground if a character fits on it upright.
std::optional<double> find_ground(mm_physics_scene& physics, const mm_vec3d& position)
{
    constexpr double headroom = 0.4;
    constexpr double max_difference = 0.8; // from the soles of a character at `position`
    constexpr double max_unevenness = 0.4;
    constexpr double reach = c_scene_object_character::radius;

    double lowest = INFINITY, highest = -INFINITY;
    for (const auto& [x, z] : {mm_vec2{0, 0}, {1, 0}, {-1, 0}, {0, 1}, {0, -1}})
    {
        const mm_vec3d top = position + mm_vec3d{x * reach, half_height + headroom, z * reach};
        const std::optional<mm_vec3d> ground =
            find_obstacle(physics, top, top - mm_vec3d{0, 2 * half_height + headroom + max_difference, 0});
        if (!ground)
            return {};
        lowest = min(lowest, ground->y);
        highest = max(highest, ground->y);
    }
    const bool is_level = highest - lowest < max_unevenness;
    return is_level && highest - (position.y - half_height) < max_difference ? std::optional(highest) : std::nullopt;
}

// Whether another character stands there, or is about to arrive.
bool is_occupied(const c_scene& scene, const mm_vec3d& position, const c_pseudo_object* newcomer)
{
    constexpr double elbow_room = 1;
    const auto is_near = [&](const mm_vec3d& place)
    {
        const mm_vec3d offset = place - position;
        return std::hypot(offset.x, offset.z) < elbow_room && std::abs(offset.y) < 2 * half_height;
    };
    const auto& objects = scene.dynamics->objects;
    return std::any_of(objects.begin(), objects.end(),
                       [&](const std::unique_ptr<c_pseudo_object>& object)
                       {
                           if (object->type != e_dynamic_object_type::character || object.get() == newcomer ||
                               object->is_marked_for_removal())
                               return false;
                           return is_near(object->get_position()) ||
                                  (scene.clock->total_ticks < object->arrival_deadline &&
                                   is_near(object->arrival_place));
                       });
}

// Whether a character there would be within the bounds of a vehicle, and perhaps between its walls.
bool is_in_vehicle(const c_scene& scene, const mm_vec3d& position)
{
    constexpr mm_vec3d half_size = {c_scene_object_character::radius, half_height, c_scene_object_character::radius};
    mm_mat4d transform;
    transform.columns[3].xyz = position;
    return !find_vehicles_in(*scene.local_vehicles, {transform, {-half_size, half_size}}).empty();
}

// Tries places on rings around the target. `leaves_vehicles` finds one outside the vehicles that stand there.
std::optional<mm_vec3d> find_free_place(c_scene& scene, const mm_vec3d& target, const c_pseudo_object* newcomer,
                                        bool leaves_vehicles)
{
    constexpr double clearance = 0.05; // above the ground
    const double spacing = leaves_vehicles ? 2.2 : 1.1;
    const int32_t max_rings = leaves_vehicles ? 12 : 8;

    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(target);
    const bool has_ground = tile && tile->is_simulating(); // else there is nothing to cast rays at yet
    for (int32_t ring = 0; ring <= max_rings; ++ring)
    {
        const int32_t count = max(6 * ring, 1);
        for (int32_t i = 0; i < count; ++i)
        {
            const double angle = pi / 2 + 2 * pi * i / count; // first beside the others, not behind their heads
            mm_vec3d place = target + mm_vec3d{std::sin(angle), 0, std::cos(angle)} * (ring * spacing);
            if (is_occupied(scene, place, newcomer) || (leaves_vehicles && is_in_vehicle(scene, place)))
                continue;
            if (!has_ground)
                return place;
            const std::optional<double> ground = find_ground(*scene.physics, place);
            if (!ground || (ring > 0 && find_obstacle(*scene.physics, target, place, leaves_vehicles)))
                continue;
            place.y = *ground + half_height + clearance;
            return place;
        }
    }
    return {};
}
} // namespace

mm_vec3d find_standing_place(c_scene& scene, const mm_vec3d& target, c_pseudo_object* newcomer)
{
    // A client goes on reporting the old position until it has loaded the world around the new one.
    constexpr int32_t reserved_ticks = 600;
    std::optional<mm_vec3d> place;
    if (is_in_vehicle(scene, target)) // Nobody may shut in all who arrive.
        place = find_free_place(scene, target, newcomer, true);
    if (!place)
        place = find_free_place(scene, target, newcomer, false);
    if (place && newcomer)
    {
        newcomer->arrival_place = *place;
        newcomer->arrival_deadline = scene.clock->total_ticks + reserved_ticks;
    }
    return place.value_or(target);
}

std::optional<float> find_arrival_yaw(const c_scene& scene, const mm_vec3d& position)
{
    double nearest = 60; // meters
    std::optional<float> yaw;
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(position);
    for (uint32_t i = 0; tile && i < tile->workbenches.size(); ++i)
    {
        const mm_vec3d offset = tile->workbenches[i].workbench_transform.columns[3].xyz - position;
        const double distance = std::hypot(offset.x, offset.z);
        if (!(distance < nearest))
            continue;
        nearest = distance;
        yaw = static_cast<float>(std::atan2(offset.x, offset.z));
    }
    return yaw;
}
