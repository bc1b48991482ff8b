// A joined player uses the in-game screens with the keyboard and the mouse.
#include "game_states/creative_menu/ui_creative_menu.h"
#include "game_states/hud/ui_button_keypad_input.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_network_hud.h"
#include "game_states/hud/ui_tutorial_popup_interface.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/simulation/simulation_actions.h"
#include "game_states/simulation/simulation_interface.h"
#include "server/drawing/screen_session.h"
#include "server/input/menu_controller.h"
#include "server/player_at_machine.h"
#include "ui/widgets/controls/ui_element_checkbox.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "vehicle/components/crew/button.h"

namespace
{
struct in_game_screens_slow : screen_session
{
    c_simulation_interface& interface_of(const simulated_machine& machine)
    {
        return *machine.application.simulation->interface;
    }
    void click(const mm_ui_element& element)
    {
        const mm_pointer_event pointer = {get_pointer_over(interface_of(client).interface_root, element)};
        client.play(
            [&](player_screen&)
            {
                client.application.on_mouse_move(pointer, {}, 0);
                client.application.on_mouse_button(pointer, 0, press_action);
                client.application.on_mouse_button(pointer, 0, 0);
            });
        session.run(5);
    }
    void press(const char* key)
    {
        client.play([&](player_screen& screen) { EXPECT_TRUE(screen.press_key(key)); });
        session.run(5);
    }
};
} // namespace

TEST_F(in_game_screens_slow, typed_keypad_values_survive_a_restart)
{
    using button = c_scene_vehicle_component_button;
    const uint32_t id = spawn(vehicle_design().add("button_keypad_large", {}), {0, 0, 1});
    const auto get_values = [&]
    { return std::to_array(get_component<button>(*world.local_vehicles->find_vehicle(id), {}).values); };
    const c_ui_button_keypad_input& keypad = *interface_of(client).keypad_input;
    session.run(10);
    press("e");
    ASSERT_TRUE(session.run_until([&] { return keypad.is_open(); }, 60));
    session.run(30);
    client.play([](player_screen& screen) { screen.enter_text("12.5"); }); // the dialog has the focus
    press("enter");
    EXPECT_TRUE(session.run_until([&] { return get_values()[0] == 12.5f; }, 60));
    EXPECT_EQ(get_values()[1], 0);
    EXPECT_FALSE(keypad.is_open());

    // No key reaches the game behind the dialog, also if the player has clicked beside its boxes.
    const c_ui_pause_menu_interface& menu = *client.application.menus->pause_menu;
    for (const char* const key : {"enter", "escape"})
    {
        SCOPED_TRACE(key);
        press("e");
        ASSERT_TRUE(session.run_until([&] { return keypad.is_open(); }, 60));
        client.play([](player_screen& screen) { screen.click({5, 5}); });
        press("w");
        EXPECT_TRUE(keypad.is_open());
        press(key);
        EXPECT_FALSE(keypad.is_open());
        EXPECT_FALSE(menu.is_open());
    }
    EXPECT_EQ(get_values()[0], 12.5f);

    session.server.save();
    session.restart_server();
    ASSERT_TRUE(session.run_until([&] { return world.local_vehicles->find_vehicle(id); }));
    EXPECT_EQ(get_values(), std::to_array({12.5f, 0.0f}));
}

TEST_F(in_game_screens_slow, only_administrators_and_unlocked_rules_change_the_name_plates_of_all_players)
{
    simulated_machine& other = session.start_client(3, {320, 180});
    ASSERT_TRUE(session.run_until(
        [&]
        {
            other.application.scene->is_local_appearance_ready = true;
            return other.application.get_game_state() == e_game_state::simulation;
        },
        2000));
    const auto set_locked = [&](bool is_locked)
    {
        for (simulated_machine* const machine : {&session.server, &client, &other})
            machine->settings.mode.host_lock = is_locked;
        session.run(10);
    };
    const auto find_checkbox = [&](const bool& setting) -> const mm_ui_element&
    {
        return *std::ranges::find(interface_of(client).creative_menu->rules, &setting,
                                  &c_ui_creative_menu::rule::setting)
                    ->checkbox;
    };
    client.play([&](player_screen&) { client.application.simulation->creative_menu_visible = true; });

    set_locked(true);
    click(find_checkbox(get_difficulty_settings().show_name_plates));
    session.run(10);
    EXPECT_TRUE(session.server.settings.difficulty.show_name_plates);
    set_locked(false);
    click(find_checkbox(get_difficulty_settings().show_name_plates));
    session.run(10);
    for (const simulated_machine* const machine : {&session.server, &client, &other})
        EXPECT_FALSE(machine->settings.difficulty.show_name_plates);

    set_locked(true);
    session.server.network->add_admin(session.server.platform.file_system, client.network->own_peer_id);
    session.run(10);
    click(find_checkbox(get_difficulty_settings().show_name_plates));
    session.run(10);
    for (const simulated_machine* const machine : {&session.server, &client, &other})
        EXPECT_TRUE(machine->settings.difficulty.show_name_plates);
}

TEST_F(in_game_screens_slow, all_vehicles_are_removed_only_after_a_question)
{
    const uint32_t id = spawn(vehicle_design().add("01_block", {}), {0, 0, 3});
    world.vehicles->find_record(id)->player_created = true;
    session.server.settings.mode.host_lock = client.settings.mode.host_lock = false;
    client.play([&](player_screen&) { client.application.simulation->creative_menu_visible = true; });
    session.run(10);
    const auto click_action = [&](uint32_t action)
    {
        const auto buttons = find_visible<c_ui_element_button>(interface_of(client).interface_root);
        const auto found = std::ranges::find(buttons, action, &c_ui_element_button::click_action);
        ASSERT_NE(found, buttons.end()) << action;
        click(**found);
        session.run(20);
    };
    click_action(sim_action_ask_clear_vehicles);
    press("escape");
    session.run(20);
    EXPECT_TRUE(client.application.simulation->creative_menu_visible);
    EXPECT_TRUE(world.vehicles->find_record(id));
    click_action(sim_action_ask_clear_vehicles);
    EXPECT_TRUE(world.vehicles->find_record(id));
    click_action(sim_action_clear_vehicles);
    EXPECT_TRUE(session.run_until([&] { return !world.vehicles->find_record(id); }, 120));
}

TEST_F(in_game_screens_slow, photo_mode_turns_the_camera_and_not_the_player)
{
    const auto turn = [&]
    {
        client.play([&](player_screen&) { client.application.on_mouse_move({}, {400, 100}, 0); });
        session.run(30);
    };
    const auto get_heading = [&]
    { return vec3_init_from_vec3d(seen.get_local_character()->get_look_frame().columns[2].xyz); };
    const mm_vec3 first = get_heading();
    turn();
    const mm_vec3 before = get_heading();
    EXPECT_LT(vec3_dot(first, before), 0.99f);
    client.play([&](player_screen&) { client.application.menus->enter_photo_mode(); });
    session.run(30);
    ASSERT_TRUE(client.application.simulation->photo_mode_active);
    turn();
    EXPECT_GT(vec3_dot(get_heading(), before), 0.999f);
    press("escape");
    session.run(60);
    ASSERT_FALSE(client.application.simulation->photo_mode_active);
    EXPECT_GT(vec3_dot(get_heading(), before), 0.999f);
}

TEST_F(in_game_screens_slow, debug_views_are_drawn_over_the_world)
{
    vehicle_design boat;
    for (int x = -2; x <= 2; ++x)
        boat.add("01_block", {x, 0, 0});
    spawn(boat, {0, -0.5, 4});
    c_game_state_simulation& simulation = *client.application.simulation;
    const auto count_changes = [&](const std::vector<mm_color8>& before, const std::vector<mm_color8>& after)
    { return std::inner_product(before.begin(), before.end(), after.begin(), 0, std::plus(), std::not_equal_to()); };

    const std::vector<mm_color8> plain = take_picture();
    press("f2");
    EXPECT_GT(count_changes(plain, take_picture("debug_vehicles")), 500); // also the label
    simulation.debug_draw_flags = 0x80;
    const std::vector<mm_color8> bodies = take_picture("debug_moving_physics");
    simulation.debug_draw_flags = 0x2000;
    EXPECT_GT(count_changes(bodies, take_picture("debug_static_physics")), 500);
    simulation.debug_draw_flags = UINT32_MAX;
    simulation.component_debug_flags.fill(true);
    take_picture("debug_all");
    press("f2");
    EXPECT_EQ(simulation.vehicle_debug_render_mode, 0u);
}

TEST_F(in_game_screens_slow, hud_and_popups_are_drawn_over_the_map)
{
    // Sums of the color channels: at the left edge, which the diving mask darkens, and in the middle of the popup.
    const auto get_brightness = [](const std::vector<mm_color8>& picture)
    {
        const mm_color8 edge = picture.at(90 * 320 + 1), popup = picture.at(144 * 320 + 64);
        return std::pair(edge.r + edge.g + edge.b, popup.r + popup.g + popup.b);
    };
    post_event(client.application.logic_to_game_queue, c_event_logic_to_game_toggle_map{});
    session.run(10);
    ASSERT_FALSE(client.application.simulation->is_world_ready());
    const auto [plain_edge, plain_place] = get_brightness(take_picture());

    post_event(client.application.logic_to_game_queue,
               c_event_logic_to_game_set_popup{"", true, false, "", {-0.6f, 0, 0.6f}});
    session.run(2);
    interface_of(client).hud->mask->is_visible = true; // The next tick would hide it.
    const auto [masked_edge, popup] = get_brightness(take_picture("map_with_hud"));
    EXPECT_LT(masked_edge, plain_edge - 50);
    EXPECT_LT(popup, plain_place - 50);

    c_event_logic_to_game_set_popup label; // of a place in the world, which the map covers
    label.ui_id = 1;
    label.flag_1 = label.flag_2 = true;
    post_event(client.application.logic_to_game_queue, label);
    session.run(2);
    take_picture();
    ASSERT_EQ(interface_of(client).popups.size(), 2u);
    EXPECT_TRUE(interface_of(client).popups[0]->is_visible);
    EXPECT_FALSE(interface_of(client).popups[1]->is_visible);
}

TEST_F(in_game_screens_slow, hud_covers_popups)
{
    const auto get_clock_brightness = [&](const char* name)
    {
        const std::vector<mm_color8> picture = take_picture(name);
        int sum = 0;
        for (uint32_t y = 9; y < 14; ++y)
            for (uint32_t x = 267; x < 272; ++x)
                sum += picture.at(y * 320 + x).r + picture.at(y * 320 + x).g + picture.at(y * 320 + x).b;
        return sum;
    };
    const int before = get_clock_brightness("clock");
    post_event(client.application.logic_to_game_queue,
               c_event_logic_to_game_set_popup{"", true, false, "", {0.68f, 0, 0.88f}});
    session.run(2);
    EXPECT_NEAR(get_clock_brightness("clock_before_popup"), before, before / 10);
}

TEST_F(in_game_screens_slow, popups_hang_on_their_vehicle)
{
    c_event_logic_to_game_set_popup popup;
    popup.flag_1 = popup.flag_2 = true; // shown, in the world
    popup.value = 50;                   // meters from which it is visible; the world's origin is farther away
    popup.value_2 = static_cast<int32_t>(spawn(vehicle_design().add("button_keypad_large", {}), {0, 0, 3}));
    post_event(client.application.logic_to_game_queue, popup);
    session.run(5);
    take_picture();
    ASSERT_EQ(interface_of(client).popups.size(), 1u);
    EXPECT_TRUE(interface_of(client).popups[0]->is_visible);
}

// The events of a whole application without a display. Their flags are set where they come first.
TEST(in_game_events, all_kinds_change_the_interface_and_leave_nothing_behind)
{
    for (int round = 0; round < 2; ++round)
    {
        player_at_machine player;
        player.simulation.create_interface(player.platform, *player.application.resource_manager,
                                           player.application_data);
        const auto& children = player.simulation.interface->interface_root.get_children();
        EXPECT_EQ(children.size(), 19u);
        EXPECT_EQ(std::ranges::count_if(children, [](const auto& child) { return child->is_visible; }), 3);

        const auto post = [&]<class event>(event)
        {
            if constexpr (requires { event{true}; })
                post_event(player.application.logic_to_game_queue, event{true});
            else
                post_event(player.application.logic_to_game_queue, event{});
        };
#define POST_EVENT(id, type) post(type{});
        LOGIC_TO_GAME_EVENTS(POST_EVENT)
#undef POST_EVENT
        player.application.apply_logic_to_game_events();

        std::vector<std::pair<int32_t, int>> posted;
        for (std::unique_ptr<c_event_game_to_logic> event; player.application.game_to_logic_queue.pop(event);)
        {
            const auto* const map = event->get_if<c_event_game_to_logic_set_map_minimised>();
            posted.emplace_back(event->get_type(), map ? map->minimised : -1);
        }
        EXPECT_EQ(posted,
                  (std::vector<std::pair<int32_t, int>>{{23, -1}, {25, 1}, {23, -1}, {8, -1}, {25, 0}, {25, 1}}));
        std::vector<uint32_t> requests;
        for (std::unique_ptr<c_client_to_server_request> sent; player.network.requests.pop(sent);)
            requests.push_back(sent->type_id);
        EXPECT_EQ(requests, (std::vector<uint32_t>{67, 67, 49}));
        player.simulation.unload(player.platform, player.application_data);
    }
}
