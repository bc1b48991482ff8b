#include "world_objects/projectiles.h"

#include <gtest/gtest.h>

TEST(projectiles, hit_with_unit_vectors)
{
    c_scene_projectiles projectiles;
    const c_projectile& shot =
        projectiles.add_projectile(6, e_ammunition::incendiary, {1, 2, 3}, {600, 0, 0}, {1, 0, 0}, 0xFFFF);
    EXPECT_EQ(shot.owner, c_projectile::no_owner);
    EXPECT_EQ(shot.velocity, (mm_vec3d{600, 0, 0}));
    const c_projectile_impact& impact =
        projectiles.add_impact(6, shot.kind, nullptr, shot.position, {0, 0, 5}, {}, 0.5f);
    EXPECT_EQ(impact.normal, (mm_vec3{0, 0, 1}));
    EXPECT_EQ(impact.direction, (mm_vec3{1, 0, 0}));
}
