#include "scene/arrival.h"

#include <queue>
#include <set>

#include "characters/character.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/solid_ray.h"
#include "scene/harm.h"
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

// Returns whether the tile is loaded, so that there is something to cast rays at.
bool has_ground(const c_scene& scene, const mm_vec3d& position)
{
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(position);
    return tile && tile->is_simulating();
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
bool is_occupied(const c_scene& scene, const mm_vec3d& position, double elbow_room, const c_pseudo_object* newcomer)
{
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

// Searches for ways out of places, on a grid around one of them. It remembers the cells from which there is none.
class c_exit_search
{
public:
    // With `passes_vehicles`, only the island itself is in the way.
    c_exit_search(mm_physics_scene& physics, const mm_vec3d& origin, bool passes_vehicles)
        : physics(physics), origin(origin), passes_vehicles(passes_vehicles)
    {
    }

    // Returns whether a character can walk, jump or swim far enough away.
    bool can_leave(const mm_vec3d& place)
    {
        constexpr double far_enough = 24; // meters
        struct node
        {
            double distance;
            mm_vec3d position;
            bool operator<(const node& other) const { return distance < other.distance; }
        };
        std::priority_queue<node> reached; // the farthest first, so that in the open this is a straight line
        const auto visit = [&](const mm_vec3d& from, double x, double z)
        {
            const auto get_key = [&](double y)
            {
                constexpr double storey = 2;
                return std::tuple(x, std::round((y - origin.y) / storey), z);
            };
            if (visited.contains(get_key(from.y)))
                return;
            const std::optional<mm_vec3d> position = step(from, {origin.x + x * cell, 0, origin.z + z * cell});
            if (position && visited.insert(get_key(position->y)).second)
                reached.push({std::hypot(position->x - place.x, position->z - place.z), *position});
        };
        const mm_vec3d start = (place - origin) / cell;
        for (const double x : std::set{std::floor(start.x), std::ceil(start.x)})
            for (const double z : std::set{std::floor(start.z), std::ceil(start.z)})
                visit(place, x, z);
        while (!reached.empty() && reached.top().distance < far_enough)
        {
            const mm_vec3d position = reached.top().position;
            reached.pop();
            const double x = std::round((position.x - origin.x) / cell), z = std::round((position.z - origin.z) / cell);
            for (const auto& [step_x, step_z] : {mm_vec2{1, 0}, {-1, 0}, {0, 1}, {0, -1}})
                visit(position, x + step_x, z + step_z);
        }
        return !reached.empty();
    }

private:
    static constexpr double cell = 1; // meters

    // Returns where a character comes to stand or swim at the x and z of `to`, if it gets there.
    std::optional<mm_vec3d> step(const mm_vec3d& from, const mm_vec3d& to) const
    {
        constexpr double stride = 0.3, jump = 0.9, max_drop = 3;  // meters
        constexpr double swimming_height = -0.3, min_depth = 1.5; // of the position and the water
        for (const double lift : {stride, jump})
        {
            const mm_vec3d above = from + mm_vec3d{0, lift, 0}, ahead = {to.x, above.y, to.z};
            if ((lift == jump && sweep(from, above) != above) || sweep(above, ahead) != ahead)
                continue;
            const mm_vec3d lowest = ahead - mm_vec3d{0, lift + max_drop, 0};
            mm_vec3d ground = sweep(ahead, lowest);
            const mm_vec3d bottom = {to.x, half_height - min_depth, to.z};
            if (ground == lowest && lowest.y > bottom.y && sweep(lowest, bottom) != bottom)
                return {}; // too high above the land
            ground.y = max(ground == lowest ? swimming_height : ground.y, swimming_height);
            return ground;
        }
        return {};
    }

    mm_vec3d sweep(const mm_vec3d& from, const mm_vec3d& to) const
    {
        const mm_vec3d reached =
            sweep_capsule(physics, c_scene_object_character::radius, 2 * half_height, from, to - from,
                          [&](const mm_physics_scene_object& object) { return is_passed(object); });
        return vec3d_distance(reached, to) < 1e-6 ? to : reached;
    }

    bool is_passed(const mm_physics_scene_object& object) const
    {
        switch (object.owner ? object.owner->kind : e_physics_user::none)
        {
        case e_physics_user::none:
        case e_physics_user::tree:
            return false;
        case e_physics_user::vehicle_body:
        case e_physics_user::component:
        case e_physics_user::movable:
            return passes_vehicles;
        default: // creatures and the like move on
            return true;
        }
    }

    mm_physics_scene& physics;
    const mm_vec3d origin;
    const bool passes_vehicles;
    std::set<std::tuple<double, double, double>> visited; // cells
};

constexpr double clearance = 0.05; // above the ground
constexpr double min_elbow_room = 1;

struct c_arrival_rings
{
    double spacing, elbow_room; // meters between places, and from others
    int32_t count;
};
constexpr c_arrival_rings roomy_rings = {1.8, 1.6, 2}, tight_rings = {1.1, min_elbow_room, 8},
                          outer_rings = {2.2, min_elbow_room, 12};

// Tries places on rings around the target. With `exits`, it prefers the first one outside the vehicles that stand there
// from which there is a way out. With `avoids_harm`, it skips harmful places.
std::optional<mm_vec3d> find_free_place(c_scene& scene, const mm_vec3d& target, const c_arrival_rings& rings,
                                        const c_pseudo_object* newcomer, c_exit_search* exits, bool avoids_harm)
{
    const bool leaves_vehicles = exits != nullptr;
    const double beside = find_arrival_yaw(scene, target).value_or(0) + pi / 2;
    const bool is_loaded = has_ground(scene, target);
    std::optional<mm_vec3d> first;
    for (int32_t ring = 0; ring <= rings.count; ++ring)
    {
        const int32_t count = max(6 * ring, 1);
        for (int32_t i = 0; i < count; ++i)
        {
            const double angle = beside + 2 * pi * i / count; // first beside the others, not behind their heads
            mm_vec3d place = target + mm_vec3d{std::sin(angle), 0, std::cos(angle)} * (ring * rings.spacing);
            if (is_occupied(scene, place, rings.elbow_room, newcomer) ||
                (avoids_harm && is_harmful_place(scene, place)) || (leaves_vehicles && is_in_vehicle(scene, place)))
                continue;
            if (!is_loaded)
                return place;
            const std::optional<double> ground = find_ground(*scene.physics, place);
            if (!ground || (ring > 0 && find_obstacle(*scene.physics, target, place, leaves_vehicles)))
                continue;
            place.y = *ground + half_height + clearance;
            if (!exits || exits->can_leave(place))
                return place;
            if (!first)
                first = place;
        }
    }
    return first;
}

// Tries places on land at any height, for when everything around the target is harmful.
std::optional<mm_vec3d> find_remote_place(c_scene& scene, const mm_vec3d& target, const c_pseudo_object* newcomer)
{
    constexpr double nearest = 30, farthest = 300, sky = 200, min_height = 0.5; // meters
    constexpr int32_t directions = 16;
    for (double distance = nearest; distance < farthest; distance *= 1.2)
    {
        for (int32_t i = 0; i < directions; ++i)
        {
            const double angle = 2 * pi * i / directions;
            mm_vec3d place = target + mm_vec3d{std::sin(angle), 0, std::cos(angle)} * distance;
            const std::optional<mm_vec3d> top =
                find_obstacle(*scene.physics, {place.x, sky, place.z}, {place.x, min_height, place.z});
            if (!top)
                continue;
            place.y = top->y + half_height + clearance;
            if (!is_harmful_place(scene, place) && find_ground(*scene.physics, place) &&
                !is_occupied(scene, place, min_elbow_room, newcomer) && !is_in_vehicle(scene, place) &&
                c_exit_search(*scene.physics, place, /*passes_vehicles*/ false).can_leave(place))
                return place;
        }
    }
    return {};
}
} // namespace

// Returns a harmless place outside if vehicles stand at the target, or shut in a character at `place` near it, or if
// something harms them there.
static std::optional<mm_vec3d> find_place_outside(c_scene& scene, const mm_vec3d& target, const mm_vec3d& place,
                                                  const c_pseudo_object* newcomer)
{
    c_exit_search exits(*scene.physics, target, /*passes_vehicles*/ false);
    const auto is_shut_in = [&]
    {
        return has_ground(scene, place) && !exits.can_leave(place) &&
               c_exit_search(*scene.physics, target, /*passes_vehicles*/ true).can_leave(place);
    };
    const bool is_harmed = is_harmful_place(scene, place);
    if (!is_harmed && !is_in_vehicle(scene, target) && !is_shut_in())
        return {};
    if (const auto harmless = find_free_place(scene, target, outer_rings, newcomer, &exits, /*avoids_harm*/ true))
        return harmless;
    if (const auto remote = is_harmed ? find_remote_place(scene, target, newcomer) : std::nullopt)
        return remote;
    c_exit_search other_exits(*scene.physics, target, /*passes_vehicles*/ false);
    return find_free_place(scene, target, outer_rings, newcomer, &other_exits, /*avoids_harm*/ false);
}

static void reserve(const c_scene& scene, const mm_vec3d& place, c_pseudo_object& newcomer)
{
    // A client goes on reporting the old position until it has loaded the world around the new one.
    constexpr int32_t reserved_ticks = 600;
    newcomer.arrival_place = place;
    newcomer.arrival_deadline = scene.clock->total_ticks + reserved_ticks;
}

std::optional<mm_vec3d> find_way_out(c_scene& scene, const mm_vec3d& position, c_pseudo_object& newcomer)
{
    constexpr double max_distance = 1; // meters
    const bool is_on_the_way = scene.clock->total_ticks < newcomer.arrival_deadline;
    const c_scene_object_character* const character = newcomer.get_character();
    const bool is_aboard = character && (character->get_support().vehicle_id | character->compartment.vehicle_id) != 0;
    if (vec3d_distance(position, newcomer.arrival_place) > max_distance &&
        (is_on_the_way || is_aboard || !is_harmful_place(scene, position)))
        return {};
    const std::optional<mm_vec3d> place = find_place_outside(scene, position, position, &newcomer);
    if (!place || vec3d_distance(*place, position) < max_distance)
        return {};
    reserve(scene, *place, newcomer);
    return place;
}

mm_vec3d find_standing_place(c_scene& scene, const mm_vec3d& target, c_pseudo_object* newcomer)
{
    std::optional<mm_vec3d> place;
    for (const c_arrival_rings& rings : {roomy_rings, tight_rings})
        if (!place)
            place = find_free_place(scene, target, rings, newcomer, nullptr, /*avoids_harm*/ false);
    // Nobody may shut in all who arrive.
    if (const std::optional<mm_vec3d> outside = find_place_outside(scene, target, place.value_or(target), newcomer))
        place = outside;
    if (place && newcomer)
        reserve(scene, *place, *newcomer);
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
