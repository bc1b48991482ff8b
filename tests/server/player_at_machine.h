// A local player with a screen, the application's interface and a game state that counts its input.
#pragma once

#include "game_states/game_state_set.h"
#include "game_states/spawning_state.h"
#include "platform/input/pointer_event.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "serialisation/game_settings.h"
#include "server/input/menu_controller.h"
#include "support/interface_on_screen.h"
#include "support/run_until.h"
#include "support/session_in_memory.h"

struct listening_state final : c_game_state
{
    bool on_char_input(const c_game_state_context& context, uint32_t character) override
    {
        ++heard;
        return true;
    }
    bool on_key(const c_game_state_context& context, int32_t key, int32_t action) override
    {
        ++heard;
        return keeps_keys;
    }
    void on_mouse_button(const c_game_state_context& context, const mm_pointer_event& pointer, int32_t button,
                         int32_t action) override
    {
        ++heard;
    }

    void release_input() override { has_released_input = true; }
    bool is_interface_shown() const override { return shows_interface; }

    uint32_t heard = 0;
    bool keeps_keys = false, shows_interface = true, has_released_input = false;
};

struct player_at_machine : session_in_memory
{
    player_at_machine()
    {
        open_wide_screen(platform);
        fill_localization_table(platform.file_system);
        application_data.interface_font.font = make_even_font();
        application.spawning = &spawning;
        spawning.initialise(platform, *application.resource_manager, application_data, *application.scene,
                            application.logic_to_game_queue);
        application.game_states->current = &state;
        application.menus->create_interface();
    }
    ~player_at_machine() { g_is_gamepad_used = false; }

    void spawn()
    {
        c_game_state_indices indices;
        const c_game_state_context context = {platform, application_data, indices, application.game_to_logic_queue};
        spawning.notify_ready_to_spawn();
        ASSERT_TRUE(step_until([&] { return spawning.is_done(); },
                               [&] { spawning.update(context, application.logic_to_game_queue); }, 100000));
        simulation.enter(context);
    }

    // Runs interface frames and exchanges events with the logic. The default is long enough for all fades.
    void wait(uint32_t frames = 60)
    {
        for (uint32_t i = 0; i < frames; ++i)
        {
            for (std::unique_ptr<c_event_game_to_logic> event; application.game_to_logic_queue.pop(event);)
            {
                if (!event->is<c_event_game_to_logic_save_scene>()) // there is no world
                    simulation.game_logic.handle_game_to_logic_event(session, *event);
                asked.push_back(std::move(event));
            }
            application.apply_logic_to_game_events();
            application.menus->update_interface(now_ms += mm_ui::step_ms + 1);
        }
    }

    void strike(int32_t key)
    {
        application.on_key(key, press_action);
        application.on_key(key, 0);
    }
    void strike_pad(int32_t button)
    {
        application.on_gamepad_buttons({}, button, press_action);
        application.on_gamepad_buttons({}, button, 0);
    }
    void type(std::string_view text)
    {
        for (const char character : text)
            application.on_char_input(static_cast<uint8_t>(character));
    }
    void click(const mm_ui_element& element)
    {
        const mm_pointer_event pointer = {get_pointer_over(*application.menus->ui, element)};
        application.on_mouse_move(pointer, {}, 0);
        application.on_mouse_button(pointer, 0, press_action);
        application.on_mouse_button(pointer, 0, 0);
    }

    c_game_state_spawning spawning;
    listening_state state;
    std::vector<std::unique_ptr<c_event_game_to_logic>> asked; // the events that the logic received
    uint32_t now_ms = 0;
};
