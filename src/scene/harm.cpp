#include "scene/harm.h"

#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/values.h"
#include "physics/collision_groups.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"

float get_fire_rate(const c_scene& scene, const mm_vec3d& position)
{
    float rate = min((scene.trees->get_fire_intensity(position) - 0.9f) * -200, 0.0f);
    for (const mm_shared_ptr<c_scene_fire_source>& fire : scene.env_data->fire_sources)
    {
        const float radius = max(fire->size, 1.0f);
        const float closeness =
            1 - static_cast<float>(vec3d_distance_squared(fire->position, position)) / (radius * radius);
        rate = min(rate, closeness * fire->magnitude * -20);
    }
    float vehicle_rate = 0;
    bool is_near_fire = false;
    for (const c_scene_vehicle_body* const body : scene.local_vehicles->burning_bodies)
        body->fire.check_fire_near(body->world_to_voxel(position), vehicle_rate, is_near_fire);
    return rate + vehicle_rate;
}

// Returns whether blades pass, or may pass once their vehicle moves a little.
static bool is_near_rotor(const c_scene& scene, const mm_vec3d& position)
{
    constexpr float max_reach = 15;         // meters
    constexpr float min_speed = 1;          // rad/s
    constexpr double character_reach = 1.5; // meters

    mm_ring_queue<mm_physics_scene_object*> objects;
    scene.physics->overlap_sphere(position, max_reach, objects);
    return std::ranges::any_of(objects,
                               [&](const mm_physics_scene_object* object)
                               {
                                   const mm_vec3d size = object->local_bounds.max - object->local_bounds.min;
                                   return object->group == collision::rotor &&
                                          vec3_length(object->angular_velocity) > min_speed &&
                                          vec3d_distance(object->transform.columns[3].xyz, position) <
                                              max(size.x, size.z) / 2 + character_reach;
                               });
}

bool is_harmful_place(const c_scene& scene, const mm_vec3d& position)
{
    return get_difficulty_settings().player_damage &&
           (get_radiation_level(position, *scene.env_data, nullptr, 0, tolerable_radiation) > tolerable_radiation ||
            get_fire_rate(scene, position) < 0 || is_near_rotor(scene, position));
}
