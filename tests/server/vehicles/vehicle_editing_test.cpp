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
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_record_list.h"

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
