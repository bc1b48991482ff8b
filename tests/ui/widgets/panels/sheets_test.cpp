// Draws every widget onto a few sheets, which are saved in images/ of the build folder for a person to look at.
#include "audio/audio_environment_manager.h"
#include "audio/audio_positional_manager.h"
#include "audio/sound_bank.h"
#include "logic/microprocessor/components/property_components.h"
#include "platform/text/localization.h"
#include "render/base/ui/ui_element_button_push.h"
#include "ui/selection/ui_element_dropdown_list.h"
#include "ui/widgets/audio_profiler.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/containers/ui_element_list_container.h"
#include "ui/widgets/containers/ui_element_picture_dialog.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/controls/ui_element_checkbox.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_toggle.h"
#include "ui/widgets/display/ui_element_indicators.h"
#include "ui/widgets/display/ui_element_text_icon.h"
#include "ui/widgets/display/ui_vehicle_component_data_table.h"
#include "ui/widgets/drawn_widgets.h"
#include "ui/widgets/panels/loose_component.h"
#include "ui/widgets/panels/ui_character_creator.h"
#include "ui/widgets/panels/ui_color_picker.h"
#include "ui/widgets/panels/ui_driving_controls.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/panels/ui_emote_wheel.h"
#include "ui/widgets/panels/ui_photo_mode.h"
#include "ui/widgets/panels/ui_trim.h"
#include "ui/widgets/properties/ui_properties_collapsible_section.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "ui/widgets/text/ui_element_editbox_adv.h"
#include "ui/widgets/ui_helpers.h"
#include "vehicle/framework/property_rows.h"

struct panel_sheets_slow : drawn_widgets
{
    static constexpr e_ui_anchor top_left = e_ui_anchor::top_left;

    panel_sheets_slow()
    {
        fill_localization_table(platform.file_system);
        resize(1600, 900);
        page->size = root.size;
    }

    template <class widget, class... argument> widget& place(argument&&... arguments)
    {
        return page->add_child(ui, std::make_unique<widget>(arguments...));
    }

    void save_sheet(const char* name)
    {
        constexpr mm_color8 background = {70, 90, 105, 255};
        wait(120);
        const test_image image = capture(background);
        image.save(name);
        EXPECT_LT(image.count(background), 1600 * 900);
    }
};

TEST_F(panel_sheets_slow, controls)
{
    auto& list = place<c_ui_element_list_container>(mm_vec2(0.05f, -0.05f), 0.9f, top_left, 0.025f);
    const auto add_item = [&]<class widget>(std::type_identity<widget>, auto size, auto... arguments) -> widget&
    { return list.add_item(ui, std::make_unique<widget>(mm_vec2(), size, top_left, arguments...)); };
    using std::type_identity;
    const mm_vec2 row = {0.9f, 0.07f}, double_row = {0.9f, 0.14f};

    add_item(type_identity<c_ui_element_heading>(), row.x, "Heading", 0.0005f, 0.02f);
    auto& tabs = add_item(type_identity<c_ui_element_tab_button_group>(), mm_vec2(0.9f, 0.1f));
    tabs.add_tab(ui, "First");
    tabs.add_tab(ui, "Second");
    add_item(type_identity<c_ui_element_text_icon_button>(), mm_vec2(0.9f, 0.1f), "Text and icon", "trash", 1u);
    add_item(type_identity<c_ui_element_editbox>(), row, "Edit box", 0u);
    add_item(type_identity<c_ui_element_named_slider>(), double_row, "Slider", c_slider_range())
        .slider->set_value(ui, 0.4f);
    add_item(type_identity<c_ui_element_slider_min_max>(), row, c_slider_range());
    add_item(type_identity<c_ui_element_percent_bar>(), mm_vec2(0.9f, 0.04f), mm_color8{0, 0, 0, 128}, ui_color::orange)
        .fraction = 0.6f;
    auto& selector = *add_item(type_identity<c_ui_element_named_selector<bool>>(), double_row, "Selector", 0u).selector;
    selector.add_option(ui, false, "Off");
    selector.add_option(ui, true, "On");
    auto& dropdown =
        *add_item(type_identity<c_ui_element_named_dropdown_list<int32_t>>(), double_row, "Dropdown", 0u).dropdown;
    for (int32_t i = 1; i <= 9; ++i)
        dropdown.add_entry(ui, i, "Entry " + mm_string::from_int(i, "%d"));
    click(*dropdown.open_button);

    place<c_ui_element_checkbox>(mm_vec2(1.1f, -0.07f), 0.08f, top_left, true);
    place<c_ui_element_point_button>(mm_vec2(1.25f, -0.05f), 0.12f, top_left, 1u, "trash");
    place<c_ui_element_loading_icon>(mm_vec2(1.45f, -0.05f), 0.12f, top_left);
    place<c_ui_element_notification_icon>(mm_vec2(1.65f, -0.07f), mm_vec2(0.08f, 0.08f), top_left)
        .text->set_text(ui, "3");
    place<c_ui_element_editbox_adv>(mm_vec2(1.1f, -0.25f), mm_vec2(1.3f, 0.7f), top_left, true, false)
        .editor->set_text(ui, "-- Holds a course.\nfunction onTick()\n\tlocal error = input.getNumber(1) - 0.25\n"
                              "\toutput.setBool(1, math.abs(error) > 1e-3)\n\tlabel = \"steady\"\nend\n");
    place<c_ui_trim>(mm_vec2(1.4f, -1.2f), top_left).set_values({0.5f, -0.25f, 0, 1});
    place<c_ui_driving_controls>(mm_vec2(1.2f, -1.45f), top_left)
        .set_content(ui, "Helm", "[W/S] Throttle\n[A/D] Rudder");
    auto& picker = place<c_ui_color_picker>(mm_vec2(), 1u);
    picker.anchor = e_ui_anchor::right;
    for (uint8_t level = 0; level < 8; ++level)
        picker.palette_boxes[0]->add_color(ui, {static_cast<uint8_t>(32 * level), 120, 200, 255});
    picker.visible_sections = c_ui_color_picker::section_palette_1 | c_ui_color_picker::section_sliders;
    picker.layout_sections(ui);
    picker.set_color(ui, {200, 80, 40, 255}, false);
    save_sheet("controls");
}

TEST_F(panel_sheets_slow, display)
{
    constexpr mm_vec2 cell_size = {0.59f, 0.48f};
    constexpr e_ui_anchor middle = e_ui_anchor::centre;
    constexpr mm_color8 color = ui_color::orange;
    uint32_t count = 0;
    // Adds a place with a name below it, in rows of six.
    const auto add_cell = [&](const char* name) -> c_ui_element_composite_ext&
    {
        const mm_vec2 corner = {static_cast<float>(count % 6) * cell_size.x,
                                -static_cast<float>(count / 6) * cell_size.y};
        ++count;
        auto& cell = place<c_ui_element_composite_ext>(corner, cell_size, top_left);
        cell.add<c_ui_element_text>(ui, {0, 0.02f}, {cell_size.x, 0.04f}, e_ui_anchor::bottom, name,
                                    ui_look::small(middle));
        return cell;
    };
    const auto add = [&]<class widget>(std::type_identity<widget>, const char* name, auto... arguments) -> widget&
    { return add_cell(name).add<widget>(ui, {}, arguments...); };
    using std::type_identity;

    const mm_vec2 wide = {0.4f, 0.12f}, high = {0.12f, 0.3f};
    add(type_identity<c_ui_element_rectangle>(), "rectangle", wide, middle, color);
    add(type_identity<c_ui_element_rounded_rectangle>(), "rounded rectangle", mm_vec2(0.4f, 0.25f), middle, color);
    add(type_identity<c_ui_element_capsule>(), "capsule", wide, middle, color);
    add(type_identity<c_ui_element_capsule_vertical>(), "vertical capsule", high, middle, color);
    add(type_identity<c_ui_element_circle>(), "circle", 0.2f, middle, color);
    add(type_identity<c_ui_element_circle>(), "outlined circle", 0.2f, middle, color, e_circle_style::outline);

    add(type_identity<c_ui_element_icon>(), "icon", 0.2f, middle, "mission", ui_color::light, ui_color::dark,
        e_circle_style::filled);
    add(type_identity<c_ui_element_icon_rectangle>(), "sprite", 0.2f, middle, "map", ui_color::light);
    add(type_identity<c_ui_element_rotation_image>(), "rotated sprite", 0.2f, middle, "arrow_right", ui_color::light)
        .angle = 0.8f;
    add(type_identity<c_ui_element_image>(), "image without a file", mm_vec2(0.3f, 0.3f), middle, ui_color::pure_white);
    add_cell("text icon").add_child(ui, create_text_icon("money", "$ 12500", e_circle_style::none, middle, {}, 0.47f));
    auto& text =
        add(type_identity<c_ui_element_text>(), "styled text", mm_vec2(0.5f, 0.3f), middle, "", ui_look::plain(middle));
    text.geometry.styles[1].color = color;
    text.set_text(ui, "Plain words and\n<1>a marked line");

    for (const auto& [side, name] : {std::pair(e_ui_side::above, "tooltip above"), {e_ui_side::right, "tooltip right"}})
    {
        auto& cell = add_cell(name);
        const mm_vec2 point = side == e_ui_side::above ? mm_vec2{0.3f, -0.3f} : mm_vec2{0.05f, -0.2f};
        auto& tooltip = cell.add_child(
            ui, std::make_unique<c_ui_element_capsule_tooltip>(point, mm_vec2(), ui_color::orange, side));
        tooltip.set_content(ui, std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2{0.4f, 0}, top_left,
                                                                    "Take to Workbench", ui_look::wrapped(middle)));
        tooltip.show();
    }
    auto& highlighted = add(type_identity<c_ui_element_rectangle_button>(), "highlighted button", mm_vec2(0.14f, 0.1f),
                            middle, 1u, c_button_colors{ui_color::blue, ui_color::orange, ui_color::light}, false);
    highlighted.position.x = -0.15f;
    highlighted.show_highlight(ui, e_ui_side::right);
    add(type_identity<c_ui_element_rectangle_button>(), "outlined button", wide, middle, 1u,
        c_button_colors{ui_color::blue, ui_color::orange, ui_color::light}, true);
    auto& toggle = add(type_identity<c_ui_element_point_button_toggle>(), "toggle", 0.14f, middle, 1u, "orbit",
                       e_ui_side::below, nullptr);
    click(toggle);
    add(type_identity<c_ui_element_point_button>(), "disabled button", 0.14f, middle, 1u, "trash")
        .set_enabled(ui, false);

    auto& list =
        add(type_identity<c_ui_element_scroll_container>(), "scrolling list", mm_vec2(0.45f, 0.33f), middle, 0.01f);
    for (const char* entry : {"North", "East", "South", "West", "Up", "Down"})
        list.add_content(ui, std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2(0.4f, 0.07f), top_left, entry,
                                                                 ui_look::plain(e_ui_anchor::left)));
    auto& row = add(type_identity<c_ui_element_list_container_horizontal>(), "horizontal list", 0.0f, middle, 0.02f);
    for (const char* icon : {"cold", "wet", "fog"})
        row.add_item(ui,
                     std::make_unique<c_ui_element_icon_rectangle>(mm_vec2(), 0.1f, top_left, icon, ui_color::light));
    row.position = {-0.17f, 0.05f};
    auto& table = add_cell("data table")
                      .add_child(ui, std::make_unique<c_ui_vehicle_component_data_table>(mm_vec2(0.05f, -0.08f), 0.5f));
    table.columns = 1;
    table.add_heading(ui, "Inputs");
    table.add_entry(ui, "On/Off", "Lock", {255, 0, 77, 255}, ui_color::light);
    table.add_entry(ui, "Number", "Throttle", {0, 226, 50, 255}, ui_color::dark);
    auto& section =
        add_cell("open section").add_child(ui, std::make_unique<c_ui_properties_collapsible_section>(0.5f, "Section"));
    section.position = {0.045f, -0.08f};
    section.add_element(ui, std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2(), top_left, "A row",
                                                                ui_look::plain(e_ui_anchor::left)));
    section.collapsed = false;
    constexpr mm_ui_editbox_colors plain_box = {ui_color::light, ui_color::dark, ui_color::grey,
                                                ui_color::grey,  ui_color::blue, ui_color::light};
    add_cell("plain edit box")
        .add_child(ui, std::make_unique<mm_ui_element_editbox>(mm_vec2(0.5f, 0.07f), "Typed text", plain_box, 0u));
    auto& push =
        add_cell("push button")
            .add_child(ui, std::make_unique<mm_ui_element_button_push>(
                               mm_vec2(), 0.18f,
                               std::array<mm_string, 3>{"checkbox_empty", "checkbox_tick", "checkbox_tick"}, 1u, 0u));
    push.is_circular = true;
    save_sheet("display");
}

TEST_F(panel_sheets_slow, audio_profilers)
{
    const c_audio_positional_manager positions;
    const c_audio_environment_manager environment;
    const c_sound_bank sounds;
    place<c_ui_positional_channel_profiler>(&positions).position = {0.1f, -0.1f};
    place<c_ui_audio_environment_manager_profiler>(&sounds, &environment).position = {1.8f, -0.1f};
    save_sheet("audio_profilers");
}

TEST_F(panel_sheets_slow, property_rows)
{
    bool is_on = true;
    uint32_t flags = 2, mode = 1;
    float throttle = 0.5f, hue = 0.3f, fov_x = 0.1f, fov_y = 0.2f;
    c_float_text number = 12.5f;
    mm_string name = "Port engine", notes = "Two lines\nof notes", formula = "sin(x)*2+1", condition = "x&(y|!z)";
    const mm_vec3 position = {1, 2, 3};
    const mm_mat4 rotation = {};
    loose_component<c_microprocessor_component_property_selector> items;
    items.items.push_back({"Slow", 1});
    items.items.push_back({"Fast", 2});

    c_property_rows columns[3];
    columns[0].add_title("Engine");
    columns[0].add_text_label("Label", "A description of the label.");
    columns[0].add_text_string("Name", &name);
    columns[0].add_text_float("Number", &number);
    columns[0].add_checkbox("Enabled", &is_on);
    columns[0].add_flag("Flag", &flags, 1);
    columns[0].add_divider();
    columns[0].add_selector("Selector", &mode, {{0, "Sticky"}, {1, "Reset"}});
    columns[0].add_dropdown("Dropdown", &mode, {{0, "Sticky"}, {1, "Reset"}});
    columns[0].add_slider("Throttle", "%.0f%%", 0, 100, 1, &throttle, 0.01f);
    columns[0].add_slider_hue("Hue", 1, 1, &hue);
    columns[1].add_heading("Sensors");
    columns[1].add_slider_radar(&fov_x, &fov_y, 1000);
    columns[1].add_vec3_display("trash", ui_color::orange, &position);
    columns[1].add_rotation_display("trash", ui_color::orange, &rotation);
    columns[1].add_text_string_multiline("Notes", &notes);
    columns[1].add_text_icon_button("Button", "trash", 1);
    columns[2].add_item_editor("Items", &items);
    columns[2].add_text_infix_expression_bool("Condition", &condition);
    columns[2].add_number_function_help(1, &formula);

    float x = 0.05f;
    for (const c_property_rows& rows : columns)
    {
        auto& panel = place<c_ui_properties_panel>(mm_vec2(x, -0.05f), mm_vec2(1.1f, 1.9f), top_left);
        panel.add_rows(ui, rows);
        panel.show();
        panel.apply_values(ui);
        x += 1.17f;
    }
    save_sheet("property_rows");
    root.remove_child(ui, *page); // The rows point to the local variables.
}

TEST_F(panel_sheets_slow, file_grid_and_dialogs)
{
    auto& shelf = place<c_ui_element_tool_shelf>(mm_vec2(0.05f, -0.03f), 0.1f, top_left);
    auto& grid = place<c_ui_element_file_grid>(
        mm_vec2(0.05f, -0.15f), top_left,
        c_file_grid_settings{&platform.file_system, &shelf, nullptr, 5, {0.6f, 0.6f}, 1, 2, 3});
    for (const char* name : {"Lifeboat", "Harbor tug", "Seaplane"})
        grid.add_file(ui, name, 1700000000, name, "", mm_file_root::rom).set_picture_shown(ui, true);
    grid.refresh(ui);
    save_sheet("file_grid");
    grid.set_visible(ui, 0);

    auto& basic = place<c_ui_element_confirm_cancel_dialog_basic>("Delete", "Delete this vehicle?", 1u, 2u);
    basic.set_open(true, true);
    save_sheet("dialog");
    basic.set_open(false, true);

    auto& with_picture = place<c_ui_element_confirm_cancel_dialog>("Overwrite", "Replace this vehicle?", 1u, 2u);
    with_picture.set_picture(ui, {}, "Harbor tug\n14-11-23 22:13");
    with_picture.set_open(true, true);
    save_sheet("picture_dialog");
}

TEST_F(panel_sheets_slow, character_creator)
{
    for (uint32_t category = 0; category < c_ui_character_creator::category_count; ++category)
    {
        auto& creator = place<c_ui_character_creator>();
        creator.position.x += 0.89f * static_cast<float>(category) - 0.44f;
        creator.set_visual_data(ui, {});
        creator.category_selector->set_index(category);
        creator.show_selected_category();
    }
    save_sheet("character_creator");
}

TEST_F(panel_sheets_slow, emote_wheel)
{
    place<c_ui_emote_wheel>().open({0, 0, 0, 160});
    save_sheet("emote_wheel");
}

TEST_F(panel_sheets_slow, photo_mode)
{
    auto& photo = place<c_ui_photo_mode>();
    photo.reset(ui, 1.2f, 0.5f);
    photo.layout_frame(root.size);
    photo.set_active(true, false);
    photo.rebuild_hint(ui);
    save_sheet("photo_mode");
}

TEST_F(panel_sheets_slow, a_long_file_name_stays_on_its_line)
{
    auto& shelf = place<c_ui_element_tool_shelf>(mm_vec2(0.05f, -0.03f), 0.1f, top_left);
    auto& grid = place<c_ui_element_file_grid>(
        mm_vec2(0.05f, -0.15f), top_left,
        c_file_grid_settings{&platform.file_system, &shelf, nullptr, 5, {0.6f, 0.6f}, 1, 2, 3});
    for (const size_t length : {4, 128})
    {
        auto& tile = grid.add_file(ui, std::string(length, 'W').c_str(), 0, "file", "", mm_file_root::user);
        const auto labels = find_visible<c_ui_element_text>(tile);
        const auto label = std::ranges::find_if(labels, [](const auto* any) { return any->text.view()[0] == 'W'; });
        ASSERT_NE(label, labels.end());
        EXPECT_GT((*label)->geometry.total_height, 0);
        EXPECT_LT((*label)->geometry.total_height, ui_size::row);
        EXPECT_EQ((*label)->text.view().ends_with("W..."), length == 128);
    }
}
