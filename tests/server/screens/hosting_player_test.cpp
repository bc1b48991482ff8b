#include "game_states/pause_menu/pause_menu_actions.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "scene/scene.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/game_data.h"
#include "server/application/application_state_game.h"
#include "server/input/menu_controller.h"
#include "support/interface_on_screen.h"
#include "support/process_state.h"
#include "ui/screens/load/ui_main_menu_load_game_view.h"
#include "ui/screens/map/map_debug_lines.h"
#include "ui/screens/map/mission_map.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/panels/ui_element_file_grid.h"

// A player who hosts a bare ocean and has the interface on a screen.
struct hosting_player_slow : testing::Test
{
    hosting_player_slow()
    {
        open_wide_screen(platform);
        data.is_bare_ocean = true;
        data.physics_rate = 60;
        data.save_name = default_save_name;
        application.use_update_thread = false;
        application.get_time_ns = [this] { return time_ns; };
        application.get_time_ms = [this] { return static_cast<uint32_t>(time_ns / 1'000'000); };
        network->reset_host();
        network->start_session(0);
        application.enter(platform, data);
        run(200);
    }
    ~hosting_player_slow() override
    {
        application.leave(platform, data);
        application.stop();
    }

    void run(uint32_t ticks = 60)
    {
        for (; ticks > 0; --ticks)
        {
            time_ns += 16'000'000;
            application.scene->is_local_appearance_ready = true; // Skips the character editor.
            application.tick(platform, data);
        }
    }
    void save(const char* name, int32_t currency)
    {
        c_game_logic& logic = application.simulation->game_logic;
        application.scene->game_data->currency = currency;
        application.scene->requested_save_name = name;
        application.scene->is_named_save_requested = true;
        logic.start_save(platform.file_system, "");
        ASSERT_TRUE(logic.wait_for_save());
    }
    void click(const mm_ui_element& element)
    {
        const mm_pointer_event pointer = {get_pointer_over(*application.menus->ui, element)};
        application.on_mouse_move(pointer, {}, 0);
        application.on_mouse_button(pointer, 0, press_action);
        application.on_mouse_button(pointer, 0, 0);
        run();
    }
    void click_last_button(mm_ui_element& page) { click(*find_visible<c_ui_element_point_button>(page).back()); }

    const test_folder folder;
    const scoped_process_state process{e_test_role::hosting_player, &folder};
    mm_platform platform;
    const std::shared_ptr<mm_network_api> network = std::make_shared<mm_network_api>();
    c_application_data data{network, network->connect_target_steam_id, std::make_shared<c_character_visual_data>()};
    c_application_state_game application;
    uint64_t time_ns = 0;
};

TEST_F(hosting_player_slow, goes_on_in_the_save_that_they_choose)
{
    save("harbor", 777);
    save("reef", 5);
    const auto get_page = [&] { return application.menus->pause_menu->get_state(); };
    application.on_key(key_escape, press_action);
    run();
    ASSERT_EQ(get_page(), e_pause_menu_state::main_page);
    application.menus->ui->context.post_action(pause_action_load);
    run();
    c_ui_main_menu_load_game_view& page = *application.menus->pause_menu->load_view;
    click(*page.grid->find_thumbnail("saves/harbor"));
    ASSERT_EQ(get_page(), e_pause_menu_state::confirm_open_save);
    EXPECT_EQ(application.scene->game_data->currency, 5);

    std::vector<c_ui_element_confirm_cancel_dialog_basic*> dialogs;
    collect_visible(*application.menus->pause_menu, dialogs);
    std::erase_if(dialogs, [](const auto* dialog) { return !dialog->is_open(); });
    ASSERT_EQ(dialogs.size(), 1u);
    EXPECT_TRUE(std::ranges::any_of(find_visible<c_ui_element_text>(*dialogs[0]), [](const auto* text)
                                    { return text->text.view().find("harbor\n") != std::string_view::npos; }));
    click_last_button(*dialogs[0]);

    EXPECT_EQ(application.scene->game_data->currency, 777);
    EXPECT_EQ(data.save_name, "harbor");
    EXPECT_FALSE(data.is_exit_requested);
    EXPECT_TRUE(g_is_server && !g_is_dedicated_server && network->local_player);
    EXPECT_EQ(get_page(), e_pause_menu_state::closed);
    run(200);
    EXPECT_EQ(application.get_game_state(), e_game_state::simulation);
}

// Only a server has the graph of the routes.
TEST_F(hosting_player_slow, sees_the_sea_routes_in_the_debug_view)
{
    c_mission_map& map = *application.menus->mission_map;
    const auto count_lines = [&](mm_color8 color)
    { return std::ranges::count(map.view.lines, color, &c_map_line_marker::color); };
    map.toggle();
    map.target_view_height = 10000;
    map.waypoint = {1400, 0, 1400};
    application.simulation->debug_draw_flags = debug_flag_path_nodes | debug_flag_path_finding;
    run();
    EXPECT_TRUE(map.view.lines.empty()) << "the debug view is off";
    application.simulation->vehicle_debug_render_mode = 1;
    run();
    EXPECT_GT(count_lines({255, 0, 255, 64}), 10);
    EXPECT_GT(count_lines({0, 255, 0, 255}), 0);
}
