// People whom a heavy vehicle has pushed through the ground of an island.
#include "foundation/math/rigid_transform.h"
#include "physics/physics_scene.h"
#include "server/characters/shared_world.h"
#include "support/simulated/simulated_session.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

TEST(pushed_underground_slow, people_return_to_the_surface)
{
    simulated_session session{60, 0, e_test_world::islands};
    simulated_machine& ada = session.start_client(11);
    c_scene& client = *ada.application.scene;
    c_scene& server = *session.server.application.scene;
    ASSERT_TRUE(session.run_until(
        [&]
        {
            client.is_local_appearance_ready = true;
            return shared_world::is_playing(ada);
        },
        1000));
    session.run(300);
    c_scene_object_character& player = shared_world::own(ada);
    const uint32_t id =
        server.dynamics->spawn_character(make_rigid_transform({10, 3, 20}, {}), e_char_type::npc, 0, 1, {}).id;
    ASSERT_TRUE(session.run_until([&] { return server.dynamics->find_character(id) != nullptr; }, 2000));
    c_scene_object_character& survivor = shared_world::copy_on(session.server, id);

    const struct
    {
        const char* name;
        mm_vec3d place;
        bool is_underground;
    } cases[] = {{"below the yard", {10, -0.6, 20}, true},
                 {"in the air", {10, 12, 20}, false},
                 {"in the shed", {-12, 3.2, 20}, false},
                 {"below the pier", {0, -0.5, -30}, false}};
    for (const auto& [name, place, is_underground] : cases)
    {
        player.set_position(*client.physics, place);
        survivor.set_position(*server.physics, place + mm_vec3d{2, 0, 0});
        session.run(40);
        for (const c_scene_object_character* const person : {&player, &survivor})
        {
            const double y = person->get_position().y;
            if (is_underground)
                EXPECT_NEAR(y, 2.75, 0.2) << name;
            else
                EXPECT_LT(y, place.y + 0.5) << name;
        }
    }
}
