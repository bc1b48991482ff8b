// Addons in the real server.
#include <gmock/gmock.h>

#include "editor/mission/mission_editor_state.h"
#include "game_states/pause_menu/pause_menu_actions.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "render/base/ui/ui.h"
#include "server/hosting_player.h"
#include "server/input/menu_controller.h"
#include "server/processes.h"
#include "support/addon_files.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/controls/ui_element_checkbox.h"
#include "ui/widgets/text/ui_element_editbox_adv.h"

using testing::HasSubstr;

namespace
{

// The addon records its callbacks in g_savedata. "?diary" raises them as an error, which the players see in the chat.
constexpr const char* diarist = R"lua(
    g_savedata = {diary = ""}
    function note(word) g_savedata.diary = g_savedata.diary .. " " .. word end
    function onCreate(is_new) note(is_new and "new" or "again") end
    function onDestroy() note("end") end
    function onSpawnAddonComponent(id, name, kind, addon) note(name .. addon) end
    function onPlayerJoin(account, name, id) if id ~= 0 then note("+" .. name) end end
    function onPlayerLeave(account, name) note("-" .. name) end
    function onChatMessage(id, name, text) note(text) end
    function onCustomCommand() matrix.invert({"[" .. g_savedata.diary .. " ]"}) end
)lua";

std::string ocean_location(const std::string& name)
{
    return addon_location(R"(is_env_mod="true" env_mod_spawn_num="1")", "<c display_name=\"" + name + "\"/>");
}

class addons : public testing::Test
{
protected:
    addons()
    {
        server.stop();
        std::filesystem::remove_all(server.folder.path + "/saves");
        write_addon(server.folder.path, "first", diarist, ocean_location("reef"));
        write_addon(server.folder.path, "second",
                    "function onCreate() g_savedata.starts = (g_savedata.starts or 0) + 1 end",
                    ocean_location("wreck"));
        server.start();
    }

    std::unique_ptr<running_program> join()
    {
        auto player = ada.enter(server, 1);
        return player;
    }
    static void expect_diary(running_program& player, const std::string& diary)
    {
        player.say("say ?diary");
        EXPECT_TRUE(player.prints("chat data/missions/first:  10: bad value in matrix: [ " + diary + " ]"))
            << player.output();
    }
    // Returns the save's "cargo" element.
    std::string saved_zones() const
    {
        const std::string scene = server.read("saves/autosave_server/scene.xml");
        const size_t start = scene.find("<cargo>");
        return start == scene.npos ? "" : scene.substr(start, scene.find("</cargo>") - start);
    }

    const player_account ada{"Ada"};
    running_server server{
        "", R"(<playlists><path path="data/missions/second"/><path path="data/missions/first"/></playlists>)"
            "<admins><id value=\"" +
                std::to_string(ada.id) + "\"/></admins>"};
};

} // namespace

TEST_F(addons, keep_their_data_through_a_save_a_crash_and_a_reload)
{
    const std::string zones = saved_zones();
    EXPECT_THAT(zones, testing::AllOf(HasSubstr("reef"), HasSubstr("wreck")));
    auto player = join();
    player->say("say saved");
    player->say("say ?save");
    ASSERT_TRUE(player->prints("Saving Game.."));
    player->say("say lost");
    ASSERT_TRUE(player->prints("Ada: lost"));
    server.program->signal(SIGKILL);
    server.program->wait();

    server.start();
    player = join();
    const std::string diary = "wreck0 reef1 new +Ada saved again +Ada";
    expect_diary(*player, diary);

    // Replace the script with one that announces itself in onCreate.
    write_addon(server.folder.path, "first",
                diarist + std::string("function onCreate(is_new) note(tostring(is_new)) onCustomCommand() end"),
                ocean_location("reef"));
    player->say("say ?reload_scripts");
    EXPECT_TRUE(player->prints("[ " + diary + " end false ]")) << player->output();

    const player_account bob("Bob");
    const auto guest = bob.enter(server, 2);
    guest->say("quit");
    ASSERT_TRUE(player->prints("gone"));
    expect_diary(*player, diary + " end false +Bob -Bob");

    const std::string missions = server.folder.path + "/data/missions/";
    std::filesystem::remove(missions + "first/script.lua");
    std::ofstream(missions + "second/playlist.xml").close(); // empty
    player->say("say ?reload_scripts");
    EXPECT_TRUE(player->prints("\"data/missions/first\" goes on with its former script")) << player->output();
    EXPECT_TRUE(player->prints("\"data/missions/second\" has no locations any more")) << player->output();
    EXPECT_EQ(server.stop(), 0);
    EXPECT_EQ(saved_zones(), zones) << "placed once";
}

TEST_F(addons, missing_at_one_start_lose_no_data)
{
    const std::string zones = saved_zones();
    EXPECT_EQ(server.stop(), 0);
    const std::string folder = server.folder.path + "/data/missions/first";
    std::filesystem::rename(folder, folder + ".away");
    server.start();
    EXPECT_TRUE(server.program->has_printed("data/missions/first/playlist.xml: No such file or directory"));
    EXPECT_EQ(server.stop(), 0);
    EXPECT_THAT(server.read("saves/autosave_server/script_data/0.xml"), HasSubstr("name=\"starts\" value=\"2.0\""));

    std::filesystem::rename(folder + ".away", folder);
    server.start();
    expect_diary(*join(), "wreck0 reef1 new again +Ada");
    EXPECT_EQ(server.stop(), 0);
    EXPECT_EQ(saved_zones(), zones);
}

TEST_F(addons, stay_removed_when_an_update_restores_their_script_alone)
{
    EXPECT_EQ(server.stop(), 0);
    std::string config = server.read("server_config.xml");
    const std::string entry = "<path path=\"data/missions/first\"/>";
    ASSERT_THAT(config, HasSubstr(entry));
    std::ofstream(server.folder.path + "/server_config.xml") << config.erase(config.find(entry), entry.size());
    std::filesystem::remove(server.folder.path + "/data/missions/first/playlist.xml");
    server.start();
    EXPECT_TRUE(server.program->has_printed("Removed addons, whose data the world keeps: data/missions/first"));
    const auto player = join();
    player->say("say ?diary");
    EXPECT_TRUE(player->prints("No addon has answered \"?diary\"")) << player->output();
}

TEST_F(addons, that_come_later_start_as_new_in_the_existing_world)
{
    constexpr const char* counting = "g_savedata = {news = 0, starts = 0} function onCreate(is_new) "
                                     "g_savedata.starts = g_savedata.starts + 1 "
                                     "if is_new then g_savedata.news = g_savedata.news + 1 end end";
    // A world without "first", and "second" without its script.
    EXPECT_EQ(server.stop(), 0);
    std::filesystem::remove_all(server.folder.path + "/saves");
    const std::string missions = server.folder.path + "/data/missions/";
    std::filesystem::rename(missions + "first", missions + "first.away");
    std::filesystem::remove(missions + "second/script.lua");
    server.start();
    std::filesystem::copy(missions + "first.away", missions + "first");
    const auto admin = join();
    admin->say("say ?reload_scripts");
    EXPECT_TRUE(admin->prints("\"data/missions/first\" is new. It starts with the server's next start."))
        << admin->output();
    std::filesystem::remove_all(missions + "first");
    EXPECT_EQ(server.stop(), 0);
    EXPECT_THAT(saved_zones(), testing::AllOf(HasSubstr("wreck"), testing::Not(HasSubstr("reef"))));

    // Both are put right, and the config lists a third one.
    std::filesystem::remove_all(missions + "first.away");
    write_addon(server.folder.path, "first", counting, ocean_location("reef"));
    write_addon(server.folder.path, "second", counting, ocean_location("wreck"));
    write_addon(server.folder.path, "third", counting, ocean_location("bell"));
    std::string config = server.read("server_config.xml");
    const std::string list_end = "</playlists>";
    config.insert(config.find(list_end), "<path path=\"data/missions/third\"/>");
    std::ofstream(server.folder.path + "/server_config.xml") << config;
    for (const char* starts : {"1", "2"})
    {
        server.start();
        EXPECT_EQ(server.stop(), 0);
        for (const char* file : {"0", "1", "2"})
        {
            const std::string data = server.read("saves/autosave_server/script_data/" + std::string(file) + ".xml");
            EXPECT_THAT(data, testing::ContainsRegex("name=\"news\" value=\"1(.0)?\"")) << file;
            EXPECT_THAT(data, testing::ContainsRegex("name=\"starts\" value=\"" + std::string(starts) + "(.0)?\""))
                << file;
        }
        const std::string zones = saved_zones();
        for (const std::string name : {"wreck", "reef", "bell"})
        {
            EXPECT_THAT(zones, HasSubstr(name));
            EXPECT_EQ(zones.find(name), zones.rfind(name)) << name << " is placed once";
        }
    }
}

TEST_F(addons, may_authorize_players_as_they_join)
{
    write_addon(server.folder.path, "first",
                "function onPlayerJoin(account, name, id) if name == 'Bob' then server.addAuth(id) end end");
    auto player = join();
    player->say("say ?reload_scripts");
    ASSERT_TRUE(player->prints("The scripts were reloaded"));
    const player_account bob("Bob"), eve("Eve");
    const auto welcome = bob.enter(server, 2), stranger = eve.enter(server, 3);
    EXPECT_TRUE(player->prints("To authorize Eve"));
    EXPECT_THAT(player->output(), testing::Not(HasSubstr("To authorize Bob")));
}

namespace
{
// A hosting player who uses the addon editor with the mouse and the keyboard.
struct edited_addon_slow : hosting_player
{
    void click(const mm_ui& ui, const mm_ui_element& element) { click(get_pointer_over(ui, element)); }
    void click(mm_vec2 point)
    {
        application.on_mouse_move({point}, {}, 0);
        tick();
        for (const int32_t action : {press_action, 0})
        {
            application.on_mouse_button({point}, 0, action);
            tick();
        }
    }
    void click_action(mm_ui& ui, uint32_t action)
    {
        wait_for_fades(ui);
        for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(ui))
            if (button->click_action == action)
                return click(ui, *button);
        ADD_FAILURE() << "No control for action " << action;
    }
    void click_action(uint32_t action) { click_action(*editor.ui, action); }
    void wait_for_fades(mm_ui& ui)
    {
        for (int i = 0; i < 45; ++i)
            ui.update(ui.context);
        tick();
    }
    void type(const char* text)
    {
        for (; *text; ++text)
            application.on_char_input(static_cast<uint8_t>(*text));
        tick();
    }
    void press_key(int32_t key)
    {
        for (const int32_t action : {press_action, 0})
            application.on_key(key, action);
        tick();
    }

    c_game_state_mission_editor& editor = static_cast<c_game_state_mission_editor&>(
        *application.game_states->states[static_cast<uint32_t>(e_game_state::mission_editor)]);
};
} // namespace

TEST_F(edited_addon_slow, is_placed_by_a_dedicated_server)
{
    using enum e_addon_component_type;
    constexpr int32_t key_a = 22;
    ASSERT_TRUE(tick_until([&] { return application.get_game_state() == e_game_state::simulation; }));
    network->local_player->is_admin = true;
    ASSERT_TRUE(tick_until( // the session's first settings may arrive late and replace these
        [&, updates = 0]() mutable
        {
            get_game_mode_settings().creative_menu = true;
            return ++updates > 60;
        }));
    press_key(key_escape);
    click_action(*application.menus->ui, pause_action_addon_editor);
    ASSERT_TRUE(tick_until([&] { return application.get_game_state() == e_game_state::mission_editor; }));

    click_action(mission_action_add_location);
    wait_for_fades(*editor.ui);
    click(*editor.ui, *find_visible<c_ui_element_checkbox>(*editor.ui).at(0)); // Part of each new world
    click_action(mission_action_confirm_location);
    click_action(mission_action_edit_location);
    for (int i = 0; i < 60; ++i)
        tick();
    click_action(mission_action_first_type + static_cast<uint32_t>(zone));
    click({});
    click_action(mission_action_first_type + static_cast<uint32_t>(vehicle));
    click_action(mission_action_choose_vehicle_file);
    click({0.2f, 0});
    click_action(mission_action_back);

    click_action(mission_action_open_script);
    wait_for_fades(*editor.ui);
    click(*editor.ui, *find_visible<c_ui_element_editbox_adv>(*editor.ui).at(0));
    platform.input.modifier_held = true;
    press_key(key_a);
    platform.input.modifier_held = false;
    type("kinds = \"\" "
         "function onSpawnAddonComponent(id, name, kind) kinds = kinds .. kind .. \";\" end "
         "function onCustomCommand() server.announce(\"Log\", kinds) end");
    click_action(mission_action_back);
    click_action(mission_action_open_save);
    click_action(mission_action_open_save_name);
    type("regatta");
    click_action(mission_action_save_as);
    click_action(mission_action_leave);
    ASSERT_TRUE(tick_until([&] { return application.get_game_state() == e_game_state::simulation; }));

    const player_account ada{"Ada"};
    running_server server{"", R"(<playlists><path path="data/missions/regatta"/></playlists>)"};
    server.stop();
    std::filesystem::remove_all(server.folder.path + "/saves");
    std::filesystem::create_directories(server.folder.path + "/data/missions");
    std::filesystem::copy(folder.path + "/data/missions/regatta", server.folder.path + "/data/missions/regatta",
                          std::filesystem::copy_options::recursive);
    server.start();
    const auto player = ada.enter(server, 1);
    player->say("say ?kinds");
    EXPECT_TRUE(player->prints("chat Log: zone;vehicle;")) << player->output();
}
