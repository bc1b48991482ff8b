#include "editor/mission/mission_editor_state.h"

#include "editor/editor_window.h"
#include "editor/microcontroller/script_panel.h"
#include "editor/mission/mission_editor_world.h"
#include "editor/panels/mission/mission_editor_panel.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "render/base/immediate_drawing.h"
#include "scene/events/logic_to_game_events.h"
#include "ui/screens/screen_parts.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/controls/ui_element_editbox.h"

namespace
{
using mode = e_mission_editor_mode;

struct mission_editor : editor_world
{
    mission_editor()
    {
        scene.tech_tree->load_definitions(files);
        fill_localization_table(files);
        editor.initialise(platform, manager, application_data, scene, logic_to_game);
    }
    ~mission_editor() override { editor.unload(platform, application_data); }

    void enter()
    {
        editor.enter(context);
        tick();
    }
    void tick(int count = 1)
    {
        for (int i = 0; i < count; ++i)
        {
            editor.main_thread_update(context);
            editor.update(context, logic_to_game);
            editor.ui->update(editor.ui->context); // the state's own updates follow the clock
        }
    }
    void move_to(mm_vec2 position)
    {
        editor.on_mouse_move(context, {.position = position}, position.x - pointer.x, position.y - pointer.y, 0);
        pointer = position;
    }
    void click(mm_vec2 position)
    {
        move_to(position);
        for (const int32_t action : {press_action, 0})
            editor.on_mouse_button(context, {.position = position}, 0, action);
        tick();
    }
    void click_action(uint32_t action)
    {
        tick(45); // the pages fade
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(*editor.ui))
            if (button->click_action == action)
                return click(get_pointer_over(*editor.ui, *button));
        ADD_FAILURE() << "No control for action " << action;
    }
    void key(int32_t code)
    {
        for (const int32_t action : {press_action, 0})
            editor.on_key(context, code, action);
        tick();
    }
    void type(const char* text)
    {
        for (; *text; ++text)
            editor.on_char_input(context, static_cast<uint8_t>(*text));
        tick();
    }
    void open_new_location()
    {
        enter();
        click_action(mission_action_add_location);
        click_action(mission_action_confirm_location);
        click_action(mission_action_edit_location);
        tick(60); // the camera settles
    }
    size_t count() { return editor.document->get_location()->components.size(); }

    c_game_state_mission_editor editor{deferred};
    mm_vec2 pointer;
};
using mission_editor_slow = mission_editor;
} // namespace

TEST_F(mission_editor, camera_stays_upright)
{
    open_new_location();
    for (const float y : {0.9f, -0.9f})
    {
        move_to({0, -y});
        editor.on_mouse_button(context, {.position = pointer}, 1, press_action);
        for (int i = 0; i < 3; ++i)
            editor.on_mouse_move(context, {.position = pointer}, 0, y, 0);
        editor.on_mouse_button(context, {.position = pointer}, 1, 0);
        tick(60);
        EXPECT_GT(editor.camera.up.y, -1e-6f);
        EXPECT_NEAR(std::abs(editor.camera.forward.y), 1, 1e-4f);
    }
}

TEST_F(mission_editor, overview_scrolls_to_an_added_location)
{
    enter();
    for (int i = 0; i < 15; ++i)
        editor.document->add_location({.name = "Harbor"});
    click_action(mission_action_add_location);
    click_action(mission_action_confirm_location);
    tick(60);
    const c_ui_element_button* last = nullptr;
    for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(*editor.ui))
        if (button->click_action == mission_action_edit_location)
            last = button;
    ASSERT_TRUE(last);
    click(get_pointer_over(*editor.ui, *last));
    ASSERT_TRUE(editor.document->get_location());
    EXPECT_EQ(editor.document->get_location()->id, editor.document->addon.locations.back().id);
}

TEST_F(mission_editor, places_selects_and_deletes_components_with_the_mouse)
{
    open_new_location();
    EXPECT_EQ(editor.mode, mode::browse);
    click_action(mission_action_first_type + 1); // an object
    click({0, 0});
    EXPECT_EQ(editor.mode, mode::browse);
    ASSERT_EQ(count(), 1u);
    click({0, 0});
    EXPECT_EQ(editor.mode, mode::component);
    EXPECT_EQ(editor.selected, editor.document->get_location()->components[0].id);
    key(key_escape); // closes its properties
    EXPECT_EQ(editor.mode, mode::browse);
    EXPECT_EQ(editor.selected, 0u);
    click({0, 0});
    click_action(mission_action_rotate_gizmo); // A clicked button keeps the focus, but no keys.
    key(key_delete);
    EXPECT_EQ(editor.mode, mode::browse);
    EXPECT_EQ(count(), 0u);

    click_action(mission_action_first_type + 1);
    EXPECT_EQ(editor.mode, mode::place);
    key(key_escape); // puts it back
    EXPECT_EQ(editor.mode, mode::browse);

    editor.on_key(context, key_left_shift, press_action);
    click_action(mission_action_first_type); // zones, several
    click({0, 0});
    click({0.2f, 0});
    EXPECT_EQ(editor.mode, mode::place);
    editor.on_key(context, key_left_shift, 0);
    click({0.4f, 0});
    EXPECT_EQ(editor.mode, mode::browse);
    EXPECT_EQ(count(), 3u);
}

TEST_F(mission_editor, scaling_a_zone_also_sets_its_radius_and_escape_takes_it_back)
{
    open_new_location();
    click_action(mission_action_first_type);
    click({0, 0});
    ASSERT_EQ(count(), 1u);
    const c_addon_component& zone = editor.document->get_location()->components[0];
    const mm_vec3d center = vec3d_init_from_vec3(zone.spawn_transform.columns[3].xyz);
    const auto get_point = [&](double x)
    {
        const mm_vec2 point = editor.camera.project_to_screen(center + mm_vec3d{x, 0, 0});
        return mm_vec2{point.x, -point.y};
    };
    click(get_point(0));
    ASSERT_EQ(editor.mode, mode::component);
    click_action(mission_action_scale_gizmo);
    const float radius = zone.zone_radius;
    const mm_aabb bounds = zone.spawn_bounds;
    move_to(get_point(zone.spawn_bounds.max.x - 1));
    editor.on_mouse_button(context, {.position = pointer}, 0, press_action);
    move_to(get_point(zone.spawn_bounds.max.x + 20));
    const float scaled = zone.zone_radius;
    EXPECT_GT(scaled, 20);
    key(key_escape);
    EXPECT_EQ(zone.zone_radius, radius);
    EXPECT_TRUE(zone.spawn_bounds.max == bounds.max);
    move_to(get_point(bounds.max.x + 10));
    editor.on_mouse_button(context, {.position = pointer}, 0, 0);
    EXPECT_EQ(zone.zone_radius, radius);
    ASSERT_EQ(editor.mode, mode::component) << "it is still selected";

    move_to(get_point(zone.spawn_bounds.max.x - 1));
    editor.on_mouse_button(context, {.position = pointer}, 0, press_action);
    move_to(get_point(zone.spawn_bounds.max.x + 20));
    editor.on_mouse_button(context, {.position = pointer}, 0, 0);
    EXPECT_GT(zone.zone_radius, 20);
    EXPECT_NEAR(zone.zone_radius, zone.spawn_bounds.max.x, 0.001);
}

TEST_F(mission_editor, saves_a_vehicle_and_a_script_and_asks_before_it_discards_changes)
{
    open_new_location();
    click_action(mission_action_first_type + 3);
    EXPECT_EQ(editor.mode, mode::choose_vehicle);
    click_action(mission_action_choose_vehicle_file);
    click({0, 0});
    ASSERT_EQ(count(), 1u);
    EXPECT_GT(editor.document->get_location()->components[0].spawn_bounds.max.x, 0.5);

    click_action(mission_action_back);
    click_action(mission_action_open_script);
    EXPECT_EQ(editor.mode, mode::script);
    click_action(mission_action_back);
    EXPECT_EQ(editor.document->addon.script_source.length(), 597u);
    click_action(mission_action_leave);
    EXPECT_EQ(editor.mode, mode::confirm_discard);
    click_action(mission_action_back);

    click_action(mission_action_open_save);
    click_action(mission_action_open_save_name);
    type("regatta");
    click_action(mission_action_save_as);
    EXPECT_EQ(editor.mode, mode::overview);
    for (const char* const file : {"playlist.xml", "script.lua", "vehicle_1.xml"})
        EXPECT_TRUE(files.user_file_exists(mm_string("data/missions/regatta/") + file)) << file;
    states.requested_index = e_game_state::mission_editor;
    click_action(mission_action_leave);
    EXPECT_EQ(states.requested_index, e_game_state::simulation);
}

TEST_F(mission_editor, asks_before_another_addon_replaces_unsaved_changes)
{
    c_addon_document other(files);
    other.clear();
    ASSERT_TRUE(other.save("other"));
    open_new_location();
    click_action(mission_action_back);
    click_action(mission_action_open_load);
    click_action(mission_action_load);
    EXPECT_EQ(editor.mode, mode::confirm_discard);
    click_action(mission_action_back);
    EXPECT_EQ(editor.document->addon.locations.size(), 1u);
    click_action(mission_action_load);
    click_action(mission_action_confirm_leave);
    EXPECT_EQ(editor.mode, mode::overview);
    EXPECT_TRUE(editor.document->addon.locations.empty() && editor.document->addon.name == "other");
    click_action(mission_action_open_save);
    click_action(mission_action_open_save_name);
    EXPECT_EQ(editor.panel->name_box->get_text(), "other");
}

TEST_F(mission_editor, names_the_error_of_a_script_as_soon_as_it_opens)
{
    enter();
    const auto shows_error = [&]
    {
        editor.set_mode(mode::script);
        tick(45);
        const std::vector<c_ui_element_text*> texts = find_visible<c_ui_element_text>(*editor.ui);
        editor.set_mode(mode::overview);
        return std::ranges::any_of(texts, [](const auto* text) { return text->text.view().starts_with("line:2:"); });
    };
    EXPECT_FALSE(shows_error());
    editor.document->addon.script_source = "x = 1\nx =";
    EXPECT_TRUE(shows_error());
}

TEST_F(mission_editor, keeps_unsaved_work_when_the_session_ends)
{
    c_addon_document earlier(files);
    earlier.clear();
    ASSERT_TRUE(earlier.save("autosave")); // The player may have gone on with it.
    open_new_location();
    click_action(mission_action_first_type);
    click({0, 0});
    click_action(mission_action_back);
    click_action(mission_action_open_script);
    editor.panel->script_panel->open_script(editor.ui->context, "x = 1");
    editor.unload(platform, application_data);
    c_addon_document kept(files);
    ASSERT_TRUE(kept.load("data/missions/autosave 2", mm_file_root::user));
    EXPECT_EQ(kept.addon.script_source, "x = 1");
    ASSERT_EQ(kept.addon.locations.size(), 1u);
    EXPECT_EQ(kept.addon.locations[0].components.size(), 1u);
}

TEST_F(mission_editor, keeps_one_copy_of_unsaved_work_until_it_is_saved)
{
    const auto read_script = [&](const char* name)
    {
        c_addon_document kept(files);
        return kept.load(mm_string("data/missions/") + name, mm_file_root::user) ? kept.addon.script_source : "none";
    };
    enter();
    click_action(mission_action_open_script);
    for (const char* const text : {"x = 1", "x = 2"})
    {
        editor.panel->script_panel->open_script(editor.ui->context, text);
        tick(3700);
        EXPECT_EQ(read_script("autosave"), text);
        EXPECT_EQ(read_script("autosave 2"), "none");
    }
    EXPECT_EQ(editor.document->get_saved_name(), "");
    click_action(mission_action_back);
    ASSERT_TRUE(editor.document->save("mine"));
    tick(1);
    EXPECT_EQ(read_script("autosave"), "none");
    EXPECT_EQ(read_script("mine"), "x = 2");
}

TEST_F(mission_editor, sorting_files_keeps_the_page_open)
{
    open_new_location();
    for (const mode page : {mode::choose_vehicle, mode::load, mode::save})
    {
        editor.set_mode(page);
        tick(45);
        const std::vector<c_ui_element_point_button*> buttons = find_visible<c_ui_element_point_button>(*editor.ui);
        ASSERT_GE(buttons.size(), 3u) << "two orders and a way back";
        for (const c_ui_element_point_button* const button : buttons)
            if (button->click_action != mission_action_back)
                click(get_pointer_over(*editor.ui, *button));
        EXPECT_EQ(editor.mode, page);
    }
}

TEST_F(mission_editor, takes_the_vehicle_from_the_list_that_was_clicked_last)
{
    const mm_string own = "data/vehicles/own.xml";
    mm_string own_text;
    ASSERT_FALSE(files.read_text_file(mm_file_root::rom, "data/vehicles/speedboat.xml", own_text));
    own_text += "<!-- own -->";
    ASSERT_TRUE(files.write_user_text_file(own, own_text));
    open_new_location();
    for (const bool is_own : {true, false})
    {
        click_action(mission_action_first_type + 3);
        editor.panel->vehicle_tabs->select(is_own ? 0 : 1);
        tick(45);
        c_ui_file_browser& browser = *editor.panel->vehicle_browsers[is_own ? 0 : 1];
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(browser))
            if (button->click_action == mission_action_choose_vehicle_file)
            {
                click(get_pointer_over(*editor.ui, *button));
                break;
            }
        ASSERT_EQ(editor.mode, mode::place);
        click({0, 0});
        mm_string text;
        const c_addon_component& added = editor.document->get_location()->components.back();
        ASSERT_TRUE(files.read_user_text_file(added.vehicle_file_name, text));
        EXPECT_EQ(text == own_text, is_own);
    }
}

TEST_F(mission_editor, leaving_without_saving_goes_back_to_the_saved_addon)
{
    enter();
    editor.document->add_location({.name = "Harbor"});
    ASSERT_TRUE(editor.document->save("trip"));
    editor.panel->show_locations(editor.ui->context);
    click_action(mission_action_request_delete_location);
    tick();
    EXPECT_TRUE(shows<c_ui_element_text>(*editor.ui, "\n\nHarbor"));
    click_action(mission_action_delete_location);
    click_action(mission_action_leave);
    click_action(mission_action_confirm_leave);
    enter();
    EXPECT_EQ(editor.document->addon.locations.size(), 1u);
    EXPECT_FALSE(editor.document->is_changed);
}

TEST_F(mission_editor, an_addon_outlives_the_folder_that_the_player_deletes)
{
    open_new_location();
    const uint32_t id = editor.document->add_component(e_addon_component_type::vehicle, {})->id;
    ASSERT_TRUE(editor.document->set_vehicle(*editor.document->find(id), "data/vehicles/car.xml", mm_file_root::rom));
    ASSERT_TRUE(editor.document->save("old"));
    files.delete_user_path("data/missions_working", /*recursive*/ true);
    ASSERT_TRUE(editor.document->load("data/missions/old", mm_file_root::user));
    editor.set_mode(mode::save);
    click_action(mission_action_request_delete_addon);
    tick();
    EXPECT_TRUE(shows<c_ui_element_text>(*editor.ui, "\n\nold\n"));
    click_action(mission_action_delete_addon);
    EXPECT_FALSE(files.user_file_exists("data/missions/old/playlist.xml"));
    EXPECT_TRUE(editor.document->is_changed && editor.document->get_saved_name().empty());
    EXPECT_TRUE(editor.document->save("new"));
}

TEST_F(mission_editor, refuses_a_vehicle_that_it_cannot_read)
{
    ASSERT_TRUE(files.write_user_text_file("data/vehicles/broken.xml", "<vehicle><broken"));
    open_new_location();
    click_action(mission_action_first_type + 3);
    click_action(mission_action_choose_vehicle_file);
    EXPECT_EQ(editor.mode, mode::message);
    editor.return_to_previous_mode();
    EXPECT_EQ(editor.mode, mode::browse);
    EXPECT_EQ(count(), 0u);
}

TEST_F(mission_editor, replaces_the_vehicle_of_a_component_where_it_stands)
{
    open_new_location();
    const uint32_t id = editor.document->add_component(e_addon_component_type::vehicle, {5, 2, 0})->id;
    c_addon_component& component = *editor.document->find(id);
    ASSERT_TRUE(editor.document->set_vehicle(component, "data/vehicles/speedboat.xml", mm_file_root::rom));
    editor.set_mode(mode::component);
    editor.select_component(id);
    const mm_aabb before = component.spawn_bounds;
    click_action(mission_action_change_vehicle);
    click_action(mission_action_choose_vehicle_file);
    EXPECT_EQ(editor.mode, mode::component);
    EXPECT_EQ(editor.selected, id);
    const mm_aabb& after = component.spawn_bounds;
    EXPECT_NE(after.max.z, before.max.z);
    const mm_vec3& position = component.spawn_transform.columns[3].xyz;
    EXPECT_NEAR(position.y - (after.max.y - after.min.y) / 2, 2, 1e-4);
    EXPECT_EQ(position.x, 5);

    click_action(mission_action_change_vehicle);
    click_action(mission_action_back);
    EXPECT_EQ(editor.mode, mode::component);
}

TEST_F(mission_editor, shows_the_vehicles_of_the_addon_that_was_loaded_last)
{
    enter();
    std::vector<double> lengths;
    for (const char* const name : {"speedboat", "car"})
    {
        c_addon_document other(files);
        other.clear();
        other.location_id = other.add_location({.name = "Harbor"}).id;
        c_addon_component& vehicle = *other.add_component(e_addon_component_type::vehicle, {});
        ASSERT_EQ(vehicle.id, 1u);
        ASSERT_TRUE(other.set_vehicle(vehicle, mm_string("data/vehicles/") + name + ".xml", mm_file_root::rom));
        ASSERT_TRUE(other.save(name));
        files.delete_user_path("data/missions_working", /*recursive*/ true); // so that the next one has the same id

        ASSERT_TRUE(editor.document->load(mm_string("data/missions/") + name, mm_file_root::user));
        editor.panel->show_locations(editor.ui->context);
        click_action(mission_action_edit_location);
        const std::optional<mm_aabb> bounds = editor.world->get_vehicle_bounds(1);
        ASSERT_TRUE(bounds);
        lengths.push_back(bounds->max.z - bounds->min.z);
        click_action(mission_action_back);
    }
    EXPECT_NE(lengths[0], lengths[1]);
}

TEST_F(mission_editor, offers_only_tiles_and_says_where_a_test_takes_place)
{
    spawn_local_character();
    open_new_location();
    for (const mm_string& name : editor.panel->tile_names)
        EXPECT_EQ(name.view().find("_instances"), std::string_view::npos) << name.c_str();
    click_action(mission_action_first_type);
    click({0, 0});
    click_action(mission_action_request_test);
    click_action(mission_action_test);
    std::unique_ptr<c_event_logic_to_game> event;
    while (logic_to_game.pop(event))
        continue;
    const auto* const note = event ? event->get_if<c_event_logic_to_game_notification>() : nullptr;
    ASSERT_TRUE(note);
    EXPECT_NE(note->text.view().find(" km "), std::string_view::npos) << note->text.c_str();
}

TEST_F(mission_editor, a_test_never_replaces_another_addon_unasked)
{
    const auto read_playlist = [&](const char* name)
    {
        mm_string text;
        EXPECT_TRUE(files.read_user_text_file(mm_string("data/missions/") + name + "/playlist.xml", text)) << name;
        return text;
    };
    c_addon_document other(files);
    other.clear();
    other.add_location({.name = "Earlier"});
    ASSERT_TRUE(other.save("Unnamed Addon"));
    const mm_string earlier = read_playlist("Unnamed Addon");
    const auto test = [&]
    {
        click_action(mission_action_request_test);
        click_action(mission_action_test);
    };

    open_new_location();
    test();
    EXPECT_EQ(editor.mode, mode::confirm_overwrite);
    click_action(mission_action_back);
    EXPECT_EQ(editor.mode, mode::save);
    EXPECT_EQ(read_playlist("Unnamed Addon"), earlier);

    // A copied folder still has the original's name in its playlist.
    ASSERT_TRUE(files.copy_directory_tree("data/missions/Unnamed Addon", "data/missions/copy", mm_file_root::user));
    ASSERT_TRUE(editor.document->load("data/missions/copy", mm_file_root::user));
    editor.set_mode(mode::overview);
    editor.document->addon.locations[0].name = "Later";
    editor.panel->show_locations(editor.ui->context);
    click_action(mission_action_edit_location);
    test();
    EXPECT_EQ(read_playlist("Unnamed Addon"), earlier);
    EXPECT_NE(read_playlist("copy").view().find("Later"), std::string_view::npos);

    // Once confirmed, the test goes on. It replaces the addon that the list showed, whatever the case of its name.
    editor.document->clear();
    editor.document->addon.name = "unnamed ADDON";
    editor.document->add_location({.name = "Confirmed"});
    editor.set_mode(mode::overview);
    editor.panel->show_locations(editor.ui->context);
    click_action(mission_action_edit_location);
    test();
    ASSERT_EQ(editor.mode, mode::confirm_overwrite);
    EXPECT_TRUE(shows<c_ui_element_text>(*editor.ui, "\n\nUnnamed Addon\n"));
    click_action(mission_action_overwrite);
    EXPECT_NE(editor.mode, mode::confirm_overwrite);
    EXPECT_NE(read_playlist("Unnamed Addon").view().find("Confirmed"), std::string_view::npos);
}

TEST_F(mission_editor, modes_return_where_their_table_says)
{
    enter();
    editor.set_mode(mode::save);
    editor.set_mode(mode::confirm_overwrite);
    editor.return_to_previous_mode();
    EXPECT_EQ(editor.mode, mode::save);
    editor.return_to_previous_mode();
    EXPECT_EQ(editor.mode, mode::overview);

    editor.set_mode(mode::confirm_test);
    editor.set_mode(mode::test_errors);
    editor.return_to_previous_mode();
    editor.return_to_previous_mode();
    EXPECT_EQ(editor.mode, mode::overview);

    editor.set_mode(mode::browse);
    editor.set_mode(mode::component);
    editor.set_mode(mode::pick_parent);
    editor.return_to_previous_mode();
    EXPECT_EQ(editor.mode, mode::component);
    editor.return_to_previous_mode();
    EXPECT_EQ(editor.mode, mode::browse) << "and not back to the picking";
}

TEST_F(mission_editor_slow, draws_a_location_on_an_island)
{
    editor_window window(*this, 1280, 720);
    mm_immediate_drawing line_drawing(manager);
    platform.line_drawing = &line_drawing;
    enter();
    const auto picture = [&](const std::string& name)
    {
        tick(60);
        window.capture(editor, "mission_editor_" + name);
    };
    editor.document->addon.name = "Regatta";
    picture("overview");
    click_action(mission_action_add_location);
    editor.panel->chosen_tile = static_cast<uint32_t>(
        std::ranges::find(editor.panel->tile_names, "data/tiles/island12.xml") - editor.panel->tile_names.begin());
    picture("location");
    click_action(mission_action_confirm_location);
    click_action(mission_action_edit_location);
    tick(60);
    const std::pair<e_addon_component_type, mm_vec2> placements[] = {{e_addon_component_type::zone, {-0.3f, 0}},
                                                                     {e_addon_component_type::object, {-0.1f, -0.1f}},
                                                                     {e_addon_component_type::character, {0, 0.1f}},
                                                                     {e_addon_component_type::fire, {0.2f, 0.2f}},
                                                                     {e_addon_component_type::vehicle, {0.3f, -0.1f}}};
    for (const auto& [type, position] : placements)
    {
        click_action(mission_action_first_type + static_cast<uint32_t>(type));
        if (type == e_addon_component_type::vehicle)
        {
            picture("vehicles");
            click_action(mission_action_choose_vehicle_file);
        }
        click(position);
    }
    picture("browse");
    click({0.3f, -0.1f});
    picture("component");
    constexpr int32_t key_f = 27;
    key(key_f);
    editor.on_mouse_move(context, {.position = pointer}, 0, 0, 30);
    picture("close");
    editor.on_mouse_move(context, {.position = pointer}, 0, 0, -1);
    click_action(mission_action_back);
    click_action(mission_action_first_type + static_cast<uint32_t>(e_addon_component_type::vehicle));
    click_action(mission_action_choose_vehicle_file);
    move_to({-0.2f, 0});
    picture("placing");
    editor.set_mode(mode::script);
    picture("script");
}
