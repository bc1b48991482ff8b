#include <cstring>
#include <filesystem>
#include <functional>
#include <numeric>
#include <set>

#include "network/requests/world_requests.h"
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

TEST(client_frame_slow, player_sees_the_island_and_opens_the_pause_menu)
{
    simulated_session session(60, 3, e_test_world::islands);
    simulated_machine& client = session.start_client(2, player_screen::full_size);
    ASSERT_TRUE(session.run_until(
        [&]
        {
            client.application.scene->is_local_appearance_ready = true; // Skips the character editor.
            return client.application.get_game_state() == e_game_state::simulation;
        },
        100000));
    session.server.ask<c_client_to_server_request_set_time_of_day_percent>(0.5f);
    session.run(60);

    const std::string folder = program_folder() + "/images/";
    std::filesystem::create_directories(folder);
    const auto take_picture = [&](const std::string& name)
    {
        client.play([&](player_screen& screen) { EXPECT_TRUE(screen.save(folder + name + ".png")); });
        EXPECT_EQ(glGetError(), 0u);
        const mm_buffer& bytes = client.screen->image.data;
        std::vector<uint32_t> pixels(bytes.size / sizeof(uint32_t));
        std::memcpy(pixels.data(), bytes.data, bytes.size);
        return pixels;
    };
    const std::vector<uint32_t> world = take_picture("client_on_the_island");
    EXPECT_GT(std::set(world.begin(), world.end()).size(), 1000u);
    client.play([&](player_screen& screen) { EXPECT_TRUE(screen.press_key("escape")); });
    session.run(60);
    const std::vector<uint32_t> menu = take_picture("client_in_the_menu");
    EXPECT_GT(std::inner_product(world.begin(), world.end(), menu.begin(), 0, std::plus(), std::not_equal_to()),
              static_cast<int>(world.size() / 10));
}
