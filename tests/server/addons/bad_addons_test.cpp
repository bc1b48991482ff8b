#include "server/addons/script_session.h"

#include "scripting/api/script_api.h"
#include "server/lone_session.h"

#include <deque>
#include <set>

#include <lauxlib.h>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

using bad_addons = script_session;

static size_t count_occurrences(const std::string& text, const std::string& part)
{
    size_t count = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

TEST_F(bad_addons, long_command_reaches_the_script)
{
    run("function onCustomCommand(m, p, a, b, ...) server.announce('n', #{...}) end");
    std::string line = "?w";
    for (int i = 0; i < 199; ++i)
        line += " x";
    send_record<c_client_to_server_request_send_chat_message>(player.requests(), mm_string(line));
    session.run(10);
    EXPECT_THAT(get_chat(), Contains("n|200"));
}

TEST_F(bad_addons, function_that_nothing_calls_is_named)
{
    for (const char* source : {"function onPlayerJoined() end function onTick() end",
                               "function onArrival() end function onPlayerJoin() onArrival() end",
                               "function onArrival() end function onTick() _G['on' .. 'Arrival']() end"})
        addon.script.start(source);
    EXPECT_EQ(count_occurrences(log.text(), "the game never calls it"), 1u) << log.text();
    EXPECT_THAT(log.text(), HasSubstr("a function \"onPlayerJoined\""));
    addon.script.start("function OnCreate() end function httpreply() end function Only() end");
    EXPECT_EQ(count_occurrences(log.text(), "the game never calls it"), 3u) << log.text();
}

TEST_F(bad_addons, administrators_read_once_which_function_nothing_calls)
{
    const std::string line =
        "data/missions/test|The function \"onCustomComand\" is no callback: the game never calls it.";
    addon.script.start("function onCustomComand() end");
    for (const bool is_admin : {false, true})
    {
        for (mm_network_peer* const peer : session.network.joined_peers)
            peer->is_admin = is_admin;
        session.run(10);
        EXPECT_EQ(std::ranges::count(get_chat(), line), is_admin ? 1 : 0);
    }
}

TEST_F(bad_addons, five_of_them_leave_a_good_one_running)
{
    write_vehicle("plank", row_of_blocks(2));
    run("ticks = 0 function onTick() ticks = ticks + 1 end "
        "v, w = spawnVehicle(at(9e4, 0, 0), 'plank'), spawnVehicle(at(0, 0, 9e4), 'plank')");
    const char* const despawns = "function onVehicleDespawn(id) server.despawnVehicle(id, true) end";
    std::deque<test_addon> bad;
    for (const char* source :
         {"function onTick() while true do end end", "function onTick() s = 'x' while true do s = s .. s end end",
          despawns, despawns,
          "function onVehicleTeleport(id, _, x) server.setVehiclePos(id, matrix.translation(x, 0, 0)) end"})
        connect_addon(session, bad.emplace_back(*scene.scripts, source));
    bad[0].script.slow_call_ms = 20;
    bad[0].script.max_call_time_ms = 200;
    bad[1].script.slow_call_ms = bad[1].script.max_call_time_ms = 100'000; // it must run out of memory first
    run("setVehiclePos(v, at(8e4, 0, 0)) despawnVehicle(w, true)");
    session.run(20);
    EXPECT_EQ(evaluate("ticks"), "20");
    EXPECT_EQ(addon.take_calls("onVehicleDespawn").size(), 1u);
    for (const char* line : {"running for more than 20 ms", "max execution time exceeded", "not enough memory"})
        EXPECT_EQ(count_occurrences(log.text(), line), 1u) << log.text();
    EXPECT_EQ(bad[0].script.state, e_playlist_script_state::stopped);
}

TEST_F(bad_addons, location_with_too_many_components_is_not_placed)
{
    std::string components;
    for (int i = 0; i < 70000; ++i)
        components += "<c component_type=\"1\"/>";
    write_addon(session.server.folder.path, "test", "x = 1", addon_location("name=\"heap\"", components));
    scene.missions_global->load_addons(files, {"data/missions/test"});
    const uint32_t before = scene.dynamics->objects.size();
    EXPECT_EQ(evaluate("where(spawnAddonLocation(at(1, 0, 0), 0, 0))"), "0 0 0 false");
    EXPECT_EQ(scene.dynamics->objects.size(), before);
    EXPECT_THAT(log.text(), HasSubstr("\"data/missions/test\" can't place its location \"heap\""));
}

TEST_F(bad_addons, zone_filter_cannot_swallow_the_time_limit)
{
    write_addon(session.server.folder.path, "test", "x = 1", addon_location("", "<c id=\"1\"/>"));
    scene.missions_global->load_addons(files, {"data/missions/test"});
    run("spawnAddonLocation(at(1, 0, 0), 0, 0) "
        "function onTick() while true do getZones(function() while true do end end) end end");
    addon.script.slow_call_ms = addon.script.max_call_time_ms = 50;
    session.run(1);
    EXPECT_EQ(addon.script.state, e_playlist_script_state::stopped);
}

TEST_F(bad_addons, each_despawn_is_reported_once_and_last)
{
    write_vehicle("plank", row_of_blocks(2));
    run("function onTick() onTick = nil despawnVehicle(spawnVehicle(at(9, 0, 0), 'plank'), true) end");
    session.run(5);
    EXPECT_THAT(addon.take_calls("onVehicle"), ElementsAre(HasSubstr("onVehicleSpawn 1 -1"), "onVehicleDespawn 1 -1"));

    run("despawnVehicle(1, true) despawnVehicle(777, true) despawnVehicle(-1, true)"); // the others never existed
    EXPECT_THAT(addon.take_calls("onVehicle"), ElementsAre("onVehicleDespawn 777 -1", "onVehicleDespawn -1 -1"));

    run("v = spawnVehicle(at(9e4, 0, 0), 'plank') despawnVehicle(v, false) despawnVehicle(v, false)");
    session.run(5);
    EXPECT_THAT(addon.take_calls("onVehicleDespawn"), ElementsAre("onVehicleDespawn 2 -1"));

    run("v = spawnVehicle(at(9, 0, 0), 'plank')");
    ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    run("despawnVehicle(v, false)");
    session.run(5);
    EXPECT_THAT(addon.take_calls("onVehicleDespawn"), ElementsAre());
    run("kickPlayer(1)");
    ASSERT_TRUE(wait_for("getVehicleName(v) == ''"));
    EXPECT_THAT(addon.take_calls("onVehicle"), ElementsAre("onVehicleUnload 3", "onVehicleDespawn 3 -1"));
}

TEST_F(bad_addons, playlist_with_unknown_types_spawns_only_what_exists)
{
    get_content_pack_flags().arid_content_enabled = true;
    write_addon(session.server.folder.path, "test", "x = 1",
                addon_location("", R"(<c id="1" component_type="12" creature_type="100000"/>
                    <c id="2" component_type="8" animal_type="2"/><c id="3" component_type="3"/>
                    <c id="4" component_type="2" character_outfit_category="12" character_special_outfit="5000"/>)"));
    scene.missions_global->load_addons(files, {"data/missions/test"});
    for (const std::string index : {"0", "1", "2"})
        EXPECT_EQ(evaluate("spawnAddonComponent(at(1, 0, 0), 0, 0, " + index + ")"), "nil false");
    EXPECT_EQ(evaluate("getCharacterItem(spawnAddonComponent(at(1, 0, 0), 0, 0, 3).id, 10)"), "0 true");
    EXPECT_EQ(scene.dynamics->objects.back()->char_outfit, 0);
    EXPECT_THAT(addon.take_calls("onSpawn"), ElementsAre(HasSubstr("character")));
}

TEST_F(bad_addons, typo_in_a_callback_is_reported_once)
{
    test_addon typo(*scene.scripts, "function onOilSpill() sever.announce() end");
    const size_t lines_before = get_chat().size();
    run("ticks = 0 function onTick() ticks = ticks + 1 setOilSpill(at(0, 0, 0), ticks) end");
    session.run(200);
    EXPECT_EQ(get_chat().size() - lines_before, 1u);
    EXPECT_EQ(count_occurrences(log.text(), "sever"), 1u);
    EXPECT_EQ(evaluate("ticks"), "200");
}

TEST_F(bad_addons, players_read_once_what_is_wrong_with_a_playlist)
{
    write_addon(session.server.folder.path, "test", "", // without a script
                addon_location("", R"(<c id="1" vehicle_parent_id="7"/><c id="2" component_type="99"/>)"));
    write_addon(session.server.folder.path, "misnamed", ""); // as with "script.lua.txt"
    scene.missions_global->load_addons(files,
                                       {"data/missions/missing", "data/missions/test", "data/missions/misnamed"});
    const size_t lines_before = get_chat().size();
    session.run(20);
    const std::vector<std::string> chat = get_chat();
    EXPECT_THAT(std::vector(chat.begin() + static_cast<ptrdiff_t>(lines_before), chat.end()),
                ElementsAre("data/missions/test|The playlist: vehicle_parent_id=\"7\" in <c id=\"1\"> is no vehicle of "
                            "its location.",
                            "data/missions/test|The playlist: there is no component_type=\"99\".",
                            "data/missions/misnamed|The playlist has no locations, and the \"script.lua\" beside it is "
                            "missing or empty."));
}

TEST_F(bad_addons, players_read_once_why_a_vehicle_file_is_not_spawned)
{
    const std::string whole = vehicle_text({row_of_blocks(2)});
    const std::pair<std::string, const char*> cases[] = {
        {"", "is empty or can't be read"},
        {"<playlist/>", "has no components, or only unknown ones"},
        {vehicle_text({part("nothing", 0)}), "has no components, or only unknown ones"},
        {whole.substr(0, whole.size() / 2), "isn't XML (line "}};
    for (const auto& [text, reason] : cases)
    {
        SCOPED_TRACE(text);
        std::filesystem::create_directories(session.server.folder.path + "/data/vehicles");
        std::ofstream(session.server.folder.path + "/data/vehicles/raft.xml") << text;
        const size_t lines_before = get_chat().size(), vehicles_before = scene.vehicles->records.size();
        addon.take_calls();
        for (int i = 0; i < 2; ++i)
        {
            run("v = spawnVehicle(at(9e4, 0, 0), 'raft')"); // where no player has it loaded
            ASSERT_TRUE(wait_for("not exists(getVehiclePos(v))"));
        }
        session.run(5);
        EXPECT_EQ(scene.vehicles->records.size(), vehicles_before);
        EXPECT_EQ(addon.take_calls("onVehicleDespawn").size(), 2u);
        const std::vector<std::string> chat = get_chat();
        ASSERT_EQ(chat.size(), lines_before + (text == cases[2].first ? 0 : 1)) << "the same as before it";
        EXPECT_THAT(chat.back(), testing::StartsWith("data/vehicles/raft.xml|The vehicle file " + std::string(reason)));
    }
}

using bad_arguments_slow = script_session;

TEST_F(bad_arguments_slow, leave_a_world_that_saves_and_loads)
{
    get_content_pack_flags() = {true, true};
    ASSERT_NO_FATAL_FAILURE(spawn_test_rig());
    // Each value fills all arguments in turn, alone and after the arguments that name a real thing.
    run(R"lua(
        local huge = at(1e300, -1e300, 1e300)
        values = {0, 1, -1, 999, 1e30, -1e30, 1e300, 0 / 0, math.mininteger, math.maxinteger, "t", true, {}, type,
                  zeros, huge, matrix.invert(zeros)}
        starts = {{}, {at(9, 1, 9)}, {at(9, 1, 9), 1}, {v, 't'}, {v, 10, 0, 0}, {(spawnCharacter(at(5, 0, 5)))}}
        function try(name, start, value, count)
            local arguments = {}
            for i = 1, count do arguments[i] = starts[start][i] or values[value] end
            server[name](table.unpack(arguments))
        end
        for name in pairs(_ENV) do if name:find("^on") then _ENV[name] = nil end end
    )lua");
    lua_State* const lua = addon.script.get_state();
    addon.script.slow_call_ms = addon.script.max_call_time_ms = UINT32_MAX;
    const auto attempt = [&](const char* name, int start, int value, int count)
    {
        lua_getglobal(lua, "try");
        lua_pushstring(lua, name);
        for (const int number : {start, value, count})
            lua_pushinteger(lua, number);
        const bool has_wrong_count =
            lua_pcall(lua, 4, 0, 0) != LUA_OK && std::string_view(lua_tostring(lua, -1)).ends_with("number of args");
        lua_settop(lua, 0);
        return !has_wrong_count;
    };
    // These would remove the player and the vehicle before the others have used them.
    const std::set<std::string> last = {"kickPlayer",    "banPlayer",         "despawnVehicle",
                                        "cleanVehicles", "despawnObject",     "setPlayerPos",
                                        "setVehiclePos", "setVehiclePosSafe", "resetVehicleState"};
    for (const bool is_last : {false, true})
    {
        for (const luaL_Reg* function = addon_server_functions; function->name; ++function)
            for (int count = 0; count <= 17 && last.contains(function->name) == is_last; ++count)
                for (int i = 0; i < (count == 0 ? 1 : 6 * 17); ++i)
                    if (!attempt(function->name, 1 + i % 6, 1 + i / 6, count))
                        break;
        session.server.settings = get_game_settings();
        session.run(is_last ? 5 : 65); // long enough for a search that makes the new objects live
    }

    ASSERT_TRUE(logic.wait_for_save());
    logic.start_save(files, "after");
    ASSERT_TRUE(logic.wait_for_save());
    c_scene loaded;
    ASSERT_TRUE(loaded.load_scene_file(files));
    EXPECT_GT(loaded.dynamics->objects.size(), 10u);
}

using addon_restart = lone_session;

TEST_F(addon_restart, changes_of_on_create_and_saved_data_last_without_any_player)
{
    write_addon(folder.path, "a", R"lua(
        ticks = 0
        function onTick() ticks = ticks + 1 end
        function onCreate(is_new)
            if not is_new then return end
            local c = server.spawnCharacter(matrix.translation(5, 0, 5))
            server.setCharacterData(c, 40, true, true)
            server.setCharacterItem(c, 10, 4, false)
            g_savedata = {c = c, id = 4611686018427387905, n = 16777217, f = 0.1, s = ("x"):rep(5000), z = "a\0b"}
            for i = 1, 50 do g_savedata.deep = {g_savedata.deep} end
        end
        function depth(t) return t and 1 + depth(t[1]) or 0 end
    )lua");
    application_data.playlists = {{"data/missions/a"}};
    application_data.save_name = "autosave_server";
    application_data.is_bare_ocean = true;
    const auto evaluate = [&](const char* expression)
    { return test_addon::evaluate(application.scene->scripts->scripts[0]->script, expression); };
    for (const bool is_restart : {false, true})
    {
        g_is_server = g_is_dedicated_server = true; // ending a session clears the role
        network->start_session(0);
        enter();
        ASSERT_TRUE(poll_until([&] { return !scene.scripts->scripts.empty() && evaluate("ticks >= 10") == "true"; },
                               [&] { tick(); }));
        evaluate("(function() d = g_savedata c = server.getCharacterData(d.c) end)()");
        EXPECT_EQ(evaluate("c.hp, c.ai, server.getCharacterItem(d.c, 10)"), "40.0 true 4 true");
        if (is_restart)
        {
            EXPECT_EQ(evaluate("d.id, d.n == 16777217, d.f == 0.1, #d.s, d.z == 'a\\0b', depth(d.deep)"),
                      "4611686018427387905 true true 5000 true 50");
        }
        logic().start_save(files, "");
        ASSERT_TRUE(logic().wait_for_save());
        leave();
        network->end_session(0);
    }
}
