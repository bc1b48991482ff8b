#include "server/player_at_machine.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_text.h"

#include <gmock/gmock.h>

namespace
{

struct game_states : testing::Test, player_at_machine
{
    // Returns the updates until the spawning state requests a switch, or 0 if it never does.
    uint32_t count_updates()
    {
        indices.requested_index = e_game_state::spawning;
        for (uint32_t updates = 1; updates < 100; ++updates)
        {
            spawning.update(context, application.logic_to_game_queue);
            if (indices.requested_index != e_game_state::spawning)
                return updates;
        }
        return 0;
    }

    // receives the state's request
    c_application_data connected{std::make_shared<mm_network_api>(), connect_target, nullptr};
    c_game_state_indices indices;
    const c_game_state_context context = {platform, connected, indices, application.game_to_logic_queue};
};

} // namespace

TEST_F(game_states, spawning_waits_for_the_server_half_a_second_and_the_world)
{
    spawning.notify_ready_to_spawn(); // too early
    spawning.enter(context);
    EXPECT_EQ(count_updates(), 0u);
    spawning.notify_ready_to_spawn();
    EXPECT_EQ(count_updates(), 32u);
    EXPECT_EQ(indices.requested_index, e_game_state::character_editor);

    application.scene->is_local_appearance_ready = true;
    c_pseudo_data_tile loading(mm_vec2i{});
    application.scene->tiles->active_tiles.push_back(&loading);
    spawning.enter(context);
    spawning.notify_ready_to_spawn();
    EXPECT_EQ(count_updates(), 0u);
    application.scene->tiles->active_tiles.remove_value(&loading);
    EXPECT_EQ(count_updates(), 3u);
    EXPECT_EQ(indices.requested_index, e_game_state::simulation);
}

TEST_F(game_states, spawning_hides_the_world_behind_a_line_with_a_spinner)
{
    mm_ui& screen = *spawning.interface_root;
    const auto texts = find_visible<c_ui_element_text>(screen);
    const auto spinners = find_visible<c_ui_element_loading_icon>(screen);
    ASSERT_TRUE(texts.size() == 1 && spinners.size() == 1);
    EXPECT_EQ(texts[0]->text, "Spawning...");
    EXPECT_NEAR(spinners[0]->get_absolute_position().x,
                texts[0]->get_absolute_position().x + texts[0]->get_text_width() + 0.05f, 1e-4f);
    screen.render();
    const mm_ui_drawing& lowest = screen.context.drawings.at(0);
    EXPECT_EQ(lowest.color, (mm_color8{0, 0, 0, 255}));
    EXPECT_GT(lowest.size.x, screen.size.x);
}

TEST_F(game_states, receive_interface_actions_once_and_in_order)
{
    struct recording_state final : c_game_state
    {
        void handle_ui_action(const c_game_state_context&, uint32_t action) override { heard.push_back(action); }
        std::vector<uint32_t> heard;
    } recorder;
    mm_ring_queue<uint32_t> actions = {7, 3, 7};
    recorder.dispatch_ui_actions(context, actions);
    recorder.dispatch_ui_actions(context, actions);
    EXPECT_THAT(recorder.heard, testing::ElementsAre(7, 3, 7));
}
