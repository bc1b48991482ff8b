#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "support/simulated/simulated_session.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

#include <gtest/gtest.h>

TEST(client_frame_slow, joined_client_draws_the_start_island)
{
    simulated_session session(60, 3, e_test_world::islands);
    c_application_state_game& client = session.start_client(2).application;
    c_scene& scene = *client.scene;
    ASSERT_TRUE(session.run_until(
        [&]
        {
            return scene.get_local_character() && !scene.trees->render_list.empty() &&
                   scene.tiles->find_simulating_definition(scene.local_player->get_position());
        },
        100000));
    session.run(10);

    c_draw_list_set set;
    set.flags = render_flag_world_view | render_flag_draw_vehicles;
    build_world_draw_lists(*client.deferred_resources, scene, {.position = scene.local_player->get_position()}, {}, set,
                           *client.render_resources);
    EXPECT_GT(set.opaque_items.size(), 4u); // more than one tile's sea floor
    EXPECT_FALSE(set.shadow_casters.empty());
    EXPECT_FALSE(set.foliage_shadow_casters.empty());
    EXPECT_FALSE(set.smoke_items.empty()); // clouds
    EXPECT_TRUE(set.wave_height_texture.object);
    for (const c_draw_list_item& item : set.opaque_items)
        EXPECT_TRUE(item.geometry.object);
}
