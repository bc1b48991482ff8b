#include <cstring>
#include <filesystem>
#include <set>

#include "editor/vehicle/vehicle_editor.h"
#include "editor/vehicle/vehicle_editor_state.h"
#include "editor/vehicle/view/vehicle_editor_view.h"
#include "game_states/game_state_set.h"
#include "network/requests/world_requests.h"
#include "scene/objects/area_objects.h"
#include "support/simulated/simulated_session.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/tile_streaming_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

#include <gtest/gtest.h>

TEST(editor_frame_slow, workbench_shows_its_island_on_request)
{
    simulated_session session(60, 3, e_test_world::islands);
    simulated_machine& client = session.start_client(2, player_screen::full_size);
    c_scene& scene = *client.application.scene;
    const auto find_tile = [&]() -> c_scene_tile_definition*
    {
        scene.is_local_appearance_ready = true; // Skips the character editor.
        return scene.get_local_character() && client.application.get_game_state() == e_game_state::simulation
                   ? scene.tiles->find_simulating_definition(scene.local_player->get_position())
                   : nullptr;
    };
    ASSERT_TRUE(session.run_until([&] { return find_tile() != nullptr; }, 100000));
    session.server.ask<c_client_to_server_request_set_time_of_day_percent>(0.5f);
    session.run(60);

    c_game_state_set& states = *client.application.game_states;
    ASSERT_GT(find_tile()->edit_areas.size(), 0u);
    const c_scene_object_edit_grid& workbench = find_tile()->edit_areas[0];
    const mm_vec3d workbench_position = workbench.get_position();
    states.edit_request = {workbench_position, workbench.object_index, {}};
    states.requested_index = e_game_state::vehicle_editor;
    session.run(10);
    auto& state =
        static_cast<c_game_state_vehicle_editor&>(*states.states[static_cast<uint32_t>(e_game_state::vehicle_editor)]);
    state.editor->camera.current =
        state.editor->camera.target = {0, 0.25f, workbench_position, -12}; // Towards the land.
    session.run(60);
    const std::string folder = program_folder() + "/images/";
    std::filesystem::create_directories(folder);
    size_t color_counts[2] = {};
    for (const bool shows_world : {false, true})
    {
        state.view->is_world_visible = shows_world;
        client.play([&](player_screen& screen)
                    { EXPECT_TRUE(screen.save(folder + (shows_world ? "workbench_world.png" : "workbench.png"))); });
        const mm_buffer& bytes = client.screen->image.data;
        std::vector<uint32_t> pixels(bytes.size / sizeof(uint32_t));
        std::memcpy(pixels.data(), bytes.data, bytes.size);
        color_counts[shows_world] = std::set(pixels.begin(), pixels.end()).size();
    }
    EXPECT_GT(color_counts[1], color_counts[0] + 3000) << "The island, the sea and the sky have many shades.";
}
