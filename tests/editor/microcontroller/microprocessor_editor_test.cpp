#include "editor/microcontroller/microprocessor_editor.h"

#include "editor/microcontroller/design_view.h"
#include "editor/microcontroller/editor_panel.h"
#include "editor/microcontroller/microprocessor_files.h"
#include "editor/microcontroller/script_panel.h"
#include "editor/panels/component_chooser.h"
#include "editor/posted_actions.h"
#include "logic/microprocessor/components/microprocessor_component_lua_script.h"
#include "platform/settings/vehicle_editor_options.h"
#include "platform/text/localization.h"
#include "support/process_state.h"
#include "ui/screens/screen_parts.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/drawn_widgets.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "ui/widgets/text/ui_element_editbox_adv.h"

#include <set>

namespace
{
constexpr int32_t control_key = 97, z_key = 47, y_key = 46;
using link_list = std::vector<std::pair<uint32_t, uint32_t>>; // Each component, and the source of its first input.

// Drives the editor with the mouse and the keyboard, as its owner would.
template <class widgets> struct editor_rig : widgets
{
    editor_rig()
    {
        editor.enter(this->root);
        tick();
    }
    ~editor_rig() override { editor.release_resources(); }

    void tick(int count = 1)
    {
        for (int i = 0; i < count; ++i)
        {
            for (const uint32_t action : this->take_actions())
                EXPECT_TRUE(editor.handle_ui_action(action)) << action;
            editor.update(now += 17);
        }
    }
    void move_to(mm_vec2 position)
    {
        editor.on_mouse_move(position, position - this->pointer, 0);
        this->pointer = position;
        tick();
    }
    void stroke(mm_vec2 from, mm_vec2 to)
    {
        move_to(from);
        editor.on_mouse_button(0, press_action);
        tick();
        move_to(to);
        editor.on_mouse_button(0, 0);
        tick();
    }
    void drag_graph(mm_vec2 from, mm_vec2 to) { stroke(editor.graph_to_screen(from), editor.graph_to_screen(to)); }
    void click_graph(mm_vec2 point) { drag_graph(point, point); }
    void click_on(const mm_ui_element& element)
    {
        stroke(get_pointer_over(this->root, element), get_pointer_over(this->root, element));
    }
    void click_text(const char* text)
    {
        for (const c_ui_label_button* const button : find_visible<c_ui_label_button>(this->root))
        {
            if (button->label->text == text)
                return click_on(*button);
        }
        ADD_FAILURE() << "No button " << text;
    }
    void click_action(uint32_t action)
    {
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(this->root))
        {
            if (button->click_action == action)
                return click_on(*button);
        }
        ADD_FAILURE() << "No control for action " << action;
    }
    void key(int32_t code, bool with_control = false)
    {
        editor.on_key(control_key, with_control ? press_action : 0);
        editor.on_key(code, press_action);
        editor.on_key(code, 0);
        editor.on_key(control_key, 0);
        tick();
    }
    void place(const char* name, mm_vec2 corner)
    {
        key(key_tab);
        for (const char* letter = name; *letter; ++letter)
            this->root.handle_char(static_cast<uint8_t>(*letter));
        tick(40); // Otherwise a second choice would be a double click.
        for (const c_ui_component_chooser::component_button* const choice : editor.panel->chooser->buttons)
            if (choice->is_visible && choice->item.get_name() == name)
                click_on(*choice);
        key(key_tab);
        click_graph(corner + mm_vec2{0.1f, 0.1f});
    }
    void place_linked_gates()
    {
        click_text("LOGIC");
        place("NOT", {-1, 0});
        place("NOT", {1, 0});
        drag_graph({0, 0.125f}, {1, 0.125f});
    }
    void save_as(const char* name)
    {
        click_text("SAVE");
        click_action(mc_action_show_save_as);
        editor.panel->name_box->set_text(this->ui, name);
        click_action(mc_action_save_as);
    }
    static link_list get_links(const c_microprocessor_definition& design)
    {
        link_list links;
        for (const auto& component : design.group.components)
            links.emplace_back(component->id, component->inputs[0]->link_component_id);
        return links;
    }

    const test_folder folder;
    const scoped_process_state process{e_test_role::hosting_player, &folder};
    mm_file_system& files = this->platform.file_system;
    uint32_t backup_slot = 0, now = 0;
    c_vehicle_editor_options options;
    c_microprocessor_editor editor{files, backup_slot, options.slot_codes};
    c_microprocessor_definition& design = editor.definition;
};

using microprocessor_editor = editor_rig<widgets_on_screen>;
using microprocessor_editor_slow = editor_rig<drawn_widgets>;
} // namespace

TEST_F(microprocessor_editor, pasted_components_cover_no_others)
{
    place_linked_gates();
    drag_graph({-1.5f, -0.5f}, {2.5f, 1});
    key(key_c, true);
    for (int i = 0; i < 3; ++i)
        key(key_v, true); // at the same place
    const auto& components = design.group.components;
    ASSERT_EQ(components.size(), 8u);
    for (const auto& a : components)
        for (const auto& b : components)
        {
            const mm_vec2 way = b->position - a->position, size = get_microprocessor_component_size(*a);
            EXPECT_FALSE(a != b && std::abs(way.x) < size.x && way.y >= 0 && way.y < size.y) << a->id << ", " << b->id;
        }
}

TEST_F(microprocessor_editor, shift_places_several_until_it_is_released)
{
    click_text("LOGIC");
    place("NOT", {-2, 0});
    const size_t count = design.group.components.size();
    editor.on_key(key_left_shift, press_action);
    place("NOT", {-1, 0});
    click_graph({0.1f, 0.1f});
    EXPECT_EQ(design.group.components.size(), count + 2);
    editor.on_key(key_left_shift, 0);
    click_graph({1.1f, 0.1f});
    EXPECT_EQ(design.group.components.size(), count + 2);
}

TEST_F(microprocessor_editor, copy_paste_cut_and_undo_keep_ids_and_links_in_the_saved_file)
{
    place_linked_gates();
    drag_graph({-1.5f, -0.5f}, {2.5f, 1});
    key(key_c, true);
    for (const float y : {1.5f, -1.5f})
    {
        move_to(editor.graph_to_screen({0, y}));
        key(key_v, true);
    }
    drag_graph({-1.5f, -0.5f}, {2.5f, 1});
    key(key_x, true);
    EXPECT_EQ(design.group.components.size(), 4u);
    key(z_key, true);
    save_as("gates  ");

    const link_list expected = {{3, 0}, {4, 3}, {5, 0}, {6, 5}, {1, 0}, {2, 1}};
    c_microprocessor_definition saved;
    ASSERT_TRUE(read_microprocessor(files, mm_file_root::user, "data/microprocessors/gates.xml", saved));
    EXPECT_EQ(get_links(saved), expected);
    EXPECT_EQ(saved.id_counter, 6u);
    EXPECT_TRUE(files.user_file_exists("data/microprocessors/gates.png"));

    for (int i = 0; i < 5; ++i)
        key(z_key, true);
    EXPECT_TRUE(design.group.components.empty());
    for (int i = 0; i < 5; ++i)
        key(y_key, true);
    EXPECT_EQ(get_links(design), (link_list{{1, 0}, {2, 1}, {3, 0}, {4, 3}, {5, 0}, {6, 5}}));
}

TEST_F(microprocessor_editor, moves_deletions_and_unlinking_can_be_undone)
{
    place_linked_gates();
    drag_graph({-0.5f, 0.3f}, {-0.8f, 1.4f});
    EXPECT_TRUE(is_at(design.find_component(1)->position, {-1.25f, 1}));
    click_text("UNDO");
    EXPECT_TRUE(is_at(design.find_component(1)->position, {-1, 0}));

    click_graph({-0.5f, 0.3f});
    key(key_delete);
    EXPECT_EQ(get_links(design), (link_list{{2, 0}}));
    EXPECT_FALSE(editor.graph.can_redo());
    click_text("UNDO");
    EXPECT_EQ(get_links(design), (link_list{{2, 1}, {1, 0}}));

    drag_graph({1, 0.125f}, {0, 0.125f});
    EXPECT_EQ(get_links(design), (link_list{{2, 0}, {1, 0}}));
    drag_graph({1, 0.125f}, {-1, 0.125f}); // Two inputs don't link.
    click_text("UNDO");
    EXPECT_EQ(get_links(design), (link_list{{2, 1}, {1, 0}}));
}

TEST_F(microprocessor_editor, first_drag_from_a_node_draws_a_link_while_a_component_is_inspected_or_selected)
{
    click_text("LOGIC");
    place("Constant Number", {-1, 0});
    place("Abs", {1, 0});
    place("NOT", {-1, -1});
    const uint32_t number = design.group.components[0]->id;
    const auto get_source = [&] { return design.group.components[1]->inputs[0]->link_component_id; };
    const mm_vec2 output = {-0.02f, 0.125f}, input = {1.02f, 0.125f}; // within their boxes

    click_graph({-0.9f, 0.1f});
    click_on(*find_visible<c_ui_element_editbox>(*editor.panel->properties).at(0));
    root.handle_char('7');
    drag_graph(output, input);
    EXPECT_EQ(get_source(), number);
    EXPECT_EQ(editor.inspected, 0u);
    click_graph({-0.9f, 0.1f});
    EXPECT_STREQ(find_visible<c_ui_element_editbox>(*editor.panel->properties).at(0)->get_text().c_str(), "7");
    key(key_escape);

    const auto select_upper_row = [&] { drag_graph({-1.2f, -0.1f}, {2.2f, 0.7f}); };
    select_upper_row();
    drag_graph(output, output + mm_vec2{0, 1}); // grabs the selection
    EXPECT_EQ(design.group.components[0]->position.y, 1);
    EXPECT_EQ(design.group.components[1]->position.y, 1);
    key(z_key, true);
    drag_graph({-1.2f, -1.1f}, {0.2f, -0.3f}); // selects NOT
    drag_graph(output, input);
    EXPECT_EQ(get_source(), 0u) << "linking them again removes the link";
}

TEST_F(microprocessor_editor, dragged_link_that_vanishes_or_replaces_another_has_a_visible_reason)
{
    fill_localization_table(files);
    place_linked_gates();
    place("NOT", {1, 1});
    place("Abs", {-1, 1});
    const auto get_hint_at = [&](mm_vec2 point)
    {
        move_to(editor.graph_to_screen(point));
        tick();
        return std::string(editor.panel->hint->text.view());
    };
    const struct
    {
        mm_vec2 from, to;
        const char* hint;
        bool is_refused;
    } cases[] = {
        {{0, 1.125f},
         {1, 0.125f},
         "Can't link number to on/off. Both ends need the same type. To convert it, use Threshold and set its limits.",
         true},
        {{1, 0.125f}, {-1, 0.125f}, "Two inputs can't be linked. Link an input to an output.", true},
        {{0, 0.125f}, {2, 0.125f}, "Two outputs can't be linked. Link an output to an input.", true},
        {{2, 1.125f}, {1, 1.125f}, "Hold control to make several links", false}, // its own input
        {{2, 1.125f}, {1, 0.125f}, "Linking here replaces the earlier link.", false},
        {{1, 0.125f}, {2, 1.125f}, "Linking these again removes their link.", false}};
    for (const auto& [from, to, hint, is_refused] : cases)
    {
        SCOPED_TRACE(hint);
        EXPECT_EQ(get_hint_at(from), "");
        const link_list links = get_links(design);
        editor.on_mouse_button(0, press_action);
        EXPECT_EQ(get_hint_at(to), hint);
        editor.on_mouse_button(0, 0);
        EXPECT_EQ(get_links(design) == links, is_refused);
        EXPECT_EQ(get_hint_at(to), is_refused ? hint : "") << "after the release";
        EXPECT_EQ(get_hint_at({0, -0.5f}), "");
    }
}

TEST_F(microprocessor_editor, refused_links_call_the_nodes_what_their_tooltips_call_them)
{
    fill_localization_table(files);
    click_text("LOGIC");
    place("NOT", {0, 2});
    const auto get_node = [&](size_t box, bool is_input)
    {
        for (const c_graph_node& node : get_graph_nodes(*editor.graph.get_boxes().at(box)))
            if (node.is_input == is_input)
                return editor.graph_to_screen(node.position);
        return mm_vec2{};
    };
    for (const e_logic_node_mode mode : {e_logic_node_mode::input, e_logic_node_mode::output})
    {
        const bool is_output = mode == e_logic_node_mode::output;
        click_text("DESIGN");
        while (design.nodes.size() < 2)
            click_text("ADD NODE");
        for (size_t i = 0; i < 2; ++i)
        {
            click_on(*editor.panel->design_view->nodes.at(i).button);
            editor.panel->design_view->nodes.at(i).mode->set_value(ui, mode);
            editor.handle_ui_action(mc_action_node_mode);
        }
        click_text("LOGIC");
        const std::pair<size_t, const char*> cases[] = {
            {2, is_output ? "Two outputs can't be linked. Link an output to an input."
                          : "Two inputs can't be linked. Link an input to an output."},
            {0, is_output ? "Both ends receive a value. One end must send it."
                          : "Both ends send a value. One end must receive it."}};
        for (const auto& [box, hint] : cases)
        {
            stroke(get_node(1, is_output), get_node(box, is_output));
            tick();
            EXPECT_EQ(std::string(editor.panel->hint->text.view()), hint);
        }
    }
}

TEST_F(microprocessor_editor, changes_of_properties_and_scripts_can_be_undone)
{
    click_text("LOGIC");
    place("Constant Number", {-1, 0});
    click_graph({-0.9f, 0.1f});
    const auto get_value = [&]
    { return find_visible<c_ui_element_editbox>(*editor.panel->properties).at(0)->get_text(); };
    const mm_string first = get_value();
    click_on(*find_visible<c_ui_element_editbox>(*editor.panel->properties).at(0));
    for (const char digit : {'4', '2'})
    {
        root.handle_char(static_cast<uint8_t>(digit));
        tick();
    }
    const mm_string typed = get_value();
    EXPECT_NE(typed, first);
    click_text("UNDO");
    EXPECT_EQ(get_value(), first);
    click_text("REDO");
    EXPECT_EQ(get_value(), typed);
    click_text("UNDO");
    click_text("UNDO");
    EXPECT_TRUE(design.group.components.empty());

    place("Lua Script", {0, 0});
    const auto get_script = [&]
    { return dynamic_cast<c_microprocessor_component_lua_script&>(*design.group.components.at(0)).script_text; };
    const mm_string template_text = get_script();
    click_graph({0.5f, 0.6f});
    tick(40);
    click_action(mc_action_edit_script);
    editor.panel->script_panel->code->editor->set_text(ui, "x = 1");
    click_text("DONE");
    EXPECT_EQ(get_script(), "x = 1");
    click_text("UNDO");
    EXPECT_EQ(get_script(), template_text);
    click_text("REDO");
    EXPECT_EQ(get_script(), "x = 1");
}

TEST_F(microprocessor_editor, design_screen_can_undo_every_change)
{
    click_text("ADD NODE");
    design.nodes[0]->bridge->position = {-3, 0};
    place_linked_gates();
    drag_graph({-2, 0.125f}, {-1, 0.125f});
    const link_list links = get_links(design);
    ASSERT_EQ(links[0].second, design.nodes[0]->component_id);
    click_text("DESIGN");
    const auto& view = *editor.panel->design_view;
    const auto get_design = [&] { return write_microprocessor(design); };
    const auto choose = [&](auto& list, auto value, uint32_t action)
    {
        list.set_value(ui, value);
        editor.handle_ui_action(action);
    };
    const auto type_name = [&](const mm_ui_element& box)
    {
        click_on(box);
        for (const char letter : {'a', 'b', 'c'})
        {
            root.handle_char(static_cast<uint8_t>(letter));
            tick();
        }
    };
    const mm_vec2 symbol = get_pointer_over(root, *view.symbol_grid);
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"delete a node", [&] { click_action(mc_action_delete_node); }},
        {"add a node", [&] { click_text("ADD NODE"); }},
        {"name", [&] { type_name(*view.name_box); }},
        {"width", [&] { click_on(*view.width_slider); }},
        {"symbol",
         [&] {
             stroke(symbol, symbol + mm_vec2{0.1f, 0});
         }},
        {"node's place",
         [&] {
             stroke(get_pointer_over(root, *view.nodes[0].button), {-0.3f, 0.4f});
         }},
        {"type", [&] { choose(*view.nodes[0].type, e_logic_node_type::number, mc_action_node_type); }},
        {"type back", [&] { choose(*view.nodes[0].type, e_logic_node_type::on_off, mc_action_node_type); }},
        {"mode", [&] { choose(*view.nodes[0].mode, e_logic_node_mode::output, mc_action_node_mode); }}};
    std::vector<mm_string> designs = {get_design()};
    for (const auto& [name, change] : changes)
    {
        change();
        tick(2);
        EXPECT_NE(get_design(), designs.back()) << name;
        designs.push_back(get_design());
    }
    for (size_t i = std::size(changes); i-- > 0;)
    {
        click_text("UNDO");
        EXPECT_EQ(get_design(), designs[i]) << changes[i].first;
    }
    EXPECT_EQ(get_links(design), links);
    EXPECT_EQ(view.nodes.size(), 1u);
    for (size_t i = 0; i < std::size(changes); ++i)
    {
        click_text("REDO");
        EXPECT_EQ(get_design(), designs[i + 1]) << changes[i].first;
    }
}

TEST_F(microprocessor_editor, escape_drops_what_is_selected_before_it_opens_the_menu)
{
    place_linked_gates();
    const auto expect_two_steps = [&](const char* what)
    {
        EXPECT_TRUE(editor.on_key(key_escape, press_action)) << what;
        EXPECT_EQ(editor.inspected, 0u) << what;
        EXPECT_TRUE(editor.graph.selection.empty()) << what;
        EXPECT_FALSE(editor.on_key(key_escape, press_action)) << what;
    };
    click_graph({-0.5f, 0.3f});
    ASSERT_NE(editor.inspected, 0u);
    expect_two_steps("properties");
    drag_graph({-1.5f, -0.5f}, {2.5f, 1});
    ASSERT_FALSE(editor.graph.selection.empty());
    expect_two_steps("a group");
}

TEST_F(microprocessor_editor, menu_ends_a_drag_that_can_still_be_undone)
{
    place_linked_gates();
    move_to(editor.graph_to_screen({-0.5f, 0.3f}));
    editor.on_mouse_button(0, press_action);
    tick();
    move_to(editor.graph_to_screen({-0.8f, 1.4f}));
    editor.release_input();
    move_to(editor.graph_to_screen({0.5f, -1}));
    editor.on_mouse_button(0, 0);
    EXPECT_TRUE(is_at(design.find_component(1)->position, {-1.25f, 1}));
    click_text("UNDO");
    EXPECT_TRUE(is_at(design.find_component(1)->position, {-1, 0}));
}

TEST_F(microprocessor_editor, escape_takes_back_a_drag_and_the_release_then_does_nothing)
{
    click_text("ADD NODE");
    const auto& view = *editor.panel->design_view;
    const auto get_design = [&] { return write_microprocessor(design); };
    const auto expect_no_change = [&](const char* what, mm_vec2 from, mm_vec2 to)
    {
        const mm_string before = get_design();
        move_to(from);
        editor.on_mouse_button(0, press_action);
        tick();
        move_to((from + to) / 2);
        move_to(to);
        EXPECT_TRUE(editor.on_key(key_escape, press_action)) << what;
        EXPECT_EQ(get_design(), before) << what;
        move_to((from + to) / 2);
        move_to(to);
        editor.on_mouse_button(0, 0);
        tick();
        EXPECT_EQ(get_design(), before) << what;
        EXPECT_TRUE(editor.graph.selection.empty()) << what;
        EXPECT_EQ(editor.inspected, 0u) << what;
        EXPECT_FALSE(editor.on_key(key_escape, press_action)) << what;
    };
    const mm_vec2 symbol = get_pointer_over(root, *view.symbol_grid);
    expect_no_change("symbol", symbol, symbol + mm_vec2{0.1f, 0});
    expect_no_change("node", get_pointer_over(root, *view.nodes.at(0).button), {-0.3f, 0.4f});
    place_linked_gates();
    const auto drag_in_graph = [&](const char* what, mm_vec2 from, mm_vec2 to)
    { expect_no_change(what, editor.graph_to_screen(from), editor.graph_to_screen(to)); };
    drag_in_graph("component", {-0.5f, 0.3f}, {-0.8f, 1.4f});
    drag_in_graph("selection", {-1.5f, -0.5f}, {2.5f, 1});
    drag_in_graph("link", {0, 0.125f}, {1, 0.125f});
}

TEST_F(microprocessor_editor, script_page_keeps_a_long_script_and_reports_syntax_errors)
{
    click_text("LOGIC");
    place("Lua Script", {0, 0});
    mm_string& script = dynamic_cast<c_microprocessor_component_lua_script&>(*design.find_component(1)).script_text;
    click_graph({0.5f, 0.6f});
    const auto open_page = [&]
    {
        tick(40);
        click_action(mc_action_edit_script);
        EXPECT_EQ(editor.screen, e_microprocessor_screen::script);
    };
    open_page();
    click_text("DONE");
    EXPECT_EQ(script.length(), 600u);

    const mm_string long_script = std::string(7999, '-') + "\n";
    script = long_script;
    open_page();
    key(key_escape);
    tick(2);
    EXPECT_EQ(editor.screen, e_microprocessor_screen::logic);
    EXPECT_TRUE(script == long_script.view());

    open_page();
    editor.panel->script_panel->code->editor->set_text(ui, "x = = 1");
    tick(2);
    EXPECT_TRUE(editor.panel->script_panel->error_line->text.view().starts_with("line:1:"));

    editor.panel->script_panel->code->editor->set_text(ui, std::string(9000, '-'));
    tick(2);
    EXPECT_TRUE(
        editor.panel->script_panel->error_line->text.view().starts_with("The script is full (8192 characters)."));
}

TEST_F(microprocessor_editor, every_action_has_a_control)
{
    fill_localization_table(files);
    click_text("ADD NODE");
    const auto& node = editor.panel->design_view->nodes.at(0);
    const std::pair<mm_ui_element*, char> choices[] = {{node.type->open_button, 'n'}, {node.mode->open_button, 'o'}};
    for (const auto& [button, letter] : choices)
    {
        click_on(*button);
        root.handle_char(letter);
        key(key_enter);
    }
    EXPECT_EQ(design.nodes[0]->node.type, e_logic_node_type::number);
    EXPECT_EQ(design.nodes[0]->node.mode, e_logic_node_mode::output);

    click_text("LOGIC");
    place("Lua Script", {0, 0});
    click_graph({0.5f, 0.6f});
    for (c_ui_element_file_grid* const grid : {editor.panel->save_grid, &editor.panel->get_load_grid()})
        grid->add_file(ui, "a", 0, "a", "", mm_file_root::user);
    std::set<uint32_t> posted = {mc_action_node_type, mc_action_node_mode}; // by the lists above
    collect_actions(root, posted);
    for (uint32_t id = mc_action_drag_from_chooser; id <= mc_action_edit_script; ++id)
    {
        const bool is_answered = id <= mc_action_close_chooser ||
                                 (id >= mc_action_leave && id <= mc_action_show_save) || id >= mc_action_request_new;
        EXPECT_TRUE(!is_answered || posted.contains(id)) << id;
    }
}

TEST_F(microprocessor_editor, shows_the_whole_design_that_replaces_another)
{
    place_linked_gates();
    c_microprocessor_definition small;
    small.copy_from(design);
    editor.view_position = editor.view_target = {30, -30};
    ASSERT_TRUE(editor.edit_copy_of(small));
    tick();
    for (const c_microprocessor_component_base* const box : editor.graph.get_boxes())
    {
        const mm_vec2 place = editor.graph_to_screen(box->position);
        EXPECT_LT(std::max(std::abs(place.x), std::abs(place.y)), 0.9f);
    }
}

TEST_F(microprocessor_editor, design_page_edits_nodes_and_keeps_an_oversized_width)
{
    c_microprocessor_definition wide;
    wide.width = 10;
    editor.edit_copy_of(wide);
    auto& view = *editor.panel->design_view;
    click_text("ADD NODE");
    ASSERT_EQ(view.nodes.size(), 1u);
    const mm_vec2 marker = get_pointer_over(root, *view.nodes[0].button);
    stroke(marker, marker + mm_vec2{-0.5f, -0.14f});
    EXPECT_EQ(design.nodes[0]->node.position, (mm_vec3i{-1, 0, 1}));
    view.nodes[0].mode->set_value(ui, e_logic_node_mode::output);
    editor.handle_ui_action(mc_action_node_mode);
    EXPECT_TRUE(design.nodes[0]->bridge->is_output_bridge());
    editor.panel->design_view->commit();
    EXPECT_TRUE(design.nodes[0]->node.label == "Output") << design.nodes[0]->node.label.c_str();

    view.name_box->set_text(ui, "Pump");
    view.length_slider->set_value(ui, 5);
    const mm_vec2 pixel = get_pointer_over(root, *view.symbol_grid, {0.01f, 0.06f});
    stroke(pixel, pixel);
    EXPECT_TRUE(design.name == "Pump");
    EXPECT_EQ(std::tuple(design.width, design.length, design.symbol[9]), std::tuple(10u, 5u, 1u << 8));

    click_action(mc_action_delete_node);
    EXPECT_TRUE(design.nodes.empty() && design.group.bridges.empty());
}

TEST_F(microprocessor_editor, design_page_scrolls_to_an_added_node)
{
    for (int i = 0; i < 7; ++i)
        click_text("ADD NODE");
    tick(60);
    const auto& view = *editor.panel->design_view;
    const float bottom = view.nodes.back().entry->get_absolute_position().y;
    EXPECT_GE(bottom, view.node_list->get_absolute_position().y - 0.01f);
}

TEST_F(microprocessor_editor, nodes_added_on_the_design_page_lie_apart_on_the_logic_page)
{
    place_linked_gates();
    click_text("DESIGN");
    for (int i = 0; i < 4; ++i)
        click_text("ADD NODE");
    const auto boxes = editor.graph.get_boxes();
    ASSERT_EQ(boxes.size(), 6u);
    for (const auto* const a : boxes)
        for (const auto* const b : boxes)
        {
            const mm_vec2 way = b->position - a->position, size = get_microprocessor_component_size(*a);
            EXPECT_FALSE(a != b && way.x >= 0 && way.y >= 0 && way.x < size.x && way.y < size.y);
        }
    EXPECT_EQ(design.find_valid_nodes().size(), 4u) << "each has its own voxel of the footprint";
}

TEST_F(microprocessor_editor, file_pages_confirm_back_up_and_survive_failures)
{
    place_linked_gates();
    for (const char* const name : {"", "..", "a/b"})
        EXPECT_FALSE(editor.save(name)) << name;
    save_as("gates");
    EXPECT_EQ(backup_slot, 0u);
    save_as("GATES");
    EXPECT_TRUE(shows<c_ui_element_text>(root, "gates\n"));
    click_action(mc_action_confirm_overwrite);
    EXPECT_EQ(backup_slot, 1u);
    EXPECT_TRUE(files.user_file_exists("data/backups/microprocessors/autosave0.xml"));

    ASSERT_TRUE(files.write_user_text_file("broken.xml", "<microprocessor"));
    EXPECT_FALSE(editor.load(mm_file_root::user, "broken.xml"));
    click_action(mc_action_dismiss_message);
    EXPECT_TRUE(editor.graph.can_undo());

    click_text("NEW");
    click_action(mc_action_confirm_new);
    EXPECT_TRUE(design.group.components.empty());
    EXPECT_TRUE(editor.panel->name_box->get_text().empty()) << "that is the name of another microcontroller";
    click_text("LOAD");
    click_action(mc_action_load);
    EXPECT_EQ(get_links(design), (link_list{{1, 0}, {2, 1}}));
    EXPECT_EQ(backup_slot, 1u); // nothing was unsaved
    click_text("LOGIC");
    click_graph({-0.5f, 0.3f});
    key(key_delete);
    click_text("LOAD");
    click_action(mc_action_load);
    EXPECT_EQ(get_links(design).size(), 2u);
    ASSERT_TRUE(editor.load(mm_file_root::user, "data/backups/microprocessors/autosave1.xml"));
    EXPECT_EQ(get_links(design), (link_list{{2, 0}}));
    click_text("LOAD");
    click_action(mc_action_request_delete_file);
    EXPECT_TRUE(shows<c_ui_element_text>(root, "gates\n"));
    click_action(mc_action_confirm_delete_file);
    EXPECT_FALSE(files.user_file_exists("data/microprocessors/gates.xml"));

    click_text("BACK");
    save_as("");
    EXPECT_EQ(editor.screen, e_microprocessor_screen::save_as);
    EXPECT_TRUE(std::ranges::any_of(find_visible<c_ui_element_text>(root),
                                    [](const auto* text) { return text->text == "Please enter a name."; }));
    click_action(mc_action_dismiss_message);
}

TEST_F(microprocessor_editor, file_is_offered_the_name_of_the_design)
{
    const auto get_offered_name = [&]
    {
        click_text("SAVE");
        click_action(mc_action_show_save_as);
        const std::string name = editor.panel->name_box->get_text().c_str();
        click_action(mc_action_cancel);
        click_text("BACK");
        return name;
    };
    EXPECT_EQ(get_offered_name(), "") << "every new design has the same name";
    editor.panel->design_view->name_box->set_text(ui, "Pump");
    tick();
    EXPECT_EQ(get_offered_name(), "Pump");
    save_as("pump 2");
    EXPECT_EQ(get_offered_name(), "pump 2");
    editor.panel->design_view->name_box->set_text(ui, "Winch");
    tick();
    EXPECT_EQ(get_offered_name(), "Winch");
    editor.panel->design_view->name_box->set_text(ui, "Port/Starboard");
    tick();
    EXPECT_EQ(get_offered_name(), "Port Starboard") << "a file name can't have a slash";
}

TEST_F(microprocessor_editor, unsaved_changes_are_backed_up_every_five_minutes)
{
    constexpr uint32_t five_minutes = 300'000;
    const auto wait = [&]
    {
        now += five_minutes;
        tick();
        return backup_slot;
    };
    EXPECT_EQ(wait(), 0u);
    place_linked_gates();
    EXPECT_EQ(wait(), 1u);
    EXPECT_EQ(wait(), 1u);
    editor.reset_editing();
    EXPECT_EQ(backup_slot, 1u);
    ASSERT_TRUE(editor.load(mm_file_root::user, "data/backups/microprocessors/autosave0.xml"));
    EXPECT_EQ(get_links(design), (link_list{{1, 0}, {2, 1}}));
}

TEST_F(microprocessor_editor, changes_since_the_last_backup_survive_a_program_that_dies)
{
    tick();
    place_linked_gates();
    now += 61'000;
    tick();
    EXPECT_EQ(backup_slot, 0u);
    mm_array<mm_string> keys;
    c_microprocessor_editor next(files, backup_slot, keys);
    next.restore_recovery_copy();
    next.restore_recovery_copy();
    EXPECT_EQ(backup_slot, 1u);
    ASSERT_TRUE(editor.load(mm_file_root::user, "data/backups/microprocessors/autosave0.xml"));
    EXPECT_EQ(get_links(design), (link_list{{1, 0}, {2, 1}}));
}

TEST_F(microprocessor_editor_slow, draws_every_page)
{
    const auto picture = [&](const std::string& name)
    {
        tick(40);
        while (resources.create_pending(files), resources.process_pending(files))
            continue;
        const test_image image = screen.capture([&] { editor.render(); });
        image.save("microcontroller_" + name);
        return image;
    };
    capture();
    click_text("ADD NODE");
    click_on(*editor.panel->design_view->symbol_grid);
    picture("design");
    design.nodes[0]->bridge->position = {-2, 1};
    place_linked_gates();
    place("Clamp", {1, -1.5f});
    place("Lua Script", {2.5f, 1});
    const mm_vec2 link = editor.graph_to_screen({0.5f, 0.125f});
    EXPECT_EQ(picture("graph").at(static_cast<int32_t>(640 + link.x * 640), static_cast<int32_t>(360 - link.y * 360)),
              get_logic_node_type_color(e_logic_node_type::on_off));
    click_graph({1.5f, -1.2f});
    picture("inspector");
    key(key_tab);
    picture("chooser");
    key(key_tab);
    click_graph({3, 1.6f});
    editor.handle_ui_action(mc_action_edit_script);
    picture("script");
    click_text("DONE");
    save_as("gates");
    click_text("LOAD");
    picture("load");
}
