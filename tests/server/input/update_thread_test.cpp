// A hosting player with the real update thread. These tests matter most under the thread sanitizer.
#include "game_states/pause_menu/pause_menu_actions.h"
#include "game_states/pause_menu/ui_element_save_game_dialog.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "platform/input/pointer_event.h"
#include "platform/p2p/p2p_service.h"
#include "render/base/resources/deferred_resources.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/world_clock.h"
#include "server/host/session_host.h"
#include "server/input/menu_controller.h"
#include "server/lone_session.h"
#include "support/interface_on_screen.h"
#include "ui/widgets/controls/ui_element_editbox.h"

#include <thread>

using namespace std::chrono_literals;

namespace
{

// Returns false if the condition doesn't become true in time.
bool wait_until(const std::function<bool()>& is_true)
{
    const auto end = std::chrono::steady_clock::now() + 20s;
    while (std::chrono::steady_clock::now() < end)
    {
        if (is_true())
            return true;
        std::this_thread::sleep_for(1ms);
    }
    return false;
}

// Replaces the clock, which every logic step reads, to record each step's thread and to block a step.
struct step_probe
{
    uint32_t tell_time()
    {
        EXPECT_FALSE(is_in_step.exchange(true)) << "two steps at once";
        const bool is_main = std::this_thread::get_id() == main_thread;
        ++(is_main ? calls_on_main : calls_elsewhere);
        if (!is_main && holds_up)
        {
            is_held_up = true;
            EXPECT_TRUE(wait_until([&] { return !holds_up; })) << "the main thread waits for the step";
            std::this_thread::sleep_for(50ms);
            is_held_up = false;
        }
        is_in_step = false;
        return time_ms += c_application_state_game::frame_ms + 1; // an update is always due
    }

    const std::thread::id main_thread = std::this_thread::get_id();
    std::atomic<uint32_t> calls_on_main = 0, calls_elsewhere = 0, time_ms = 0;
    std::atomic<bool> is_in_step = false;
    std::atomic<bool> holds_up = false, is_held_up = false; // a released step keeps running briefly
};

class update_thread : protected step_probe, public lone_session
{
protected:
    update_thread()
    {
        g_is_dedicated_server = false;
        application_data.no_save_on_return = true;
        open_wide_screen(platform);
        application_data.interface_font.font = make_even_font();
        application.get_time_ms = [this] { return tell_time(); };
        network->reset_host();
        network->start_session(0);
        enter();
        // The player has no appearance yet, so spawning ends in the wardrobe.
        EXPECT_TRUE(
            tick_until([&] { return application.game_states->current_index == e_game_state::character_editor; }));
    }

    bool tick_until(const std::function<bool()>& is_true)
    {
        return wait_until(
            [&]
            {
                tick();
                return is_true();
            });
    }
    void switch_to(e_game_state state)
    {
        application.game_states->requested_index = state;
        tick();
    }
    void show_map(bool is_shown)
    {
        post_event(application.game_to_logic_queue, c_event_game_to_logic_set_map_minimised{!is_shown});
    }
    void hold_up_a_step()
    {
        holds_up = true;
        ASSERT_TRUE(wait_until([&] { return is_held_up.load(); }));
    }
    bool passes_ticks(uint32_t count) // without running a frame
    {
        const auto get_tick = [&]
        {
            const mm_ticket_lock world = application.lock_world();
            return network->network_tick;
        };
        return wait_until([&, end = get_tick() + count] { return get_tick() >= end; });
    }
    void strike(int32_t key)
    {
        application.on_key(key, press_action);
        application.on_key(key, 0);
    }
    void say(std::string_view text)
    {
        strike(key_enter);
        for (const char character : text)
            application.on_char_input(static_cast<uint8_t>(character));
        strike(key_enter);
    }
};

} // namespace

TEST_F(update_thread, runs_the_steps_once_the_simulation_state_is_entered)
{
    EXPECT_EQ(calls_elsewhere, 0u);
    const auto start = std::chrono::steady_clock::now();
    switch_to(e_game_state::simulation);
    calls_on_main = 0;
    EXPECT_TRUE(passes_ticks(12));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 10 * 16ms)
        << "a step lasts 16 ms, but one may make up for a late one";
    tick();
    EXPECT_EQ(calls_on_main, 0u);
}

TEST_F(update_thread, stops_while_the_map_is_open)
{
    show_map(true);
    switch_to(e_game_state::simulation);
    EXPECT_TRUE(application.update_thread_running()) << "the switch doesn't ask";
    tick();
    ASSERT_FALSE(application.update_thread_running());
    calls_on_main = calls_elsewhere = 0;
    tick();
    EXPECT_NE(calls_on_main, 0u);
    EXPECT_EQ(calls_elsewhere, 0u);

    show_map(false);
    tick();
    EXPECT_TRUE(passes_ticks(2));
    show_map(true);
    EXPECT_TRUE(tick_until([&] { return !application.update_thread_running(); }));
}

TEST_F(update_thread, finishes_its_step_before_a_state_switch)
{
    struct editor final : c_game_state
    {
        explicit editor(const step_probe& steps) : steps(steps) {}
        void enter(const c_game_state_context&) override { EXPECT_FALSE(steps.is_in_step); }
        void unload(mm_platform&, c_application_data&) override { EXPECT_FALSE(steps.is_in_step); }
        const step_probe& steps;
    };
    application.game_states->states[static_cast<uint32_t>(e_game_state::vehicle_editor)] =
        std::make_unique<editor>(static_cast<step_probe&>(*this));
    const std::pair<const char*, std::function<void()>> takeovers[] = {
        {"switch", [&] { switch_to(e_game_state::vehicle_editor); }},
        {"stop", [&] { application.stop(); }},
        {"leave", [&] { leave(); }}};
    for (const auto& [name, take_over] : takeovers)
    {
        SCOPED_TRACE(name);
        switch_to(e_game_state::simulation);
        hold_up_a_step();
        holds_up = false;
        take_over();
        EXPECT_FALSE(is_in_step);
        EXPECT_FALSE(application.update_thread_running());
    }
}

TEST_F(update_thread, blocks_only_input_that_needs_the_world)
{
    switch_to(e_game_state::simulation);
    const std::function<void()> needs_the_world[] = {
        [&] { strike(key_escape); }, [&] { application.on_mouse_button({}, 0, 0); },
        [&] { application.on_gamepad_buttons({}, 0, 0); },
        [&]
        {
            application.menus->ui->context.actions.push_back(pause_action_resume);
            tick();
        },
        [&]
        {
            application.simulation->apply_logic_to_game_event(
                c_event_logic_to_game::of<c_event_logic_to_game_set_resume_save_name>({}));
        }};
    for (const auto& act : needs_the_world)
    {
        hold_up_a_step();
        tick();
        application.on_mouse_move({}, {}, 0);
        application.on_gamepad_axes({});
        application.on_char_input('a');
        EXPECT_EQ(application.get_network_tick_rate(), 60u);
        holds_up = false;
        act();
        EXPECT_FALSE(is_held_up) << &act - needs_the_world;
    }
}

TEST_F(update_thread, loses_no_input_while_starting_and_stopping)
{
    std::vector<std::string> said, heard;
    application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        const auto* const chat = event.get_if<c_event_logic_to_game_chat_message>();
        if (chat && chat->sender == "Server")
            heard.push_back(chat->message.c_str());
    };
    switch_to(e_game_state::simulation);
    for (uint32_t round = 0; round < 24; ++round)
    {
        say(said.emplace_back("line " + std::to_string(round)));
        strike(key_escape);
        application.on_mouse_move({}, {}, 0);
        application.host->on_callback_validate_auth_ticket_response({.account = 77, .result = 1});
        tick();
        strike(key_escape);
        ASSERT_TRUE(tick_until([&] { return heard.size() == said.size(); }));
        if (round % 4 != 0)
            continue;
        for (const bool is_map_shown : {true, false})
        {
            show_map(is_map_shown);
            ASSERT_TRUE(tick_until([&] { return application.update_thread_running() != is_map_shown; }));
        }
    }
    EXPECT_EQ(heard, said);
    EXPECT_NE(application.menus->pause_menu->chat_fade_timer, 0u);

    application.menus->pause_menu->save_dialog->name_box->set_text(application.menus->ui->context, "harbour");
    application.menus->ui->context.actions.push_back(pause_action_confirm_save);
    EXPECT_TRUE(tick_until([&] { return application_data.save_name == "autosave_server"; }));
    EXPECT_TRUE(files.user_file_exists("saves/harbour/scene.xml"));
}

TEST_F(update_thread, flushes_resources_at_start_and_discards_those_of_its_steps)
{
    c_resource_manager_deferred& requests = *application.deferred_resources;
    c_resource_handle<c_resource_object_geometry> of_a_state, of_the_logic;
    application.render_deferred_resources->create_geometry(of_a_state);
    switch_to(e_game_state::simulation);
    EXPECT_TRUE(of_a_state.object->resource);

    {
        const mm_ticket_lock world = application.lock_world();
        requests.create_geometry(of_the_logic);
    }
    ASSERT_TRUE(passes_ticks(1));
    const mm_ticket_lock world = application.lock_world();
    EXPECT_EQ(requests.get_event_count(), 0u);
    EXPECT_FALSE(of_the_logic.object->resource);
    requests.destroy_object(of_the_logic);
    requests.destroy_object(of_a_state);
}

TEST_F(update_thread, never_starts_when_disabled)
{
    application.use_update_thread = false;
    switch_to(e_game_state::simulation);
    const uint32_t before = network->network_tick;
    tick();
    tick();
    EXPECT_EQ(network->network_tick, before + 2);
    EXPECT_FALSE(application.update_thread_running());
}

TEST_F(update_thread, world_is_paused_while_the_host_is_in_another_state)
{
    const int32_t time = scene.clock->total_ticks;
    ASSERT_TRUE(tick_until([&, end = network->network_tick + 10] { return network->network_tick == end; }));
    EXPECT_EQ(scene.clock->total_ticks, time);
    const uint32_t last_unseen = network->network_tick;
    switch_to(e_game_state::simulation); // after one more step
    ASSERT_TRUE(passes_ticks(2));
    application.stop();
    EXPECT_EQ(scene.clock->total_ticks - time, static_cast<int32_t>(network->network_tick - last_unseen - 1));
}
