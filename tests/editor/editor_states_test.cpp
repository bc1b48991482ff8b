// The editors' game states in a process without a display.
#include "editor/character/character_editor_state.h"
#include "editor/editor_world.h"
#include "editor/microcontroller/microprocessor_editor.h"
#include "editor/mission/mission_editor_state.h"
#include "editor/panels/mission/mission_editor_panel.h"
#include "editor/panels/vehicle/vehicle_editor_panel.h"
#include "editor/panels/vehicle/vehicle_editor_panels.h"
#include "editor/vehicle/vehicle_editor.h"
#include "editor/vehicle/vehicle_editor_state.h"
#include "editor/vehicle/view/vehicle_editor_view.h"
#include "logic/microprocessor/vehicle_microprocessor.h"
#include "platform/input/input_action.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "support/interface_on_screen.h"
#include "support/vehicle_rig.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/drawn_widgets.h"
#include "ui/widgets/properties/ui_properties_panel.h"

namespace
{
struct editor_states : editor_world
{
    editor_states() { scene.tech_tree->load_definitions(files); }

    void send_every_input(c_game_state& state)
    {
        const e_game_state shown = states.requested_index;
        mm_joystick_state gamepad;
        for (int32_t code = 0; code < 140; ++code)
            for (const int32_t action : {1, 0})
            {
                state.on_key(context, code, action);
                state.on_key_repeat(context, code);
                state.on_char_input(context, code);
                state.on_mouse_move(context, {{code / 70.0f - 1, 0.1f}}, 0.1f, 0, code % 3 - 1);
                state.on_mouse_button(context, {{code / 70.0f - 1, 0.1f}}, code % 4, action);
                state.on_gamepad_axes(context, gamepad);
                state.on_gamepad_buttons(context, gamepad, code, action);
                state.handle_ui_action(context, code);
                state.update(context, logic_to_game);
                if (states.requested_index != shown) // the action left the editor
                {
                    state.leave(context);
                    states.requested_index = shown;
                    state.enter(context);
                }
            }
    }
    // Makes the state `times` times. The first one is entered and prepared, and receives every input.
    template <class function> void visit(function make_state, int times, const auto& prepare)
    {
        for (int i = 0; i < times; ++i)
        {
            const std::unique_ptr<c_game_state> state = make_state();
            state->initialise(platform, manager, application_data, scene, logic_to_game);
            if (i == 0)
            {
                state->enter(context);
                prepare(*state);
                send_every_input(*state);
                state->leave(context);
            }
            state->unload(platform, application_data);
        }
    }
};

// The vehicle editor with a block on a workbench at the world's origin.
struct vehicle_editor_state : editor_states
{
    vehicle_editor_state()
    {
        states.requested_index = e_game_state::vehicle_editor;
        state.initialise(platform, manager, application_data, scene, logic_to_game);
        state.enter(context);
        state.editor->enter({"bench", {}, {8, 8, 8}}, {});
    }
    ~vehicle_editor_state() override
    {
        state.leave(context);
        state.unload(platform, application_data);
    }

    c_game_state_vehicle_editor state{deferred, render_resources};
};
} // namespace

TEST_F(vehicle_editor_state, spawn_key_places_no_vehicle_onto_another)
{
    const int32_t spawn_key = get_input_action_table().actions[action_editor_spawn_vehicle].key;
    c_vehicle_local_container_entry& entry = scene.local_vehicles->add_entry(7, {});
    for (const e_vehicle_entry_state progress :
         {e_vehicle_entry_state::requested, e_vehicle_entry_state::waiting_for_state, e_vehicle_entry_state::ready})
    {
        if (progress == e_vehicle_entry_state::ready)
            wait_until_loaded(add_vehicle({}));
        else
            entry.state = progress;
        EXPECT_TRUE(state.on_key(context, spawn_key, press_action)) << "it would also open the chat";
        state.update(context, logic_to_game);
        EXPECT_EQ(state.editor->page, e_editor_page::spawn_blocked);
        EXPECT_EQ(states.requested_index, e_game_state::vehicle_editor);
        state.editor->set_page(e_editor_page::main);
        entry.state = e_vehicle_entry_state::unloaded;
    }
}

TEST_F(vehicle_editor_state, enter_that_follows_typing_or_a_message_spawns_nothing)
{
    const std::string design = vehicle_design().add("seat", {}).to_xml();
    state.editor->enter({"bench", {}, {8, 8, 8}}, mm_buffer(design.data(), design.size()));
    const auto spawns = [&]
    {
        EXPECT_TRUE(state.on_key(context, key_enter, press_action)) << "it would open the chat";
        const bool is_queued =
            std::ranges::count(state.ui->context.actions, static_cast<uint32_t>(e_editor_action::spawn_if_clear)) > 0;
        state.ui->context.actions.clear();
        return is_queued;
    };
    state.editor->set_tool(e_editor_tool::select);
    state.editor->selected_component = c_editor_cell{{}, 1};
    state.update(context, logic_to_game);
    c_ui_element_editbox* const name = find_visible<c_ui_element_editbox>(*state.panels->panel->properties).front();
    state.ui->context.set_focus(name->content);
    EXPECT_FALSE(spawns());
    EXPECT_FALSE(state.ui->context.focus_element);
    EXPECT_FALSE(spawns());
    state.on_mouse_button(context, {}, 1, press_action);
    EXPECT_FALSE(spawns()) << "the properties are still open";
    state.editor->set_tool(e_editor_tool::place);
    state.update(context, logic_to_game);
    EXPECT_FALSE(spawns());
    state.on_key(context, key_left_shift, press_action);
    EXPECT_TRUE(spawns());

    state.editor->set_page(e_editor_page::confirm_overwrite);
    EXPECT_FALSE(spawns());
    state.editor->set_page(e_editor_page::main);
    EXPECT_FALSE(spawns()) << "the first press confirmed";
}

TEST_F(vehicle_editor_state, escape_drops_the_selection_before_it_opens_the_menu)
{
    state.editor->set_tool(e_editor_tool::select);
    state.editor->selected_component = c_editor_cell{{}, 1};
    EXPECT_TRUE(state.on_key(context, key_escape, press_action));
    EXPECT_FALSE(state.editor->selected_component);
    EXPECT_FALSE(state.on_key(context, key_escape, press_action));
    state.editor->set_tool(e_editor_tool::selection_grid);
    state.editor->grid.take(/*cuts*/ false);
    EXPECT_TRUE(state.on_key(context, key_escape, press_action));
    EXPECT_FALSE(state.editor->grid.has_content);
    EXPECT_FALSE(state.on_key(context, key_escape, press_action));
    state.editor->set_tool(e_editor_tool::place);
    constexpr int32_t key_1 = 13;
    state.on_key(context, key_1, press_action);
    ASSERT_TRUE(state.editor->placement.definition);
    EXPECT_TRUE(state.on_key(context, key_escape, press_action));
    EXPECT_FALSE(state.editor->placement.definition);
    EXPECT_FALSE(state.on_key(context, key_escape, press_action));
}

TEST_F(vehicle_editor_state, microcontroller_editor_leaves_no_camera_key_held)
{
    const int32_t forward = get_input_action_table().actions[action_editor_camera_forward].key;
    state.editor->camera.set_free(true);
    state.on_key(context, forward, press_action);
    ASSERT_TRUE(state.editor->camera.move_keys[0]);
    state.handle_ui_action(context, static_cast<uint32_t>(e_editor_action::open_microcontroller_editor));
    state.on_key(context, forward, 0);
    state.handle_ui_action(context, static_cast<uint32_t>(e_editor_action::close_microcontroller_editor));
    EXPECT_FALSE(state.editor->camera.move_keys[0]);
}

TEST_F(vehicle_editor_state, leaving_the_microcontroller_editor_loses_no_changes_to_a_placed_one)
{
    using enum e_editor_action;
    const struct
    {
        const char* way;
        const char* name;
        std::vector<e_editor_action> actions; // The second answers a question. Without any, the player dies.
        const char* placed_name;
    } cases[] = {{"exit without changes", "Old", {close_microcontroller_editor}, "Old"},
                 {"update", "New", {close_microcontroller_editor, apply_microcontroller}, "New"},
                 {"no update", "New", {close_microcontroller_editor, close_microcontroller_editor}, "Old"},
                 {"death", "New", {}, "New"}};
    for (const auto& [way, name, actions, placed_name] : cases)
    {
        SCOPED_TRACE(way);
        const std::string xml =
            vehicle_design()
                .add("microprocessor", {}, "", "<microprocessor_definition name='Old' width='2' length='2'/>")
                .to_xml();
        state.editor->enter({"bench", {}, {8, 8, 8}}, mm_buffer(xml.data(), static_cast<uint32_t>(xml.size())));
        const auto get_placed = [&]() -> c_editor_component&
        { return *state.editor->document.vehicle->find_component_at_voxel({}); };
        state.editor->set_tool(e_editor_tool::select);
        state.editor->selected_component = editing::get_cell(get_placed());
        state.handle_ui_action(context, static_cast<uint32_t>(confirm_microcontroller));
        state.microcontroller->definition.name = name;
        for (const e_editor_action action : actions)
        {
            EXPECT_EQ(state.editor->tool, e_editor_tool::microcontroller);
            state.handle_ui_action(context, static_cast<uint32_t>(action));
        }
        if (actions.empty())
            state.leave(context);
        else
            EXPECT_EQ(state.editor->tool, e_editor_tool::select);
        EXPECT_EQ(get_placed().as_microprocessor()->design.name, placed_name);
    }
}

TEST_F(editor_states, survive_every_input_and_action_without_graphics)
{
    const auto do_nothing = [](c_game_state&) {};
    states.requested_index = e_game_state::vehicle_editor;
    visit([&] { return std::make_unique<c_game_state_vehicle_editor>(deferred, render_resources); }, 100, do_nothing);

    spawn_local_character();
    states.requested_index = e_game_state::character_editor;
    const auto bind_character = [&](c_game_state& state)
    {
        state.main_thread_update(context);
        ASSERT_TRUE(scene.get_local_character()->is_wardrobe);
    };
    visit([&] { return std::make_unique<c_game_state_character_editor>(); }, 100, bind_character);

    states.requested_index = e_game_state::mission_editor;
    const auto open_location = [&](c_game_state& state)
    {
        auto& editor = static_cast<c_game_state_mission_editor&>(state);
        editor.document->add_location({.tile = "data/tiles/island12.xml", .name = "Bay"});
        editor.panel->clicked_location = editor.document->addon.locations[0].id;
        editor.handle_ui_action(context, mission_action_edit_location);
        for (uint32_t type = 0; type <= 12; ++type)
            editor.document->add_component(static_cast<e_addon_component_type>(type), {static_cast<float>(type), 0, 0});
        editor.select_component(1);
    };
    visit([&] { return std::make_unique<c_game_state_mission_editor>(deferred); }, 100, open_location);
}

TEST_F(vehicle_editor_state, undo_takes_back_a_move_on_the_workbench)
{
    constexpr int32_t key_y = 46, key_z = 47, key_left_ctrl = 97;
    const c_editor_document& document = state.editor->document;
    const auto press = [&](int32_t key)
    {
        state.on_key(context, key_left_ctrl, press_action);
        state.on_key(context, key, press_action);
        state.on_key(context, key_left_ctrl, 0);
    };
    const auto get_arrow = [&]
    {
        const mm_vec2 point =
            state.editor->camera.camera.project_to_screen(document.vehicle->transform * mm_vec3d{0.7, 0, 0});
        return mm_pointer_event{{point.x, -point.y}};
    };
    state.editor->set_tool(e_editor_tool::move);
    std::vector<double> places = {document.get_vehicle_offset().x};
    for (int i = 0; i < 2; ++i)
    {
        const mm_pointer_event start = get_arrow(), end = {start.position + mm_vec2{0.1f, 0}};
        state.on_mouse_move(context, start, 0, 0, 0);
        state.on_mouse_button(context, start, 0, press_action);
        state.on_mouse_move(context, end, 0.1f, 0, 0);
        state.on_mouse_button(context, end, 0, 0);
        places.push_back(document.get_vehicle_offset().x);
        ASSERT_GT(std::abs(places[i + 1] - places[i]), 0.1);
    }
    for (const size_t step : {1, 0})
    {
        press(key_z);
        EXPECT_DOUBLE_EQ(document.get_vehicle_offset().x, places[step]);
    }
    EXPECT_FALSE(document.history.can_undo());
    for (const size_t step : {1, 2})
    {
        press(key_y);
        EXPECT_DOUBLE_EQ(document.get_vehicle_offset().x, places[step]);
    }
}

TEST_F(vehicle_editor_state, menu_ends_the_drag_of_a_gizmo)
{
    state.editor->set_tool(e_editor_tool::move);
    const mm_vec3d point = state.editor->document.vehicle->transform * mm_vec3d{0.7, 0, 0};
    const mm_vec2 arrow = state.editor->camera.camera.project_to_screen(point);
    state.view->on_mouse_move({arrow.x, -arrow.y}, {});
    ASSERT_TRUE(state.view->on_mouse_button(0, press_action));
    EXPECT_TRUE(state.view->gizmos.vehicle_widget.is_dragging);
    state.release_input();
    EXPECT_FALSE(state.view->gizmos.vehicle_widget.is_dragging);
}
