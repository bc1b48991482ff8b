#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "scene/drifting_latcher_swarm.h"

TEST(drifting_latcher_swarm, latches_onto_a_body_until_it_is_removed)
{
    c_drifting_latcher_swarm swarm;
    c_physics_user_record ship{.kind = e_physics_user::vehicle_body, .id = 3};
    mm_physics_scene physics;
    physics.init(nullptr, nullptr);
    mm_physics_scene_object_box* const hull = physics.create_box({}, {200, 200, 200}, 1000, 0, 0, false, true);
    hull->owner = &ship;
    physics.apply_commands();

    for (int i = 0; i < 240; ++i)
        swarm.step(physics, {});
    EXPECT_TRUE(swarm.latchers.empty());
    for (int i = 0; i < 1000; ++i)
        swarm.step(physics, {});
    EXPECT_EQ(swarm.latchers.at(0).body, hull);

    physics.destroy_box(hull);
    physics.apply_commands();
    EXPECT_FALSE(swarm.latchers[0].body);
}
