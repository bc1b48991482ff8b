#include "logic/blocks/sensor_contacts.h"

#include <algorithm>

#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "logic/blocks/logic_gate_updates.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "vehicle/framework/component_tick.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
bool is_hidden_from_radar(const c_physics_user_record& owner, const c_pseudo_object_table& objects)
{
    if (owner.kind != e_physics_user::character)
        return owner.kind == e_physics_user::movable || owner.kind == e_physics_user::component;
    c_scene_object* const object = objects.find_live_object(owner.object_id);
    const c_scene_object_character* const character = object ? object->as_character() : nullptr;
    if (!character)
        return false;
    const e_character_action action = character->action_state;
    return action == e_character_action::seated || action == e_character_action::carried ||
           action == e_character_action::seized;
}

bool is_detectable(const c_signal_source& source, uint32_t own_vehicle_id)
{
    return source.signal_size > 0 && (own_vehicle_id == 0 || source.vehicle_id != own_vehicle_id);
}

bool reaches_into_medium(const c_sensor_contact& target, bool is_sonar)
{
    constexpr mm_vec3d assumed_extent = {5, 5, 5};
    const mm_aabb bounds = target.object ? aabb_transform(target.object->transform, target.object->local_bounds)
                                         : mm_aabb{target.position - assumed_extent, target.position + assumed_extent};
    return is_sonar ? bounds.min.y < -1 : bounds.max.y > 1;
}

// The radar's own vehicle doesn't block the view.
bool has_line_of_sight(const mm_vec3d& origin, const c_sensor_contact& target, const c_component_tick& context)
{
    mm_ring_queue<mm_raycast_hit> hits;
    if (!context.physics.raycast_all({origin, target.position}, hits))
        return !target.object; // chaff and unloaded vehicles have nothing that the ray could hit
    for (const mm_raycast_hit& hit : hits)
    {
        if (hit.object == target.object)
            return true;
        const c_physics_user_record* const owner = hit.object ? hit.object->owner : nullptr;
        if (!owner)
            return false;
        if (target.object && owner == target.object->owner)
            return true;
        const bool is_vehicle = owner->kind == e_physics_user::vehicle_body || owner->kind == e_physics_user::component;
        if (!is_vehicle || context.vehicle_id == 0 || owner->id != context.vehicle_id)
            return false;
    }
    return true;
}
} // namespace

const std::vector<c_signal_source>& collect_radar_sources(const c_component_tick& context)
{
    std::vector<c_signal_source>& sources = context.emitters.radar_targets;
    if (!sources.empty())
        return sources;
    const auto add_objects = [&](const auto& objects)
    {
        for (const auto& object : objects)
        {
            const c_physics_user_record* const owner = object->owner;
            if (!(object->mass > 0) || (owner && is_hidden_from_radar(*owner, context.objects)))
                continue;
            sources.push_back({object->mass, mat4d_get_translation(object->transform), object.get(),
                               owner && owner->kind == e_physics_user::vehicle_body ? owner->id : 0});
        }
    };
    add_objects(context.physics.boxes);
    add_objects(context.physics.cylinders);
    add_objects(context.physics.spheres);
    add_objects(context.physics.capsules);
    add_objects(context.physics.convex_meshes);
    add_objects(context.physics.compound_shapes);
    for (const c_scene_radar_return& chaff : context.emitters.radar_returns)
        sources.push_back({chaff.get_signal_size(), chaff.position});
    for (const c_scene_vehicle_snapshot& vehicle : context.emitters.vehicle_snapshots)
        sources.push_back({vehicle.strength, vehicle.position, nullptr, vehicle.vehicle_id});
    return sources;
}

void gather_sensor_contacts_in_range(const std::vector<c_signal_source>& sources, const mm_vec3d& origin, float range,
                                     std::vector<c_sensor_contact>& contacts, uint32_t own_vehicle_id)
{
    for (const c_signal_source& source : sources)
    {
        const auto distance = static_cast<float>(vec3d_distance(origin, source.position));
        if (is_detectable(source, own_vehicle_id) && distance > 0 && distance <= range)
            contacts.push_back(
                {source.object, source.position, distance, range / 10000 * source.signal_size / distance});
    }
}

void gather_sensor_contacts_in_volume(const std::vector<c_signal_source>& sources, std::span<const mm_plane> planes,
                                      const mm_vec3d& origin, std::vector<c_sensor_contact>& contacts,
                                      uint32_t own_vehicle_id)
{
    constexpr float weakest_signal = 0.25f;
    for (const c_signal_source& source : sources)
    {
        const auto is_above = [&](const mm_plane& plane) { return plane_point_above(source.position, plane, 0); };
        if (!is_detectable(source, own_vehicle_id) || !std::ranges::all_of(planes, is_above))
            continue;
        const auto distance = static_cast<float>(vec3d_distance(origin, source.position));
        if (distance > 0 && source.signal_size / distance > weakest_signal)
            contacts.push_back({source.object, source.position, distance, source.signal_size / distance});
    }
}

bool is_in_working_medium(const mm_vec3d& position, const c_scene_ocean& ocean, bool is_sonar)
{
    const double height = position.y - ocean.get_surface_height(position);
    return is_sonar ? height <= -0.25 : height >= 0.25;
}

bool is_visible_to_sensor(const mm_vec3d& origin, const c_sensor_contact& target, bool is_sonar,
                          const c_component_tick& context)
{
    if (!reaches_into_medium(target, is_sonar))
        return false;
    context.emitters.get_turns(e_emitter_search::radar_targets).add_tests(c_search_turns::tests_per_ray);
    return has_line_of_sight(origin, target, context);
}

void sort_sensor_contacts(std::vector<c_sensor_contact>& contacts)
{
    std::ranges::stable_sort(contacts, std::ranges::greater(), &c_sensor_contact::strength);
}
