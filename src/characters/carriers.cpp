#include "characters/carriers.h"

#include "characters/character_actions.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/propulsion/couplings/handle.h"

bool is_vehicle_part(const mm_physics_scene_object& object)
{
    return object.owner &&
           (object.owner->kind == e_physics_user::vehicle_body || object.owner->kind == e_physics_user::component);
}

bool is_loose(const mm_physics_scene_object& object)
{
    return object.mass > 0 && !is_vehicle_part(object);
}

bool is_above_vehicle(mm_physics_scene& physics, const mm_vec3d& point, double bottom, uint32_t vehicle_id)
{
    constexpr double max_gap = 4; // meters, of a jump while a wave lowers the deck

    mm_ring_queue<mm_raycast_hit> hits;
    physics.raycast_all_solid({point, {point.x, bottom, point.z}}, hits);
    double lowest = point.y - max_gap;
    for (const mm_raycast_hit& hit : hits)
    {
        if (hit.point.y < lowest || !hit.object)
            return false;
        const mm_physics_scene_object& object = *hit.object;
        if (is_vehicle_part(object) && object.owner->id == vehicle_id)
            return true;
        if (object.mass <= 0)
            return false;
        lowest = min(lowest, aabb_transform(object.transform, object.local_bounds).min.y - max_gap);
    }
    return false;
}

bool is_aboard(mm_physics_scene& physics, const c_scene_object_character& character, const c_scene_vehicle& vehicle)
{
    const uint32_t id = vehicle.vehicle_id;
    const auto is_held = [&](const c_scene_vehicle_component_handle* handle)
    { return handle && make_vehicle_link(*handle).vehicle_id == id; };
    if (character.get_support().vehicle_id == id || character.compartment.vehicle_id == id ||
        is_held(character.handle_1) || is_held(character.handle_2))
        return true;

    constexpr double radius = c_scene_object_character::radius;
    const mm_vec3d position = character.get_position();
    mm_aabb box;
    if (character.is_swimming() || !vehicle.get_bounds(box))
        return false;
    box = aabb_transform(vehicle.transform, box);
    if (position.x < box.min.x - radius || position.x > box.max.x + radius || position.z < box.min.z - radius ||
        position.z > box.max.z + radius)
        return false;
    // The capsule may rest on an edge.
    constexpr mm_vec3d offsets[] = {{}, {radius, 0, 0}, {-radius, 0, 0}, {0, 0, radius}, {0, 0, -radius}};
    return std::ranges::any_of(offsets, [&](const mm_vec3d& offset)
                               { return is_above_vehicle(physics, position + offset, box.min.y, id); });
}
