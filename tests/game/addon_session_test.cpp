#include "network/network_api.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/save/save_task.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/addons/addon_spawned_component.h"
#include "support/addon_files.h"
#include "support/captured_log.h"
#include "support/game_session.h"
#include "support/test_addon.h"
#include "support/test_folder.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

class addon_session : public testing::Test
{
protected:
    addon_session()
    {
        server_directory_override() = folder.path + "/";
        g_is_server = g_is_dedicated_server = true;
    }
    ~addon_session() override
    {
        g_is_server = g_is_dedicated_server = false;
        server_directory_override() = mm_string();
    }

    void start(const mm_ring_queue<c_server_playlist_entry>& playlists = {{"data/missions/a"}})
    {
        session.reset();
        session.emplace("autosave_server", 1, playlists);
    }
    std::string evaluate(const char* expression, uint32_t script = 0)
    {
        return test_addon::evaluate(session->scene.scripts->scripts[script]->script, expression);
    }
    void tick()
    {
        c_logic_to_game_queue events;
        session->logic.tick(session->platform, network, events, session->application_data);
    }
    // Keeps ticking while the save is written.
    void reload(const char* meanwhile)
    {
        session->scene.is_script_reload_requested = true;
        session->logic.start_save(session->platform.file_system, "");
        session->scene.scripts->scripts[0]->script.run_source(meanwhile);
        session->logic.saver.save_task->wait();
        tick();
    }

    test_folder folder;
    mm_network_api network;
    std::optional<game_session> session;
};

} // namespace

TEST_F(addon_session, shipped_addon_loads_from_the_worlds_playlist_list)
{
    start({{"rom/data/missions/default_landmarks"}});
    write_addon(folder.path, "a", "x = 1");
    start(); // with other settings, whose addon joins the world's own
    ASSERT_EQ(session->scene.scripts->scripts.size(), 2u);
    EXPECT_EQ(evaluate("x", 1), "1");
    EXPECT_EQ(evaluate("g_savedata.pieces"), "9.0");
    EXPECT_TRUE(session->scene.scripts->scripts[0]->script.errors.empty());
    EXPECT_EQ(session->scene.cargo.size(), 3u);
    EXPECT_EQ(session->scene.dynamics->objects.size(), 9u);
    for (const auto& crate : session->scene.dynamics->objects)
    {
        const mm_vec3d place = crate->get_position();
        EXPECT_NEAR(std::hypot(place.x, place.z), 2500, 1600) << "in reach of a new player's boat";
    }
}

TEST_F(addon_session, misspelled_path_is_forgotten_once_the_config_is_corrected)
{
    for (const char* name : {"a", "b", "c"})
        write_addon(folder.path, name, "");
    const auto restart = [&](const mm_ring_queue<c_server_playlist_entry>& playlists)
    {
        session->save();
        const captured_log log;
        start(playlists);
        std::string places;
        for (const auto& addon : session->scene.missions_global->addons)
            places += addon ? addon->folder_path.view().back() : '-';
        const std::string lines = log.text();
        const bool keeps_a = lines.find("until their folders are removed: data/missions/a") != std::string::npos;
        return places + (keeps_a ? " keeps a" : "") +
               (lines.find("typo\" is not loaded") != std::string::npos ? " warned" : "") +
               lines.substr(std::min(lines.find("Removed addons"), lines.size()));
    };
    start();
    EXPECT_EQ(restart({{"data/missions/typo"}, {"data/missions/b"}}), "a-b keeps a warned");
    EXPECT_EQ(restart({{"data/missions/typo"}, {"data/missions/b"}}), "a-b keeps a warned");
    EXPECT_EQ(restart({{"data/missions/b"}}), "a-b keeps a") << "scripts may know the later addon by its place";
    EXPECT_EQ(restart({{"data/missions/b"}}), "a-b keeps a");
    EXPECT_EQ(restart({{"data/missions/c"}}), "acb keeps a");
    std::filesystem::remove_all(folder.path + "/data/missions/c");
    std::filesystem::remove_all(folder.path + "/data/missions/a");
    EXPECT_EQ(restart({{"data/missions/b"}}),
              "--bRemoved addons, whose data the world keeps: data/missions/a, data/missions/c\n");
}

TEST_F(addon_session, deeper_folder_joins_a_new_world_at_its_next_start)
{
    write_addon(folder.path, "pack/a", "x = 1");
    const captured_log log;
    start({{"data/missions/pack/a"}});
    EXPECT_THAT(log.text(), testing::HasSubstr("This one joins at the world's next start"));
    session->save();
    start({{"data/missions/pack/a"}});
    EXPECT_EQ(evaluate("x"), "1");
}

TEST_F(addon_session, each_listing_of_an_addon_gets_its_own_script)
{
    write_addon(folder.path, "a", "function onTick() g_savedata.n = (g_savedata.n or 0) + 1 end");
    write_addon(folder.path, "silent", "");
    {
        const captured_log log;
        start({{"data/missions/a"}, {"data/missions/silent"}, {"data/missions/a"}});
        EXPECT_NE(log.text().find("a\" is listed twice"), std::string::npos) << log.text();
        EXPECT_EQ(log.text().find("is not loaded"), std::string::npos) << log.text();
    }
    ASSERT_EQ(session->scene.scripts->scripts.size(), 2u);
    tick();
    evaluate("onTick()", 1);
    session->save();
    start();
    EXPECT_EQ(evaluate("g_savedata.n", 0) + " " + evaluate("g_savedata.n", 1), "1.0 2.0");
}

TEST_F(addon_session, reload_keeps_latest_savedata_and_needs_a_successful_save)
{
    write_addon(folder.path, "a",
                "g_savedata = {itself = {}} g_savedata.itself[1] = g_savedata function onTick() fail() end");
    start();
    tick();
    write_addon(folder.path, "a", "mended = true function onTick() ticked = true end");

    const std::string saves = folder.path + "/saves";
    std::filesystem::rename(saves, saves + ".away");
    std::ofstream(saves) << "no folder";
    reload("");
    EXPECT_EQ(evaluate("mended"), "nil");

    std::filesystem::remove(saves);
    reload("g_savedata.late = true");
    EXPECT_EQ(evaluate("mended, ticked, g_savedata.late, next(g_savedata.itself[1])"), "true true true nil");
}

TEST_F(addon_session, first_mistakes_leave_savedata_to_the_mended_script)
{
    const std::string addon = write_addon(folder.path, "a", "g_savedata = {visits = 0");
    start();
    const captured_log log;
    const auto restart = [&]
    {
        session->save();
        start();
    };
    restart();
    std::filesystem::remove_all(addon);
    restart();
    restart();
    EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr("has no data"))) << "it never had any";
    write_addon(folder.path, "a", "g_savedata = {visits = 1} g_savedata.visits = nothing.there");
    reload("");
    EXPECT_EQ(evaluate("g_savedata.visits"), "1");
    session->save();
    write_addon(folder.path, "a", "g_savedata = {visits = 2}");
    start();
    EXPECT_EQ(evaluate("g_savedata.visits"), "1.0") << "what a script has set is kept, also if it failed later";
}

TEST_F(addon_session, unreadable_savedata_is_kept)
{
    write_addon(folder.path, "a",
                "g_savedata = {} function onCreate() g_savedata.starts = (g_savedata.starts or 0) + 1 end");
    start();
    session->save();
    const std::string save = folder.path + "/saves/autosave_server/script_data/0.xml";
    const std::string working = folder.path + "/working_server/script_data/0.xml";
    const auto read = [](const std::string& path)
    {
        std::ifstream file(path);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    const std::string whole = read(save);
    for (const std::string& damaged : {whole.substr(0, 70), std::string("<other/>")})
    {
        std::ofstream(save) << damaged;
        captured_log log;
        start();
        EXPECT_THAT(log.text(), testing::HasSubstr("The save keeps them in \"script_data/0.xml\""));
        EXPECT_EQ(session->scene.scripts->scripts[0]->script.state, e_playlist_script_state::stopped);

        mm_network_peer& player = network.add_peer(1, 1);
        player.state = mm_network_peer::joined;
        player.is_admin = true;
        player.open_update(0, 0);
        network.joined_peers.push_back(&player);
        tick();
        tick();
        EXPECT_EQ(player.get_events()->size(), 1u) << "the administrator reads it once";
        network.joined_peers.clear();

        session->save();
        EXPECT_EQ(read(save), damaged);
        std::ofstream(working) << whole;
        std::ofstream(save) << whole;
    }
    reload("");
    EXPECT_EQ(evaluate("g_savedata.starts"), "2.0");
}

using addon_session_slow = addon_session;

TEST_F(addon_session_slow, many_long_strings_survive_restarts)
{
    write_addon(folder.path, "a", R"lua(
        local form = ("Deliver the goods to the northern harbor before sunset. "):rep(5)
        g_savedata = {equal = {}, alike = {}, starts = 0}
        for i = 1, 5000 do
            g_savedata.equal["order " .. i] = {text = form, done = false}
            g_savedata.alike["order " .. i] = {text = form:sub(1, 140) .. i .. form:sub(140), done = false}
        end
        function onCreate()
            g_savedata.starts = g_savedata.starts + 1
            local sum = 0
            for i = 1, 5000 do
                local alike = g_savedata.alike["order " .. i].text
                if g_savedata.equal["order " .. i].text == form and alike:find(i .. " ", 1, true) or alike:find(i, 1, true) then
                    sum = sum + 1
                end
            end
            complete = sum
        end)lua");
    start();
    for (int i = 1; i <= 20; ++i)
    {
        session->save();
        start();
        ASSERT_TRUE(session->scene.scripts->scripts[0]->script.errors.empty());
        ASSERT_EQ(evaluate("complete, math.floor(g_savedata.starts)"), "5000 " + std::to_string(i + 1));
    }
}

TEST_F(addon_session, session_end_calls_on_destroy)
{
    write_addon(folder.path, "a", "function onDestroy() property.checkbox('', false) end");
    start();
    session->application_data.addon_properties = {{"data/missions/a", {{true, 0}}}};
    session->scene.clear_session();
    EXPECT_TRUE(session->application_data.addon_properties[0].values.empty()) << "the script has taken it";
}
