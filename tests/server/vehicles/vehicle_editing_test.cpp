// A joined player who edits vehicles at an island's workbench, from the request to the vehicle in the water.
#include "editor/microcontroller/design_view.h"
#include "editor/microcontroller/editor_panel.h"
#include "editor/microcontroller/microprocessor_editor.h"
#include "editor/microcontroller/script_panel.h"
#include "editor/panels/component_chooser.h"
#include "editor/panels/vehicle/vehicle_editor_pages.h"
#include "editor/panels/vehicle/vehicle_editor_panel.h"
#include "editor/panels/vehicle/vehicle_editor_panels.h"
#include "editor/vehicle/vehicle_editor.h"
#include "editor/vehicle/vehicle_editor_state.h"
#include "foundation/math/rigid_transform.h"
#include "logic/microprocessor/components/property_components.h"
#include "network/events/character_events.h"
#include "network/messages/messages.h"
#include "network/peer_data.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "platform/input/pointer_event.h"
#include "render/base/ui/ui.h"
#include "scene/objects/area_objects.h"
#include "serialisation/game_data.h"
#include "serialisation/player_settings.h"
#include "server/characters/shared_world.h"
#include "server/hosting_player.h"
#include "server/player/interaction_session.h"
#include "support/http_listener.h"
#include "support/interface_on_screen.h"
#include "support/microcontroller_xml.h"
#include "support/vehicle_rig.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/widgets/controls/ui_element_toggle.h"
#include "ui/widgets/panels/ui_color_picker.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "ui/widgets/text/ui_element_editbox_adv.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/monitor.h"

#include <filesystem>
#include <gmock/gmock.h>

namespace
{
struct vehicle_editing_slow : testing::Test
{
    vehicle_editing_slow()
    {
        EXPECT_TRUE(session.run_until([&] { return seen.get_local_character() != nullptr; }));
        seen.is_local_appearance_ready = true;
        EXPECT_TRUE(session.run_until([&] { return get_state() == e_game_state::simulation; }));
        tile = seen.tiles->find_tile_at(shared_world::own(ada).get_position());
        EXPECT_TRUE(session.run_until([&] { return tile->is_simulating(); }));
        session.network.joined_peers[1]->is_authorized = ada.network->local_player->is_authorized = true;
        teleport(get_terminal() + mm_vec3d{-1, 0.5, 1.5});
    }

    mm_vec3d get_terminal() const { return tile->get_definition()->find_object_by_id("workbench")->get_position(); }
    void teleport(const mm_vec3d& position)
    {
        ada.ask<c_client_to_server_request_teleport>(position);
        session.run(90);
    }
    e_game_state get_state() const { return ada.application.get_game_state(); }
    const c_scene_object_edit_grid& get_workbench() const
    {
        return *tile->get_definition()->find_object_by_id("island12_area")->as_edit_grid();
    }
    // Returns the vehicle that was last spawned from the workbench, or null.
    const c_vehicle_record* find_spawned() const
    {
        const c_vehicle_record* found = nullptr;
        for (const auto& record : server.vehicles->records)
            if (record->edit_grid_id == get_workbench().id)
                found = record.get();
        return found;
    }
    int32_t& money() { return server.game_data->currency; }
    void open_workbench()
    {
        controls.look_at(get_terminal());
        press_bound_key(action_interact_right);
        await_editor();
    }
    void await_editor()
    {
        ASSERT_TRUE(session.run_until([&] { return get_state() == e_game_state::vehicle_editor; }, 600))
            << controls.tooltip.text.c_str();
        session.run(10);
    }

    // ---- The mouse and the keyboard ----

    void press_bound_key(e_input_action action)
    {
        const int32_t key = get_input_action_table().actions[action].key;
        ada.application.on_key(key, 1);
        session.run(5);
        ada.application.on_key(key, 0);
        session.run(30);
    }
    void move_pointer(mm_vec2 point, mm_vec2 moved = {})
    {
        ada.application.on_mouse_move({point}, moved, 0);
        session.run(2);
    }
    void press(int32_t button, bool is_down)
    {
        ada.application.on_mouse_button({pointer}, button, is_down);
        session.run(1);
    }
    // Turns the editor's camera with the right button. A negative pitch looks up from below.
    void look(float yaw, float pitch)
    {
        const c_editor_camera::pose& pose = state.editor->camera.target;
        press(1, true);
        move_pointer({}, {(yaw - pose.yaw) / 2.5f, (pitch - pose.pitch) / 2.5f});
        press(1, false);
        session.run(60);
    }
    void point_at(const mm_vec3i& voxel, const mm_vec3i& side = {})
    {
        point_at(editing::to_meters(voxel) + editing::to_meters(side) * 0.49);
    }
    void point_at(const mm_vec3d& place) // in the vehicle
    {
        const mm_vec2 at =
            state.editor->camera.camera.project_to_screen(state.editor->document.vehicle->transform * place);
        pointer = {at.x, -at.y};
        move_pointer(pointer, {0.01f, 0});
    }
    void click(const mm_vec3i& voxel, const mm_vec3i& side)
    {
        point_at(voxel, side);
        press(0, true), press(0, false);
    }
    void drag(const mm_vec3i& from, const mm_vec3i& from_side, const mm_vec3i& to, const mm_vec3i& to_side)
    {
        point_at(from, from_side);
        press(0, true);
        point_at(to, to_side);
        press(0, false);
    }
    void click_control(uint32_t action)
    {
        session.run(45); // pages fade
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(*state.ui))
            if (button->click_action == action)
                return click_element(*button);
        ADD_FAILURE() << "No control for action " << action;
    }
    void click_control(e_editor_action action) { click_control(static_cast<uint32_t>(action)); }
    void type(std::string_view text)
    {
        for (const char character : text)
            ada.application.on_char_input(static_cast<uint8_t>(character));
        session.run(2);
    }
    void click_element(const mm_ui_element& element)
    {
        pointer = get_pointer_over(*state.ui, element);
        move_pointer(pointer);
        press(0, true), press(0, false);
        session.run(3);
    }
    void choose_part(std::string_view name)
    {
        using item_button = c_ui_component_chooser::component_button;
        tap(key_tab);
        type(name);
        session.run(45);
        const std::vector<item_button*> found = find_visible<item_button>(*state.ui);
        const auto wanted =
            std::ranges::find_if(found, [&](const item_button* button) { return button->item.get_name() == name; });
        ASSERT_NE(wanted, found.end()) << name;
        click_element(**wanted);
        tap(key_tab);
        session.run(45);
    }
    // Drags a link between two nodes of a type.
    void link(const mm_vec3i& from, const mm_vec3i& to, e_logic_node_type type)
    {
        point_at(find_marker(from, type));
        press(0, true);
        point_at(find_marker(to, type));
        press(0, false);
    }
    mm_vec3d find_marker(const mm_vec3i& voxel, e_logic_node_type type) const
    {
        const c_editor_component& component = *state.editor->document.vehicle->find_component_at_voxel(voxel);
        const std::span<const c_logic_node_definition> nodes = component.get_logic_nodes();
        for (uint32_t i = 0; i < nodes.size(); ++i)
        {
            if (nodes[i].type == type && component.to_body_voxel(nodes[i].position) == voxel)
                return state.editor->logic.get_marker_place(component, i);
        }
        throw std::runtime_error("there is no such node");
    }
    // ---- The microcontroller editor ----

    void settle() // pages fade by the real clock
    {
        for (int i = 0; i < 45; ++i)
            state.ui->update(state.ui->context);
        session.run(2);
    }
    void click_on(const mm_ui_element& element) { click(get_pointer_over(*state.ui, element)); }
    void click_action(uint32_t action)
    {
        settle();
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(*state.ui))
            if (button->click_action == action)
                return click_on(*button);
        ADD_FAILURE() << "No control for action " << action;
    }
    // Ends on the LOGIC page of a new design.
    void open_design_with_output(e_logic_node_type type)
    {
        mm_ui_draw_context& ui = state.ui->context;
        click_action(static_cast<uint32_t>(e_editor_action::open_microcontroller_editor));
        click_action(mc_action_add_node);
        const auto& node = designer.panel->design_view->nodes.at(0);
        node.type->set_value(ui, type);
        node.mode->set_value(ui, e_logic_node_mode::output);
        ui.actions.push_back(mc_action_node_type);
        ui.actions.push_back(mc_action_node_mode);
        click_action(mc_action_show_logic);
    }
    uint32_t place_logic(std::string_view name, mm_vec2 corner)
    {
        tap(key_tab);
        type(name);
        settle();
        for (const c_ui_component_chooser::component_button* const button : designer.panel->chooser->buttons)
            if (button->is_visible && button->item.get_name() == name)
            {
                click_on(*button);
                break;
            }
        tap(key_tab);
        click(designer.graph_to_screen(corner));
        return design.group.components.back()->id;
    }
    // Links the first output of a type to the first input of that type.
    void link_logic(uint32_t from_id, uint32_t to_id, e_logic_node_type type)
    {
        const auto get_node = [&](uint32_t id, bool is_input)
        {
            std::optional<mm_vec2> found;
            for (const c_graph_node& each : get_graph_nodes(*design.find_component(id)))
                if (!found && each.is_input == is_input && each.type == type)
                    found = designer.graph_to_screen(each.position);
            return found.value();
        };
        const mm_vec2 from = get_node(from_id, false), to = get_node(to_id, true);
        ada.application.on_mouse_move({from}, {}, 0);
        session.run(2);
        ada.application.on_mouse_button({from}, 0, 1);
        ada.application.on_mouse_move({to}, to - from, 0);
        session.run(2);
        ada.application.on_mouse_button({to}, 0, 0);
        session.run(1);
    }
    void write_script(mm_vec2 component, std::string_view script)
    {
        constexpr int32_t key_a = 22;
        click(designer.graph_to_screen(component));
        click_action(mc_action_edit_script);
        settle();
        click_on(*designer.panel->script_panel->code);
        ada.platform.input.modifier_held = true;
        tap(key_a);
        ada.platform.input.modifier_held = false;
        type(script);
        click_action(mc_action_back);
    }
    void save_design(std::string_view name) // and leaves the microcontroller editor
    {
        click_action(mc_action_show_save);
        click_action(mc_action_show_save_as);
        type(name);
        click_action(mc_action_save_as);
        click_action(mc_action_leave);
    }
    void choose_microcontroller()
    {
        tap(key_tab);
        type("microcontroller");
        settle();
        for (const c_ui_component_chooser::component_button* const button : state.panels->panel->chooser->buttons)
            if (button->is_visible && button->item.microcontroller)
                click_on(*button);
        tap(key_tab);
        settle();
    }

    size_t count_parts() const { return editing::list_components(*state.editor->document.vehicle).size(); }

    mm_vec2 pointer;
    void tap(int32_t key)
    {
        for (const int32_t action : {1, 0})
            ada.application.on_key(key, action);
        session.run(2);
    }
    void click(mm_vec2 point)
    {
        ada.application.on_mouse_move({point}, {}, 0);
        session.run(1);
        for (const int32_t action : {1, 0})
            ada.application.on_mouse_button({point}, 0, action);
        session.run(1);
    }
    void act(e_editor_action action)
    {
        state.ui->context.actions.push_back(static_cast<uint32_t>(action));
        session.run(2);
    }

    simulated_session session{60, 0, e_test_world::islands};
    simulated_machine& ada = session.start_client(11);
    c_scene& seen = *ada.application.scene;
    c_scene& server = *session.server.application.scene;
    c_pseudo_data_tile* tile = nullptr;
    player_controls controls{session, ada};
    c_game_state_vehicle_editor& state = static_cast<c_game_state_vehicle_editor&>(
        *ada.application.game_states->states[static_cast<uint32_t>(e_game_state::vehicle_editor)]);
    c_microprocessor_editor& designer = *state.microcontroller;
    c_microprocessor_definition& design = designer.definition;
};
} // namespace

TEST_F(vehicle_editing_slow, returns_a_vehicle_with_one_more_block_and_charges_for_both)
{
    constexpr int32_t key_digit_1 = 13, block_price = 2;
    const int32_t before = money();
    const uint32_t first =
        session.place_vehicle(get_workbench().transform, vehicle_design().add("01_block", {}).to_xml());
    server.vehicles->find_record(first)->is_editable = true;
    ASSERT_TRUE(session.run_until([&] { return seen.local_vehicles->find_vehicle(first) != nullptr; }));

    open_workbench();
    EXPECT_FALSE(server.vehicles->find_record(first));
    EXPECT_EQ(money(), before + block_price);
    tap(key_digit_1);
    click({});
    act(e_editor_action::spawn);
    ASSERT_TRUE(session.run_until([&] { return find_spawned() != nullptr; }, 600));
    EXPECT_TRUE(session.run_until([&] { return get_state() == e_game_state::simulation; }, 200));
    EXPECT_TRUE(seen.local_vehicles->find_vehicle(find_spawned()->id));
    EXPECT_EQ(money(), before - block_price);

    mm_string text;
    ASSERT_TRUE(
        session.server.platform.file_system.read_user_text_file_bin(get_vehicle_file_path(find_spawned()->id), text));
    EXPECT_THAT(text.c_str(), testing::HasSubstr("<vp y=\"1\"/>"));
}

TEST_F(vehicle_editing_slow, editor_stays_open_with_a_vehicle_that_the_server_refuses)
{
    constexpr int32_t key_digit_1 = 13;
    const uint32_t first =
        session.place_vehicle(get_workbench().transform, vehicle_design().add("01_block", {}).to_xml());
    server.vehicles->find_record(first)->is_editable = true;
    server.vehicles->find_record(first)->source_path = "Raft";
    ASSERT_TRUE(session.run_until([&] { return seen.local_vehicles->find_vehicle(first) != nullptr; }));
    open_workbench();
    tap(key_digit_1);
    click({});
    const int32_t before = std::exchange(money(), INT32_MIN); // others have spent it, and more
    act(e_editor_action::spawn);
    EXPECT_FALSE(session.run_until([&] { return get_state() != e_game_state::vehicle_editor; }, 600));
    const auto is_refusal = [](const c_ui_element_text* text) { return text->text == "It costs too much."; };
    EXPECT_TRUE(std::ranges::any_of(find_visible<c_ui_element_text>(*state.ui), is_refusal));
    EXPECT_EQ(count_parts(), 2u);
    tap(key_enter); // which is also the key for spawning
    session.run(60);
    EXPECT_FALSE(state.panels->pages->get_open_message());
    EXPECT_EQ(state.editor->page, e_editor_page::main);
    act(e_editor_action::undo);
    EXPECT_EQ(count_parts(), 1u);

    money() = before;
    act(e_editor_action::spawn);
    ASSERT_TRUE(session.run_until([&] { return get_state() == e_game_state::simulation; }, 600));
    ASSERT_TRUE(find_spawned());
    EXPECT_EQ(find_spawned()->source_path, "Raft");
}

TEST_F(vehicle_editing_slow, only_programs_that_the_player_spawned_send_requests_from_their_computer)
{
    using e_type = e_microprocessor_component_type;
    constexpr const char* script = "function onTick() if not sent then sent = true "
                                   "async.httpGet(property.getText(\"port\"), \"/\") end end";
    http_listener own_listener, foreign_listener;
    money() = seen.game_data->currency = 100000;
    open_wide_screen(ada.platform);
    open_workbench();
    open_design_with_output(e_logic_node_type::composite);
    place_logic("Property Text", {-1.9f, 0.6f});
    auto& port = static_cast<c_microprocessor_component_property_text&>(*design.group.components.back());
    port.name = "port";
    port.text = std::to_string(own_listener.port);
    place_logic("Lua Script", {1.1f, 0.1f});
    write_script({1.6f, 0.7f}, script);
    save_design("request");
    choose_microcontroller();
    click({});
    act(e_editor_action::spawn);
    ASSERT_TRUE(session.run_until([&] { return own_listener.was_called(); }, 1000));
    own_listener.receive();
    own_listener.hang_up(); // the thread for requests is free again

    // Another player's vehicle has the same script, but other properties.
    const std::string program =
        program_component(e_type::c_microprocessor_component_property_text, 4, 0,
                          "n='port' v='" + std::to_string(foreign_listener.port) + "'") +
        program_component(e_type::c_microprocessor_component_lua_script, 3, 1, "script='" + std::string(script) + "'");
    mm_mat4d above = get_workbench().transform;
    mat4d_get_translation(above).y += 20;
    const uint32_t foreign = session.place_vehicle(
        above, vehicle_design()
                   .add("microprocessor", {}, "",
                        microcontroller_xml(e_test_link::composite, e_test_link::composite, program, 3))
                   .to_xml());
    ASSERT_TRUE(session.run_until([&] { return seen.local_vehicles->find_vehicle(foreign) != nullptr; }));
    session.run(60);
    EXPECT_FALSE(foreign_listener.was_called());
}

TEST_F(vehicle_editing_slow, builds_saves_sails_and_returns_a_boat_by_mouse_and_keys)
{
    constexpr mm_vec3i up = {0, 1, 0}, down = {0, -1, 0}, astern = {0, 0, -1}, ahead = {0, 0, 1};
    constexpr mm_vec3i battery = {0, 4, 7}, seat = {0, 4, 4}, motor = {0, -1, 3}, rudder = {0, -1, -2},
                       monitor = {0, 2, 0}, controller = {0, 4, 1}, bulwark = {0, 4, 8};
    constexpr mm_vec3i throttle_axis = {-1, 0, -1}, occupied = {1, 0, 0};
    constexpr int32_t key_digit_1 = 13, key_s = 40, key_left_control = 97;
    money() = 100000;
    const int32_t before = money();
    open_wide_screen(ada.platform);
    open_workbench();

    // A microcontroller whose script draws a picture.
    using enum e_logic_node_type;
    open_design_with_output(video);
    link_logic(place_logic("Lua Script", {1.1f, 0.1f}), design.nodes.at(0)->component_id, video);
    write_script({1.6f, 0.7f}, "function onDraw() screen.drawClear() end");
    save_design("picture");
    tap(key_digit_1);

    // A closed hull. The symmetry plane completes the port side.
    click_control(37);
    click_control(39);
    click_control(37);
    look(3 * pi / 4, 1.3f);
    drag({}, ahead, {-3, 0, 8}, {});
    EXPECT_EQ(count_parts(), 57u);
    for (const int32_t y : {0, 1})
    {
        drag({0, y, 1}, up, {-2, y, 1}, up);
        drag({0, y, 8}, up, {-2, y, 8}, up);
        drag({-3, y, 1}, up, {-3, y, 8}, up);
    }
    EXPECT_EQ(count_parts(), 57u + 2 * 26);
    drag({0, 2, 8}, up, {-3, 2, 1}, up);
    EXPECT_EQ(count_parts(), 57u + 2 * 26 + 56);

    choose_part("Pilot Seat");
    click({0, 3, 4}, up);
    choose_part("Small Battery");
    click({0, 3, 7}, up);
    choose_microcontroller();
    click(controller + down, up);
    tap(key_digit_1);
    click(bulwark + down, up);

    // The motor's shaft leads to the propeller. The rudder hangs from a beam behind that.
    look(pi / 4, -pi / 4);
    for (const int32_t z : {0, -1})
        click({0, 0, z}, astern);
    choose_part("Small Electric Motor");
    click({0, 0, 3}, down);
    choose_part("Pipe");
    for (const int32_t z : {3, 2})
        click({0, -1, z}, astern);
    choose_part("Propeller");
    click({0, -1, 1}, astern);
    choose_part("Rudder");
    click(rudder - down, down);
    choose_part("Monitor 1x1");
    click(monitor + ahead, astern);
    EXPECT_EQ(count_parts(), 177u);
    const auto get_part = [&](const mm_vec3i& voxel) -> const c_editor_component&
    { return *state.editor->document.vehicle->find_component_at_voxel(voxel); };
    EXPECT_EQ(get_part(monitor).rotation.columns[2], up) << "its picture stands upright";

    click_control(32);
    std::vector<c_ui_element_point_button_toggle*> link_types =
        find_visible<c_ui_element_point_button_toggle>(*state.ui);
    std::erase_if(link_types, [](const auto* toggle) { return !toggle->callback; });
    ASSERT_GT(link_types.size(), 2u);
    click_element(*link_types[0]); // hides the on/off and number nodes
    click_element(*link_types[2]); // shows the electric nodes
    for (const mm_vec3i& user : {motor, rudder, monitor})
        link(battery, user, electric);
    click_element(*link_types[2]);
    click_element(*link_types[3]); // shows the video nodes
    link(controller, monitor, video);
    click_element(*link_types[3]);
    click_element(*link_types[0]);
    link(seat + throttle_axis, motor, number);
    link(seat, rudder, number);
    link(seat + occupied, monitor, on_off);
    click_control(32);
    const auto count_links = [&] { return state.editor->document.vehicle->logic_node_links.size(); };
    EXPECT_EQ(count_links(), 7u);

    // A copy of the bulwark beside it becomes a part of the hull.
    look(3 * pi / 4, 1.3f);
    click_control(35);
    ada.application.on_key(key_left_control, 1);
    click(bulwark, up);
    tap(key_c);
    ada.application.on_key(key_left_control, 0);
    const c_selection_grid& grid = state.editor->grid;
    for (const double side : {0.2, -0.2}) // The arrow points to the camera's side.
    {
        if (grid.get_offset() != mm_vec3i{})
            break;
        const mm_vec3d arrow = editing::to_meters(bulwark) + mm_vec3d{side, 0, 0};
        point_at(arrow);
        press(0, true);
        point_at(arrow + mm_vec3d{0.25, 0, 0});
        press(0, false);
    }
    EXPECT_EQ(grid.get_offset(), (mm_vec3i{1, 0, 0}));
    ada.application.on_key(key_left_control, 1);
    tap(key_v);
    ada.application.on_key(key_left_control, 0);
    click_control(35);
    EXPECT_EQ(count_parts(), 178u);
    EXPECT_EQ(state.editor->document.vehicle->bodies.size(), 1u);
    look(pi / 4, -pi / 4);

    click_control(34); // the paint tool
    click_control(50);
    session.run(45);
    click_element(*find_visible<c_ui_color_picker::paint_button>(*state.ui).at(3)->toggle);
    click_control(50);
    const mm_color8 color = state.editor->paint.color;
    click({0, 0, 6}, down);
    EXPECT_NE(color, (mm_color8{255, 255, 255, 255}));
    size_t painted = 0;
    for (const c_editor_component* const part : editing::list_components(*state.editor->document.vehicle))
        painted += std::ranges::count(part->surface_colors, color);
    EXPECT_EQ(painted, 1u);

    ada.application.on_key(key_left_control, 1);
    tap(key_s);
    ada.application.on_key(key_left_control, 0);
    click_control(e_editor_action::open_save_name);
    type("boat");
    click_control(e_editor_action::save_as);
    EXPECT_TRUE(std::filesystem::exists(session.server.folder.path + "/data/vehicles/boat.xml"));

    click_control(e_editor_action::new_vehicle);
    EXPECT_EQ(count_parts(), 1u);
    click_control(e_editor_action::open_load);
    click_control(e_editor_action::load);
    EXPECT_EQ(count_parts(), 178u);
    EXPECT_EQ(count_links(), 7u);

    click_control(e_editor_action::spawn_if_clear);
    ASSERT_TRUE(session.run_until([&] { return find_spawned() != nullptr; }, 600));
    EXPECT_LT(money(), before - 178 * 2);
    const uint32_t boat = find_spawned()->id;
    ASSERT_TRUE(session.run_until(
        [&] { return server.local_vehicles->find_vehicle(boat) && seen.local_vehicles->find_vehicle(boat); }));
    const auto get_distance = [&] // seawards
    {
        const mm_vec3d place = server.vehicles->find_record(boat)->get_position();
        return std::abs(place.y) < 2 ? get_workbench().get_position().z - place.z : 0;
    };
    session.run(300);

    const double start = get_distance();
    const int32_t forward = get_input_action_table().actions[action_up].key;
    const auto place_of = [&](const mm_vec3i& voxel)
    { return get_component(*seen.local_vehicles->find_vehicle(boat), voxel).get_world_position(); };
    const auto approach = [&] // Stands on the rocking boat's deck and looks at its seat.
    {
        ada.ask<c_client_to_server_request_teleport>(place_of(seat) + mm_vec3d{0.7, 0.8, 0});
        session.run(10);
        controls.look_at(place_of(seat));
    };
    for (int attempt = 0; attempt < 5 && !shared_world::own(ada).is_seated(); ++attempt)
    {
        approach();
        press_bound_key(action_use_seat);
    }
    ASSERT_TRUE(shared_world::own(ada).is_seated()) << controls.tooltip.text.c_str();
    ada.application.on_key(forward, 1);
    EXPECT_TRUE(session.run_until([&] { return get_distance() > start + 10; }, 3000))
        << start << " to " << get_distance();
    const auto& screen =
        get_component<c_scene_vehicle_component_monitor>(*server.local_vehicles->find_vehicle(boat), monitor);
    EXPECT_GT(screen.brightness, 0);
    EXPECT_EQ(screen.video_input.value.draw_source_count, 1u);

    const auto get_heading = [&]
    {
        const mm_vec3d& bow = server.vehicles->find_record(boat)->transform.columns[2].xyz;
        return std::atan2(bow.x, bow.z);
    };
    const double heading = get_heading();
    const int32_t left = get_input_action_table().actions[action_left].key;
    ada.application.on_key(left, 1);
    EXPECT_TRUE(
        session.run_until([&] { return std::abs(std::remainder(get_heading() - heading, 2 * pi)) > 0.3; }, 3000));
    ada.application.on_key(left, 0);
    ada.application.on_key(forward, 0);
    session.run(300); // It runs out.
    press_bound_key(action_use_seat);
    for (int attempt = 0; attempt < 5 && server.vehicles->find_record(boat); ++attempt)
    {
        approach();
        press_bound_key(action_return_to_workbench);
    }
    await_editor();
    EXPECT_EQ(count_parts(), 178u);
    EXPECT_EQ(money(), before);
}

TEST_F(vehicle_editing_slow, opens_the_workbench_once_its_island_is_loaded)
{
    const c_scene_object_edit_grid& workbench = get_workbench();
    const mm_vec3d position = workbench.get_position();
    const uint32_t key = workbench.object_index;
    teleport(position + mm_vec3d{20000, 10, 0});
    ASSERT_TRUE(session.run_until([&] { return !tile->is_simulating(); }, 3000));
    const std::string design = vehicle_design().add("01_block", {}).add("01_block", {0, 1, 0}).to_xml();
    mm_buffer compressed;
    compress_buffer(mm_buffer(design.data(), static_cast<uint32_t>(design.size())), compressed);
    mm_network_peer& peer = *session.network.joined_peers[1];
    queue_message_server_to_client_use_workbench(peer.single_queue, peer.peer_id, position, key, compressed);
    session.run(60);
    EXPECT_EQ(get_state(), e_game_state::simulation);
    teleport(position + mm_vec3d{0, 10, 0});
    await_editor();
    EXPECT_EQ(count_parts(), 2u);

    // The player dies at the workbench.
    session.network.send_to_all<c_server_to_client_event_kill_character>(shared_world::own(ada).record->id);
    EXPECT_TRUE(session.run_until([&] { return get_state() == e_game_state::simulation; }, 60));
    session.run(2);
    EXPECT_THAT(controls.notifications, testing::Contains(testing::HasSubstr("The workbenches keep it")));
}

using hosted_editing_slow = hosting_player;

// After a crash, the next session must not overwrite the newest backups.
TEST_F(vehicle_editing_slow, stores_the_next_backup_slot_during_the_visit)
{
    open_wide_screen(ada.platform);
    open_workbench();
    look(3 * pi / 4, 1.3f);
    choose_part("Small Battery");
    for (const int32_t height : {0, 1})
    {
        click({0, height, 0}, {0, 1, 0});
        EXPECT_TRUE(state.editor->files.autosave(*state.editor->document.vehicle));
    }
    const uint32_t next_slot = ada.application.session->application_data.vehicle_backup_slot;
    ASSERT_EQ(next_slot, 1u);
    session.run(2);
    mm_string settings;
    ASSERT_TRUE(ada.platform.file_system.read_user_text_file(player_settings_file, settings));
    const std::string expected = "vehicle_backup_slot=\"" + std::to_string(next_slot) + "\"";
    EXPECT_THAT(settings.c_str(), testing::HasSubstr(expected));
}

// The wheel turns in the same frame in which the pointer reaches the panel.
TEST_F(vehicle_editing_slow, wheel_over_the_properties_does_not_zoom_the_view)
{
    open_wide_screen(ada.platform);
    open_workbench();
    const std::string seat = vehicle_design().add("seat", {}).to_xml();
    state.editor->enter({"bench", {}, {80, 80, 80}}, mm_buffer(seat.data(), seat.size()));
    state.editor->set_tool(e_editor_tool::select);
    state.editor->selected_component = c_editor_cell{{}, state.editor->document.vehicle->bodies[0]->unique_id};
    session.run(2);
    settle();
    const c_ui_properties_panel& panel = *state.panels->panel->properties;
    ASSERT_TRUE(panel.is_visible);
    const float& distance = state.editor->camera.target.distance;
    const auto turn_wheel = [&](const mm_vec2& point)
    {
        move_pointer({});
        const float before = distance;
        ada.application.on_mouse_move({point}, {0.1f, 0}, 0);
        ada.application.on_mouse_move({point}, {}, -1);
        return distance - before;
    };
    EXPECT_NE(turn_wheel({0.1f, 0}), 0);
    for (const float x : {-0.49f, -0.2f, 0.2f, 0.49f})
        for (float y = -0.49f; y < 0.5f; y += 0.07f)
            EXPECT_EQ(turn_wheel(get_pointer_over(*state.ui, panel, mm_vec2{panel.size.x * x, panel.size.y * y})), 0)
                << x << " " << y;
}

TEST_F(hosted_editing_slow, opens_the_workbench_and_spawns_from_it)
{
    const c_scene_object* const workbench = tile->get_definition()->find_object_by_id("island12_area");
    ASSERT_TRUE(workbench);
    send_record<c_client_to_server_request_use_workbench>(network->requests,
                                                          static_cast<int32_t>(workbench->object_index));
    ASSERT_TRUE(tick_until([&] { return application.get_game_state() == e_game_state::vehicle_editor; }));
    auto& state = static_cast<c_game_state_vehicle_editor&>(*application.game_states->current);
    state.handle_ui_action(application.get_state_context(), static_cast<uint32_t>(e_editor_action::spawn));
    const auto is_spawned = [&](const auto& record) { return record->edit_grid_id == workbench->id; };
    EXPECT_TRUE(tick_until([&] { return std::ranges::any_of(scene.vehicles->records, is_spawned); }));
    EXPECT_TRUE(tick_until([&] { return application.get_game_state() == e_game_state::simulation; }));
}

TEST_F(vehicle_editing_slow, a_microcontroller_with_a_gate_and_a_script_runs_on_the_server)
{
    money() = seen.game_data->currency = 100000;
    open_wide_screen(ada.platform);
    open_workbench();
    // A NOT gate without an input writes a channel, which a script passes on to the output.
    open_design_with_output(e_logic_node_type::composite);
    const uint32_t gate = place_logic("NOT", {-1.9f, 0.6f}),
                   writer = place_logic("Composite Write (on/off)", {-1.9f, -0.6f}),
                   script = place_logic("Lua Script", {1.1f, 0.1f});
    ASSERT_EQ(design.group.components.size(), 3u);
    using enum e_logic_node_type;
    link_logic(gate, writer, on_off);
    link_logic(writer, script, composite);
    link_logic(script, design.nodes.at(0)->component_id, composite);
    EXPECT_EQ(design.nodes.at(0)->bridge->inputs.at(0)->link_component_id, script);

    write_script({1.6f, 0.7f}, "function onTick() output.setBool(2, input.getBool(1)) output.setNumber(1, 7) end");
    save_design("relay");

    // Placed on the block in the middle of the screen
    choose_microcontroller();
    click({});
    ASSERT_EQ(editing::list_components(*state.editor->document.vehicle).size(), 2u);
    act(e_editor_action::spawn);
    ASSERT_TRUE(session.run_until([&] { return find_spawned() != nullptr; }, 600));
    const uint32_t id = find_spawned()->id;
    const auto is_running = [&]
    {
        const c_scene_vehicle* const vehicle = server.local_vehicles->find_vehicle(id);
        if (!vehicle)
            return false;
        const auto& output = vehicle_rig::get_output<c_vehicle_logic_data_composite>(*vehicle, {0, 1, 0});
        return output.get_bool(1) && output.get_number(0) == 7;
    };
    EXPECT_TRUE(session.run_until(is_running, 1000));
}
