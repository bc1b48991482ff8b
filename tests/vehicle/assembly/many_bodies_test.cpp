// Many bodies and sensor volumes in one place, which must not cost the square of their number.
#include "support/near.h"
#include "support/vehicle_rig.h"

#include <BulletCollision/BroadphaseCollision/btOverlappingPairCache.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <gtest/gtest.h>

namespace
{
const mm_vec3d home = {3000, 100, 2000};

int count_pairs(const vehicle_rig& rig)
{
    return rig.physics.library_world()->getPairCache()->getNumOverlappingPairs();
}

vehicle_design make_stack(uint32_t bodies)
{
    vehicle_design design;
    design.add("01_block", {});
    for (uint32_t i = 1; i < bodies; ++i)
        design.next_body().add("01_block", {});
    return design;
}
} // namespace

TEST(many_bodies, sensor_volumes_are_created_in_place_and_ignore_each_other)
{
    for (const char* definition : {"wheel_medium", "magall", "rocket_booster"})
    {
        vehicle_rig rig;
        vehicle_design design;
        constexpr int side = 15;
        for (int x = 0; x < side; ++x)
            for (int z = 0; z < side; ++z)
                design.add(definition, {6 * x, 0, 6 * z});
        rig.spawn(design, home);
        rig.tick(2);
        EXPECT_LT(count_pairs(rig), 8 * side * side) << definition;
    }
}

TEST(many_bodies, bodies_that_overlap_pass_through_each_other_until_they_have_parted)
{
    struct trial
    {
        const char* name;
        uint32_t vehicles, bodies;
    };
    for (const auto& [name, vehicles, bodies] : {trial{"one vehicle", 1, 40}, {"several vehicles", 40, 1}})
    {
        SCOPED_TRACE(name);
        vehicle_rig rig;
        rig.add_ground(99);
        std::vector<mm_physics_scene_object*> objects;
        for (uint32_t i = 0; i < vehicles; ++i)
            for (const auto& body : rig.spawn(make_stack(bodies), home - mm_vec3d{2900, 0, 2000}).bodies)
                objects.push_back(body->physics_object);
        rig.tick(2);
        EXPECT_LT(count_pairs(rig), 3 * 40);
        rig.tick(180);
        for (const mm_physics_scene_object* object : objects)
            EXPECT_TRUE(near(mat4d_get_translation(object->transform), {100, 99.125, 0}, 0.1));

        // One is taken away, and comes back on top of the others.
        mm_mat4d above;
        mat4d_get_translation(above) = {100, 102, 0};
        rig.physics.set_transform(objects[7], above);
        rig.physics.set_activate(objects[7]);
        rig.tick(240);
        EXPECT_GT(mat4d_get_translation(objects[7]->transform).y, 99.2);
    }
}
