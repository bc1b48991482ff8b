#include "editor/panels/vehicle/vehicle_editor_panels.h"

#include "editor/microcontroller/microprocessor_editor.h"
#include "editor/panels/component_chooser.h"
#include "editor/panels/component_hotbar.h"
#include "editor/panels/component_info_panel.h"
#include "editor/panels/component_pictures.h"
#include "editor/panels/editor_tooltips.h"
#include "editor/panels/vehicle/vehicle_developer_panel.h"
#include "editor/panels/vehicle/vehicle_editor_overlay.h"
#include "editor/panels/vehicle/vehicle_editor_pages.h"
#include "editor/panels/vehicle/vehicle_editor_panel.h"
#include "editor/posted_actions.h"
#include "editor/vehicle/triangle_mesh.h"
#include "foundation/math/transforms.h"
#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "platform/input/key_codes.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/camera.h"
#include "render/base/resources/deferred_resources.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "serialisation/characters/character_visual_data.h"
#include "support/process_state.h"
#include "support/vehicle_rig.h"
#include "ui/selection/ui_element_dropdown_list.h"
#include "ui/selection/ui_element_selector.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/drawn_widgets.h"
#include "ui/widgets/panels/ui_color_picker.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "ui/widgets/ui_helpers.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/definition_library.h"

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

namespace
{
using action = e_editor_action;

// Drives the panels and the editing model as the game state does.
template <class widgets> struct vehicle_panel_rig : widgets
{
    vehicle_panel_rig()
    {
        fill_localization_table(this->platform.file_system);
        world.scene.tech_tree->load_definitions(this->platform.file_system); // names the research in this language
        enter(vehicle_design().add("01_block", {}));
        panels.emplace(c_vehicle_editor_services{editor, microcontroller, this->root, world.scene, this->platform,
                                                 application_data, this->resources, deferred, render_resources});
        panels->enter();
        tick();
    }

    // Takes a design to a workbench with a build area of this size, in meters.
    void enter(const vehicle_design& design, float size = 8, const mm_mat4d& place = {})
    {
        const std::string text = design.to_xml();
        editor.enter({"bench", place, {size, size, size}}, mm_buffer(text.data(), text.size()));
    }
    void tick(int count = 1)
    {
        for (int i = 0; i < count; ++i)
        {
            panels->update();
            this->root.update(this->ui);
            for (const uint32_t id : this->take_actions())
                act(id);
            editor.surroundings.is_pointer_blocked = panels->is_pointer_blocked();
            editor.update();
        }
    }
    void act(uint32_t id)
    {
        if (!panels->handle_action(id))
            editor.handle_action(static_cast<e_editor_action>(id));
    }
    void click_on(const mm_ui_element& element)
    {
        this->click(element);
        tick(2); // the first handles the action, the second shows its effect
    }
    void click_action(action wanted) { click_id(static_cast<uint32_t>(wanted)); }
    void click_id(uint32_t wanted)
    {
        tick(45); // the pages fade
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(this->root))
            if (button->click_action == wanted)
                return click_on(*button);
        ADD_FAILURE() << "No control for action " << wanted;
    }
    void type(const char* text)
    {
        for (; *text; ++text)
            this->ui.focus_element->handle_char(this->ui, static_cast<uint8_t>(*text));
        tick();
    }
    c_ui_component_chooser::component_button* find_button(const char* name)
    {
        for (c_ui_component_chooser::component_button* const button : panels->panel->chooser->buttons)
            if (button->is_visible && button->item.get_name() == name)
                return button;
        return nullptr;
    }

    const test_folder folder;
    const scoped_process_state process{e_test_role::client, &folder};
    vehicle_rig world{false};
    uint64_t connect_target = 0;
    c_application_data application_data{std::make_shared<mm_network_api>(), connect_target,
                                        std::make_shared<c_character_visual_data>()};
    c_vehicle_editor_options& options = application_data.settings.editor_options;
    uint32_t backup_slot = 0;
    c_resource_manager_deferred deferred;
    const c_render_resource_set render_resources;
    c_vehicle_editor editor{*world.scene.tech_tree, options, this->platform.file_system, backup_slot};
    c_microprocessor_editor microcontroller{this->platform.file_system, backup_slot, options.slot_codes};
    std::optional<c_vehicle_editor_panels> panels; // built after the texts are loaded
};

using vehicle_panels = vehicle_panel_rig<widgets_on_screen>;
using vehicle_panels_slow = vehicle_panel_rig<drawn_widgets>;
} // namespace

TEST_F(vehicle_panels, every_action_of_the_editor_has_a_control)
{
    std::set<uint32_t> posted;
    collect_actions(root, posted);
    panels->pages->save_browser->grid->add_file(ui, "a", 0, "a", "", mm_file_root::user);
    panels->pages->load_browsers[0]->grid->add_file(ui, "a", 0, "a", "", mm_file_root::user);
    collect_actions(root, posted);
    // The developer panel has one, and the microcontroller editor has those that leave it.
    const std::set<uint32_t> elsewhere = {74, 101, 103};
    for (uint32_t id = 2; id <= 139; ++id)
    {
        const bool is_answered = (id <= 13 || (id >= 25 && id <= 63) || id == 22 || (id >= 68 && id <= 78) ||
                                  (id >= 80 && id <= 96) || (id >= 98 && id <= 103 && id != 102) || id == 139);
        EXPECT_TRUE(!is_answered || elsewhere.contains(id) || posted.contains(id)) << id;
    }
}

TEST_F(vehicle_panels, escape_closes_what_a_button_has_opened_and_its_tooltip_does_not_cover)
{
    for (const uint32_t opening :
         {panel_action_toggle_inventory_and_place, panel_action_symmetry_popup, panel_action_section_popup,
          panel_action_paint_mode_popup, panel_action_color_popup, panel_action_camera_popup})
    {
        editor.set_tool(opening == panel_action_paint_mode_popup ? e_editor_tool::paint : e_editor_tool::place);
        tick(45);
        click_id(opening);
        move_pointer({0, 0.3f});
        tick(45);
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(*panels->panel))
            if (button->click_action == opening)
            {
                point_at(*button);
                tick(45);
                EXPECT_FALSE(button->get_tooltip()->is_visible) << opening;
            }
        EXPECT_NE(ui.escape_action, 0u) << opening;
        act(std::exchange(ui.escape_action, 0));
        tick(45);
        EXPECT_EQ(ui.escape_action, 0u) << opening;
    }
}

TEST_F(vehicle_panels, color_picker_keeps_or_drops_the_new_color)
{
    const mm_color8 old_color = {10, 20, 30, 255}, new_color = {40, 50, 60, 255};
    for (const bool is_kept : {true, false})
    {
        editor.paint.color = old_color;
        tick();
        click_id(panel_action_color_popup);
        panels->panel->picker->set_color(ui, new_color, /*set_previous*/ false);
        tick(2);
        EXPECT_EQ(editor.paint.color, new_color); // at once, to try it
        click_id(is_kept ? panel_action_apply_color : panel_action_cancel_color);
        EXPECT_TRUE(find_visible<c_ui_color_picker>(root).empty());
        EXPECT_EQ(editor.paint.color, is_kept ? new_color : old_color);
    }
}

TEST_F(vehicle_panels, developer_panel_exports_the_vehicle_under_its_own_name)
{
    panels->developer->export_name->set_text("hull");
    act(static_cast<uint32_t>(action::developer_export));
    EXPECT_TRUE(platform.file_system.user_file_exists("export/hull.ply"));
    EXPECT_EQ(editor.page, e_editor_page::main);
}

TEST(component_pictures, show_a_part_as_the_camera_sees_it)
{
    mm_camera_orthographic camera;
    mat4d_set_rotation(camera.transform, mat3_from_euler(0.5f, -2.5f, 0));
    camera.set_bounds(-2, 2, -2, 2);
    camera.update();
    // A triangle at the end of each axis. One color each, so that the pixels of each can be found.
    const mm_vec3d places[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    c_triangle_mesh mesh;
    for (uint32_t axis = 0; axis < 3; ++axis)
        for (const mm_vec3d corner : {mm_vec3d{0.2, 0, 0}, mm_vec3d{0, 0.2, 0}, mm_vec3d{0, 0, 0.2}})
        {
            mm_color8 color = {0, 0, 0, 255};
            (axis == 0 ? color.r : axis == 1 ? color.g : color.b) = 255;
            mesh.indices.push_back(static_cast<uint32_t>(mesh.vertices.size()));
            mesh.vertices.push_back({places[axis] + corner, vec3_normalized({1, 1, 1}), color});
        }
    constexpr int32_t side = 64;
    const mm_buffer picture = draw_mesh_picture(mesh, side);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        mm_vec2 sum;
        float count = 0;
        for (int32_t i = 0; i < side * side; ++i)
            if (picture.data[i * 4 + static_cast<int32_t>(axis)] > 50)
            {
                sum = sum + mm_vec2{static_cast<float>(i % side), static_cast<float>(i / side)};
                ++count;
            }
        ASSERT_GT(count, 0);
        const mm_vec2 seen = camera.project_to_screen(places[axis]);
        EXPECT_EQ(sum.x / count > side / 2 + 4, seen.x > 0.1f) << axis;
        EXPECT_EQ(sum.x / count < side / 2 - 4, seen.x < -0.1f) << axis;
    }
}

TEST_F(vehicle_panels, chooser_filters_groups_and_fills_the_hotbar)
{
    c_ui_component_chooser& chooser = *panels->panel->chooser;
    c_ui_component_hotbar& hotbar = *panels->panel->hotbar;
    EXPECT_TRUE(hotbar.get_item(0)->get_hotbar_key() == "01_block");
    click_id(panel_action_toggle_inventory_and_place);
    EXPECT_TRUE(chooser.is_open());
    const size_t headings = chooser.headings.size();
    EXPECT_GT(headings, 8u);

    type("BATTERY");
    EXPECT_EQ(chooser.headings.size(), 3u); // "Results for", the category and "Found in descriptions"
    c_ui_component_chooser::component_button* const battery = find_button("Small Battery");
    ASSERT_TRUE(battery);
    EXPECT_FALSE(find_button("Block"));
    tick(40);
    click_on(*battery);
    EXPECT_TRUE(editor.placement.definition->name == "battery_small");
    EXPECT_EQ(chooser.selected_item, &battery->item);
    EXPECT_TRUE(chooser.info->title->text == "SMALL BATTERY");

    click_on(*battery); // a double click
    EXPECT_FALSE(chooser.is_open());
    EXPECT_EQ(hotbar.get_item(4), &battery->item);
    EXPECT_TRUE(options.slot_names[4] == "battery_small");

    // A drag from slot 5 to slot 8 empties the first.
    tick(40);
    const auto slot_pointer = [&](int slot) {
        return get_pointer_over(root, hotbar, {(static_cast<float>(slot) - 4.5f) * 0.15f, 0});
    };
    const auto move_to = [&](mm_vec2 to)
    {
        panels->on_mouse_move(to, to - pointer);
        root.handle_mouse_move(to, to - pointer, 0);
        pointer = to;
        tick();
    };
    move_to(slot_pointer(4));
    panels->on_mouse_button(0, press_action);
    press();
    tick();
    move_to(slot_pointer(7));
    panels->on_mouse_button(0, 0);
    release_press();
    tick();
    EXPECT_EQ(hotbar.get_item(4), nullptr);
    EXPECT_EQ(hotbar.get_item(7), &battery->item);
    EXPECT_TRUE(options.slot_names[4].empty() && options.slot_names[7] == "battery_small");

    // A cancelled drag puts the item back.
    panels->on_mouse_button(0, press_action);
    press();
    tick();
    move_to(slot_pointer(4));
    EXPECT_EQ(hotbar.get_item(7), nullptr);
    EXPECT_TRUE(panels->panel->drag_icon->cancel(ui));
    EXPECT_FALSE(panels->panel->drag_icon->cancel(ui));
    panels->on_mouse_button(0, 0);
    release_press();
    tick();
    EXPECT_EQ(hotbar.get_item(4), nullptr);
    EXPECT_EQ(hotbar.get_item(7), &battery->item);
    move_to(slot_pointer(7));

    // A click within one tick, then a drag in the world.
    panels->on_mouse_button(0, press_action);
    press();
    panels->on_mouse_button(0, 0);
    release_press();
    tick();
    move_to({});
    panels->on_mouse_button(0, press_action);
    move_to({0.2f, 0});
    panels->on_mouse_button(0, 0);
    EXPECT_EQ(hotbar.get_item(7), &battery->item);
    panels->on_key(13, press_action); // "1"
    EXPECT_TRUE(editor.placement.definition->name == "01_block");
}

TEST_F(vehicle_panels, chooser_shows_the_part_with_exactly_the_typed_name_first)
{
    c_ui_component_chooser& chooser = *panels->panel->chooser;
    click_id(panel_action_toggle_inventory_and_place);
    type("Winch");
    for (const e_chooser_grouping grouping :
         {e_chooser_grouping::none, e_chooser_grouping::category, e_chooser_grouping::a_to_z})
    {
        chooser.grouping = grouping;
        chooser.refresh(ui);
        const auto first = std::ranges::find_if(chooser.buttons, &c_ui_component_chooser::component_button::is_visible);
        EXPECT_TRUE((*first)->item.get_name() == "Winch") << (*first)->item.get_name().c_str();
        EXPECT_TRUE(find_button("Large Rope Winch"));
        EXPECT_EQ(chooser.headings.size() > 1, grouping != e_chooser_grouping::none);
    }
}

TEST_F(vehicle_panels, a_click_on_a_part_switches_to_the_place_tool)
{
    editor.set_tool(e_editor_tool::erase);
    click_id(hotbar_action_choose);
    EXPECT_EQ(editor.tool, e_editor_tool::place);
    EXPECT_TRUE(editor.placement.definition && editor.placement.definition->name == "01_block");
}

TEST_F(vehicle_panels, locked_components_are_hidden_unless_the_game_unlocks_all)
{
    c_vehicle_component_definition& definition =
        const_cast<c_vehicle_component_definition&>(*world.scene.tech_tree->find_definition("battery_small"));
    const component_chooser_item item = {.definition = &definition};
    for (const bool unlocks_all : {false, true})
        for (const bool is_unlocked : {false, true})
        {
            get_game_mode_settings().unlock_all_components = unlocks_all;
            definition.unlocked = is_unlocked;
            EXPECT_EQ(item.is_available(), unlocks_all || is_unlocked);
        }
    definition.unlocked = true;
}

TEST_F(vehicle_panels, player_sees_which_research_unlocks_a_component)
{
    get_game_mode_settings().unlock_all_components = false;
    for (const c_vehicle_component_definition* const definition : world.scene.tech_tree->definitions)
        const_cast<c_vehicle_component_definition*>(definition)->unlocked = true;
    auto& helm = const_cast<c_vehicle_component_definition&>(*world.scene.tech_tree->find_definition("seat_helm"));
    helm.unlocked = false;
    click_id(panel_action_toggle_inventory_and_place);
    type("HELM");
    const c_ui_component_chooser& chooser = *panels->panel->chooser;
    EXPECT_EQ(chooser.headings.back()->text, "Large Boats: Helm");
    EXPECT_FALSE(find_button("Helm"));

    editor.placement.choose_definition(helm); // from the hotbar, which another world has filled
    tick();
    const c_ui_element_text& hint = *panels->overlay->obstacle;
    EXPECT_TRUE(hint.is_visible);
    EXPECT_EQ(hint.text, "Helm is locked. Research Large Boats on the map.");

    helm.unlocked = true; // while the list is open
    tick();
    EXPECT_TRUE(find_button("Helm"));
    EXPECT_FALSE(hint.is_visible);
}

TEST_F(vehicle_panels, saved_microcontrollers_are_found_by_their_names_and_file_names)
{
    c_microprocessor_store_entry entry;
    entry.definition.path = "data/microprocessors/Charge gauge.xml";
    entry.definition.name = "Volts";
    const component_chooser_item item = {.microcontroller = &entry};
    for (const char* const filter : {"gauge", "volts", "microcontroller", "chip"})
        EXPECT_TRUE(item.match_filter(filter) != e_search_match::none) << filter;
    for (const char* const filter : {"data", "xml"})
        EXPECT_FALSE(item.match_filter(filter) != e_search_match::none) << filter;
}

TEST_F(vehicle_panels, search_for_a_microcontroller_says_where_to_design_one)
{
    click_id(panel_action_toggle_inventory_and_place);
    const auto is_told = [&](const char* typed)
    {
        panels->panel->chooser->search_box->set_text(ui, typed);
        tick();
        return std::ranges::any_of(panels->panel->chooser->headings, [](const c_ui_element_text* heading)
                                   { return heading->text.view().starts_with("To design a microcontroller"); });
    };
    for (const char* const typed : {"microcontroller", "Chip", "computer", "processor", "logic"})
        EXPECT_TRUE(is_told(typed)) << typed;
    EXPECT_FALSE(is_told("battery"));
}

TEST_F(vehicle_panels, parts_are_found_by_their_names_with_or_without_punctuation)
{
    const auto finds = [](const component_chooser_item& item, std::string_view typed)
    { return item.match_filter(mm_string(typed).to_lower()) == e_search_match::keywords; };
    for (const char* const ending : {"", " block"})
    {
        for (const c_vehicle_component_definition* const definition : world.scene.tech_tree->definitions)
            EXPECT_TRUE(finds({.definition = definition}, (definition->get_display_name() + ending).view()))
                << definition->name << ending;
        for (const c_microprocessor_component_descriptor& descriptor : get_microprocessor_catalogue())
            EXPECT_TRUE(finds({.descriptor = &descriptor}, (descriptor.name + ending).view()))
                << descriptor.type << ending;
    }
    for (const auto& [part, typed] : {std::pair("gate_function_3", "Function block"),
                                      {"fluid_port", "Fluid Ports"},
                                      {"battery_small", "small batteries"}})
        EXPECT_TRUE(finds({.definition = world.scene.tech_tree->find_definition(part)}, typed)) << typed;
    c_microprocessor_store_entry entry;
    entry.definition.name = "Up/Down (fine)";
    for (const char* const typed : {"up/down", "updown fine", "(fine)"})
        EXPECT_TRUE(finds({.microcontroller = &entry}, typed)) << typed;
}

TEST_F(vehicle_panels, parts_are_found_by_words_of_their_descriptions)
{
    const auto rate = [&](const char* part, const char* typed)
    { return component_chooser_item{.definition = world.scene.tech_tree->find_definition(part)}.match_filter(typed); };
    using enum e_search_match;
    EXPECT_EQ(rate("engine", "diesel engine"), keywords); // "Small Engine", with a tag
    EXPECT_EQ(rate("engine", "engine radiator"), description);
    EXPECT_EQ(rate("engine", "engine adiator"), none); // in the middle of a word
    EXPECT_EQ(rate("engine", "engine banana"), none);
    for (const auto& [part, typed] : {std::pair("trans_straight", "power pipe"), // labels and warnings of other parts
                                      {"trans_angle", "coolant pipe"},
                                      {"trans_omni", "exhaust pipe"},
                                      {"shaft_meter", "rps"},
                                      {"button_toggle", "light switch"},
                                      {"button_lever", "collective"},
                                      {"seat_helm", "hotkey"},
                                      {"large_rotor", "blades"},
                                      {"propeller", "outboard motor"},
                                      {"window", "windshield"},
                                      {"wheel_medium", "parking brake"}})
        EXPECT_NE(rate(part, typed), none) << typed;

    click_id(panel_action_toggle_inventory_and_place);
    type("radiator ");
    std::vector<e_search_match> shown;
    for (const c_ui_component_chooser::component_button* const button : panels->panel->chooser->buttons)
        if (button->is_visible)
            shown.push_back(button->match);
    EXPECT_TRUE(std::ranges::is_sorted(shown, std::greater()));
    EXPECT_TRUE(shown.front() == keywords && shown.back() == description);
}

TEST_F(vehicle_panels, inventory_closes_with_the_place_tool)
{
    click_id(panel_action_toggle_inventory_and_place);
    EXPECT_TRUE(panels->panel->chooser->is_open());
    editor.set_tool(e_editor_tool::select);
    tick();
    EXPECT_FALSE(panels->panel->chooser->is_open());
}

TEST_F(vehicle_panels, data_table_lists_the_nodes_of_a_component)
{
    c_ui_vehicle_component_data_table& table = *panels->panel->chooser->info->table;
    const auto list_texts = [&]
    {
        std::string texts;
        for (const auto& child : table.get_children())
            if (const auto* const text = dynamic_cast<const c_ui_element_text*>(child.get()))
                texts += std::string(text->text) + "|";
        return texts;
    };
    show_component_data(ui, table, *world.scene.tech_tree->find_definition("01_block"), 1);
    EXPECT_EQ(list_texts(), "PROPERTIES|mass|1|");
    show_component_data(ui, table, *world.scene.tech_tree->find_definition("battery_small"), 4);
    EXPECT_NE(list_texts().find("connections|electric|"), std::string::npos) << list_texts();
}

TEST_F(vehicle_panels, logic_tooltip_shows_a_direction_only_for_signals)
{
    auto& tooltip = root.add_child(ui, std::make_unique<c_ui_vehicle_editor_logic_tooltip_content>(0.5f));
    c_logic_node_definition node = {.label = "<1>Rope", .type = e_logic_node_type::rope};
    tooltip.set_component_node(ui, "WINCH", node, nullptr, 0);
    EXPECT_FALSE(tooltip.mode_badge->is_visible);
    EXPECT_TRUE(tooltip.label_text->text == "<<1>Rope");
    const float full_width = tooltip.type_badge->size.x;
    node.type = e_logic_node_type::on_off;
    tooltip.set_component_node(ui, "WINCH", node, nullptr, 0);
    EXPECT_TRUE(tooltip.mode_badge->is_visible);
    EXPECT_FLOAT_EQ(tooltip.type_badge->size.x, full_width / 2);
}

TEST_F(vehicle_panels, texts_of_all_parts_fit_on_the_screen)
{
    // A hotbar tooltip has the screen above the hotbar, and that of a node in its middle has half of the screen.
    constexpr float hotbar_height = 0.25f, arrow_height = 0.05f;
    auto& node_tooltip = root.add_child(ui, std::make_unique<c_ui_vehicle_editor_logic_tooltip_content>(0.5f));
    for (const c_vehicle_component_definition* const definition : world.scene.tech_tree->definitions)
    {
        const component_chooser_item item = {.definition = definition};
        auto& tooltip = root.add_child(ui, std::make_unique<c_ui_hotbar_tooltip_content>(item));
        EXPECT_LT(tooltip.size.y, root.size.y - hotbar_height) << definition->name;
        root.remove_child(ui, tooltip);
        for (uint32_t i = 0; i < definition->logic_nodes.size(); ++i)
        {
            node_tooltip.set_component_node(ui, definition->get_display_name().to_upper(), definition->logic_nodes[i],
                                            definition, i);
            EXPECT_LT(node_tooltip.size.y, root.size.y / 2 - arrow_height) << definition->name << " " << i;
        }
    }
}

TEST_F(vehicle_panels, files_are_saved_overwritten_loaded_and_deleted_with_the_mouse)
{
    const auto save_as = [&](const char* name)
    {
        click_action(action::open_save);
        click_action(action::open_save_name);
        type(name);
        click_action(action::save_as);
    };
    save_as("");
    EXPECT_EQ(editor.page, e_editor_page::save_name);
    click_id(c_ui_vehicle_editor_pages::dismiss_message_action);
    EXPECT_EQ(editor.page, e_editor_page::save_name);
    type("boat  ");
    click_action(action::save_as);
    EXPECT_EQ(editor.page, e_editor_page::main);
    EXPECT_TRUE(platform.file_system.user_file_exists("data/vehicles/boat.xml"));

    panels->pages->save_name_box->set_text(ui, "");
    save_as("BOAT"); // The list shows one file for both names.
    EXPECT_EQ(editor.page, e_editor_page::confirm_overwrite);
    EXPECT_TRUE(shows<c_ui_element_text>(root, "boat\n"));
    click_action(action::overwrite);
    EXPECT_EQ(editor.page, e_editor_page::main);
    EXPECT_FALSE(panels->on_key(key_enter, press_action)) << "it spawns the vehicle";
    panels->handle_action(panel_action_toggle_inventory);
    EXPECT_TRUE(panels->on_key(key_enter, press_action)) << "it ended a search";
    panels->handle_action(panel_action_toggle_inventory);
    save_as("boat");
    EXPECT_EQ(editor.page, e_editor_page::confirm_overwrite);
    EXPECT_TRUE(panels->on_key(key_enter, press_action)) << "it opens no chat behind the question";
    tick(2);
    EXPECT_EQ(editor.page, e_editor_page::main);
    EXPECT_FALSE(platform.file_system.user_file_exists("data/vehicles/BOAT.xml"));

    editor.placement.choose_definition(*world.scene.tech_tree->find_definition("01_block"));
    click_action(action::new_vehicle);
    EXPECT_TRUE(panels->pages->save_name_box->get_text().empty()) << "that is the name of another vehicle";
    click_action(action::open_load);
    tick(20);
    click_action(action::load);
    EXPECT_EQ(editor.page, e_editor_page::main);
    EXPECT_TRUE(editor.document.name == "boat");
    tick(1);
    EXPECT_TRUE(panels->pages->save_name_box->get_text() == "boat");

    click_action(action::open_load);
    tick(20);
    click_action(action::open_delete);
    tick(2);
    EXPECT_TRUE(shows<c_ui_element_text>(root, "boat\n"));
    click_action(action::delete_file);
    EXPECT_FALSE(platform.file_system.user_file_exists("data/vehicles/boat.xml"));
}

TEST_F(vehicle_panels, a_vehicle_is_never_offered_the_name_of_another)
{
    std::string tug = vehicle_design().add("01_block", {}).to_xml();
    const std::string barge = vehicle_design().fill({}, {3, 0, 0}).to_xml();
    tug.insert(std::strlen("<vehicle"), " title=\"Tug\"");
    const auto get_offered_name = [&](const std::string& design)
    {
        editor.enter({"bench", {}, {8, 8, 8}}, mm_buffer(design.data(), design.size()));
        tick();
        return std::string(panels->pages->save_name_box->get_text().view());
    };
    editor.surroundings.money = 1000;
    for (const std::string& next : {std::string(), tug, barge})
    {
        get_offered_name(tug);
        editor.file_name = "Tug";
        editor.handle_action(action::save_as);
        editor.handle_action(action::overwrite);
        tick();
        EXPECT_TRUE(panels->pages->save_name_box->get_text() == "Tug");
        editor.handle_action(action::spawn);
        EXPECT_EQ(get_offered_name(next), next == tug ? "Tug" : "") << next;
    }
}

TEST_F(vehicle_panels, newest_autosave_comes_before_the_backups)
{
    for (const char* const path : {"data/vehicles/tmp/autosave.xml", "data/backups/vehicles/autosave0.xml"})
        ASSERT_TRUE(platform.file_system.write_user_text_file(path, vehicle_design().add("01_block", {}).to_xml()));
    click_action(action::open_load);
    const auto& files = panels->pages->load_browsers[1]->grid->get_thumbnails();
    ASSERT_EQ(files.size(), 2u);
    EXPECT_TRUE(files[0]->path == "data/vehicles/tmp/autosave.xml");
}

TEST_F(vehicle_panels, examples_are_listed_by_name_with_a_description_and_a_picture)
{
    click_action(action::open_load);
    EXPECT_TRUE(panels->pages->load_browsers[2]->is_visible) << "the player has no vehicles yet";
    c_ui_element_file_grid& grid = *panels->pages->load_browsers[2]->grid;
    const auto& examples = grid.get_thumbnails();
    ASSERT_GE(examples.size(), 8u);
    examples.back()->set_time(ui, examples[0]->get_time() + 1); // written last when the game was installed
    grid.refresh(ui);
    EXPECT_TRUE(std::ranges::is_sorted(examples, {}, &c_ui_element_file_thumbnail::name));
    for (c_ui_element_file_thumbnail* const example : examples)
    {
        EXPECT_TRUE(std::isupper(example->name[0])) << example->name.view();
        EXPECT_FALSE(this->platform.file_system.is_file_missing(mm_file_root::rom, example->get_picture_file().path));
        example->open_button->is_hovered = true;
        example->update(this->ui);
        EXPECT_EQ(find_visible<c_ui_element_capsule_tooltip>(*example).size(), 1u) << example->name.view();
    }
}

TEST_F(vehicle_panels, long_texts_about_a_file_stay_on_the_screen)
{
    const std::string name(240, 'W');
    ASSERT_TRUE(platform.file_system.write_user_text_file(("data/vehicles/" + name + ".xml").c_str(),
                                                          vehicle_design().add("01_block", {}).to_xml()));
    click_action(action::open_load);
    c_ui_element_file_thumbnail& file = *panels->pages->load_browsers[0]->grid->get_thumbnails().at(0);
    for (const size_t length : {0, 5000})
    {
        file.set_description(ui, std::string(length, 'W'));
        file.open_button->is_hovered = true;
        for (uint32_t i = 0; i < 30; ++i)
            file.update(ui);
        const auto boxes = find_visible<c_ui_element_capsule_tooltip>(file);
        ASSERT_EQ(boxes.size(), 1u);
        const mm_ui_element* screen = &file;
        while (screen->parent)
            screen = screen->parent;
        const float top = boxes[0]->get_absolute_position().y;
        EXPECT_GE(top, 0) << length;
        EXPECT_LE(top + boxes[0]->size.y, screen->size.y) << length;
        EXPECT_GT(boxes[0]->size.y, 0.3f) << length;
    }
}

TEST_F(vehicle_panels, examples_show_what_they_cost_unless_money_is_infinite)
{
    editor.enter({"bench", {}, {100, 100, 100}}, {});
    const auto& examples = panels->pages->load_browsers[2]->grid->get_thumbnails();
    const auto list_prices = [&](bool is_free)
    {
        get_game_mode_settings().infinite_money = is_free;
        click_action(action::open_load);
        tick(20);
        std::vector<std::string> prices;
        for (c_ui_element_file_thumbnail* const example : examples)
            for (const c_ui_element_text* const text : find_visible<c_ui_element_text>(*example))
                if (text->text.view().starts_with('$'))
                    prices.emplace_back(text->text.view());
        click_action(action::close_page);
        return prices;
    };
    const std::vector<std::string> prices = list_prices(false);
    ASSERT_EQ(prices.size(), examples.size());
    for (size_t i = 0; i < prices.size(); ++i)
    {
        editor.load_path = examples[i]->path;
        editor.load_root = mm_file_root::rom;
        editor.handle_action(action::load);
        EXPECT_EQ(prices[i], "$" + std::to_string(editor.document.price)) << examples[i]->name.view();
    }
    EXPECT_TRUE(list_prices(true).empty());
    EXPECT_EQ(list_prices(false), prices);
    get_game_mode_settings().infinite_money = false;
}

TEST_F(vehicle_panels, spawn_tooltip_describes_a_loaded_example)
{
    editor.enter({"bench", {}, {100, 100, 100}}, {}); // has room for the train
    const auto is_described = [&]
    {
        tick(2);
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(root))
            if (button->click_action == static_cast<uint32_t>(action::spawn_if_clear))
                for (const auto& part : button->get_tooltip()->get_children())
                    for (const c_ui_element_text* const text : find_visible<c_ui_element_text>(*part))
                        if (text->text.view().find("needs a workbench at a railway") != std::string_view::npos)
                            return true;
        return false;
    };
    const auto load_train = [&]
    {
        click_action(action::open_load);
        tick(45);
        for (const char* const label : {"Example Vehicles", "Train"})
        {
            const auto texts = find_visible<c_ui_element_text>(root);
            const auto found = std::ranges::find_if(texts, [&](const auto* text) { return text->text == label; });
            ASSERT_NE(found, texts.end()) << label;
            click_on(**found);
        }
        ASSERT_EQ(editor.page, e_editor_page::main);
    };
    EXPECT_FALSE(is_described());
    load_train();
    EXPECT_TRUE(is_described());
    click_action(action::new_vehicle);
    EXPECT_FALSE(is_described()) << "that is of another vehicle";
}

TEST_F(vehicle_panels, message_pages_list_the_most_frequent_components)
{
    for (const int32_t kinds : {11, 12})
    {
        for (int32_t i = 1; i <= kinds; ++i)
            editor.missing_components.add(mm_string::from_int(i, "part %d"), i);
        editor.set_page(e_editor_page::missing_components);
        tick(20);
        mm_string message;
        for (const c_ui_element_text* const text : find_visible<c_ui_element_text>(*panels->pages->error_dialog))
            message += text->text;
        EXPECT_EQ(message.view().find("and 2 others") != message.view().npos, kinds == 12);
        EXPECT_NE(message.view().find(kinds == 12 ? "\t- 12 x part 12" : "\t- 1 x part 1"), message.view().npos);
        EXPECT_TRUE(editor.missing_components.entries.empty());
        click_action(action::dismiss);
        EXPECT_EQ(editor.page, e_editor_page::main);
    }
}

TEST_F(vehicle_panels, properties_close_before_their_component_is_deleted)
{
    enter(vehicle_design().add("01_block", {}).add("battery_small", {0, 1, 0}));
    editor.set_tool(e_editor_tool::select);
    editor.selected_component = c_editor_cell{{0, 1, 0}, 1};
    tick(20);
    EXPECT_TRUE(panels->panel->properties->is_open());
    editor.document.remove_and_record({editor.document.find({{0, 1, 0}, 1})});
    EXPECT_EQ(panels->panel->inspected, nullptr);
    EXPECT_FALSE(panels->panel->properties->is_open());
}

TEST_F(vehicle_panels, changes_of_properties_can_be_undone)
{
    const c_editor_cell cell = {{}, 1};
    enter(vehicle_design().add("seat_helm", {}), 16);
    editor.set_tool(e_editor_tool::select);
    editor.selected_component = cell;
    tick(60);
    const auto expect = [&](const char* name, int32_t hat)
    {
        tick(60);
        const c_scene_vehicle_component_seat& seat = *editor.document.find(cell)->as_seat();
        EXPECT_EQ(seat.custom_name, name);
        EXPECT_EQ(static_cast<int32_t>(seat.outfit_style), hat);
        ASSERT_EQ(panels->panel->inspected, &seat);
        EXPECT_EQ(find_visible<c_ui_element_editbox>(*panels->panel->properties).at(0)->get_text(), name);
    };
    click_on(*find_visible<c_ui_element_editbox>(*panels->panel->properties).at(0));
    type("a"), type("b"); // is one step
    click_on(*find_visible<c_ui_element_selector_base>(*panels->panel->properties).at(0)->right_arrow);
    expect("ab", 1);
    editor.handle_action(action::undo);
    expect("ab", 0);
    editor.handle_action(action::undo);
    expect("", 0);
    EXPECT_FALSE(editor.document.history.can_undo());
    editor.handle_action(action::redo);
    editor.handle_action(action::redo);
    expect("ab", 1);
}

TEST_F(vehicle_panels, undo_takes_back_one_slider_at_a_time)
{
    enter(vehicle_design().add("gyro", {}), 16);
    editor.set_tool(e_editor_tool::select);
    editor.selected_component = {{}, 1};
    tick(60);
    const auto get_slider = [&](size_t index) -> c_ui_element_slider&
    { return *find_visible<c_ui_element_slider>(*panels->panel->properties).at(index); };
    get_slider(0).handle.set_position(0.3f);
    tick();
    for (const float position : {0.998f, 0.5f}) // A drag begins within a step of the old value.
    {
        get_slider(1).handle.set_position(position);
        tick();
    }
    EXPECT_NEAR(get_slider(1).get_value(), 50, 0.01f);
    editor.handle_action(action::undo);
    tick(60);
    EXPECT_NEAR(get_slider(0).get_value(), 30, 0.01f);
    EXPECT_NEAR(get_slider(1).get_value(), 100, 0.01f);
}

TEST_F(vehicle_panels, looking_at_a_part_edits_nothing_and_leaves_no_open_list)
{
    const c_editor_cell seat_cell = {{}, 1}, tank_cell = {{0, 4, 0}, 1};
    constexpr auto unknown_mode = static_cast<c_seat_controls::e_hotkey_mode>(99);
    enter(vehicle_design().add("seat_helm", seat_cell.voxel).add("fluid_tank_medium", tank_cell.voxel), 16);
    editor.set_tool(e_editor_tool::select);
    c_scene_vehicle_component_seat& seat = *editor.document.find(seat_cell)->as_seat();
    seat.hotkey_modes[0] = unknown_mode;
    editor.selected_component = seat_cell;
    tick(100);
    ASSERT_EQ(panels->panel->inspected, &seat);

    editor.selected_component = tank_cell;
    tick(60);
    const auto lists = find_visible<c_ui_element_dropdown_list_base>(*panels->panel->properties);
    ASSERT_EQ(lists.size(), 1u);
    click_on(*lists[0]->open_button);
    ASSERT_TRUE(lists[0]->is_open());
    editor.selected_component = seat_cell;
    for (const float tilt : {1.0f, 0.0f, -1.0f, 0.0f})
    {
        tick(); // The first deletes the open list.
        root.handle_gamepad_axes({0, tilt});
    }
    EXPECT_EQ(ui.navigation_scope, nullptr);
    EXPECT_EQ(seat.hotkey_modes[0], unknown_mode);
}

TEST_F(vehicle_panels, batteries_tanks_and_winches_can_be_named)
{
    for (const char* const name : {"battery_small", "fluid_tank_small", "rope_hook_winch", "rope_hook_winch_large"})
    {
        enter(vehicle_design().add(name, {}));
        c_property_rows rows;
        editing::list_components(*editor.document.vehicle).at(0)->build_property_panel(rows);
        EXPECT_TRUE(rows.find(get_localized_text(e_text::display_name))) << name;
    }
}

// The moving part of a wheel weighs as much again.
TEST_F(vehicle_panels, chooser_and_total_show_the_whole_mass_of_a_part)
{
    enter(vehicle_design().add("wheel_medium", {}));
    EXPECT_EQ(editor.document.mass, 16);
    EXPECT_EQ(panels->panel->chooser->find_item("wheel_medium")->mass, 16);
}

TEST_F(vehicle_panels, money_is_what_the_vehicle_leaves)
{
    get_game_mode_settings().infinite_money = false;
    const auto price = static_cast<int32_t>(editor.document.price);
    for (const auto& [left, text, color] :
         {std::tuple(0, "$0", affordable_color), std::tuple(-1, "$-1", ui_color::error)})
    {
        editor.surroundings.money = price + left;
        tick();
        const auto labels = find_visible<c_ui_element_text_icon>(*panels->panel);
        const auto found = std::ranges::find_if(labels, [&](const auto* label) { return label->label->text == text; });
        ASSERT_NE(found, labels.end()) << text;
        EXPECT_TRUE(find_visible<c_ui_element_capsule>(**found).at(0)->color == color) << text;
    }
}

// The signs would hide what other tools mark. Beside the spawn button, a count is always there.
TEST_F(vehicle_panels, warnings_are_noticed_before_spawning_with_every_tool)
{
    const auto is_counted = [&]
    {
        const auto labels = find_visible<c_ui_element_text>(*panels->panel);
        return std::ranges::any_of(labels, [](const auto* label) { return label->text == "1 warning"; });
    };
    const auto buttons = find_visible<c_ui_element_button>(*panels->panel);
    c_ui_element_button* const spawn =
        *std::ranges::find(buttons, static_cast<uint32_t>(action::spawn_if_clear), &c_ui_element_button::click_action);
    tick();
    EXPECT_FALSE(is_counted());
    enter(vehicle_design().add("rope_hook_winch", {}), 8, make_translation({0, 10, 0}));
    options.toggles[show_editor_warnings] = true;
    using enum e_editor_tool;
    for (const e_editor_tool tool : {place, select, logic, paint, erase})
        for (const bool is_at_spawn : {false, true})
        {
            editor.set_tool(tool);
            ui.set_hover(is_at_spawn ? spawn : nullptr);
            tick(2);
            EXPECT_EQ(!find_visible<c_ui_element_icon>(*panels->overlay).empty(),
                      is_at_spawn || tool == place || tool == logic)
                << static_cast<uint32_t>(tool) << is_at_spawn;
            EXPECT_TRUE(is_counted());
        }
    options.toggles[show_editor_warnings] = false;
    tick();
    EXPECT_FALSE(is_counted());
}

TEST_F(vehicle_panels, number_of_warnings_lists_the_parts_and_leads_to_each)
{
    const mm_vec3i winches[] = {{}, {0, 0, 12}};
    enter(vehicle_design().add("rope_hook_winch", winches[0]).add("rope_hook_winch", winches[1]), 16,
          make_translation({0, 10, 0}));
    options.toggles[show_editor_warnings] = true;
    tick(2);
    EXPECT_EQ(panels->overlay->warning_list,
              world.scene.tech_tree->find_definition("rope_hook_winch")->get_display_name() + " x 2");
    for (const mm_vec3i& winch : {winches[0], winches[1], winches[0]})
    {
        click_id(panel_action_next_warning);
        EXPECT_LT(vec3d_distance(editor.camera.target.focus, editor.document.to_world({winch, 0})), 1e-6) << winch.z;
        tick(20);
        EXPECT_TRUE(
            std::ranges::any_of(find_visible<c_ui_element_text>(*panels->overlay), [](const auto* label)
                                { return label->text.view().find("not connected") != std::string_view::npos; }));
    }
}

TEST_F(vehicle_panels, boat_that_would_sink_or_roll_over_is_noticed_before_spawning)
{
    options.toggles[show_editor_warnings] = true;
    const auto is_warned = [&](const vehicle_design& design, const char* warning = "Won't float", bool is_ashore = true)
    {
        enter(design, 8, make_translation({0, is_ashore ? 10.0 : 0, 0}));
        tick(60);
        const auto labels = find_visible<c_ui_element_text>(*panels->panel);
        return std::ranges::any_of(labels, [&](const auto* label) { return label->text == warning; });
    };
    const vehicle_design raft = vehicle_design().fill({-3, 0, -3}, {3, 0, 3}).add("train_wheels", {0, 1, 0});
    EXPECT_FALSE(is_warned(raft)) << "it isn't made for the sea";
    EXPECT_TRUE(is_warned(raft, "Won't float", false)) << "it is spawned there";
    EXPECT_NE(panels->overlay->vehicle_warning.view().find("workbench on land"), std::string_view::npos);
    EXPECT_TRUE(is_warned(vehicle_design(raft).add("propeller", {0, -2, 0})));
    const std::string warning(panels->overlay->vehicle_warning.view());
    EXPECT_TRUE(warning.starts_with("Sinks: its mass is 112, but water carries only 80 of it.")) << warning;
    EXPECT_FALSE(is_warned(vehicle_design(raft).add("propeller", {0, -2, 0}).fill({-6, 0, -6}, {6, 0, 6})));

    const vehicle_design tank = vehicle_design().add("propeller", {0, -2, 0}).add("fluid_spawner", {0, 0, 0});
    EXPECT_TRUE(is_warned(vehicle_design(tank).shell({-3, 0, -7}, {3, 3, 7})));
    EXPECT_TRUE(panels->overlay->vehicle_warning.view().starts_with("Sinks with what fills its compartment tanks."));

    const auto make_hull = [](int32_t beam) {
        return vehicle_design().add("propeller", {0, -2, 0}).shell({-beam, 0, -8}, {beam, 5, 8});
    };
    EXPECT_TRUE(is_warned(make_hull(3), "Unstable"));
    EXPECT_FALSE(is_warned(make_hull(5), "Unstable"));
    EXPECT_FALSE(is_warned(make_hull(5), "Won't move"));

    EXPECT_TRUE(is_warned(vehicle_design().add("propeller", {0, 6, 0}).shell({-5, 0, -8}, {5, 5, 8}), "Won't move"));
    const std::string advice(panels->overlay->vehicle_warning.view());
    EXPECT_TRUE(advice.ends_with("Place it at least 5 blocks lower.")) << advice;
}

TEST_F(vehicle_panels, loose_piece_is_named_until_it_is_joined)
{
    options.toggles[show_editor_warnings] = true;
    enter(vehicle_design().fill({}, {3, 0, 0}).next_body().fill({0, 2, 0}, {1, 2, 0}), 8, make_translation({0, 10, 0}));
    const auto get_warning = [&]
    {
        tick(60);
        return std::string(panels->overlay->vehicle_warning.view());
    };
    const std::string warning = get_warning();
    EXPECT_TRUE(warning.starts_with("Loose piece (Block x 2): ")) << warning;
    click_id(panel_action_next_warning);
    EXPECT_EQ(editor.camera.target.focus, editor.document.to_world({{0, 2, 0}, 2}));
    editor.document.record_added({editor.document.add(
        create_vehicle_component(*world.scene.tech_tree->find_definition("01_block"), {{0, 1, 0}}, 1), {})});
    EXPECT_EQ(get_warning(), "");
    editor.document.undo();
    EXPECT_EQ(get_warning(), warning);
    editor.document.redo();
    EXPECT_EQ(get_warning(), "");
}

TEST_F(vehicle_panels, shaft_that_ends_at_a_closed_side_is_named)
{
    options.toggles[show_editor_warnings] = true;
    const mm_vec3i junction = {0, 0, -2};
    enter(vehicle_design()
              .add("hand_crank", {})
              .add("trans_straight", {0, 0, -1})
              .add("trans_t", junction)
              .add("hand_crank", {-1, 0, -2})
              .turn("0,0,1,0,1,0,-1,0,0"),
          8, make_translation({0, 10, 0}));
    tick(60);
    const std::string_view warning = panels->overlay->vehicle_warning.view();
    EXPECT_NE(warning.find("Dead end: the line from the Hand Crank meets a closed side of the Pipe T-Piece. Erase"),
              std::string_view::npos)
        << warning;
    click_id(panel_action_next_warning);
    EXPECT_EQ(editor.camera.target.focus, editor.document.to_world({junction, 1}));
}

TEST_F(vehicle_panels, vehicle_that_falls_apart_is_noticed_before_spawning)
{
    options.toggles[show_editor_warnings] = true;
    enter(vehicle_design().fill({}, {3, 0, 0}).next_body().fill({0, 1, 0}, {1, 1, 0}), 8, make_translation({0, 10, 0}));
    const auto is_warned = [&]
    {
        tick(60);
        return std::ranges::any_of(find_visible<c_ui_element_text>(*panels->panel),
                                   [](const auto* label) { return label->text == "Falls apart"; });
    };
    EXPECT_TRUE(is_warned());
    click_id(panel_action_next_warning);
    EXPECT_EQ(editor.camera.target.focus, editor.document.to_world({{0, 1, 0}, 2}));
    EXPECT_TRUE(editor.document.merge(1, 2));
    EXPECT_FALSE(is_warned());

    const std::string linked = vehicle_design()
                                   .fill({}, {3, 0, 0})
                                   .add("gate_not", {0, 1, 0})
                                   .next_body()
                                   .add("gate_not", {0, 4, 0})
                                   .link({0, 1, 0}, {0, 4, 1}, e_logic_node_type::on_off)
                                   .to_xml();
    editor.enter({"bench", make_translation({0, 10, 0}), {8, 8, 8}}, mm_buffer(linked.data(), linked.size()));
    EXPECT_TRUE(is_warned());
    click_id(panel_action_next_warning);
    EXPECT_EQ(editor.camera.target.focus, editor.document.to_world({{0, 4, 0}, 2}));
    editor.document.replace_links({editor.document.vehicle->logic_node_links[0]}, {});
    EXPECT_FALSE(is_warned());
}

TEST_F(vehicle_panels, example_vehicles_have_no_warnings_unless_they_would_sink)
{
    options.toggles[show_editor_warnings] = true;
    const std::set<std::string> sinking = {"car", "crane_truck", "mining_truck", "train"};
    for (const auto& file : std::filesystem::directory_iterator("rom/data/vehicles"))
    {
        if (file.path().extension() != ".xml")
            continue;
        std::stringstream text;
        text << std::ifstream(file.path()).rdbuf();
        const std::string design = text.str();
        for (const bool is_afloat : {false, true})
        {
            editor.enter({"bench", make_translation({0, is_afloat ? 0 : 100.0, 0}), {100, 100, 100}},
                         mm_buffer(design.data(), design.size()));
            tick(60);
            EXPECT_EQ(panels->overlay->warning_count, is_afloat && sinking.contains(file.path().stem().string()))
                << file.path() << (is_afloat ? " at sea" : " ashore");
        }
    }
}

TEST_F(vehicle_panels, warning_of_a_hidden_part_is_read_at_its_icon)
{
    enter(vehicle_design().add("rope_hook_winch", {}).shell({-4, -4, -4}, {4, 4, 4}));
    options.toggles[show_editor_warnings] = true;
    for (const e_editor_tool tool : {e_editor_tool::place, e_editor_tool::logic})
    {
        editor.set_tool(tool);
        tick();
        const auto icons = find_visible<c_ui_element_icon>(*panels->overlay);
        ASSERT_EQ(icons.size(), 1u);
        for (const float distance : {0.0f, 0.2f})
        {
            const mm_vec2 point = icons[0]->position + mm_vec2{distance, 0};
            editor.on_mouse_move({point.x / ui.platform.aspect_ratio, -point.y}, {}, 0);
            tick(40);
            EXPECT_EQ(find_visible<c_ui_element_capsule_tooltip>(*panels->overlay).size(), distance == 0)
                << static_cast<uint32_t>(tool);
        }
    }
}

TEST_F(vehicle_panels, warning_of_a_hidden_part_leaves_the_place_free_for_the_part_in_hand)
{
    options.toggles[show_editor_warnings] = true;
    editor.placement.choose_definition(*world.scene.tech_tree->find_definition("01_block"));
    for (const bool is_hidden : {true, false})
    {
        vehicle_design design;
        design.add("rope_hook_winch", {});
        enter(is_hidden ? design.shell({-4, -4, -4}, {4, 4, 4}) : design);
        tick();
        const auto icons = find_visible<c_ui_element_icon>(*panels->overlay);
        ASSERT_EQ(icons.size(), 1u);
        editor.on_mouse_move({icons[0]->position.x / ui.platform.aspect_ratio, -icons[0]->position.y}, {}, 0);
        tick(40);
        EXPECT_EQ(find_visible<c_ui_element_capsule_tooltip>(*panels->overlay).size(), is_hidden ? 0u : 1u);
    }
}

TEST_F(vehicle_panels, flip_key_mirrors_the_part_along_the_axis_that_it_is_written_at)
{
    constexpr mm_mat3i turns[] = {{}, {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}}, {{{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}}};
    editor.placement.choose_definition(*world.scene.tech_tree->find_definition("02_wedge"));
    const mm_vec2 block = editor.camera.camera.project_to_screen({0, 0.12, 0});
    editor.on_mouse_move({block.x, -block.y}, {}, 0);
    tick();
    const auto get_key = [](uint32_t action) { return get_input_action_table().actions[action]; };
    const auto names = [&](const c_ui_element_text& label, uint32_t action) {
        return label.text.view().find(("[" + get_key(action).get_binding_text() + "]").view()) !=
               std::string_view::npos;
    };
    const auto get_corner = [&] // of the part, turned and mirrored
    {
        const c_editor_placement& placement = editor.placement;
        return placement.placement.rotation * (placement.definition->get_mirror_signs() * mm_vec3i{1, 2, 3});
    };
    for (const mm_mat3i& turn : turns)
    {
        editor.placement.rotate(turn);
        tick();
        int count = 0;
        for (const auto* const label : find_visible<c_ui_element_text>(*panels->overlay))
            for (uint32_t axis = 0; axis < 3; ++axis)
                for (uint32_t key = 0; key < 3; ++key)
                    if (names(*label, action_editor_rotate_x + axis) && names(*label, action_editor_flip_x + key))
                    {
                        mm_vec3i mirrored = get_corner();
                        mirrored[axis] *= -1;
                        editor.on_key(get_key(action_editor_flip_x + key).key, true);
                        EXPECT_EQ(get_corner(), mirrored) << label->text.c_str();
                        ++count;
                    }
        EXPECT_EQ(count, 3);
    }
}

TEST_F(vehicle_panels, tooltips_cover_neither_the_part_that_is_held_against_their_component_nor_its_open_ports)
{
    enter(vehicle_design().add("motor_small", {}).turn("1,0,0,0,0,1,0,-1,0"));
    options.toggles[show_editor_warnings] = true;
    editor.camera.current.distance = editor.camera.target.distance = -5;
    auto& marker = panels->overlay->add<c_ui_element_composite_ext>(ui, {}, mm_vec2(), e_ui_anchor::centre);
    constexpr mm_mat3i quarter_turn = {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}}; // about the shaft
    constexpr float edge = 0.001f;
    const auto check = [&](float yaw, bool is_port) // The shaft's end is on top, and a side has the warning.
    {
        editor.camera.current.yaw = editor.camera.target.yaw = yaw;
        tick();
        const mm_camera& camera = editor.camera.camera;
        const mm_vec2 point = camera.project_to_screen({0, is_port ? 0.12 : -0.25, 0});
        editor.on_mouse_move({point.x, -point.y}, {}, 0);
        tick(40);
        EXPECT_EQ(editor.logic.hovered.has_value(), is_port);
        ASSERT_EQ(editor.placement.ghost_entries.size(), 1u);
        const auto tooltips = find_visible<c_ui_element_capsule_tooltip>(*panels->overlay);
        ASSERT_EQ(tooltips.size(), 1u);
        const c_editor_cell& held = editor.placement.ghost_entries[0].cell;
        std::vector<mm_vec3i> uncovered = {held.voxel};
        for (const c_round_port& port : editor.placement.list_shown_ports())
            uncovered.push_back(port.beyond);
        for (const mm_vec3i& voxel : uncovered)
        {
            ASSERT_TRUE(place_at_world_point(ui, marker, camera, editor.document.to_world({voxel, held.body_id})));
            const mm_vec2 inside = marker.get_absolute_position() - tooltips[0]->get_absolute_position();
            const mm_vec2 size = tooltips[0]->size;
            EXPECT_FALSE(inside.x > edge && inside.x < size.x - edge && inside.y > edge && inside.y < size.y - edge);
        }
    };
    for (const char* const part : {"01_block", "trans_angle"})
    {
        editor.placement.choose_definition(*world.scene.tech_tree->find_definition(part));
        for (int turns = 0; turns < 4; ++turns, editor.placement.rotate(quarter_turn))
            for (const float yaw : {0.0f, 2.0f, 4.0f})
                for (const bool is_port : {true, false})
                {
                    SCOPED_TRACE(testing::Message() << part << turns << " " << yaw << is_port);
                    check(yaw, is_port);
                }
    }
}

TEST_F(vehicle_panels, clicks_that_do_nothing_have_a_visible_reason)
{
    const auto point_at = [&](const mm_vec3i& voxel) // at its top
    {
        const mm_vec3d place = editor.document.vehicle->transform * (editing::to_meters(voxel) + mm_vec3d{0, 0.12, 0});
        const mm_vec2 point = editor.camera.camera.project_to_screen(place);
        editor.on_mouse_move({point.x, -point.y}, {}, 0);
        tick();
    };
    const auto click_at = [&](const mm_vec3i& voxel)
    {
        point_at(voxel);
        editor.on_mouse_button(0, true);
        editor.on_mouse_button(0, false);
        tick();
    };
    const auto get_reason = [&]
    {
        tick(2); // The panels show what the editor found in its last tick.
        const c_ui_element_text& reason = *panels->overlay->obstacle;
        return reason.is_visible ? std::string(reason.text.view()) : "";
    };
    const auto choose = [&](const char* part)
    { editor.placement.choose_definition(*world.scene.tech_tree->find_definition(part)); };

    const std::string advice = "Choose a part from the inventory: [tab]";
    point_at({9, 0, 0});
    EXPECT_EQ(get_reason(), advice + ". A boat needs a closed hull or floats.\nFor a finished vehicle: LOAD (the "
                                     "folder above), Example Vehicles");
    enter(vehicle_design().fill({}, {1, 0, 0}));
    point_at({9, 0, 0});
    EXPECT_EQ(get_reason(), "");
    point_at({});
    EXPECT_EQ(get_reason(), advice);
    enter(vehicle_design().add("01_block", {})); // after a lost connection, or a vehicle that the server refused
    EXPECT_TRUE(get_reason().ends_with("Example Vehicles. For your last one: Autosaves")) << get_reason();
    enter(vehicle_design().fill({}, {1, 0, 0}));
    const std::string notice = "Your last vehicle is kept: LOAD (the folder above), Autosaves";
    for (const uint32_t times : {1, 2})
    {
        editor.handle_action(action::new_vehicle);
        EXPECT_EQ(get_reason(), notice) << times;
    }
    ASSERT_TRUE(platform.file_system.write_user_text_file("cube.xml", vehicle_design().fill({}, {1, 1, 1}).to_xml()));
    editor.load_path = "cube.xml";
    enter(vehicle_design().fill({}, {1, 0, 0}));
    for (const std::string& reason : {notice, advice}) // The second time, it replaces an untouched new vehicle.
    {
        editor.handle_action(action::load);
        point_at({});
        EXPECT_EQ(get_reason(), reason);
        editor.handle_action(action::new_vehicle);
    }
    enter(vehicle_design().fill({}, {1, 0, 0}));
    point_at({});
    choose("01_block");
    EXPECT_EQ(get_reason(), "");

    // Most of the room is below a mast in the middle, and none around one that is as high as the workbench.
    for (const auto& [bottom, advice] : {std::pair(0, " To make room, use \"MOVE VEHICLE\"."), {-14, ""}})
    {
        enter(vehicle_design().fill({0, bottom, 0}, {0, 14, 0}));
        point_at({0, 14, 0});
        EXPECT_EQ(get_reason(), std::string("Outside the build area.") + advice);
    }

    enter(vehicle_design().fill({}, {4, 0, 0}).add("01_block", {1, 1, 0}));
    point_at({});
    EXPECT_EQ(get_reason(), "");
    choose("seat_helm");
    EXPECT_EQ(get_reason(), "Another part is in the way.");
    choose("01_block");
    editor.set_symmetry(1);
    point_at({4, 0, 0});
    EXPECT_EQ(get_reason(), "");
    editor.document.symmetry.transform = make_translation(editing::to_meters({3, 0, 0}));
    enter(vehicle_design().fill({}, {4, 0, 0}).add("01_block", {2, 1, 0}));
    point_at({4, 0, 0});
    EXPECT_EQ(get_reason(), "On the mirrored side: Another part is in the way.");
    enter(vehicle_design().fill({}, {4, 0, 0}));
    point_at({4, 0, 0});
    EXPECT_EQ(get_reason(), "");
    choose("seat_helm"); // so wide that it crosses the plane
    EXPECT_EQ(get_reason(), "On the mirrored side: Another part is in the way.");
    choose("monitor_3x2"); // from x = 2 to 4
    point_at({2, 0, 0});
    EXPECT_EQ(get_reason(), "");
    editor.set_symmetry(0);
    choose("01_block");

    enter(vehicle_design().add("01_block", {}).next_body().add("01_block", {0, 0, 4}));
    editor.set_tool(e_editor_tool::merge);
    click_at({});
    EXPECT_EQ(get_reason(), "");
    click_at({0, 0, 4});
    EXPECT_TRUE(get_reason().starts_with("Only bodies whose faces touch"));

    editor.set_tool(e_editor_tool::selection_grid);
    editor.grid.fit_to(*editor.document.vehicle->find_component_at_voxel({}), /*keeps_box*/ false);
    editor.grid.take(/*cuts*/ false);
    EXPECT_EQ(get_reason(), "Pasting here replaces the marked parts.");
    for (const auto& [height, reason] : {std::pair(2, ""), {40, "Parts that are outside the build area"}})
    {
        editor.grid.content_transform = make_translation(editing::to_meters({0, height, 0}));
        editor.grid.update_open_face_markers();
        EXPECT_EQ(get_reason().empty(), !*reason);
        EXPECT_TRUE(get_reason().starts_with(reason));
    }

    enter(vehicle_design().add("seat", {}));
    editor.set_tool(e_editor_tool::paint);
    options.paint_mode = static_cast<uint32_t>(e_paint_mode::fill);
    click_at({});
    EXPECT_EQ(get_reason(), "This paint mode doesn't work here. Use the brush.");
    options.paint_mode = static_cast<uint32_t>(e_paint_mode::brush);
    EXPECT_EQ(get_reason(), "");

    for (const auto& [part, has_own_color] : {std::pair("light_spot", true),
                                              {"indicator_lamp", true},
                                              {"instrument_panel", true},
                                              {"indicator_warning", false},
                                              {"seat", false}})
    {
        enter(vehicle_design().add(part, {}));
        editor.set_tool(e_editor_tool::paint);
        editor.paint.color = {255, 0, 0, 255};
        options.paint_mode = static_cast<uint32_t>(e_paint_mode::brush);
        click_at({});
        EXPECT_EQ(get_reason(), has_own_color ? "To color what shines here, choose the paint mode ADDITIVE." : "")
            << part;
        options.paint_mode = static_cast<uint32_t>(e_paint_mode::additive);
        EXPECT_EQ(get_reason(), "");
        click_at({});
        options.paint_mode = static_cast<uint32_t>(e_paint_mode::brush);
        click_at({});
        EXPECT_EQ(get_reason(), "") << part << " already shines in that color";
    }

    editor.set_tool(e_editor_tool::erase);
    click_at({});
    EXPECT_EQ(get_reason(), "Nothing is left to build on. Undo, or start a new vehicle.");
}

TEST_F(vehicle_panels, dragged_link_that_vanishes_or_replaces_another_has_a_visible_reason)
{
    const std::string text = vehicle_design()
                                 .add("gate_not", {}) // output, and input at z = 1
                                 .add("gate_not", {3, 0, 0})
                                 .add("gate_not", {6, 0, 0})
                                 .add("button_push", {9, 0, 0}, "custom_name=\"Night &lt;1>\"")
                                 .add("gate_negate", {0, 0, 4}) // the same with numbers
                                 .add("sensor_physics", {6, 0, 4})
                                 .next_body()
                                 .add("gate_not", {3, 0, 4})
                                 .link({3, 0, 0}, {0, 0, 1}, e_logic_node_type::on_off)
                                 .to_xml();
    editor.enter({"bench", {}, {8, 8, 8}}, mm_buffer(text.data(), text.size()));
    editor.set_tool(e_editor_tool::logic);
    editor.logic.view_mask |= 1u << static_cast<uint32_t>(e_logic_node_type::composite);
    const auto get_reason_at = [&](const mm_vec3i& voxel)
    {
        const mm_vec2 point =
            editor.camera.camera.project_to_screen(editor.document.vehicle->transform * editing::to_meters(voxel));
        editor.on_mouse_move({point.x, -point.y}, {0.1f, 0}, 0);
        tick(2); // The panels show what the editor found in its last tick.
        const c_ui_element_text& reason = *panels->overlay->obstacle;
        return reason.is_visible ? std::string(reason.text.view()) : "";
    };
    const struct
    {
        mm_vec3i from, to;
        const char* reason;
        bool is_refused;
    } cases[] = {
        {{0, 0, 4},
         {3, 0, 1},
         "Can't link number to on/off. Both ends need the same type. To convert it, use Threshold and set its limits.",
         true},
        {{3, 0, 1}, {0, 0, 5}, "Can't link on/off to number. Both ends need the same type.", true}, // two inputs
        {{0, 0, 0},
         {0, 0, 5},
         "Can't link on/off to number. Both ends need the same type. To convert it, use Numerical Switchbox and link a "
         "number to its On Value.",
         true},
        {{6, 0, 4},
         {0, 0, 5},
         "Can't link composite to number. Both ends need the same type. To convert it, use Composite Read (number) in "
         "a microcontroller.",
         true},
        {{0, 0, 1},
         {6, 0, 4},
         "Can't link on/off to composite. Both ends need the same type. To convert it, use Composite Read (on/off) in "
         "a microcontroller.",
         true},
        {{0, 0, 0}, {3, 0, 0}, "Two outputs can't be linked. Link an output to an input.", true},
        {{0, 0, 1}, {3, 0, 1}, "Two inputs can't be linked. Link an input to an output.", true},
        {{0, 0, 0}, {3, 0, 5}, "Parts that nothing joins can't be linked. Merge them, or use connectors.", true},
        {{6, 0, 0}, {6, 0, 1}, "", false}, // its own input
        {{0, 0, 1}, {6, 0, 0}, "Linking here replaces the earlier link.", false},
        {{6, 0, 0}, {0, 0, 1}, "Linking these again removes their link.", false}};
    for (const auto& [from, to, reason, is_refused] : cases)
    {
        SCOPED_TRACE(reason);
        EXPECT_EQ(get_reason_at(from), "");
        const uint32_t commits = editor.document.commit_count;
        editor.on_mouse_button(0, true);
        EXPECT_EQ(get_reason_at(to), reason);
        editor.on_mouse_button(0, false);
        EXPECT_EQ(editor.document.commit_count == commits, is_refused);
        EXPECT_EQ(get_reason_at(to), is_refused ? reason : "") << "after the release";
        EXPECT_EQ(get_reason_at({9, 0, 9}), "");
    }

    for (const auto& [voxel, name] : {std::pair(mm_vec3i{3, 0, 0}, "NOT"), {{9, 0, 0}, "NIGHT <<1>"}})
    {
        get_reason_at(voxel);
        const auto texts = find_visible<c_ui_vehicle_editor_logic_tooltip_content>(*panels->overlay);
        ASSERT_EQ(texts.size(), 1u);
        EXPECT_EQ(texts[0]->component_text->text, name);
    }
}

TEST_F(vehicle_panels, formats_block_lengths)
{
    EXPECT_TRUE(format_block_length(4, "<1>") == "<1>4 (1.00m)");
    EXPECT_TRUE(format_block_length(0, "") == "0 (0.00m)");
    EXPECT_TRUE(format_block_length(-2, "") == "-2 (-0.50m)");
}

TEST_F(vehicle_panels_slow, draws_every_page)
{
    const auto picture = [&](const std::string& name, int frames = 1)
    {
        tick(40);
        for (int i = 0; i < frames; ++i) // pictures of components appear a few per frame
        {
            panels->update();
            capture({60, 80, 90, 255});
        }
        capture({60, 80, 90, 255}).save("vehicle_panel_" + name);
    };
    picture("place", 2);
    click_id(panel_action_toggle_inventory_and_place);
    picture("inventory", 30);
    type("engine");
    panels->panel->choose_item(ui, &find_button("Small Engine")->item);
    picture("search");
    click_id(panel_action_toggle_inventory);
    click_id(panel_action_camera_popup);
    picture("display_options");
    click_id(panel_action_symmetry_popup);
    picture("symmetry");
    editor.set_tool(e_editor_tool::paint);
    tick();
    click_id(panel_action_color_popup);
    picture("paint");
    editor.set_tool(e_editor_tool::logic);
    picture("logic");
    editor.set_tool(e_editor_tool::selection_grid);
    picture("selection_grid");
    click_action(action::open_save);
    picture("save");
    editor.set_page(e_editor_page::load);
    picture("load");
    for (const auto& [page, name] :
         {std::pair(e_editor_page::save_name, "save_name"), std::pair(e_editor_page::load_error, "error"),
          std::pair(e_editor_page::statistics, "statistics"), std::pair(e_editor_page::spawn_blocked, "spawn_blocked")})
    {
        editor.set_page(page);
        picture(name);
    }
}
