#include "scene/contacts/contact_log.h"

#include "physics/physics_scene.h"

#include <BulletDynamics/Dynamics/btDynamicsWorld.h>

TEST(contact_log, broken_tree_supports_no_load)
{
    struct observer
    {
        c_contact_log log;
        int points_left = 0; // after the last substep
    };
    const auto on_substep = [](btDynamicsWorld* world, double)
    {
        observer& seen = *static_cast<observer*>(world->getWorldUserInfo());
        seen.log.record(*world);
        seen.points_left = world->getDispatcher()->getManifoldByIndexInternal(0)->getNumContacts();
    };
    const struct
    {
        bool is_tree;
        float load; // kilograms
        bool holds;
    } cases[] = {{true, 100, true}, {true, 1'000'000, false}, {false, 1'000'000, true}};
    for (const auto& trial : cases)
    {
        observer seen;
        mm_physics_scene physics;
        physics.init(&seen, on_substep);
        if (trial.is_tree)
            physics.create_capsule_tree({}, 0.5f, 2, 0, 1, -1);
        else
            physics.create_capsule({}, 0.5f, 2, 0, 1, -1, false, false, 2);
        physics.create_box({0, 1.99, 0}, {0.5f, 0.5f, 0.5f}, trial.load, 2, -1, false, true);
        physics.apply_commands();
        physics.step(0.25f, 1.0f / 60);
        EXPECT_EQ(seen.points_left > 0, trial.holds) << trial.is_tree << " " << trial.load;
    }
}
