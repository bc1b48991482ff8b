#include "game/map/map_hover.h"
#include "game_states/pause_menu/pause_menu_actions.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "platform/input/key_codes.h"
#include "platform/text/text_ids.h"
#include "render/scene/renderer.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/scene.h"
#include "serialisation/player_settings.h"
#include "server/player_at_machine.h"
#include "support/test_folder.h"
#include "tiles/map_data.h"
#include "ui/screens/load/ui_main_menu_load_game_view.h"
#include "ui/screens/map/mission_map.h"
#include "ui/screens/map/ui_element_mission_tooltip.h"
#include "ui/screens/settings/ui_main_menu_settings_view.h"
#include "ui/selection/ui_element_selector.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/drawn_widgets.h"
#include "ui/widgets/panels/ui_element_file_grid.h"

struct scoped_user_folder
{
    ~scoped_user_folder() { server_directory_override() = before; }

    const test_folder folder;
    const mm_string before = std::exchange(server_directory_override(), mm_string(folder.path + "/"));
};

struct menu_pages : testing::Test, player_at_machine
{
    menu_pages()
    {
        // A client's loading screen would ask the network for tiles, and this machine has none.
        const bool was_server = std::exchange(g_is_server, true);
        spawn();
        g_is_server = was_server;
    }
    ~menu_pages() { get_input_action_table() = bindings_before; }

    void post(e_pause_menu_action action)
    {
        application.menus->ui->context.post_action(action);
        wait();
        application.menus->ui->render();
    }

    const scoped_user_folder user_folder;
    const mm_input_action_table bindings_before = get_input_action_table();
    c_ui_pause_menu_interface& pause_menu = *application.menus->pause_menu;
};

TEST_F(menu_pages, settings_take_effect_when_applied)
{
    c_ui_main_menu_settings_view& view = *pause_menu.settings_view;
    const auto& actions = get_input_action_table().actions;
    post(pause_action_settings);
    click(*static_cast<c_ui_element_named_selector<uint32_t>*>(view.controls.at(e_text::bloom))->selector->right_arrow);
    static_cast<c_ui_element_named_slider*>(view.controls.at(e_text::music))
        ->slider->set_value(application.menus->ui->context, 40);
    click(*view.tab_bar->tabs[view.controls_tab]);
    wait();

    click(*view.key_rows[action_up]->key_button);
    wait();
    EXPECT_TRUE(view.key_target->is_capturing());
    strike_pad(get_input_action_table().actions[action_ui_back].pad_button); // The player may have no keyboard.
    EXPECT_FALSE(view.key_target->is_capturing());
    EXPECT_TRUE(view.is_open());
    wait();

    click(*view.key_rows[action_up]->pad_button); // This can take any button, so only time cancels it.
    wait(300);
    EXPECT_TRUE(view.key_target->is_capturing());
    wait(400);
    EXPECT_FALSE(view.key_target->is_capturing());
    EXPECT_EQ(view.key_rows[action_up]->action.pad_button, no_pad_button);

    // The key belongs to another action, so it has to be pressed twice.
    click(*view.key_rows[action_up]->key_button);
    wait();
    strike(key_a);
    EXPECT_TRUE(view.key_target->is_capturing());
    strike(key_a);
    EXPECT_FALSE(view.key_target->is_capturing());
    EXPECT_NE(actions[action_up].key, key_a);
    wait();

    click(*view.apply_button);
    wait();
    EXPECT_EQ(actions[action_up].key, key_a);
    EXPECT_EQ(actions[action_left].key, no_key);
    EXPECT_EQ(application_data.graphics.flags, graphics_flag_bloom);
    EXPECT_FLOAT_EQ(application_data.settings.volumes[volume_music], 0.4f);
    EXPECT_EQ(application_data.graphics.view_distance, 8000u);
    EXPECT_TRUE(application.renderer->main_targets.bloom_enabled);
    EXPECT_TRUE(platform.file_system.user_file_exists(player_settings_file));
    EXPECT_EQ(view.result_text->text, "Saved");
    EXPECT_NE(view.language_notice, nullptr);

    // A folder of that name is in the file's way.
    platform.file_system.delete_user_path(player_settings_file, false);
    ASSERT_TRUE(platform.file_system.write_user_text_file(mm_string(player_settings_file) + "/file", "x"));
    click(*view.apply_button);
    wait();
    EXPECT_EQ(view.result_text->text, "Not saved");
    wait(200);
    EXPECT_EQ(view.result_text->text, "");
}

TEST_F(menu_pages, axis_binding_takes_the_next_movement_unless_the_player_leaves_it)
{
    c_ui_main_menu_settings_view& view = *pause_menu.settings_view;
    const auto& actions = get_input_action_table().actions;
    const c_ui_key_row& row = *view.key_rows[action_axis_ui_navigate_x];
    const auto open_controls = [&]
    {
        post(pause_action_settings);
        view.tab_bar->select(view.controls_tab);
        wait();
    };
    const auto move_stick = [&]
    {
        platform.input.joysticks[0].axes[1] = 1;
        wait();
        platform.input.joysticks[0].axes[1] = 0;
    };
    const auto strike_action = [&](e_input_action action) { strike_pad(actions[action].pad_button); };
    const std::tuple<const char*, std::function<void()>, e_pause_menu_state> ways_out[] = {
        {"back", [&] { strike_action(action_ui_back); }, e_pause_menu_state::settings},
        {"another tab", [&] { strike_action(action_ui_tab_right); }, e_pause_menu_state::settings},
        {"pause", [&] { strike_action(action_pause); }, e_pause_menu_state::settings},
        {"escape", [&] { strike(key_escape); }, e_pause_menu_state::settings},
        {"a click", [&] { click(*view.tab_bar->tabs[view.general_tab]); }, e_pause_menu_state::settings},
        {"leaving the page", [&] { post(pause_action_back); }, e_pause_menu_state::main_page}};
    for (const auto& [name, leave, page] : ways_out)
    {
        SCOPED_TRACE(name);
        open_controls();
        click(*row.pad_button);
        wait();
        leave();
        wait();
        EXPECT_EQ(pause_menu.get_state(), page);
        open_controls();
        move_stick();
        EXPECT_EQ(row.action.pad_axis, 0);
    }
    click(*row.pad_button);
    wait();
    move_stick();
    EXPECT_EQ(row.action.pad_axis, 1);
}

TEST_F(menu_pages, escape_cancels_the_question_of_the_settings)
{
    const c_ui_main_menu_settings_view& view = *pause_menu.settings_view;
    post(pause_action_settings);
    click(*view.reset_button);
    wait();
    EXPECT_TRUE(view.is_modal());
    strike(key_escape);
    wait();
    EXPECT_FALSE(view.is_modal());
    EXPECT_EQ(pause_menu.get_state(), e_pause_menu_state::settings);
}

TEST_F(menu_pages, load_page_deletes_only_the_chosen_save)
{
    mm_file_system& files = platform.file_system;
    for (const char* path : {"saves/first/scene.xml", "saves/second/scene.xml", "vehicles/boat.xml"})
        ASSERT_TRUE(files.write_user_text_file(path, "x"));
    post(pause_action_load);
    c_ui_element_file_grid& grid = *pause_menu.load_view->grid;
    ASSERT_EQ(grid.get_thumbnails().size(), 2u);
    click(*grid.find_thumbnail("saves/first")->delete_button);
    wait();
    EXPECT_TRUE(shows<c_ui_element_text>(pause_menu, "\n\nfirst\n"));
    EXPECT_TRUE(files.user_file_exists("saves/first/scene.xml"));
    post(pause_action_confirm_delete_save);
    EXPECT_FALSE(files.user_file_exists("saves/first/scene.xml"));
    EXPECT_TRUE(files.user_file_exists("saves/second/scene.xml"));
    EXPECT_TRUE(files.user_file_exists("vehicles/boat.xml"));

    ASSERT_EQ(grid.get_thumbnails().size(), 1u);
    click(*grid.get_thumbnails()[0]);
    wait();
    EXPECT_EQ(pause_menu.get_state(), e_pause_menu_state::confirm_open_save);
    EXPECT_EQ(pause_menu.load_view->get_chosen_name(), "second");
}

TEST_F(menu_pages, gamepad_selects_the_context_menus_first_entry_and_then_moves_the_map_again)
{
    c_mission_map& map = *application.menus->mission_map;
    const auto press = [&](e_input_action action)
    {
        for (const int32_t state : {press_action, 0})
            map.handle_gamepad_buttons(0, get_input_action_table().actions[action].pad_button, state);
        map.update(*application.scene, now_ms += 50);
    };
    map.toggle();
    press(action_ui_context);
    EXPECT_EQ(map.root.context.hover_element, map.screen->context_menu->entries.front()->button);
    press(action_ui_select);
    EXPECT_TRUE(map.waypoint);
    map.handle_gamepad_axes({}, {});
    EXPECT_EQ(map.root.context.hover_element, nullptr);
}

TEST_F(menu_pages, map_pointer_finds_the_uppermost_of_the_marks_at_one_place)
{
    c_map_data& map = *application.scene->map_data;
    for (const uint32_t id : {1, 2})
    {
        c_map_object mark;
        mark.map_object_id = id;
        mark.position = {500, 0, 0};
        mark.color.r = static_cast<uint8_t>(id);
        map.add_map_object(mark);
    }
    c_event_game_to_logic_map_hover pointer;
    pointer.cursor = {500, 0};
    c_map_view_settings view;
    collect_map_markers(*application.scene, view);
    const auto uppermost =
        std::ranges::find(view.markers.rbegin(), view.markers.rend(), mm_vec3d{500, 0, 0}, &c_map_marker::position);
    ASSERT_NE(uppermost, view.markers.rend());
    EXPECT_EQ(resolve_map_hover(*application.scene, pointer).value_2, uppermost->color.r);
}

TEST_F(menu_pages, map_bounds_the_dashes_of_a_zone)
{
    for (const auto& [radius, dashes] :
         {std::pair(-100.0f, 0u), {INFINITY, 0u}, {NAN, 0u}, {1e7f, c_map_renderer::max_zone_dashes}})
    {
        const c_map_view_settings view = {.pixel_height = 720, .zones = {{{}, ui_color::light, radius}}};
        EXPECT_EQ(application.menus->mission_map->renderer.build_drawings(view).size(), dashes) << radius;
    }
}

TEST_F(menu_pages, markers_at_the_maps_edge_stay_clear_of_its_buttons_and_counters)
{
    c_mission_map& map = *application.menus->mission_map;
    map.toggle();
    map.update(*application.scene, now_ms += 50);
    c_map_view_settings view = {
        .camera = map.view.camera, .pixel_height = map.view.pixel_height, .covered_areas = map.view.covered_areas};
    ASSERT_GE(view.covered_areas.size(), 6u);
    for (const mm_ui_region& box : view.covered_areas)
        for (const double distance : {1.0, 10.0}) // In the view, behind the box, and far outside it.
        {
            const mm_vec2 center = (box.min + box.max) * 0.5f;
            const double meters = distance * view.camera.height / view.pixel_height;
            view.markers = {{view.camera.centre + mm_vec3d{center.x * meters, 0, center.y * meters}, "waypoint",
                             ui_color::light, c_map_marker::e_style::clamped}};
            const auto& drawings = map.renderer.build_drawings(view);
            ASSERT_EQ(drawings.size(), 3u); // The pointer, the disc and the icon.
            const mm_ui_region disc = {drawings[1].position, drawings[1].position + drawings[1].size};
            for (const mm_ui_region& area : view.covered_areas)
                EXPECT_FALSE(area.overlaps(disc)) << center.x << ", " << center.y << " at " << distance;
        }
}

TEST_F(menu_pages, map_tooltips_are_whole_and_leave_their_marker_visible)
{
    const mm_ui_draw_context& ui = application.menus->ui->context;
    const float aspect = ui.platform.aspect_ratio;
    const mm_vec2 half = {0.35f, 0.25f};
    const float counters = 1 - 0.05f - ui_size::button; // the lower edge of those at the top
    for (const mm_vec2 point : {mm_vec2{0, 0}, {0, 0.9f}, {0, 0.4f}, {aspect, 0.99f}, {aspect, 0.6f}, {-aspect, -1}})
    {
        const mm_vec2 center = place_map_tooltip(ui, point, half * 2);
        EXPECT_LE(std::abs(center.x) + half.x, aspect + 1e-4f);
        EXPECT_GE(center.y - half.y, -1);
        EXPECT_LE(center.y + half.y, counters);
        EXPECT_GT(std::abs(center.y - point.y), half.y);
    }
}

using menu_page_sheets_slow = drawn_widgets;

TEST_F(menu_page_sheets_slow, main_menu_changes_the_language)
{
    const scoped_user_folder user_folder;
    mm_file_system& files = platform.file_system;
    fill_localization_table(files);
    get_input_action_table().read_display_texts();
    ASSERT_TRUE(files.write_user_text_file("languages/french.tsv", "555\tRetour\n99999\tignored\nno id\n"));
    ASSERT_TRUE(files.write_user_text_file("saves/Harbor/scene.xml", "x"));
    auto& view = page->add_child(ui, std::make_unique<c_ui_main_menu_settings_view>(files, 1, 2, true));
    view.set_open(true, true);
    for (uint32_t tab = 0; tab < view.tab_count; ++tab)
    {
        view.tab_bar->select(tab);
        wait(40);
        capture().save("settings_" + std::to_string(tab));
    }
    ASSERT_EQ(view.language_buttons.size(), 2u);
    for (const auto& [index, expected] : {std::pair(1u, "Retour"), {0u, "Back"}})
    {
        click(*view.language_buttons[index]);
        wait(40);
        click(*view.confirm_button);
        wait(40);
        EXPECT_EQ(get_localized_text(e_text::back), expected);
    }

    view.set_open(false, true);
    auto& saves = page->add_child(ui, std::make_unique<c_ui_main_menu_load_game_view>(files, 1, 2, 3));
    saves.refresh(ui);
    saves.set_open(true, true);
    wait(40);
    capture().save("load_game");
}
