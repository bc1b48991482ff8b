#include "game/events/event_handlers.h"
#include "game_states/pause_menu/pause_menu_actions.h"
#include "game_states/pause_menu/ui_element_chat_box.h"
#include "game_states/pause_menu/ui_element_save_game_dialog.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "network/events/session_events.h"
#include "platform/input/input_action.h"
#include "platform/machine/crash_handler.h"
#include "render/base/resources/resource_texture.h"
#include "server/client/session_client.h"
#include "server/input/input_router.h"
#include "server/input/menu_controller.h"
#include "server/player_at_machine.h"
#include "support/test_folder.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/display/ui_element_pictures.h"

#include <filesystem>
#include <fstream>

namespace
{

using enum e_pause_menu_state;

const mm_input_action& binding_of(e_input_action action)
{
    return get_input_action_table().actions[action];
}

struct menus : testing::Test, player_at_machine
{
    menus()
    {
        g_is_server = true;
        get_game_mode_settings().creative_menu = true;
        spawn();
        wait();
    }
    ~menus() override { get_input_action_table() = {}; }

    e_pause_menu_state page() const { return application.menus->pause_menu->get_state(); }

    void escape()
    {
        strike(key_escape);
        wait();
    }

    c_ui_element_point_button* find_button(e_pause_menu_action action)
    {
        const auto buttons = find_visible<c_ui_element_point_button>(*application.menus->ui);
        const auto found = std::ranges::find(buttons, action, &c_ui_element_point_button::click_action);
        return found != buttons.end() ? *found : nullptr;
    }

    void click_button(e_pause_menu_action action)
    {
        const c_ui_element_point_button* const button = find_button(action);
        ASSERT_TRUE(button) << action;
        click(*button);
        wait();
    }

    bool shows(const mm_string& text)
    {
        return std::ranges::count(find_visible<c_ui_element_text>(*application.menus->ui), text,
                                  &c_ui_element_text::text) != 0;
    }

    size_t count_drawings() // excludes the version label and its plate, which are always drawn
    {
        application.menus->ui->render();
        EXPECT_TRUE(shows("v1.8.8 64Bit"));
        return application.menus->ui->context.drawings.size() - 2;
    }

    template <class event> std::vector<event> get_asked()
    {
        std::vector<event> found;
        for (const auto& each : asked)
        {
            if (const event* const wanted = each->template get_if<event>())
                found.push_back(*wanted);
        }
        return found;
    }

    template <class event> void tell(const event& told)
    {
        simulation.apply_logic_to_game_event(c_event_logic_to_game::of<event>(event(told)));
    }

    void hear(const mm_string& sender, const mm_string& message)
    {
        c_server_to_client_event_chat_message event;
        event.sender_name = sender;
        event.message = message;
        apply_event(session, event);
    }

    // Whether a key and a stick reach the character.
    bool can_walk()
    {
        const c_character_input& input = simulation.player_input;
        application.on_key(binding_of(action_up).key, press_action);
        const bool by_key = input.buttons != 0;
        application.on_key(binding_of(action_up).key, 0);
        tilt_stick(1);
        EXPECT_EQ(input.move != mm_vec2(), by_key);
        tilt_stick(0);
        return by_key;
    }

    void tilt_stick(float x, float y = 0)
    {
        platform.input.joysticks[0].axes[0] = x;
        platform.input.joysticks[0].axes[1] = y;
        application.on_gamepad_axes(platform.input.joysticks[0]);
    }

    const c_game_logic& logic = simulation.game_logic;
};

} // namespace

TEST_F(menus, escape_opens_the_pause_menu_and_closes_it)
{
    EXPECT_EQ(count_drawings(), 0u);
    application.on_key(binding_of(action_up).key, press_action);
    ASSERT_NE(simulation.player_input.buttons, 0u);
    simulation.player_input.all_changed = false;

    escape();
    EXPECT_EQ(page(), main_page);
    EXPECT_TRUE(shows("MENU"));
    EXPECT_TRUE(logic.is_simulation_paused);
    EXPECT_EQ(simulation.player_input.buttons, 0u) << "the character stops";
    EXPECT_TRUE(std::exchange(simulation.player_input.all_changed, false)) << "and the server hears of it";

    state.heard = 0;
    EXPECT_FALSE(can_walk());
    EXPECT_FALSE(simulation.player_input.all_changed) << "there is nothing more to send";
    type("w");
    application.on_mouse_button({}, 1, press_action);
    EXPECT_EQ(state.heard, 0u);

    escape();
    EXPECT_EQ(page(), closed);
    EXPECT_FALSE(logic.is_simulation_paused);
    EXPECT_EQ(count_drawings(), 0u);
    EXPECT_TRUE(can_walk());
}

TEST_F(menus, do_not_pause_a_dedicated_server)
{
    g_is_dedicated_server = true;
    escape();
    EXPECT_EQ(page(), main_page);
    EXPECT_TRUE(get_asked<c_event_game_to_logic_set_is_simulation_paused>().empty());
}

TEST_F(menus, give_the_controls_back_as_soon_as_resume_is_clicked)
{
    escape();
    const mm_ui_element& quit = *find_button(pause_action_quit);
    click(*find_button(pause_action_resume));
    wait(2);
    EXPECT_EQ(page(), closed);
    EXPECT_FALSE(logic.is_simulation_paused);

    state.heard = 0;
    click(quit); // it's still fading
    type("w");
    wait();
    EXPECT_EQ(page(), closed);
    EXPECT_EQ(state.heard, 3u);
}

TEST_F(menus, disable_entries_without_a_page)
{
    network.local_player = &network.find_or_add_player(0, "Own", true, true, true);
    escape();
    for (const e_pause_menu_action action : {pause_action_addon_editor})
    {
        EXPECT_FALSE(find_button(action)->is_enabled());
        click_button(action);
        EXPECT_EQ(page(), main_page);
    }

    application.game_states->states[4] = std::make_unique<c_game_state>();
    escape();
    escape();
    click_button(pause_action_addon_editor);
    EXPECT_EQ(application.game_states->requested_index, e_game_state::mission_editor);
    EXPECT_EQ(page(), closed);
}

TEST_F(menus, save_under_the_name_that_is_typed)
{
    escape();
    click_button(pause_action_save);
    EXPECT_EQ(page(), save_name);
    EXPECT_FALSE(shows("MENU"));
    click_button(pause_action_back);
    EXPECT_EQ(page(), main_page);
    EXPECT_TRUE(get_asked<c_event_game_to_logic_save_scene>().empty());

    click_button(pause_action_save);
    const mm_ui_element& name_box = *application.menus->pause_menu->save_dialog->name_box;
    click(name_box);
    click(name_box); // selects all
    type("../far isle ");
    click_button(pause_action_confirm_save);
    EXPECT_EQ(get_asked<c_event_game_to_logic_save_scene>().size(), 1u);
    EXPECT_TRUE(application.scene->is_named_save_requested);
    EXPECT_EQ(application.scene->requested_save_name, "far isle");
    EXPECT_EQ(page(), main_page);
}

TEST_F(menus, offer_the_name_of_the_save_that_was_loaded)
{
    for (const auto& [loaded, offered] : {std::pair{"reef", "reef"}, {"autosave", "my save"}, {"", "my save"}})
    {
        application_data.save_name = loaded;
        application.menus->create_interface();
        EXPECT_EQ(application.menus->pause_menu->save_dialog->name_box->get_text(), offered);
    }
}

TEST_F(menus, confirm_before_quitting)
{
    for (const bool is_host : {false, true})
    {
        g_is_server = is_host;
        escape();
        EXPECT_EQ(find_button(pause_action_save)->is_enabled(), is_host);
        click_button(pause_action_quit);
        EXPECT_TRUE(shows(is_host ? "UNSAVED PROGRESS" : "Are you sure you want to disconnect from this server?"));
        escape();
        EXPECT_EQ(page(), main_page) << "Escape cancels";
        EXPECT_FALSE(application_data.is_exit_requested);
        click_button(pause_action_quit);
        click_button(pause_action_confirm_quit);
        EXPECT_TRUE(std::exchange(application_data.is_exit_requested, false));
        application.menus->pause_menu->set_state(application.menus->ui->context, closed);
    }
}

TEST_F(menus, finish_saving_before_quitting)
{
    const test_folder folder;
    server_directory_override() = folder.path + "/";
    application.scene->start_session(platform.file_system, application_data);
    simulation.game_logic.initialise(platform, application_data);
    escape();
    click_button(pause_action_quit);

    const std::string saves = folder.path + "/saves";
    std::filesystem::remove_all(saves);
    std::ofstream(saves) << "in the way";
    click_button(pause_action_save_and_quit);
    EXPECT_FALSE(application_data.is_exit_requested) << "the save has failed";

    std::filesystem::remove(saves);
    click_button(pause_action_save_and_quit);
    EXPECT_TRUE(application_data.is_exit_requested);
    EXPECT_TRUE(std::filesystem::exists(saves + "/my save/scene.xml"));
    server_directory_override() = mm_string();
}

TEST_F(menus, hide_the_version_with_the_interface_of_the_state)
{
    const auto shows_version = [&]
    {
        wait(1);
        return std::ranges::any_of(find_visible<c_ui_element_text>(*application.menus->ui), [](const auto* text)
                                   { return text->text.view().starts_with(g_application_version); });
    };
    EXPECT_TRUE(shows_version());
    state.shows_interface = false;
    EXPECT_FALSE(shows_version());
}

TEST_F(menus, find_all_their_sprites_in_the_game_data)
{
    escape();
    for (const e_pause_menu_action next : {pause_action_save, pause_action_back, pause_action_quit})
    {
        click_button(next);
        for (c_ui_element_icon* const icon : find_visible<c_ui_element_icon>(*application.menus->ui))
        {
            mm_ui_draw_context& ui = application.menus->ui->context;
            ui.drawings.clear();
            icon->render(ui, {});
            EXPECT_EQ(ui.drawings.size(), 1u);
        }
        ASSERT_GT(count_drawings(), 0u);
        for (const mm_ui_drawing& drawn : application.menus->ui->context.drawings)
        {
            const mm_resource_texture* const texture = drawn.picture.texture;
            EXPECT_FALSE(texture && platform.file_system.is_file_missing(texture->root, texture->path));
        }
    }
}

TEST_F(menus, leave_the_session_on_escape_when_another_one_is_to_be_joined)
{
    application_data.join_requested = true;
    application.on_key(binding_of(action_up).key, press_action);
    EXPECT_EQ(simulation.player_input.buttons, 0u);
    escape();
    EXPECT_EQ(page(), closed);
    EXPECT_TRUE(application_data.is_exit_requested);
}

TEST_F(menus, set_the_volumes_with_sliders)
{
    application_data.settings.volumes = {1, 1, 0.333f, 0.5f, 1};
    application.menus->create_interface();
    escape();
    EXPECT_TRUE(get_asked<c_event_game_to_logic_set_audio_volumes>().empty());
    const c_ui_element_slider& music = *find_visible<c_ui_element_slider>(*application.menus->ui).at(volume_music);
    EXPECT_EQ(music.get_value(), 50);

    const mm_pointer_event pointer = {get_pointer_over(*application.menus->ui, *music.handle.button)};
    const float quarter = (music.size.x - music.size.y) / 4 / platform.aspect_ratio;
    application.on_mouse_move(pointer, {}, 0);
    application.on_mouse_button(pointer, 0, press_action);
    application.on_mouse_move(pointer, {-quarter, 0}, 0);
    wait();
    EXPECT_TRUE(shows("25%"));
    EXPECT_EQ(application_data.settings.volumes, (std::array<float, volume_count>{1, 1, 0.333f, 0.25f, 1}));
    const auto posted = get_asked<c_event_game_to_logic_set_audio_volumes>();
    ASSERT_EQ(posted.size(), 1u);
    EXPECT_EQ(posted[0].volumes[volume_music], 0.25f);
}

TEST_F(menus, can_be_navigated_with_a_gamepad)
{
    const auto use = [&](e_input_action action)
    {
        strike_pad(binding_of(action).pad_button);
        wait();
    };
    const auto step_right = [&]
    {
        tilt_stick(1);
        tilt_stick(0);
    };
    use(action_pause);
    EXPECT_EQ(application.menus->ui->context.hover_element, find_button(pause_action_resume));
    step_right();
    use(action_ui_select);
    EXPECT_EQ(page(), save_name);
    use(action_ui_back);
    EXPECT_EQ(page(), main_page);

    for (int i = 0; i < 6; ++i) // to the quit button; disabled entries are skipped
        step_right();
    use(action_ui_select);
    EXPECT_EQ(page(), confirm_unsaved_progress);
    use(action_ui_back);
    EXPECT_EQ(page(), main_page);
    EXPECT_FALSE(application_data.is_exit_requested);
    EXPECT_EQ(simulation.player_input.buttons, 0u);
    use(action_ui_back);
    EXPECT_EQ(page(), closed);
}

TEST_F(menus, removing_a_gamepad_releases_its_buttons_and_sticks)
{
    const c_character_input& input = simulation.player_input;
    mm_joystick_state& gamepad = platform.input.joysticks[0];
    const int32_t jump = binding_of(action_jump).pad_button;
    gamepad.present = gamepad.buttons[static_cast<size_t>(jump)] = true;
    application.on_gamepad_buttons(gamepad, jump, press_action);
    tilt_stick(0, -1);
    wait();
    EXPECT_EQ(input.buttons, 1u << character_button_jump);
    EXPECT_EQ(input.move.y, 1);

    gamepad.present = false;
    application.input->release_removed_gamepads();
    EXPECT_EQ(input.buttons, 0u);
    EXPECT_EQ(input.move, mm_vec2());
    EXPECT_EQ(input.axes[1], 0);
}

TEST_F(menus, let_a_player_with_only_a_gamepad_change_a_volume)
{
    mm_ui_draw_context& ui = application.menus->ui->context;
    const auto use = [&](e_input_action action)
    {
        strike_pad(binding_of(action).pad_button);
        wait();
    };
    const auto steer = [&](float x, float y)
    {
        tilt_stick(x, y);
        tilt_stick(0, 0);
        wait();
    };
    use(action_pause);
    const auto is_on_slider = [&] { return dynamic_cast<c_ui_element_drag_button*>(ui.hover_element) != nullptr; };
    for (int i = 0; i < 3 && !is_on_slider(); ++i)
        steer(0, 1);
    ASSERT_TRUE(is_on_slider());
    const int32_t select = binding_of(action_ui_select).pad_button;
    application.on_gamepad_buttons({}, select, press_action);
    for (int i = 0; i < 50; ++i)
        tilt_stick(-1);
    application.on_gamepad_buttons({}, select, 0);
    steer(0, -1);
    EXPECT_LT(application_data.settings.volumes[volume_master], 0.9f);

    for (int i = 0; i < 6 && ui.hover_element != find_button(pause_action_settings); ++i)
        steer(1, 0);
    use(action_ui_select);
    EXPECT_EQ(page(), settings);
    use(action_ui_tab_right);
    EXPECT_TRUE(shows("Voice Chat"));
    use(action_ui_back);
    use(action_ui_back);
    EXPECT_EQ(page(), closed);
}

// ---- Photo mode and the creative menu ----

TEST_F(menus, know_what_is_available)
{
    using notice = c_event_logic_to_game_refresh_multiplayer_ui;
    mm_network_peer_info& own = network.find_or_add_player(0, "Own", true, true, false);
    c_game_mode_settings& settings = get_game_mode_settings();
    const struct
    {
        const char* situation;
        std::function<void()> arrange;
        bool photo, creative, as_host;
    } cases[] = {
        {"at play", [] {}, true, true, true},
        {"spawning", [&] { application.game_states->current_index = e_game_state::spawning; }, false, false, false},
        {"dead", [&] { tell(c_event_logic_to_game_set_is_death_screen{true}); }, false, false, false},
        {"game over", [&] { tell(c_event_logic_to_game_rogue_mode_end{}); }, false, false, false},
        {"cut off", [&] { tell(notice{.visible = true, .text = "gone"}); }, false, false, false},
        {"waiting", [&] { tell(notice{.visible = true, .text = "wait", .has_spinner = true}); }, true, true, true},
        {"photos forbidden", [&] { settings.photo_mode = false; }, false, true, true},
        {"menu forbidden", [&] { settings.creative_menu = false; }, true, false, false},
        {"in photo mode", [&] { tell(c_event_logic_to_game_set_is_photo_mode{true}); }, true, false, false},
        {"in the menu", [&] { simulation.creative_menu_visible = true; }, false, true, true},
        {"a client", [] { g_is_server = false; }, true, true, false},
        {"no rights", [&] { own.is_admin = false; }, true, true, false},
        {"authorised", [&] { std::swap(own.is_admin, own.is_authorized); }, true, true, true},
        {"no own player", [&] { network.local_player = nullptr; }, true, true, false},
    };
    for (const auto& each : cases)
    {
        application.game_states->current_index = e_game_state::simulation;
        simulation.death_screen_active = simulation.rogue_mode_ended = own.is_authorized = false;
        simulation.photo_mode_active = simulation.creative_menu_visible = false;
        settings.photo_mode = settings.creative_menu = g_is_server = own.is_admin = true;
        network.local_player = &own;
        tell(notice{});

        each.arrange();
        EXPECT_EQ(application.menus->can_enter_photo_mode(), each.photo) << each.situation;
        EXPECT_EQ(application.menus->can_open_creative_menu(), each.creative) << each.situation;
        EXPECT_EQ(application.menus->can_open_creative_menu_as_host(network), each.as_host) << each.situation;
    }
}

TEST_F(menus, enter_photo_mode_and_the_creative_menu_from_every_device)
{
    constexpr int32_t key = 52, mouse_button = 4, pad_button = 20;
    const struct
    {
        e_input_action action;
        e_pause_menu_action button;
        const bool& is_on;
        bool& is_allowed;
    } modes[] = {{action_photo_mode, pause_action_photo_mode, logic.is_photo_mode, get_game_mode_settings().photo_mode},
                 {action_creative_menu, pause_action_custom_menu, simulation.creative_menu_visible,
                  get_game_mode_settings().creative_menu}};
    for (const auto& mode : modes)
    {
        get_input_action_table() = {};
        mm_input_action& bound = get_input_action_table().actions[mode.action];
        std::tie(bound.key, bound.mouse_button, bound.pad, bound.pad_button) =
            std::tuple(key, mouse_button, 0, pad_button);
        const std::function<void()> ways[] = {[&] { strike(key); }, [&] { strike_pad(pad_button); },
                                              [&] { application.on_mouse_button({}, mouse_button, press_action); },
                                              [&] { escape(), strike(key); },
                                              [&] { escape(), click_button(mode.button); }};
        for (const auto& enter : ways)
        {
            SCOPED_TRACE(testing::Message() << "action " << mode.action << ", way " << &enter - ways);
            enter();
            wait();
            EXPECT_TRUE(mode.is_on);
            EXPECT_EQ(page(), closed);
            EXPECT_FALSE(logic.is_simulation_paused);
            EXPECT_FALSE(can_walk());
            escape();
            EXPECT_FALSE(mode.is_on);
            EXPECT_EQ(page(), closed);
            EXPECT_TRUE(can_walk());
        }

        escape();
        click_button(pause_action_quit);
        strike(key);
        wait();
        EXPECT_FALSE(mode.is_on) << "while a question is open";
        application.menus->pause_menu->set_state(application.menus->ui->context, closed);

        mode.is_allowed = false;
        strike(key);
        escape();
        EXPECT_FALSE(mode.is_on);
        EXPECT_FALSE(find_button(mode.button)->is_enabled());
        escape();
    }
}

TEST_F(menus, close_the_map_before_they_open)
{
    simulation.game_logic.is_map_minimised = false;
    EXPECT_FALSE(can_walk());
    escape();
    EXPECT_TRUE(logic.is_map_minimised);
    EXPECT_EQ(page(), closed);
}

TEST_F(menus, keep_what_is_held_while_the_map_is_open_until_its_release)
{
    constexpr int32_t mouse_button = 4;
    get_input_action_table().actions[action_trigger].mouse_button = mouse_button;
    const c_character_input& input = simulation.player_input;
    const int32_t ahead = binding_of(action_up).key, jump = binding_of(action_jump).pad_button;
    application.on_key(ahead, press_action);
    application.on_mouse_button({}, mouse_button, press_action);
    application.on_gamepad_buttons({}, jump, press_action);
    tilt_stick(0, -0.65f);
    constexpr uint64_t held = 1 << character_button_up | 1 << character_button_trigger | 1 << character_button_jump;
    ASSERT_EQ(input.buttons, held);
    ASSERT_NEAR(input.move.y, 0.5f, 1e-5f);

    const mm_vec2 move = input.move;
    const float throttle = input.axes[1];
    application.on_key(binding_of(action_map).key, press_action);
    simulation.game_logic.is_map_minimised = false;
    application.on_key(binding_of(action_map).key, 0);
    application.on_key(binding_of(action_left).key, press_action);
    application.on_gamepad_buttons({}, binding_of(action_crouch).pad_button, press_action);
    tilt_stick(1, -1); // moves the map
    EXPECT_EQ(input.buttons, held);
    EXPECT_EQ(input.move, move);
    EXPECT_EQ(input.axes[0], 0);
    EXPECT_EQ(input.axes[1], throttle);

    application.on_key(ahead, 0);
    EXPECT_EQ(input.buttons, held & ~(1ull << character_button_up));
    application.on_mouse_button({}, mouse_button, 0);
    application.on_gamepad_buttons({}, jump, 0);
    EXPECT_EQ(input.buttons, 0u);
    tilt_stick(0);
    EXPECT_EQ(input.move, mm_vec2());
    EXPECT_EQ(input.axes[1], 0);
}

// ---- The chat and the waiting notice ----

TEST_F(menus, send_a_chat_line_with_enter_and_drop_it_with_escape)
{
    application.on_key(binding_of(action_up).key, press_action);
    strike(key_enter);
    wait(1000);
    EXPECT_EQ(page(), chat_entry);
    EXPECT_EQ(simulation.player_input.buttons, 0u);
    EXPECT_TRUE(state.has_released_input);
    EXPECT_FALSE(logic.is_simulation_paused);
    state.heard = 0;
    type("?save; n\xF6w");
    EXPECT_FALSE(can_walk());
    strike(key_keypad_enter);
    EXPECT_EQ(page(), closed);
    EXPECT_EQ(state.heard, 1u) << "only the release of enter";

    strike(key_enter);
    type("never mind");
    strike(key_escape);
    EXPECT_EQ(page(), closed);
    strike(key_enter);
    type("nor this");
    strike_pad(binding_of(action_ui_back).pad_button);
    EXPECT_EQ(page(), closed);
    application.on_key(key_enter, press_action);
    type("t"); // The key's own character, if the chat is bound to a letter.
    application.on_key(key_enter, 0);
    type(" ");
    strike(key_enter);
    EXPECT_EQ(application.client->chat_lines, mm_ring_queue<mm_string>{"?save nw"});
    EXPECT_TRUE(can_walk());
}

TEST_F(menus, show_no_empty_chat_after_a_command)
{
    strike(key_enter);
    type("?rescue");
    strike(key_enter);
    wait();
    EXPECT_EQ(page(), closed);
    EXPECT_EQ(count_drawings(), 0u);
}

TEST_F(menus, show_the_chat_for_five_seconds_after_a_message)
{
    const auto get_alpha = [&] { return count_drawings() ? application.menus->ui->context.drawings[0].color.a : 0; };
    hear("Ada", "ahoy");
    wait(240);
    EXPECT_TRUE(shows("Ada") && shows("ahoy"));
    EXPECT_EQ(get_alpha(), 235);
    wait(30);
    EXPECT_EQ(get_alpha(), 117);
    wait(30);
    EXPECT_EQ(count_drawings(), 0u);

    escape();
    click_button(pause_action_settings);
    hear("Ada", "ahoy");
    wait(1);
    EXPECT_FALSE(shows("ahoy")) << "under the settings";
    escape();
    wait(300);

    application_data.settings.show_new_chat_messages = false;
    hear("Bob", "psst");
    wait(1);
    EXPECT_EQ(count_drawings(), 0u);
    escape();
    EXPECT_TRUE(shows("psst")) << "the menu shows all that was said";
}

TEST_F(menus, hold_messages_back_while_another_screen_hides_them)
{
    e_game_state& current = application.game_states->current_index;
    const struct
    {
        const char* name;
        std::function<void()> open, close;
    } screens[] = {{"editor",
                    [&]
                    {
                        current = e_game_state::vehicle_editor;
                        application.menus->hide_chat();
                    },
                    [&] { current = e_game_state::simulation; }},
                   {"creative menu", [&] { application.menus->toggle_creative_menu(); },
                    [&] { application.menus->toggle_creative_menu(); }},
                   {"photo mode", [&] { tell(c_event_logic_to_game_set_is_photo_mode{true}); },
                    [&] { tell(c_event_logic_to_game_set_is_photo_mode{false}); }},
                   {"settings",
                    [&]
                    {
                        escape();
                        click_button(pause_action_settings);
                    },
                    [&] { escape(); }}};
    for (const auto& screen : screens)
    {
        screen.open();
        hear("Ada", screen.name);
        wait(400);
        EXPECT_FALSE(shows(screen.name)) << screen.name;
        EXPECT_EQ(simulation.is_interface_covered, page() != closed) << screen.name;
        screen.close();
        wait(200);
        EXPECT_TRUE(shows(screen.name)) << screen.name;
        wait(200);
        EXPECT_EQ(count_drawings(), 0u) << screen.name;
    }
}

TEST_F(menus, name_the_gamepad_button_that_leaves_an_editor)
{
    constexpr int32_t unused_button = 3, back_button = 1;
    const std::pair<e_game_state, mm_string> editors[] = {
        {e_game_state::vehicle_editor, "Building needs a mouse and a keyboard. Press pad 1 button 2 to leave."},
        {e_game_state::mission_editor, "This editor needs a mouse and a keyboard. Press pad 1 button 2 to leave."}};
    const auto press = [&](int32_t button)
    {
        application.input->on_gamepad_buttons(session.platform.input.joysticks[0], button, press_action);
        wait(2);
    };
    for (const auto& [editor, notice] : editors)
    {
        press(unused_button);
        EXPECT_FALSE(shows(notice)) << "outside the editors";
        application.game_states->current_index = editor;
        press(back_button);
        EXPECT_FALSE(shows(notice));
        press(unused_button);
        EXPECT_TRUE(shows(notice));
        wait(400);
        EXPECT_FALSE(shows(notice));
        application.game_states->current_index = e_game_state::simulation;
    }
}

TEST_F(menus, notice_which_device_the_player_uses)
{
    const auto expect = [](bool is_gamepad, const char* input)
    {
        EXPECT_EQ(g_is_gamepad_used, is_gamepad) << input;
        g_is_gamepad_used = !is_gamepad;
    };
    const int32_t key = binding_of(action_up).key;
    g_is_gamepad_used = true;
    application.on_mouse_move({}, {}, 0);
    expect(true, "a resting mouse");
    g_is_gamepad_used = true;
    application.on_key(key, press_action);
    expect(false, "a key");
    application.on_mouse_move({}, {0.1f, 0}, 0);
    expect(false, "the mouse");
    application.on_mouse_button({}, 1, press_action);
    expect(false, "a mouse button");
    g_is_gamepad_used = false;
    tilt_stick(0.1f);
    expect(false, "a stick that rests off its center");
    g_is_gamepad_used = false;
    tilt_stick(1);
    expect(true, "a stick");
    application.on_gamepad_buttons({}, 3, press_action);
    expect(true, "a gamepad's button");
    g_is_gamepad_used = true;
    for (const bool is_present : {true, false})
    {
        platform.input.joysticks[0].present = is_present;
        application.input->release_removed_gamepads();
    }
    expect(false, "no gamepad left");
}

TEST_F(menus, keep_the_newest_chat_messages_in_sight)
{
    for (int32_t i = 1; i <= 130; ++i)
        hear("Ada", mm_string::from_int(i, "%d"));
    hear("Ada", "\xC3");
    hear("\xFF", "stray");
    wait();
    EXPECT_FALSE(shows("1") || shows("stray"));
    EXPECT_TRUE(shows("2"));

    const auto texts = find_visible<c_ui_element_text>(*application.menus->pause_menu->chat_box);
    ASSERT_EQ(texts.size(), 2 * 129u);
    ASSERT_EQ(texts.back()->text, "130");
    const float line_top = application.menus->pause_menu->chat_box->get_absolute_position().y + 0.075f;
    EXPECT_NEAR(texts.back()->get_absolute_position().y, line_top, 1e-3f);

    hear("[Server]", "[Server] Banned Bob");
    wait();
    EXPECT_TRUE(shows("Banned Bob")) << "the sender stands beside it";
}

TEST_F(menus, keep_the_names_of_senders_apart_from_their_messages)
{
    for (const char letter : {'W', 'm', 'i'})
    {
        hear(std::string(60, letter), "hello");
        wait();
        const auto texts = find_visible<c_ui_element_text>(*application.menus->pause_menu->chat_box);
        ASSERT_EQ(texts.back()->text, "hello");
        const c_ui_element_text& sender = *texts[texts.size() - 2];
        EXPECT_LT(sender.get_absolute_position().x + sender.get_text_width(), texts.back()->get_absolute_position().x);
    }
}

TEST_F(menus, keep_the_chat_off_the_volumes_on_every_screen)
{
    mm_platform_api& screen = application.menus->ui->context.platform;
    const c_ui_element_chat_box& chat = *application.menus->pause_menu->chat_box;
    escape();
    EXPECT_FALSE(chat.is_visible) << "while it is empty";
    hear("Ada", "A long message that needs a few lines on any narrow screen");
    for (const float aspect : {4.0f / 3, 1.6f, 16.0f / 9, 64.0f / 27})
    {
        screen.aspect_ratio = aspect;
        application.menus->ui->render(); // fits the root to the screen
        wait();
        EXPECT_TRUE(chat.is_visible);
        const float right = chat.get_absolute_position().x + chat.size.x;
        for (const c_ui_element_slider* const slider : find_visible<c_ui_element_slider>(*application.menus->ui))
            EXPECT_LT(right, slider->get_absolute_position().x) << aspect;
        for (const c_ui_element_text* const text :
             find_visible<c_ui_element_text>(*application.menus->pause_menu->chat_box))
            EXPECT_LE(text->get_absolute_position().x + text->geometry.widest_line, right) << aspect;
    }
}

TEST_F(menus, keep_the_chat_above_the_controls_of_a_seat)
{
    c_ui_pause_menu_interface& menu = *application.menus->pause_menu;
    for (int32_t i = 1; i <= 20; ++i)
        hear("Ada", mm_string::from_int(i, "%d"));
    wait(1);
    const mm_vec2 place = menu.chat_box->position, size = menu.chat_box->size;
    menu.controls_top = 0.6f;
    wait(1);
    EXPECT_GT(menu.chat_box->position.y, menu.controls_top);
    const auto texts = find_visible<c_ui_element_text>(*menu.chat_box);
    ASSERT_EQ(texts.back()->text, "20");
    const float bottom = menu.chat_box->get_absolute_position().y;
    EXPECT_GT(texts.back()->get_absolute_position().y, bottom);
    EXPECT_LT(texts.back()->get_absolute_position().y, bottom + menu.chat_box->size.y);

    menu.controls_top = 0;
    wait(1);
    EXPECT_TRUE(menu.chat_box->position == place && menu.chat_box->size == size);
}

TEST_F(menus, show_a_client_why_it_is_waiting)
{
    using notice = c_event_logic_to_game_refresh_multiplayer_ui;
    tell(notice{.visible = true, .text = "Connection lost"});
    wait();
    EXPECT_TRUE(shows("Connection lost"));
    EXPECT_FALSE(find_button(pause_action_confirm_quit));
    tell(notice{.visible = true, .text = "Waiting", .is_busy = true});
    wait();
    click_button(pause_action_confirm_quit);
    EXPECT_TRUE(application_data.is_exit_requested);
    tell(notice{});
    wait();
    EXPECT_EQ(count_drawings(), 0u);
}

TEST_F(menus, fade_to_black_at_the_end_of_a_rogue_world_and_offer_to_quit)
{
    EXPECT_FALSE(find_button(pause_action_confirm_quit));
    tell(c_event_logic_to_game_rogue_mode_end{});
    for (const uint8_t opacity : {127, 255, 255})
    {
        wait(90);
        ASSERT_GT(count_drawings(), 0u);
        EXPECT_EQ(application.menus->ui->context.drawings[0].color, (mm_color8{0, 0, 0, opacity}));
    }
    EXPECT_TRUE(shows("DECEASED"));
    click_button(pause_action_confirm_quit);
    EXPECT_TRUE(application_data.is_exit_requested);
}
