#include "characters/vehicle_enclosure.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "characters/carriers.h"
#include "characters/character.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "physics/solid_ray.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"

namespace
{

constexpr double half_height = c_scene_object_character::half_height;
using part_list = std::vector<const mm_physics_scene_object*>;

bool is_person(const mm_physics_scene_object& object)
{
    return object.owner && object.owner->kind == e_physics_user::character;
}

template <class function>
double get_overlap(mm_physics_scene& physics, const mm_vec3d& position, bool is_crouching, const function& is_skipped)
{
    const double lowering = is_crouching ? c_scene_object_character::crouch_depth : 0;
    return get_capsule_overlap(physics, c_scene_object_character::radius,
                               static_cast<float>(2 * (half_height - lowering)), position - mm_vec3d{0, lowering, 0},
                               is_skipped);
}

// Returns the vehicle parts that the character is deep inside. Parts that it only leans against overlap it by less.
part_list find_enclosing_parts(mm_physics_scene& physics, const c_scene_object_character& character)
{
    constexpr double min_depth = 0.15; // meters
    part_list near_parts;
    const double depth = get_overlap(physics, character.get_position(), character.is_crouching,
                                     [&](const mm_physics_scene_object& object)
                                     {
                                         if (is_vehicle_part(object))
                                             near_parts.push_back(&object);
                                         return !is_vehicle_part(object);
                                     });
    if (depth < min_depth)
        return {};
    std::erase_if(near_parts,
                  [&](const mm_physics_scene_object* part)
                  {
                      return get_overlap(physics, character.get_position(), character.is_crouching,
                                         [&](const mm_physics_scene_object& object)
                                         { return &object != part; }) < min_depth;
                  });
    return near_parts;
}

class c_way_out_search
{
public:
    c_way_out_search(c_scene& scene, const c_scene_object_character& character, const part_list& parts)
        : scene(scene), physics(*scene.physics), character(character), parts(parts)
    {
    }
    // Searches the next meter of the surroundings, since all at once would take too long for one tick.
    std::optional<mm_vec3d> find(uint32_t attempt) const;
    static constexpr uint32_t max_attempts = 16;

private:
    std::optional<mm_vec3d> find_place(const mm_vec3d& way, bool is_crouching, bool is_aboard) const;
    bool is_same_compartment(const mm_vec3d& point) const;

    c_scene& scene;
    mm_physics_scene& physics;
    const c_scene_object_character& character;
    const part_list& parts;
};

std::optional<mm_vec3d> c_way_out_search::find(uint32_t attempt) const
{
    constexpr uint32_t attempts_aboard = 4;
    constexpr double reaches[] = {0.25, 0.5, 0.75, 1}; // meters
    constexpr int direction_count = 16;
    constexpr float slow_speed = 1;
    constexpr double max_ahead = 0.4; // the cosine; whoever is put in front of a moving car is hit again

    const bool was_aboard = character.enclosure.ground.vehicle_id == parts.front()->owner->id;
    const bool is_aboard = was_aboard && attempt < attempts_aboard;
    const double start = was_aboard && !is_aboard ? attempt - attempts_aboard : attempt;
    const mm_vec3 velocity = parts.front()->linear_velocity;
    const bool is_moving = !was_aboard && vec3_length(velocity) > slow_speed;
    const mm_vec3d heading = vec3d_init_from_vec3(is_moving ? vec3_normalized(velocity) : mm_vec3());
    for (const bool is_crouching : {false, true})
        for (const double reach : reaches)
            for (int i = 0; i < direction_count; ++i)
            {
                const double angle = i * 2 * pi / direction_count;
                const mm_vec3d direction = {std::sin(angle), 0, std::cos(angle)};
                if (vec3d_dot(direction, heading) > max_ahead)
                    continue;
                if (const auto place = find_place(direction * (start + reach), is_crouching, is_aboard))
                    return place;
            }
    return std::nullopt;
}

// Returns the place at the end of the way, on the floor or in the water there, if the character fits.
std::optional<mm_vec3d> c_way_out_search::find_place(const mm_vec3d& way, bool is_crouching, bool is_aboard) const
{
    constexpr double max_drop = 2, max_rise = 0.4; // meters, of the floor
    constexpr double lift = 0.05;
    constexpr double max_overlap = 0.05;

    const mm_vec3d middle = character.get_middle(), end = middle + way;
    mm_raycast_hit hit;
    const auto is_passed = [&](const mm_physics_scene_object& object)
    { return is_person(object) || std::ranges::find(parts, &object) != parts.end(); };
    if (!is_same_compartment(end) || raycast_body(physics, {middle, end}, is_passed, hit))
        return std::nullopt;

    mm_vec3d place = character.get_position() + way;
    const double soles = place.y - half_height;
    const bool has_floor = raycast_body(
        physics, {{end.x, max(end.y, soles + max_rise), end.z}, {end.x, soles - max_drop, end.z}}, is_person, hit);
    const bool is_on_vehicle =
        has_floor && hit.object && is_vehicle_part(*hit.object) && hit.object->owner->id == parts.front()->owner->id;
    mm_vec3 water_velocity;
    if (is_on_vehicle != is_aboard)
        return std::nullopt;
    if (has_floor)
        place.y = hit.point.y + half_height + lift;
    else
    {
        const double level = scene.ocean->get_surface_height_and_velocity(place, water_velocity);
        if (level < place.y - max_drop)
            return std::nullopt;
        place.y = min(place.y, level);
    }
    return get_overlap(physics, place, is_crouching, is_person) < max_overlap ? std::optional(place) : std::nullopt;
}

bool c_way_out_search::is_same_compartment(const mm_vec3d& point) const
{
    const c_body_link& old_body = character.enclosure.compartment_body;
    c_water_at_point water;
    if (!find_compartment_water(point, scene.local_vehicles->hulls, water))
        return old_body.vehicle_id == 0;
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(old_body.vehicle_id);
    return vehicle && water.compartment == character.enclosure.compartment &&
           std::ranges::any_of(vehicle->bodies, [&](const auto& body)
                               { return body->unique_id == old_body.body_index && &body->simulation == water.hull; });
}

// Returns the body that the character has been pushed into while it was inside solid parts, from outside or from
// another compartment.
const mm_physics_scene_object* find_entered_body(const c_scene& scene, const c_scene_object_character& character)
{
    const auto& [vehicle_id, body_id, index, water_level] = character.compartment;
    const auto& enclosure = character.enclosure;
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(vehicle_id);
    if (!vehicle || (enclosure.compartment_body == c_body_link{vehicle_id, body_id} && enclosure.compartment == index))
        return nullptr;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle->bodies)
        if (body->unique_id == body_id)
            return body->physics_object;
    return nullptr;
}

} // namespace

void release_from_vehicle_parts(c_scene& scene, c_scene_object_character& character)
{
    constexpr uint32_t interval = 5;   // ticks between two tests
    constexpr uint32_t min_ticks = 30; // Bullet frees most within a moment

    auto& enclosure = character.enclosure;
    if (++enclosure.ticks % interval != 0)
        return;
    mm_physics_scene& physics = *scene.physics;
    part_list parts = find_enclosing_parts(physics, character);
    const bool was_enclosed = enclosure.ticks > interval;
    if (const mm_physics_scene_object* const entered =
            parts.empty() && was_enclosed ? find_entered_body(scene, character) : nullptr)
        parts.push_back(entered);
    const uint32_t attempt = enclosure.ticks < min_ticks ? 0 : (enclosure.ticks - min_ticks) / interval;
    if (parts.empty() || !enclosure.is_known)
    {
        const c_body_link compartment_body = {character.compartment.vehicle_id, character.compartment.body_id};
        enclosure = {.is_known = true,
                     .ground = character.ground.vehicle_id != 0 ? character.ground : compartment_body,
                     .compartment_body = compartment_body,
                     .compartment = character.compartment.index};
        return;
    }
    if (attempt >= c_way_out_search::max_attempts)
    {
        enclosure.ticks = 0; // It starts again from here.
        return;
    }
    if (enclosure.ticks < min_ticks)
        return;
    const std::optional<mm_vec3d> place = c_way_out_search(scene, character, parts).find(attempt);
    if (!place)
        return;
    const bool is_aboard = enclosure.ground.vehicle_id == parts.front()->owner->id;
    character.place(physics, make_rigid_transform(*place, {}));
    character.set_velocity(physics, is_aboard ? parts.front()->linear_velocity : mm_vec3());
    character.stand_or_crouch(physics);
    enclosure.ticks = 0;
}
