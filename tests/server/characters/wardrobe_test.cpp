// A new player who dresses in the character editor, as the others see them.
#include "editor/character/character_editor_state.h"
#include "foundation/io/archive.h"
#include "platform/input/pointer_event.h"
#include "server/characters/shared_world.h"
#include "support/interface_on_screen.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/panels/ui_character_creator.h"

namespace
{
// What the network and the save keep of a look.
std::string to_text(c_character_visual_data look)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("look", look);
    mm_string text;
    archive.get_output_text(text, true);
    return std::string(text);
}

struct wardrobe_slow : testing::Test
{
    static c_game_state_character_editor& get_editor(simulated_machine& client)
    {
        return static_cast<c_game_state_character_editor&>(
            *client.application.game_states->states[static_cast<uint32_t>(e_game_state::character_editor)]);
    }
    void click_action(simulated_machine& client, uint32_t action)
    {
        mm_ui& ui = *get_editor(client).ui;
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(ui))
        {
            if (button->click_action != action)
                continue;
            const mm_vec2 point = get_pointer_over(ui, *button);
            client.application.on_mouse_move({point}, {}, 0);
            for (const int32_t change : {press_action, 0})
                client.application.on_mouse_button({point}, 0, change);
            return session.run(2);
        }
        ADD_FAILURE() << "No control for action " << action;
    }

    simulated_session session;
};
} // namespace

TEST_F(wardrobe_slow, a_new_players_look_reaches_the_others_and_survives_a_restart)
{
    constexpr uint64_t account = 11;
    constexpr c_character_creator_actions actions;
    simulated_machine& bob = session.start_client(12);
    simulated_machine& ada = session.start_client(account);
    open_wide_screen(ada.platform);
    ASSERT_TRUE(session.run_until(
        [&]
        {
            shared_world::scene_of(bob).is_local_appearance_ready = true;
            return shared_world::is_playing(bob) && ada.application.get_game_state() == e_game_state::character_editor;
        }));
    session.run(5);
    const c_character_visual_data first = shared_world::own(ada).visual_data;
    click_action(ada, actions.randomise);
    c_character_visual_data look = shared_world::own(ada).visual_data;
    EXPECT_FALSE(look == first);
    click_action(ada, actions.complete);
    ASSERT_TRUE(session.run_until([&] { return shared_world::is_playing(ada); }, 600));
    look.is_generated = true;                         // chosen by the player
    session.network.settings.add_authorized(account); // The server keeps the characters of authorized players.
    const uint32_t id = shared_world::id_of(ada);
    const auto is_seen = [&]
    {
        const c_scene_object_character* const copy = shared_world::scene_of(bob).dynamics->find_character(id);
        return copy && to_text(copy->record->visual_data) == to_text(look);
    };
    EXPECT_TRUE(session.run_until(is_seen, 1000));

    session.stop_client(ada);
    session.run(120);
    simulated_machine& returning = session.start_client(account);
    EXPECT_TRUE(session.run_until([&] { return shared_world::is_playing(returning); }));
    EXPECT_EQ(to_text(shared_world::own(returning).record->visual_data), to_text(look));

    session.server.save();
    session.restart_server();
    simulated_machine& later = session.start_client(account);
    EXPECT_TRUE(session.run_until([&] { return shared_world::is_playing(later); }));
    EXPECT_EQ(to_text(shared_world::own(later).record->visual_data), to_text(look));
}
