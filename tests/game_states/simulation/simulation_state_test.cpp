#include "environment/ocean/ocean_tsunami.h"
#include "foundation/math/values.h"
#include "game/characters/local_player.h"
#include "game_states/creative_menu/ui_creative_menu.h"
#include "game_states/hud/ui_button_keypad_input.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_element_inventory_bar.h"
#include "game_states/hud/ui_element_notification_system.h"
#include "game_states/hud/ui_element_sleep_menu.h"
#include "game_states/hud/ui_network_hud.h"
#include "game_states/hud/ui_tutorial_popup_interface.h"
#include "game_states/simulation/simulation_actions.h"
#include "game_states/simulation/simulation_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "game_states/simulation/system_report.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "platform/application_data.h"
#include "platform/input/input_control.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/interface_fonts.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "support/interface_on_screen.h"
#include "support/off_screen.h"
#include "support/process_state.h"
#include "ui/widgets/controls/ui_element_checkbox.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_text.h"
#include "ui/widgets/panels/ui_emote_wheel.h"
#include "ui/widgets/panels/ui_photo_mode.h"
#include "ui/widgets/panels/ui_trim.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{

struct in_game : testing::Test
{
    explicit in_game(bool has_real_fonts = false)
    {
        g_is_server = false;
        open_wide_screen(platform);
        fill_localization_table(platform.file_system);
        if (has_real_fonts)
            load_interface_fonts(platform.file_system, resources, application_data);
        else
            application_data.interface_font.font = make_even_font();
        state.create_interface(platform, resources, application_data);
        state.render_interface();
    }

    c_simulation_interface& view() { return *state.interface; }

    template <class payload> void apply(payload event)
    {
        const c_event_logic_to_game::of<payload> posted(std::move(event));
        state.apply_logic_to_game_event(posted);
        state.present_event(context, posted);
    }
    void wait(uint32_t updates)
    {
        for (uint32_t i = 0; i < updates; ++i)
            state.update_interface(context, now_ms += 2 * mm_ui::step_ms);
    }
    void click(const mm_ui_element& element)
    {
        const mm_pointer_event pointer = {get_pointer_over(view().interface_root, element)};
        state.on_mouse_move(context, pointer, 0, 0, 0);
        state.on_mouse_button(context, pointer, 0, press_action);
        state.on_mouse_button(context, pointer, 0, 0);
        wait(1);
    }
    void set_key(e_input_action action, bool is_down)
    {
        state.on_key(context, get_input_action_table().actions[action].key, is_down);
    }

    // Both empty their queue.
    template <class request> std::vector<request> take_requests()
    {
        std::vector<request> found;
        for (std::unique_ptr<c_client_to_server_request> sent; application_data.network->requests.pop(sent);)
        {
            if (sent->type_id == network_record_id<request>)
                found.push_back(static_cast<request&>(*sent));
        }
        return found;
    }
    std::vector<int32_t> take_event_types()
    {
        std::vector<int32_t> types;
        for (std::unique_ptr<c_event_game_to_logic> event; game_to_logic.pop(event);)
            types.push_back(event->get_type());
        return types;
    }

    const scoped_process_state process;
    mm_platform platform;
    mm_resource_manager resources;
    uint64_t connect_target = 0;
    c_application_data application_data{std::make_shared<mm_network_api>(), connect_target, nullptr};
    c_scene scene;
    c_game_logic logic{scene};
    c_game_state_simulation state{logic};
    c_game_state_indices indices;
    c_game_to_logic_queue game_to_logic;
    const c_game_state_context context = {platform, application_data, indices, game_to_logic};
    uint32_t now_ms = 0;
};

TEST_F(in_game, starts_with_three_visible_elements_and_survives_every_event_and_action)
{
    const auto& children = view().interface_root.get_children();
    EXPECT_EQ(children.size(), 19u);
    EXPECT_EQ(std::ranges::count_if(children, [](const auto& child) { return child->is_visible; }), 3);
#define APPLY_EVENT(id, type) apply(type());
    LOGIC_TO_GAME_EVENTS(APPLY_EVENT)
#undef APPLY_EVENT
    EXPECT_EQ(take_event_types(), std::vector{logic_event_id<c_event_game_to_logic_set_photo_mode_camera_parameters>});
    for (uint32_t action = 0; action <= sim_action_oil_spill + 1; ++action)
        state.handle_ui_action(context, action);
    EXPECT_EQ(state.debug_draw_flags, 0x3fffffu);
    wait(3);
    state.update_view(context, 0.5f);
    state.render_interface();
}

TEST_F(in_game, client_changes_rules_only_while_they_are_unlocked)
{
    using request = c_client_to_server_request_sync_creative_menu_settings;
    state.creative_menu_visible = true;
    wait(2);
    const auto& rules = view().creative_menu->rules;
    const auto count_visible = [&]
    { return std::ranges::count_if(rules, [](const auto& rule) { return rule.checkbox->is_visible; }); };
    EXPECT_EQ(count_visible(), 26);
    get_content_pack_flags().weapons_content_enabled = true;
    wait(1);
    EXPECT_EQ(count_visible(), 28);
    const auto plates =
        std::ranges::find(rules, &get_difficulty_settings().show_name_plates, &c_ui_creative_menu::rule::setting);
    click(*plates->checkbox);
    EXPECT_TRUE(take_requests<request>().empty());

    get_game_mode_settings().host_lock = false;
    wait(1);
    click(*rules.front().checkbox); // Only the host may lock.
    const auto components =
        std::ranges::find(rules, &get_game_mode_settings().unlock_all_components, &c_ui_creative_menu::rule::setting);
    click(*components->checkbox); // The server wouldn't learn of this.
    click(*plates->checkbox);
    const auto sent = take_requests<request>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_FALSE(sent[0].settings.show_name_plates || sent[0].settings.host_lock || plates->checkbox->ticked);
    EXPECT_TRUE(take_event_types().empty()); // The clicks didn't use the held item.
}

TEST_F(in_game, creative_menu_spawns_a_wave_only_while_none_exists)
{
    const std::pair<e_text, int32_t> buttons[] = {
        {e_text::spawn_tsunami, logic_event_id<c_event_game_to_logic_spawn_rogue_wave>},
        {e_text::spawn_whirlpool, logic_event_id<c_event_game_to_logic_spawn_whirlpool>},
        {e_text::spawn_tornado, logic_event_id<c_event_game_to_logic_spawn_tornado>}};
    g_is_server = state.creative_menu_visible = true;
    for (const bool can_start_wave : {true, false, true})
    {
        apply(c_event_logic_to_game_set_weather_ui{.rogue_wave_state = static_cast<int32_t>(e_tsunami_state::fading),
                                                   .can_start_wave = can_start_wave});
        wait(2);
        for (const auto& [label, event] : buttons)
        {
            const auto texts = find_visible<c_ui_element_text>(*view().creative_menu);
            const auto text = std::ranges::find(texts, get_localized_text(label), &c_ui_element_text::text);
            ASSERT_NE(text, texts.end());
            take_event_types();
            click(**text);
            const bool is_enabled = can_start_wave || label == e_text::spawn_tornado;
            EXPECT_EQ(std::ranges::count(take_event_types(), event), is_enabled) << static_cast<int>(label);
        }
    }
}

TEST_F(in_game, weather_slider_sends_one_request_on_release)
{
    using request = c_client_to_server_request_set_weather_parameters;
    g_is_server = state.creative_menu_visible = get_game_mode_settings().override_weather = true;
    for (const bool is_menu_closed : {false, true}) // That releases the slider, too.
    {
        view().creative_menu->set_weather_values(view().ui, 0, 0.25f, 0.5f, 0);
        wait(2);
        mm_pointer_event pointer = {
            get_pointer_over(view().interface_root, *view().creative_menu->fog_slider->handle.button)};
        state.on_mouse_move(context, pointer, 0, 0, 0);
        state.on_mouse_button(context, pointer, 0, press_action);
        pointer.position.x += 0.5f;
        state.on_mouse_move(context, pointer, 0.5f, 0, 0);
        view().creative_menu->set_weather_values(view().ui, 0, 0.25f, 0.5f, 0); // must not move the held slider back
        wait(2);
        EXPECT_TRUE(take_requests<request>().empty());
        if (is_menu_closed)
            state.creative_menu_visible = false;
        else
            state.on_mouse_button(context, pointer, 0, 0);
        wait(3);
        const auto sent = take_requests<request>();
        ASSERT_EQ(sent.size(), 1u);
        EXPECT_EQ(std::tuple(sent[0].fog, sent[0].rain, sent[0].wind), std::tuple(1.0f, 0.25f, 0.5f));
    }
}

// The slider for the day's length ends at 120 minutes, which replaced the 1440 of the config.
TEST_F(in_game, moving_the_sunrise_keeps_the_sunset_and_the_length_of_the_day)
{
    c_game_mode_settings& rules = get_game_mode_settings();
    g_is_server = state.creative_menu_visible = rules.override_time = true;
    rules.day_night_length = 1440;
    rules.sunset = 0.8f;
    view().creative_menu->set_time_values(view().ui, 0.5f);
    wait(2);
    const auto sliders = find_visible<c_ui_element_slider_min_max>(*view().creative_menu);
    ASSERT_EQ(sliders.size(), 1u);
    mm_pointer_event pointer = {get_pointer_over(view().interface_root, *sliders[0]->lower.button)};
    state.on_mouse_move(context, pointer, 0, 0, 0);
    state.on_mouse_button(context, pointer, 0, press_action);
    pointer.position.x -= 0.5f;
    state.on_mouse_move(context, pointer, -0.5f, 0, 0);
    wait(2);
    state.on_mouse_button(context, pointer, 0, 0);
    wait(2);
    const auto sent = take_requests<c_client_to_server_request_set_daylight_hours>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(std::tuple(sent[0].sunrise, sent[0].sunset, sent[0].day_night_length), std::tuple(0.0f, 0.8f, 1440u));

    rules.override_time = false; // The slider is disabled.
    wait(2);
    pointer = {get_pointer_over(view().interface_root, *sliders[0]->lower.button)};
    state.on_mouse_move(context, pointer, 0, 0, 0);
    state.on_mouse_button(context, pointer, 0, press_action);
    wait(2);
    state.on_mouse_button(context, pointer, 0, 0);
    wait(2);
    EXPECT_TRUE(take_requests<c_client_to_server_request_set_daylight_hours>().empty());
}

TEST_F(in_game, forbidding_no_clip_or_photo_mode_ends_it)
{
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.no_clip = true;
    set_key(action_noclip, true);
    wait(1);
    EXPECT_TRUE(state.is_character_blocked()) << "the keys move only the camera";
    rules.no_clip = false;
    wait(1);
    EXPECT_FALSE(state.is_character_blocked());

    state.photo_mode_active = true;
    take_event_types();
    rules.photo_mode = false;
    wait(1);
    EXPECT_EQ(take_event_types(), std::vector{logic_event_id<c_event_game_to_logic_set_is_photo_mode>});
}

TEST_F(in_game, keypad_submits_both_fields_once)
{
    const c_event_logic_to_game_show_keypad_input keypad = {
        {"Keypad", "A", "B"}, {}, static_cast<int32_t>(e_button_type::keypad_double), 7, 1, {1, 2, 3}};
    apply(keypad);
    state.on_gamepad_buttons(context, {}, get_input_action_table().actions[action_ui_back].pad_button, press_action);
    wait(3);
    EXPECT_TRUE(state.is_gameplay_input_enabled());
    EXPECT_TRUE(take_requests<c_client_to_server_request_set_vehicle_button_float_input>().empty());

    apply(keypad);
    wait(30);
    EXPECT_FALSE(state.is_gameplay_input_enabled());
    EXPECT_TRUE(state.is_character_blocked());
    mm_joystick_state gamepad;
    gamepad.present = true;
    gamepad.axes[3] = 1;
    state.player_camera.frame_time = 0.1f;
    state.on_gamepad_axes(context, gamepad);
    EXPECT_EQ(state.player_camera.pitch, 0);
    click(*view().keypad_input->boxes[0]);
    for (const char character : std::string_view("12.5"))
        state.on_char_input(context, static_cast<uint32_t>(character));
    state.on_key(context, key_enter, press_action);
    wait(3);
    const auto sent = take_requests<c_client_to_server_request_set_vehicle_button_float_input>();
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(std::tuple(sent[0].value, sent[0].input_index, sent[0].component.vehicle_id), std::tuple(12.5f, 0, 7u));
    EXPECT_EQ(std::tuple(sent[1].value, sent[1].input_index), std::tuple(0.0f, 1));
    EXPECT_TRUE(state.is_gameplay_input_enabled());
}

TEST_F(in_game, new_mission_wakes_the_sleeper_and_cards_leave_in_order)
{
    apply(c_event_logic_to_game_set_is_in_bed{true});
    click(*view().sleep_menu->sleep_button);
    apply(c_event_logic_to_game_notification{"Joined", "", 7});
    apply(c_event_logic_to_game_notification{"Mission", "", notification_new_mission});
    const auto sent = take_requests<c_client_to_server_request_set_sleep>();
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_TRUE(sent[0].sleeping && !sent[1].sleeping);

    const auto& cards = view().hud->notifications->get_cards();
    wait(501);
    EXPECT_EQ(cards.size(), 2u);
    wait(1);
    ASSERT_EQ(cards.size(), 1u);
    EXPECT_EQ(cards[0]->age, 486u);
    wait(60);
    EXPECT_TRUE(cards.empty());
}

TEST_F(in_game, player_in_bed_reads_how_to_sleep_and_whether_others_must)
{
    const auto read_hint = [&]
    {
        const c_ui_element_text& hint = *view().sleep_menu->sleep_hint;
        return hint.is_visible ? std::string(hint.text.view()) : "";
    };
    const std::string others = " (all players must be sleeping to fast-forward)";
    for (const uint16_t player_count : {1, 2})
    {
        SCOPED_TRACE(player_count);
        application_data.network->find_or_add_player(player_count, "Ada", false, false, false);
        const bool has_company = player_count > 1;
        apply(c_event_logic_to_game_set_is_in_bed{true});
        EXPECT_EQ(read_hint(), "Click the moon to sleep" + (has_company ? others : ""));
        click(*view().sleep_menu->sleep_button);
        EXPECT_EQ(read_hint(), has_company ? "You are asleep" + others : "");
        apply(c_event_logic_to_game_set_multiplayer_sleep_text_visible{false}); // all sleep now
        EXPECT_EQ(read_hint(), "");
        apply(c_event_logic_to_game_set_is_in_bed{false});
    }
    apply(c_event_logic_to_game_set_is_in_bed{true});
    application_data.network->players.pop_back();
    apply(c_event_logic_to_game_remove_peer_name{2});
    EXPECT_EQ(read_hint(), "Click the moon to sleep") << "alone again";
}

TEST_F(in_game, sleeper_wakes_at_sunrise_but_not_when_the_clock_is_set_back_a_little)
{
    c_world_clock& clock = *scene.clock;
    clock.prepare();
    apply(c_event_logic_to_game_set_is_in_bed{true});
    const float sunrise = get_game_mode_settings().sunrise;
    for (const float time : {0.9f, 0.98f, 0.02f, sunrise - 0.01f, sunrise - 0.02f, sunrise + 0.03f, 0.6f})
    {
        clock.set_time_from_fraction(time);
        wait(1);
        EXPECT_EQ(take_requests<c_client_to_server_request_set_sleep>().size(), time == sunrise + 0.03f ? 1u : 0u)
            << time;
    }
}

TEST_F(in_game, notification_without_space_waits_for_older_ones)
{
    for (int i = 0; i < 6; ++i)
        apply(c_event_logic_to_game_notification{"Mission", "", notification_new_mission});
    const auto& cards = view().hud->notifications->get_cards();
    wait(60);
    EXPECT_TRUE(cards[1]->is_visible);
    EXPECT_FALSE(cards.back()->is_visible);
    wait(540);
    EXPECT_TRUE(cards.back()->is_visible);
    EXPECT_LT(cards.back()->age, 120u);
}

TEST_F(in_game, countdown_appears_in_time_and_only_short_notifications_leave_for_it)
{
    const auto& cards = view().hud->notifications->get_cards();
    const auto count_down = [&](const std::string& text)
    {
        uint32_t max_delay = 0;
        for (const char* const title : {"5", "4", "3", "2", "1", "GO!"})
        {
            apply(c_event_logic_to_game_notification{title, text.c_str(), notification_new_mission});
            for (uint32_t i = 1; i <= 60; ++i)
            {
                wait(1);
                if (!cards.back()->is_visible)
                    max_delay = std::max(max_delay, i);
            }
        }
        return max_delay;
    };
    EXPECT_LT(count_down("Race"), 25u);
    wait(600);
    EXPECT_TRUE(cards.empty());
    EXPECT_EQ(count_down("This takes a while to read, so it stays as long as it does without any others behind it, "
                         "even if they come one after the other."),
              60u);
}

TEST_F(in_game, endless_notifications_stay_readable_and_end_soon_after_the_last)
{
    const auto& cards = view().hud->notifications->get_cards();
    for (int i = 0; i < 300; ++i)
    {
        apply(c_event_logic_to_game_notification{"Mission", mm_string::from_int(i, "%d"), notification_new_mission});
        wait(1);
    }
    EXPECT_GT(cards.front()->age, 290u);
    wait(40 * 60);
    EXPECT_TRUE(cards.empty());
}

TEST_F(in_game, problems_appear_at_once_in_their_order_and_older_notifications_return)
{
    const auto& cards = view().hud->notifications->get_cards();
    const auto get_visible = [&]
    {
        std::string titles;
        for (c_ui_element_notification* card : cards)
            if (card->is_visible)
                titles += find_visible<c_ui_element_text>(*card)[0]->text.c_str();
        return titles;
    };
    for (const char* const title : {"a", "b", "c", "d", "e", "f", "g", "h"})
        apply(c_event_logic_to_game_notification{title, "", notification_new_mission});
    wait(100);
    const std::string before = get_visible();
    ASSERT_LT(before.size(), cards.size());
    for (const char* const title : {"x", "y"})
        apply(c_event_logic_to_game_notification{title, "", notification_warning});
    wait(30);
    EXPECT_EQ(get_visible(), "XY" + before.substr(0, before.size() - 2));
    std::string seen;
    for (; !cards.empty() && seen.size() < 1000; wait(10))
        for (const char title : get_visible())
            if (seen.find(title) == seen.npos)
                seen += title;
    EXPECT_EQ(seen, "XYABCDEFGH");
}

TEST_F(in_game, equal_warnings_share_a_card_that_counts_them_but_rewards_do_not)
{
    constexpr uint32_t reward = 4; // of a script
    const auto& cards = view().hud->notifications->get_cards();
    const auto get_titles = [&]
    {
        std::vector<std::string> titles;
        for (c_ui_element_notification* card : cards)
            titles.push_back(find_visible<c_ui_element_text>(*card)[0]->text.c_str());
        return titles;
    };
    apply(c_event_logic_to_game_notification{"Survivor", "Left behind", notification_warning});
    apply(c_event_logic_to_game_notification{"Paid", "$5", reward});
    wait(400);
    for (int i = 0; i < 2; ++i)
        apply(c_event_logic_to_game_notification{"Survivor", "Left behind", notification_warning});
    apply(c_event_logic_to_game_notification{"Paid", "$5", reward});
    wait(10);
    EXPECT_EQ(get_titles(), (std::vector<std::string>{"PAID", "SURVIVOR (3)", "PAID"}));
}

TEST_F(in_game, notification_expires_over_the_map_but_not_while_it_is_hidden)
{
    const auto& cards = view().hud->notifications->get_cards();
    apply(c_event_logic_to_game_notification{"Mission", "", 7});
    for (bool* const cover : {&state.photo_mode_active, &state.is_interface_covered})
    {
        *cover = true;
        wait(600);
        ASSERT_EQ(cards.size(), 1u);
        *cover = false;
    }
    state.game_logic.is_map_minimised = false;
    wait(490);
    EXPECT_EQ(cards.size(), 1u);
    wait(20);
    EXPECT_TRUE(cards.empty());
}

TEST_F(in_game, reward_card_shows_a_component_as_soon_as_its_picture_is_drawn)
{
    c_vehicle_component_definition definition;
    const mm_resource_texture* drawn = nullptr;
    c_ui_element_notification_system& notifications = *view().hud->notifications;
    notifications.find_picture = [&](const c_vehicle_component_definition& wanted)
    { return &wanted == &definition ? drawn : nullptr; };
    notifications.post_reward_list(view().hud_root.context, {make_reward_row(0, 0, &definition)});
    c_ui_element_notification& card = *notifications.get_cards()[0];
    wait(5);
    EXPECT_TRUE(find_visible<c_ui_element_image>(card).empty());
    drawn = view().ui.atlases[0].texture;
    wait(5);
    const std::vector<c_ui_element_image*> pictures = find_visible<c_ui_element_image>(card);
    ASSERT_EQ(pictures.size(), 1u);
    EXPECT_EQ(pictures[0]->external_texture, drawn);
}

TEST_F(in_game, inventory_labels_follow_the_item_and_tolerate_any_values)
{
    const struct
    {
        int32_t item, uses;
        const char* label;
    } cases[] = {{35, 12, "[12/17]"}, {19, -1, "[OFF]"},   {72, 9, "[9/12]"}, {19, 3, "[CH:3]"},
                 {22, 3, "[4.0m]"},   {22, 99, "[40.0m]"}, {16, 0, ""},       {11, 2, ""},
                 {8, 0, "[007]"},     {500, 1, ""},        {-1, 1, ""}};
    apply(c_event_logic_to_game_update_inventory_ui_compass{7});
    for (const auto& [item, uses, label] : cases)
    {
        c_event_logic_to_game_update_inventory_ui event = {.items = {}, .active_slot = 2};
        event.items[2] = {.item = static_cast<c_item_data::e_item>(item), .uses = uses};
        apply(event);
        EXPECT_STREQ(view().hud->inventory_bar->slots[2]->label->text.c_str(), label) << item;
    }
    wait(120 + 255);
    EXPECT_FALSE(view().hud->inventory_bar->is_visible);
}

TEST_F(in_game, items_offer_only_what_they_can_do_now)
{
    constexpr auto parachute = c_item_data::inventory_outfit_parachute, rope = c_item_data::inventory_equipment_rope;
    const struct
    {
        c_item_data::e_item item;
        int32_t uses;
        bool is_active;
        const char* text;
        bool is_offered;
    } cases[] = {{parachute, 1, false, "Open", true},     {parachute, 1, false, "Cut loose", false},
                 {parachute, 0, true, "Open", false},     {parachute, 0, true, "Cut loose", true},
                 {parachute, 0, false, "Open", false},    {parachute, 0, false, "used", true},
                 {rope, 0, false, "Change length", true}, {rope, 0, true, "Change length", false},
                 {rope, 0, true, "Attach", true},         {rope, 0, true, "Drop", true}};
    for (const auto& [item, uses, is_active, text, is_offered] : cases)
    {
        c_event_logic_to_game_update_inventory_ui event = {.items = {}, .active_slot = 2};
        event.items[2] = {.item = item, .uses = uses, .is_active = is_active};
        apply(event);
        const std::vector<c_ui_element_text*> texts = find_visible<c_ui_element_text>(*view().hud->inventory_bar);
        EXPECT_EQ(std::ranges::any_of(texts, [&](const c_ui_element_text* shown)
                                      { return shown->text.view().find(text) != std::string_view::npos; }),
                  is_offered)
            << text << uses << is_active;
    }
}

TEST_F(in_game, weapons_offer_to_reload_only_with_ammunition_and_room_for_it)
{
    using enum c_item_data::e_item;
    const struct
    {
        c_item_data::e_item weapon;
        int32_t uses, ammunition;
        const char *offer, *not_offered;
    } cases[] = {
        {inventory_equipment_flaregun, 0, 4, "Reload with Flaregun Ammo", "take Flaregun Ammo"},
        {inventory_equipment_flaregun, 0, 0, "To reload it, take Flaregun Ammo from an equipment locker", "] Reload"},
        {inventory_equipment_flaregun, 1, 4, "Fire", "eload"},
        {inventory_equipment_pistol, 5, 17, "Fire\n[", "take Pistol Ammo"},
        {inventory_equipment_pistol, 5, 0, "Fire\nTo reload it, take Pistol Ammo", "] Reload"},
        {inventory_equipment_rifle, 30, 0, "fire\n[", "eload"}, // and only to drop it
    };
    for (const auto& row : cases)
    {
        c_event_logic_to_game_update_inventory_ui event = {.items = {}, .active_slot = 2};
        event.items[2] = {.item = row.weapon, .uses = row.uses};
        if (row.ammunition > 0)
            event.items[5] = {.item = c_item_data::e_item(row.weapon + 1), .uses = row.ammunition};
        apply(event);
        std::string shown;
        for (const c_ui_element_text* const text : find_visible<c_ui_element_text>(*view().hud->inventory_bar))
            shown += text->text.view();
        EXPECT_NE(shown.find(row.offer), std::string::npos) << shown;
        EXPECT_EQ(shown.find(row.not_offered), std::string::npos) << shown;
    }
}

TEST_F(in_game, players_with_empty_hands_see_how_to_select_an_item)
{
    const auto is_hint_visible = [&]
    {
        const std::vector<c_ui_element_text*> texts = find_visible<c_ui_element_text>(*view().hud->inventory_bar);
        return std::ranges::any_of(texts, [](const c_ui_element_text* text)
                                   { return text->text.view().find("Next slot") != std::string_view::npos; });
    };
    c_event_logic_to_game_update_inventory_ui event = {.items = {}, .active_slot = 0};
    apply(event);
    EXPECT_FALSE(is_hint_visible());
    event.items[1] = {.item = c_item_data::inventory_equipment_rifle};
    apply(event);
    EXPECT_TRUE(is_hint_visible());
    wait(120 + 255);
    EXPECT_FALSE(is_hint_visible());
    set_key(action_hotkey_1, true);
    wait(1);
    EXPECT_TRUE(is_hint_visible());
}

TEST_F(in_game, hint_for_the_held_item_leaves_the_instruments_in_front_of_a_seat_visible)
{
    c_event_logic_to_game_update_inventory_ui event = {.items = {}, .active_slot = 2};
    event.items[2] = {.item = c_item_data::inventory_equipment_rope};
    apply(event);
    for (const bool is_seated : {false, true, false})
    {
        state.player_camera.parameters.is_in_seat = is_seated;
        wait(1);
        const std::vector<c_ui_element_text*> texts = find_visible<c_ui_element_text>(*view().hud->inventory_bar);
        const auto hint = std::ranges::find_if(texts, [](const c_ui_element_text* text)
                                               { return text->text.view().find("Drop") != std::string_view::npos; });
        ASSERT_NE(hint, texts.end());
        const float left_end = (*hint)->position.x - (*hint)->get_text_width() / 2; // from the center of the screen
        EXPECT_EQ(left_end > 0.5f, is_seated);
    }
}

TEST_F(in_game, inventory_bar_stays_only_where_the_selected_item_can_be_used)
{
    constexpr uint32_t rope_slot = 2, outfit_slot = 10;
    const auto is_shown_later = [&](bool is_seated, bool is_map_open)
    {
        state.player_camera.parameters.is_in_seat = is_seated;
        state.game_logic.is_map_minimised = !is_map_open;
        wait(120 + 255 + 1);
        return view().hud->inventory_bar->is_visible;
    };
    for (const uint32_t slot : {rope_slot, outfit_slot})
    {
        c_event_logic_to_game_update_inventory_ui event = {.items = {}, .active_slot = static_cast<int32_t>(slot)};
        event.items[rope_slot] = {.item = c_item_data::inventory_equipment_rope};
        event.items[outfit_slot] = {.item = c_item_data::inventory_outfit_parachute, .uses = 1};
        apply(event);
        EXPECT_TRUE(is_shown_later(false, false)) << slot;
        EXPECT_FALSE(is_shown_later(false, true)) << slot;
        EXPECT_EQ(is_shown_later(true, false), slot == rope_slot);
        apply(event);
        EXPECT_TRUE(view().hud->inventory_bar->is_visible) << "a change shows the bar in a seat, too";
        EXPECT_FALSE(is_shown_later(true, true)) << slot;
        EXPECT_TRUE(is_shown_later(false, false)) << slot;
    }
}

TEST_F(in_game, health_bar_closes_a_second_after_it_is_full_again)
{
    get_difficulty_settings().player_damage = true;
    const c_ui_element_hud_stats& stats = *view().hud->stats;
    apply(c_event_logic_to_game_update_health_ui{0b10001, 0.5f, 1, false, 0, 1});
    wait(100);
    EXPECT_TRUE(stats.health->is_open() && !stats.oxygen->is_open());
    EXPECT_EQ(stats.active_debuffs.size(), 2u);
    apply(c_event_logic_to_game_update_health_ui{0, 1, 1, false, 0, 1});
    wait(59);
    EXPECT_TRUE(stats.health->is_open());
    wait(1);
    EXPECT_FALSE(stats.health->is_open());
}

TEST_F(in_game, player_setting_hides_the_name_plates)
{
    c_pseudo_object character; // At the origin, which the camera orbits.
    apply(c_event_logic_to_game_add_peer_name{"Ada", 1, true});
    application_data.network->find_or_add_player(1, "Ada", false, false, false).character = &character;
    for (const bool is_shown : {true, false})
    {
        application_data.settings.show_player_names = is_shown;
        state.update_view(context, 1);
        state.place_labels(application_data, 1);
        EXPECT_EQ(view().network_hud->get_children()[0]->is_visible, is_shown);
    }
}

TEST_F(in_game, name_plate_shows_a_less_than_sign)
{
    apply(c_event_logic_to_game_add_peer_name{"<3 Ada", 1, true});
    apply(c_event_logic_to_game_add_peer_name{"x3 Ada", 2, true});
    float widths[2];
    for (uint32_t i = 0; i < 2; ++i)
    {
        const auto& plate = dynamic_cast<const mm_ui_element_composite&>(*view().network_hud->get_children()[i]);
        widths[i] = dynamic_cast<const c_ui_element_text&>(*plate.get_children()[1]).get_text_width();
    }
    EXPECT_GT(widths[0], 0.0f);
    EXPECT_EQ(widths[0], widths[1]);
}

TEST_F(in_game, hiding_the_interface_in_photo_mode_includes_name_plates_and_popups)
{
    state.photo_mode_active = true;
    for (const bool is_hidden : {true, false})
    {
        state.photo_mode_free_camera = is_hidden;
        state.update_view(context, 1);
        state.place_labels(application_data, 1);
        EXPECT_NE(view().network_hud->is_visible, is_hidden);
    }
}

TEST_F(in_game, popup_of_a_vehicle_or_object_that_is_not_here_is_hidden)
{
    for (const auto& [vehicle, object] : {std::pair(0, 0), {99, 0}, {0, 99}})
    {
        apply(c_event_logic_to_game_set_popup{"", true, true, "Rescue", {}, 0, 1, vehicle, object});
        state.update_view(context, 1);
        state.place_labels(application_data, 1);
        ASSERT_EQ(view().popups.size(), 1u);
        EXPECT_EQ(view().popups[0]->is_visible, vehicle == 0 && object == 0) << vehicle << " " << object;
    }
}

TEST_F(in_game, popup_at_a_corner_stays_on_the_screen)
{
    apply(c_event_logic_to_game_set_popup{"", true, false, "Refuel here", {1, 0, -1}});
    state.update_view(context, 1);
    state.place_labels(application_data, 1);
    const c_ui_tutorial_popup_interface& popup = *view().popups.at(0);
    const mm_vec2 half = popup.get_children()[0]->size * 0.5f;
    EXPECT_GT(half.y, 0);
    EXPECT_NEAR(popup.position.x + half.x, view().ui.platform.aspect_ratio, 1e-4f);
    EXPECT_NEAR(popup.position.y - half.y, -1, 1e-4f);
}

TEST_F(in_game, emote_wheel_plays_the_chosen_emote_unless_a_menu_closes_it)
{
    using request = c_client_to_server_request_play_emote_index;
    get_input_action_table().actions[action_emote_wheel].key = key_enter;
    for (const bool is_interrupted : {false, true})
    {
        set_key(action_emote_wheel, true);
        EXPECT_TRUE(view().emote_wheel->is_open());
        for (int i = 0; i < 2; ++i) // The first movement only arms the wheel.
            state.on_mouse_move(context, {}, 0.5f, 0, 0);
        if (is_interrupted)
            state.release_controls(context);
        set_key(action_emote_wheel, false);
        EXPECT_FALSE(view().emote_wheel->is_open());
        std::vector<int32_t> played;
        for (const request& sent : take_requests<request>())
            played.push_back(sent.emote_index);
        EXPECT_EQ(played, is_interrupted ? std::vector<int32_t>() : std::vector<int32_t>{2});
    }
}

TEST_F(in_game, f1_shows_and_hides_the_audio_profilers)
{
    constexpr int32_t key_f1 = 48;
    const uint32_t count = view().interface_root.get_children().size();
    for (const uint32_t shown : {2u, 0u})
    {
        state.on_key(context, key_f1, press_action);
        state.on_key(context, key_f1, 0);
        wait(1);
        EXPECT_EQ(view().interface_root.get_children().size(), count + shown);
    }
}

TEST_F(in_game, only_the_player_list_key_works_on_the_death_screen)
{
    set_key(action_interact_right, true);
    EXPECT_EQ(take_event_types(), std::vector{logic_event_id<c_event_game_to_logic_key_action>});
    apply(c_event_logic_to_game_set_is_death_screen{true});
    take_event_types();
    set_key(action_interact_right, true);
    set_key(action_player_list, true);
    EXPECT_TRUE(take_event_types().empty());
    EXPECT_TRUE(view().player_list->is_visible);
}

TEST_F(in_game, opening_the_map_releases_everything_that_is_held)
{
    constexpr int32_t key_action = logic_event_id<c_event_game_to_logic_key_action>;
    set_key(action_interact_right, true);
    set_key(action_player_list, true);
    state.player_camera.is_zooming = true;
    apply(c_event_logic_to_game_toggle_map());
    EXPECT_EQ(take_event_types(), (std::vector{key_action, key_action}));
    EXPECT_FALSE(view().player_list->is_visible || state.player_camera.is_zooming);
    set_key(action_interact_right, false);
    EXPECT_TRUE(take_event_types().empty());
}

TEST_F(in_game, creative_menu_keeps_the_hands_and_the_view_still)
{
    mm_joystick_state gamepad;
    gamepad.present = true;
    gamepad.axes[3] = 1;
    state.player_camera.frame_time = 0.1f;
    for (const bool is_open : {true, false})
    {
        state.creative_menu_visible = is_open;
        state.on_mouse_button(context, {{-0.99f, 0}}, 0, press_action); // Beside the panel.
        state.on_mouse_button(context, {{-0.99f, 0}}, 0, 0);
        state.on_mouse_move(context, {{-0.99f, 0}}, 0, 0, 1);
        EXPECT_EQ(take_event_types().empty(), is_open);
        state.on_gamepad_axes(context, gamepad);
        EXPECT_EQ(state.player_camera.yaw == 0 && state.player_camera.pitch == 0, is_open);
    }
}

TEST_F(in_game, photo_mode_can_show_another_time_of_day)
{
    c_ui_photo_mode& photo = *view().photo_mode;
    photo.override_time_selector->selector->set_value(true, false);
    photo.time_of_day_slider->slider->set_value(view().ui, 0.25f, true);
    for (const bool is_on : {true, false})
    {
        state.photo_mode_active = is_on;
        wait(1);
        EXPECT_NEAR(state.game_logic.local_player->photo_mode_environment_step.value_or(1), is_on ? 0.25f : 1, 1e-3f);
    }
}

TEST_F(in_game, trim_is_shown_in_a_seat_while_its_key_is_held)
{
    for (const bool is_held : {false, true})
    {
        state.player_input.buttons = uint64_t{is_held} << character_button_trim;
        for (const bool is_seated : {false, true})
        {
            apply(c_event_logic_to_game_set_trim_ui{is_seated});
            EXPECT_EQ(view().trim_display->is_visible, is_held && is_seated);
        }
    }
}

TEST_F(in_game, system_report_needs_a_plain_name)
{
    const test_folder folder;
    const mm_string prefix = mm_string(folder.path) + "/";
    application_data.benchmark_name = "../run";
    EXPECT_TRUE(write_system_report(application_data, prefix, 0).empty());
    application_data.benchmark_name = "run1";
    const mm_string path = write_system_report(application_data, prefix, 1709629623);
    EXPECT_TRUE(path == prefix + "run1_05-03-2024_09-07-03.txt");
    application_data.benchmark_report.reset();
    std::string text;
    std::getline(std::ifstream(path.c_str()), text, '\0');
    EXPECT_NE(text.find("\n" + std::string(18, ' ') + "OS: \n"), std::string::npos);
    EXPECT_TRUE(text.ends_with("\"run1\" Begin: 05-03-2024 09:07:03\n"));
}

TEST_F(in_game, shares_the_cinematic_camera_and_the_debug_switches_with_the_logic)
{
    c_local_player& player = *state.game_logic.local_player;
    for (const bool is_cinematic : {true, false})
    {
        player.view.is_cinematic_camera = is_cinematic;
        state.update_view(context, 1);
        EXPECT_EQ(state.player_camera.parameters.is_free_camera_leashed, is_cinematic);
    }
    state.debug_draw_flags = 0x200;
    wait(1);
    EXPECT_EQ(player.debug_flags, 0x200u);
}

TEST_F(in_game, player_setting_chooses_how_the_view_from_behind_turns_with_a_vehicle)
{
    constexpr float turn = 1, roll = 0.5f;
    c_camera_parameters seat;
    seat.is_in_seat = seat.is_third_person = true;
    mat4d_set_rotation(seat.anchor, mat3_from_euler(0, turn, 0) * mat3_from_euler(0, 0, roll));
    seat.previous_anchor = seat.anchor;

    const struct
    {
        e_third_person_camera_mode mode;
        float heading, tilt;
    } rows[] = {{e_third_person_camera_mode::fixed_yaw, turn, 0},
                {e_third_person_camera_mode::fixed, turn, std::sin(roll)},
                {e_third_person_camera_mode::free, 0, 0}}; // Keeps the direction that it had before.
    for (const auto& [mode, heading, tilt] : rows)
    {
        application_data.settings.vehicle_camera_mode = mode;
        state.update_view(context, 1);
        c_camera_controller& camera = state.player_camera;
        camera.yaw = camera.pitch = 0;
        camera.set_parameters(seat);
        camera.update_cameras(1, 1);
        const mm_vec4d* const axes = camera.view_camera.transform.columns;
        EXPECT_NEAR(std::atan2(axes[2].xyz.x, axes[2].xyz.z), heading, 0.02);
        EXPECT_NEAR(axes[0].xyz.y, tilt, 1e-4);
    }
}

TEST(camera_controller, leashed_camera_stops_at_80_meters)
{
    c_camera_controller camera;
    camera.set_parameters({.anchor = {}, .previous_anchor = {}, .is_free_camera_leashed = true});
    camera.update_hold_flags({.key = get_input_action_table().actions[action_up].key}, true);
    for (uint32_t i = 0; i < 2400; ++i)
        camera.update(1 / 60.0f, false);
    camera.update_cameras(1, 1);
    EXPECT_NEAR(camera.view_camera.transform.columns[3].xyz.z, 80, 1e-6);
}

TEST(camera_controller, look_keys_turn_the_view_in_a_few_seconds)
{
    get_input_action_table().actions[action_pad_look_right].key = key_enter;
    c_camera_controller camera;
    camera.update_hold_flags({.key = key_enter}, true);
    camera.update(1 / 60.0f, false);
    get_input_action_table() = {};
    EXPECT_NEAR(camera.yaw, 1.8f * camera.frame_time, 1e-6f);
}

TEST(camera_controller, leaving_a_seat_keeps_the_view_direction_even_straight_up)
{
    for (uint32_t i = 0; i < 200; ++i)
    {
        c_camera_controller camera;
        const float pitch = i % 2 ? -pi / 2 : 0.3f, yaw = 0.015f * static_cast<float>(i);
        c_camera_parameters seat;
        seat.is_look_limited = true;
        mat4d_set_rotation(seat.anchor, mat3_from_euler(pitch, yaw, 0));
        seat.previous_anchor = seat.anchor;
        camera.set_parameters(seat);
        camera.update_cameras(1, 0.5f);
        camera.set_parameters({});
        EXPECT_NEAR(camera.pitch, pitch, 1e-3f);
        EXPECT_NEAR(i % 2 ? yaw : camera.yaw, yaw, 1e-4f);
    }
}

struct in_game_sheets_slow : in_game
{
    in_game_sheets_slow() : in_game(true) {}

    void save_sheet(const char* name)
    {
        constexpr mm_color8 background = {70, 90, 105, 255};
        wait(40);
        state.update_view(context, 1);
        const test_image image = screen.capture([this] { state.render_interface(); }, background);
        image.save(name);
        EXPECT_LT(image.count(background), 1600 * 900 * 0.98);
    }

    off_screen screen = {platform, resources, 1600, 900};
};

TEST_F(in_game_sheets_slow, hud_and_menus)
{
    get_difficulty_settings().player_damage = true;
    c_event_logic_to_game_update_inventory_ui inventory = {.items = {}, .active_slot = 3};
    for (const auto& [slot, item] : {std::pair(1, 10), {2, 35}, {3, 11}, {4, 15}, {5, 19}, {10, 3}})
        inventory.items[slot] = make_full_item(static_cast<c_item_data::e_item>(item));
    apply(inventory);
    apply(c_event_logic_to_game_update_health_ui{0b10110, 0.7f, 0.4f, false, 0, 0.5f});
    apply(c_event_logic_to_game_notification{"Player joined", "Ada has joined the game.", 5});
    c_event_logic_to_game_add_reward_notification rewards;
    rewards.rewards.push_back({1, "", 2500});
    apply(rewards);
    apply(c_event_logic_to_game_set_time_and_date{{}, 0.4f});
    apply(c_event_logic_to_game_set_currency_display{30000});
    apply(c_event_logic_to_game_show_currency_display{});
    apply(c_event_logic_to_game_update_pilot_seat_labels{true, "Helm", "[a/d] Rudder\n[w/s] Throttle"});
    apply(c_event_logic_to_game_set_popup{"", true, false, "Refuel here", {-0.6f, 0, 0.6f}});
    apply(c_event_logic_to_game_update_interactable_tooltip{
        {.text = "[e] Use###0Speed###10.5###11", .show_health = true, .health = 60}});
    save_sheet("hud_on_foot");

    apply(c_event_logic_to_game_add_peer_name{"Ada", 1, true});
    application_data.network->find_or_add_player(1, "Ada", false, false, false).round_trip_ms = 110;
    apply(c_event_logic_to_game_refresh_player_list_ui{60});
    apply(c_event_logic_to_game_set_is_in_bed{true});
    apply(c_event_logic_to_game_set_is_face_mask_visible{true});
    set_key(action_player_list, true);
    save_sheet("hud_player_list");

    set_key(action_player_list, false);
    apply(c_event_logic_to_game_set_is_in_bed{false});
    apply(c_event_logic_to_game_set_is_face_mask_visible{false});
    g_is_server = state.creative_menu_visible = true;
    save_sheet("hud_creative_menu");
}

} // namespace
