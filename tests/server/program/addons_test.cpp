// Addons in the real server.
#include <gmock/gmock.h>

#include "editor/mission/addon_document.h"
#include "server/processes.h"
#include "support/addon_files.h"
#include "support/process_state.h"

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
        EXPECT_TRUE(player.prints("chat data/missions/first:  bad value in matrix: [ " + diary + " ]"))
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
    EXPECT_TRUE(server.program->has_printed("\"data/missions/first\" has no readable \"playlist.xml\""));
    EXPECT_EQ(server.stop(), 0);
    EXPECT_THAT(server.read("saves/autosave_server/script_data/0.xml"), HasSubstr("name=\"starts\" value=\"2.0\""));

    std::filesystem::rename(folder + ".away", folder);
    server.start();
    expect_diary(*join(), "wreck0 reef1 new again +Ada");
    EXPECT_EQ(server.stop(), 0);
    EXPECT_EQ(saved_zones(), zones);
}

TEST(edited_addon, is_placed_by_a_dedicated_server)
{
    using enum e_addon_component_type;
    const player_account ada{"Ada"};
    running_server server{"", R"(<playlists><path path="data/missions/regatta"/></playlists>)"};
    server.stop();
    std::filesystem::remove_all(server.folder.path + "/saves");
    {
        const scoped_process_state process{e_test_role::hosting_player, &server.folder};
        mm_file_system files;
        c_addon_document document(files);
        document.clear();
        document.location_id = document.add_location({.name = "Bay", .is_env_mod = true}).id;
        ASSERT_TRUE(document.add_component(zone, {}));
        ASSERT_TRUE(document.set_vehicle(*document.add_component(vehicle, {20, 0, 0}), "data/vehicles/boat.xml",
                                         mm_file_root::rom));
        document.addon.script_source =
            "kinds = \"\"\n"
            "function onSpawnAddonComponent(id, name, kind) kinds = kinds .. kind .. \";\" end\n"
            "function onCustomCommand() server.announce(\"Log\", kinds) end\n";
        ASSERT_TRUE(document.save("regatta"));
    }
    server.start();
    const auto player = ada.enter(server, 1);
    player->say("say ?kinds");
    EXPECT_TRUE(player->prints("chat Log: zone;vehicle;")) << player->output();
}
