#include "editor/vehicle/vehicle_editor.h"
#include "editor/vehicle/vehicle_editor_state.h"
#include "editor/vehicle/view/vehicle_editor_view.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/input/pointer_event.h"
#include "platform/text/localization.h"
#include "render/base/ui/interface_fonts.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "render/scene/renderer.h"
#include "scene/sky_state.h"
#include "support/off_screen.h"
#include "support/process_state.h"
#include "support/vehicle_rig.h"
#include "vehicle/framework/definition/definition_library.h"

namespace
{
using action = e_editor_action;
constexpr mm_vec3d bench_position = {300, 20, -200};

// A boat with a deck house, some machinery and links, on a workbench of 8 m.
vehicle_design make_boat()
{
    return vehicle_design()
        .shell({-3, 0, -6}, {3, 3, 6})
        .add("seat_helm", {0, 4, -2})
        .add("battery_small", {-2, 4, 3})
        .add("motor_small", {2, 4, 3})
        .add("button_toggle", {0, 4, 2})
        .link({-2, 4, 3}, {2, 4, 3}, e_logic_node_type::electric)
        .add("gate_not", {0, 4, 3})
        .link({0, 4, 2}, {0, 4, 3}, e_logic_node_type::on_off)
        .add("propeller", {-2, 4, 0})
        .next_body()
        .fill({-2, 4, 5}, {2, 5, 5});
}

struct vehicle_editor_picture_slow : testing::Test
{
    vehicle_editor_picture_slow()
    {
        fill_localization_table(platform.file_system);
        load_interface_fonts(platform.file_system, manager, application_data);
        renderer.initialise(platform, application_data, manager, {.shadow_resolution = e_graphics_quality::low});
        rig.scene.create_resources(rig.files, deferred);
        render_resources.load(rig.files, deferred);
        rig.scene.sky_state->sample_keyframes(0.5f, {}, 0);
        rig.scene.sky_state->update_sun_and_moon(0.5f);
        states.current_index = states.requested_index = e_game_state::vehicle_editor;
        state.initialise(platform, manager, application_data, rig.scene, logic_to_game);
        state.editor->document.edit_grid = {"bench", {}, {8, 8, 8}};
        mat4d_get_translation(state.editor->document.edit_grid.transform) = bench_position;
        enter(make_boat());
    }
    ~vehicle_editor_picture_slow() override { state.unload(platform, application_data); }

    void enter(const vehicle_design& design)
    {
        const std::string text = design.to_xml();
        states.edit_request.design = mm_buffer(text.data(), text.size());
        state.enter(context);
        state.on_key(context, 13, 1); // "1" chooses the block
    }
    void point_at(const mm_vec3i& voxel, double height = 0.12)
    {
        point_at_position(editing::to_meters(voxel) + mm_vec3d{0, height, 0});
    }
    void point_at_position(const mm_vec3d& position) // in the vehicle
    {
        const mm_vec2 point =
            state.editor->camera.camera.project_to_screen(state.editor->document.vehicle->transform * position);
        pointer.position = {point.x, -point.y};
        state.on_mouse_move(context, pointer, 0.1f, 0, 0);
        for (int tick = 0; tick < 15; ++tick) // the ghost eases to its place
            state.update(context, logic_to_game);
    }
    void press(bool is_press = true) { state.on_mouse_button(context, pointer, 0, is_press); }
    void choose(action id) { state.handle_ui_action(context, static_cast<uint32_t>(id)); }
    test_image capture(const char* name)
    {
        state.update(context, logic_to_game);
        const c_frame_output frame = {renderer, render_resources, screen.target, 0, [] {}};
        state.render(context, frame); // requests the resources
        while (manager.process_pending(platform.file_system))
            continue;
        const test_image image = screen.capture([&] { state.render(context, frame); });
        image.save(std::string("vehicle_editor_") + name);
        return image;
    }

    test_folder folder;
    const scoped_process_state process{e_test_role::hosting_player, &folder};
    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{std::make_shared<mm_network_api>(), connect_target, nullptr};
    mm_resource_manager manager;
    c_resource_manager_deferred deferred, state_resources;
    c_render_resource_set render_resources;
    vehicle_rig rig;
    off_screen screen = {platform, manager, 1280, 720};
    c_renderer renderer;
    c_game_state_indices states;
    c_game_to_logic_queue game_to_logic;
    c_logic_to_game_queue logic_to_game;
    c_game_state_context context = {platform, application_data, states, game_to_logic};
    c_game_state_vehicle_editor state{state_resources, render_resources};
    mm_pointer_event pointer;
};
} // namespace

TEST_F(vehicle_editor_picture_slow, each_tool_has_its_own_picture)
{
    std::vector<test_image> images;
    for (const auto& [tool, name] : {std::pair(e_editor_tool::place, "place"),
                                     {e_editor_tool::erase, "erase"},
                                     {e_editor_tool::select, "select"},
                                     {e_editor_tool::logic, "logic"},
                                     {e_editor_tool::merge, "merge"},
                                     {e_editor_tool::move, "move"},
                                     {e_editor_tool::selection_grid, "grid"},
                                     {e_editor_tool::paint, "paint"}})
    {
        state.editor->set_tool(tool);
        point_at({0, 3, 6});
        images.push_back(capture(name));
        for (size_t i = 0; i + 1 < images.size(); ++i)
            EXPECT_FALSE(images[i] == images.back()) << name;
    }
}

// Returns the number of pixels in which red prevails.
static int32_t count_red(const test_image& image)
{
    return static_cast<int32_t>(std::ranges::count_if(image.pixels, [](mm_color8 pixel)
                                                      { return pixel.r > pixel.g + 80 && pixel.r > pixel.b + 80; }));
}

TEST_F(vehicle_editor_picture_slow, edits_show_before_and_after_they_are_made)
{
    c_vehicle_editor& editor = *state.editor;
    const int32_t plain = count_red(capture("plain"));
    editor.paint.color = {220, 60, 40, 255};
    point_at({2, 3, -1});
    press();
    point_at({2, 3, 1});
    EXPECT_GT(count_red(capture("drag")), plain + 500);
    press(false);
    point_at({0, 3, 6});
    const int32_t built = count_red(capture("built"));
    EXPECT_GT(built, plain + 500);

    choose(action(static_cast<uint32_t>(action::first_section) + 3)); // hides the side towards the camera
    choose(action::toggle_section_widget);
    const test_image cut = capture("section");
    EXPECT_GT(std::ranges::count_if(cut.pixels, [](mm_color8 pixel) { return pixel.r + pixel.g + pixel.b < 90; }),
              2000);
    choose(action::first_section);

    editor.set_tool(e_editor_tool::logic);
    point_at({0, 4, 2}, 0);
    press();
    point_at({2, 4, 1}, 0);
    capture("link_drag");
    press(false);

    editor.set_tool(e_editor_tool::selection_grid);
    editor.grid.box = {{-0.75, 1, -0.5}, {0.75, 1.5, 1.25}};
    editor.grid.update_cells();
    choose(action::grid_resize);
    capture("grid_resize");
    choose(action::grid_copy);
    mat4d_get_translation(editor.grid.content_transform) = {0, 1, 0};
    editor.grid.update_open_face_markers();
    const int32_t moved = count_red(capture("grid_content")); // nothing is in the way above
    mat4d_get_translation(editor.grid.content_transform) = {};
    editor.grid.update_open_face_markers();
    int32_t captures = 0;
    while (count_red(capture("grid_overlap")) <= moved + 2000) // The marks pulse, and are red half of the time.
        ASSERT_LT(++captures, 100);
}

// Only the marks of forbidden places pulse, so they differ from parts painted in any color.
TEST_F(vehicle_editor_picture_slow, only_forbidden_places_pulse)
{
    c_vehicle_editor& editor = *state.editor;
    enter(vehicle_design().fill({-3, 0, 0}, {3, 0, 0}).add("01_block", {-2, 1, 0}));
    const auto pulses = [&]
    {
        c_draw_list_set sets[2];
        c_overlay_list red, white;
        state.view->build_scene_draw_list(0, sets[0], red);
        state.view->build_scene_draw_list(262, sets[1], white);
        return !std::ranges::equal(red.items, white.items, {}, &c_overlay_item::color, &c_overlay_item::color);
    };
    const auto place = [&](std::initializer_list<mm_vec3i> voxels)
    {
        editor.placement.ghost_entries.clear();
        for (const mm_vec3i& voxel : voxels)
            editor.placement.ghost_entries.push_back(
                {{voxel, editor.document.vehicle->bodies[0]->unique_id}, editor.placement.definition});
        return pulses();
    };
    EXPECT_FALSE(place({{2, 1, 0}}));
    EXPECT_TRUE(place({{-2, 1, 0}}));
    EXPECT_TRUE(place({{2, 100, 0}})); // outside the workbench
    EXPECT_FALSE(place({{1, 1, 0}, {2, 1, 0}}));
    EXPECT_TRUE(place({{-1, 1, 0}, {-2, 1, 0}}));
    editor.set_symmetry(1);
    EXPECT_FALSE(place({{1, 1, 0}}));
    EXPECT_TRUE(place({{2, 1, 0}})); // its mirror image is blocked
    editor.set_symmetry(0);

    editor.set_tool(e_editor_tool::selection_grid);
    editor.grid.fit_to(*editor.document.vehicle->find_component_at_voxel({-2, 1, 0}), false);
    choose(action::grid_copy);
    for (const double height : {0, 1})
    {
        mat4d_get_translation(editor.grid.content_transform) = {0, height, 0};
        editor.grid.update_open_face_markers();
        EXPECT_EQ(pulses(), height == 0);
    }
}

TEST_F(vehicle_editor_picture_slow, arrows_at_open_ports_cover_the_rotation_labels)
{
    enter(vehicle_design().add("fluid_pump", {}));
    state.editor->placement.choose_definition(*rig.scene.tech_tree->find_definition("trans_angle"));
    point_at({});
    for (const bool is_on : {true, false})
    {
        state.editor->document.options.toggles[show_direction_arrows] = is_on;
        c_draw_list_set set;
        c_overlay_list overlays;
        state.view->build_scene_draw_list(0, set, overlays);
        ASSERT_FALSE(overlays.items.empty());
        EXPECT_EQ(overlays.items.back().mesh, is_on ? mesh_move_arrow : mesh_rotation_marker);
    }
    state.editor->document.options.toggles[show_direction_arrows] = true;
    capture("elbow");
}

TEST_F(vehicle_editor_picture_slow, instrument_panel_shows_its_needles_before_it_is_placed)
{
    enter(vehicle_design().add("01_block", {}));
    state.editor->document.options.toggles[show_rotation_labels] = false; // One of them is red.
    state.editor->camera.target.distance = -2;
    point_at({}); // while the camera moves
    const int32_t plain = count_red(capture("block"));
    state.editor->placement.choose_definition(*rig.scene.tech_tree->find_definition("instrument_panel"));
    point_at({});
    EXPECT_GT(count_red(capture("instrument_panel")), plain + 50);
}

TEST_F(vehicle_editor_picture_slow, mouse_moves_the_symmetry_plane_and_edits_nothing)
{
    const c_vehicle_editor& editor = *state.editor;
    const size_t count = editing::list_components(*editor.document.vehicle).size();
    choose(action(static_cast<uint32_t>(action::first_symmetry) + 1));
    choose(action::toggle_symmetry_widget);
    point_at_position({0.7, 0, 0}); // on the arrow along the x axis
    capture("symmetry");
    press();
    point_at_position({1.2, 0, 0});
    press(false);
    EXPECT_EQ(editor.document.symmetry.get_voxel(), (mm_vec3i{2, 0, 0}));
    EXPECT_EQ(editing::list_components(*editor.document.vehicle).size(), count);
}

TEST_F(vehicle_editor_picture_slow, vehicle_taken_from_the_world_on_the_first_visit_gets_its_own_picture)
{
    const mm_string picture = "data/vehicles/tmp/autosave.png";
    ASSERT_TRUE(platform.file_system.write_user_text_file(picture, "of an earlier session's vehicle"));
    enter(make_boat());
    EXPECT_FALSE(platform.file_system.user_file_exists(picture));
    capture("first_frame");
    EXPECT_TRUE(platform.file_system.user_file_exists(picture));
}

TEST_F(vehicle_editor_picture_slow, saved_vehicle_has_a_picture)
{
    state.editor->paint.color = {220, 60, 40, 255};
    point_at({2, 3, 0});
    press(), press(false);
    capture("before_saving");
    state.editor->file_name = "boat";
    state.editor->handle_action(action::save_as);
    mm_buffer pixels;
    uint32_t width = 0, height = 0;
    ASSERT_TRUE(
        platform.file_system.load_png_image("data/vehicles/boat.png", pixels, width, height, mm_file_root::user));
    EXPECT_EQ(width, 512u);
    test_image picture = {512, 512, std::vector<mm_color8>(size_t{512} * 512)};
    ASSERT_EQ(pixels.size, picture.pixels.size() * sizeof(mm_color8));
    std::memcpy(picture.pixels.data(), pixels.data, pixels.size);
    picture.save("vehicle_editor_thumbnail");
    EXPECT_EQ(picture.at(0, 0), (mm_color8{16, 16, 16, 255}));
    EXPECT_GT(count_red(picture), 200);
    EXPECT_LT(picture.count({16, 16, 16, 255}), 512 * 512 * 3 / 4);
}
