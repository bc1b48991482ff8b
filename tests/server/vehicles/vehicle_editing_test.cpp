// A joined player who edits vehicles at an island's workbench, from the request to the vehicle in the water.
#include "editor/microcontroller/design_view.h"
#include "editor/microcontroller/editor_panel.h"
#include "editor/microcontroller/microprocessor_editor.h"
#include "editor/panels/component_chooser.h"
#include "editor/panels/vehicle/vehicle_editor_panel.h"
#include "editor/panels/vehicle/vehicle_editor_panels.h"
#include "editor/vehicle/vehicle_editor.h"
#include "editor/vehicle/vehicle_editor_state.h"
#include "foundation/math/rigid_transform.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "platform/input/pointer_event.h"
#include "render/base/ui/ui.h"
#include "scene/objects/area_objects.h"
#include "serialisation/game_data.h"
#include "server/characters/shared_world.h"
#include "server/lone_session.h"
#include "support/interface_on_screen.h"
#include "support/run_until.h"
#include "support/vehicle_rig.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/widgets/controls/ui_element_toggle.h"
#include "ui/widgets/panels/ui_color_picker.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_record_list.h"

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
        ada.ask<c_client_to_server_request_purchase_island>(tile->index.x, tile->index.y, false);
        EXPECT_TRUE(session.run_until([&] { return tile->is_purchased; }, 100));
        const mm_vec3d terminal = tile->get_definition()->find_object_by_id("workbench")->get_position();
        ada.ask<c_client_to_server_request_teleport>(terminal + mm_vec3d{-1, 0.5, 1.5});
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
        ada.ask<c_client_to_server_request_use_workbench>(static_cast<int32_t>(get_workbench().object_index));
        ASSERT_TRUE(session.run_until([&] { return get_state() == e_game_state::vehicle_editor; }, 600));
        session.run(10);
    }

    // ---- The mouse and the keyboard ----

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
        const mm_vec3d offset = editing::to_meters(side) * 0.49;
        const mm_vec2 at = state.editor->camera.camera.project_to_screen(state.editor->document.vehicle->transform *
                                                                         (editing::to_meters(voxel) + offset));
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
    void link(const mm_vec3i& from, const mm_vec3i& to) { drag(from, {}, to, {}); }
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
    c_game_state_vehicle_editor& state = static_cast<c_game_state_vehicle_editor&>(
        *ada.application.game_states->states[static_cast<uint32_t>(e_game_state::vehicle_editor)]);
};
} // namespace

TEST_F(vehicle_editing_slow, returns_a_vehicle_with_one_more_block_and_charges_for_both)
{
    constexpr int32_t key_digit_1 = 13, block_price = 2;
    const int32_t before = money();
    const uint32_t first = server.vehicles->add_record(get_workbench().transform).id;
    ASSERT_TRUE(session.server.platform.file_system.write_user_text_file_bin(
        get_vehicle_file_path(first), mm_string(vehicle_design().add("01_block", {}).to_xml())));
    server.vehicles->find_record(first)->is_editable = true;
    ASSERT_TRUE(session.run_until([&] { return seen.local_vehicles->find_vehicle(first) != nullptr; }));

    open_workbench();
    EXPECT_FALSE(server.vehicles->find_record(first));
    EXPECT_EQ(money(), before + block_price);
    tap(key_digit_1);
    click({});
    act(e_editor_action::spawn);
    ASSERT_TRUE(session.run_until([&] { return find_spawned() != nullptr; }, 600));
    EXPECT_EQ(get_state(), e_game_state::simulation);
    EXPECT_EQ(money(), before - block_price);

    mm_string text;
    ASSERT_TRUE(
        session.server.platform.file_system.read_user_text_file_bin(get_vehicle_file_path(find_spawned()->id), text));
    EXPECT_THAT(text.c_str(), testing::HasSubstr("<vp y=\"1\"/>"));
}

TEST_F(vehicle_editing_slow, builds_saves_sails_and_returns_a_boat_by_mouse_and_keys)
{
    constexpr mm_vec3i up = {0, 1, 0}, down = {0, -1, 0}, astern = {0, 0, -1}, ahead = {0, 0, 1};
    constexpr mm_vec3i battery = {0, 4, 7}, seat = {0, 4, 4}, motor = {0, -1, 3}, throttle_axis = {-1, 0, -1};
    constexpr int32_t key_digit_1 = 13, key_s = 40, key_left_control = 97;
    session.server.settings.mode.infinite_batteries = true;
    money() = 100000;
    const int32_t before = money();
    open_workbench();
    tap(key_digit_1);

    // A closed hull. The symmetry plane completes the port side.
    click_control(37);
    click_control(39);
    click_control(37);
    look(3 * pi / 4, 1.3f);
    drag({}, ahead, {-2, 0, 8}, {});
    EXPECT_EQ(count_parts(), 41u);
    for (const int32_t y : {0, 1})
    {
        drag({0, y, 1}, up, {-1, y, 1}, up);
        drag({0, y, 8}, up, {-1, y, 8}, up);
        drag({-2, y, 1}, up, {-2, y, 8}, up);
    }
    EXPECT_EQ(count_parts(), 41u + 2 * 22);
    drag({0, 2, 8}, up, {-2, 2, 1}, up);
    EXPECT_EQ(count_parts(), 41u + 2 * 22 + 40);

    choose_part("Pilot Seat");
    click({0, 3, 4}, up);
    choose_part("Small Battery");
    click({0, 3, 7}, up);
    choose_part("Small Electric Motor");
    look(pi / 4, -pi / 4);
    click({0, 0, 3}, down);
    choose_part("Propeller");
    click(motor, astern);
    EXPECT_EQ(count_parts(), 129u);

    click_control(32);
    std::vector<c_ui_element_point_button_toggle*> link_types =
        find_visible<c_ui_element_point_button_toggle>(*state.ui);
    std::erase_if(link_types, [](const auto* toggle) { return !toggle->callback; });
    ASSERT_GT(link_types.size(), 2u);
    click_element(*link_types[2]); // shows the electric nodes
    link(battery, motor);
    link(seat + throttle_axis, motor);
    click_control(32);
    EXPECT_EQ(state.editor->document.vehicle->logic_node_links.size(), 2u);

    click_control(34); // the paint tool
    click_control(50);
    session.run(45);
    click_element(*find_visible<c_ui_color_picker::paint_button>(*state.ui).at(3)->toggle);
    click_control(50);
    const mm_color8 color = state.editor->paint.colour;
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

    click_control(e_editor_action::spawn_if_clear);
    ASSERT_TRUE(session.run_until([&] { return find_spawned() != nullptr; }, 600));
    EXPECT_LT(money(), before - 129 * 2);
    const uint32_t boat = find_spawned()->id;
    ASSERT_TRUE(session.run_until(
        [&] { return server.local_vehicles->find_vehicle(boat) && seen.local_vehicles->find_vehicle(boat); }));
    const auto get_distance = [&]
    {
        const mm_vec3d place = server.vehicles->find_record(boat)->get_position();
        return std::abs(place.y) < 2 ? place.z - get_workbench().get_position().z : 0;
    };
    session.run(300);

    const double start = get_distance();
    const int32_t forward = get_input_action_table().actions[action_up].key;
    ada.ask<c_client_to_server_request_attach_character_to_seat>(shared_world::id_of(ada),
                                                                 c_component_address{boat, 0, seat});
    session.run(60);
    ada.application.on_key(forward, 1);
    EXPECT_TRUE(session.run_until([&] { return get_distance() > start + 10; }, 3000))
        << start << " to " << get_distance();
    ada.application.on_key(forward, 0);
    ada.ask<c_client_to_server_request_detach_character_from_seat>(shared_world::id_of(ada));
    session.run(60);

    ada.ask<c_client_to_server_request_edit_vehicle>(boat);
    ASSERT_TRUE(session.run_until([&] { return get_state() == e_game_state::vehicle_editor; }, 600));
    session.run(10);
    EXPECT_EQ(count_parts(), 129u);
    EXPECT_EQ(money(), before);
}

namespace
{
// The same for a player who hosts the session.
struct hosted_editing_slow : lone_session
{
    hosted_editing_slow()
    {
        g_is_dedicated_server = false;
        application_data.no_save_on_return = true;
        application.use_update_thread = false;
        application.get_time_ms = [this] { return time_ms += c_application_state_game::frame_ms + 1; };
        open_wide_screen(platform);
        network->reset_host();
        network->start_session(0);
        enter();
    }

    [[nodiscard]] bool tick_until(const std::function<bool()>& is_reached)
    {
        return poll_until(is_reached, [&] { tick(); });
    }

    uint32_t time_ms = 0;
};
} // namespace

TEST_F(hosted_editing_slow, opens_the_workbench_and_spawns_from_it)
{
    scene.is_local_appearance_ready = true;
    ASSERT_TRUE(tick_until([&] { return !network->joined_peers.empty(); }));
    mm_network_peer& host = *network->joined_peers[0];
    host.world_position = scene.tiles->spawn_position;
    scene.local_player = &scene.assign_player_character(host, 0, scene.tiles->spawn_position);
    c_pseudo_data_tile& tile = *scene.tiles->find_tile_at(scene.tiles->spawn_position);
    ASSERT_TRUE(tick_until([&] { return tile.is_simulating(); }));
    const c_scene_object* const workbench = tile.get_definition()->find_object_by_id("island12_area");
    ASSERT_TRUE(workbench);
    record_sender<c_client_to_server_request_use_workbench>()(network->requests,
                                                              static_cast<int32_t>(workbench->object_index));
    ASSERT_TRUE(tick_until([&] { return application.get_game_state() == e_game_state::vehicle_editor; }));
    auto& state = static_cast<c_game_state_vehicle_editor&>(*application.game_states->current);
    state.handle_ui_action(application.get_state_context(), static_cast<uint32_t>(e_editor_action::spawn));
    const auto is_spawned = [&](const auto& record) { return record->edit_grid_id == workbench->id; };
    EXPECT_TRUE(tick_until([&] { return std::ranges::any_of(scene.vehicles->records, is_spawned); }));
    EXPECT_EQ(application.get_game_state(), e_game_state::simulation);
}

TEST_F(vehicle_editing_slow, a_microcontroller_made_with_the_mouse_runs_on_the_server)
{
    money() = seen.game_data->currency = 100000;
    open_wide_screen(ada.platform);
    open_workbench();
    mm_ui& ui = *state.ui;
    const auto settle = [&] // pages fade by the real clock
    {
        for (int i = 0; i < 45; ++i)
            ui.update(ui.context);
        session.run(2);
    };
    const auto click_on = [&](const mm_ui_element& element) { click(get_pointer_over(ui, element)); };
    const auto click_action = [&](uint32_t action)
    {
        settle();
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(ui))
            if (button->click_action == action)
                return click_on(*button);
        ADD_FAILURE() << "No control for action " << action;
    };
    const auto type = [&](const char* text)
    {
        for (; *text; ++text)
            ada.application.on_char_input(static_cast<uint8_t>(*text));
        settle();
    };

    // An output that a NOT gate without an input feeds
    c_microprocessor_editor& designer = *state.microcontroller;
    click_action(static_cast<uint32_t>(e_editor_action::open_microcontroller_editor));
    click_action(mc_action_add_node);
    designer.panel->design_view->nodes.at(0).mode->set_value(ui.context, e_logic_node_mode::output);
    ui.context.actions.push_back(mc_action_node_mode);
    click_action(mc_action_show_logic);
    tap(key_tab);
    type("not");
    for (const c_ui_component_chooser::component_button* const button : designer.panel->chooser->buttons)
        if (button->is_visible && button->item.get_name() == "NOT")
            click_on(*button);
    tap(key_tab);
    click(designer.graph_to_screen({-1.9f, 0.1f}));
    ASSERT_EQ(designer.definition.group.components.size(), 1u);
    const auto get_node = [&](uint32_t id, bool is_input)
    {
        for (const c_graph_node& node : get_graph_nodes(*designer.definition.find_component(id)))
            if (node.is_input == is_input)
                return designer.graph_to_screen(node.position);
        throw std::runtime_error("the component has no such node");
    };
    const uint32_t gate = designer.definition.group.components[0]->id;
    const mm_vec2 from = get_node(gate, false), to = get_node(designer.definition.nodes.at(0)->component_id, true);
    ada.application.on_mouse_move({from}, {}, 0);
    session.run(2);
    ada.application.on_mouse_button({from}, 0, 1);
    ada.application.on_mouse_move({to}, to - from, 0);
    session.run(2);
    ada.application.on_mouse_button({to}, 0, 0);
    click_action(mc_action_show_save);
    click_action(mc_action_show_save_as);
    type("relay");
    click_action(mc_action_save_as);
    click_action(mc_action_leave);

    // Placed on the block in the middle of the screen
    tap(key_tab);
    type("microcontroller");
    for (const c_ui_component_chooser::component_button* const button : state.panels->panel->chooser->buttons)
        if (button->is_visible && button->item.microcontroller)
            click_on(*button);
    tap(key_tab);
    settle();
    click({});
    ASSERT_EQ(editing::list_components(*state.editor->document.vehicle).size(), 2u);
    act(e_editor_action::spawn);
    ASSERT_TRUE(session.run_until([&] { return find_spawned() != nullptr; }, 600));
    const uint32_t id = find_spawned()->id;
    const auto is_on = [&]
    {
        const c_scene_vehicle* const vehicle = server.local_vehicles->find_vehicle(id);
        return vehicle && vehicle_rig::get_output<bool>(*vehicle, {0, 1, 0});
    };
    EXPECT_TRUE(session.run_until(is_on, 1000));
}
