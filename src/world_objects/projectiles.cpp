#include "world_objects/projectiles.h"

c_projectile& c_scene_projectiles::add_projectile(int32_t type, e_ammunition kind, const mm_vec3d& position,
                                                  const mm_vec3& velocity, const mm_vec3& heading, uint16_t owner)
{
    return projectiles.push_back({.type = type,
                                  .kind = kind,
                                  .position = position,
                                  .velocity = vec3d_init_from_vec3(velocity),
                                  .heading = heading,
                                  .owner = owner});
}

c_projectile_impact& c_scene_projectiles::add_impact(int32_t type, e_ammunition kind,
                                                     mm_physics_scene_object* hit_object, const mm_vec3d& point,
                                                     const mm_vec3& normal, const mm_vec3& direction, float damage)
{
    return impacts.push_back(
        {type, kind, hit_object, point, vec3_normalized(normal), vec3_normalized(direction), damage});
}
