// The shipped addons that let players earn money.
#include "server/addons/script_session.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "game_states/game_state_set.h"
#include "game_states/pause_menu/ui_element_chat_box.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "scene/objects/area_objects.h"
#include "scripting/addons/addon_spawned_component.h"
#include "serialisation/game_data.h"
#include "server/input/menu_controller.h"
#include "support/interface_on_screen.h"
#include "support/railway.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/widgets/display/ui_element_text.h"

#include <fstream>
#include <map>

namespace
{
struct income_slow : script_session
{
    income_slow() : script_session(e_test_world::islands)
    {
        session.server.settings.mode.infinite_money = false;
        session.server.settings.mode.infinite_fuel = true; // the fuel station doesn't spend money
        EXPECT_TRUE(wait_until([&] { return scene.tiles->find_simulating_definition({}) != nullptr; }));
    }

    void start(const std::string& name)
    {
        std::ifstream file("rom/data/missions/" + name + "/script.lua");
        const std::string source(std::istreambuf_iterator<char>(file), {});
        ASSERT_TRUE(addon.script.run_source(source)) << name;
        session.run(2);
    }
    // The server has this addon, too, but its script doesn't run.
    void install(const std::string& name) { scene.missions_global->load_addons(files, {"rom/data/missions/" + name}); }
    // As "?reload_scripts" does: only the saved data last.
    void reload(const std::string& name)
    {
        run("kept = g_savedata");
        start(name);
        run("g_savedata = kept");
    }
    // Puts a vehicle of these parts beside the boat yard and waits until it is loaded. Scripts call it v.
    void place_vehicle(const std::string& parts)
    {
        write_vehicle("placed", parts);
        run("v = spawnVehicle(at(20, 30, 20), 'placed')");
        scene.vehicles->records.back()->is_static = true;
        ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    }
    int32_t get_money() const { return scene.game_data->currency; }
    // What the addon has for players who have dressed and walk comes with this.
    void set_out()
    {
        session.run(65);
        run("setPlayerPos(1, matrix.multiply((getPlayerPos(1)), matrix.translation(0, 0, 2)))");
        session.run(70);
    }
};
} // namespace

TEST_F(income_slow, each_crate_pays_where_it_is_delivered)
{
    start("default_cargo");
    run("command('?cargo')");
    session.run(5);
    ASSERT_EQ(evaluate("#g_savedata.delivery.crates"), "3");
    const int reward = std::stoi(evaluate("g_savedata.delivery.reward"));
    EXPECT_GT(reward, 1000);
    EXPECT_LT(reward, 6000);
    const int32_t before = get_money(), points = scene.game_data->research_points;
    session.run(10);
    EXPECT_EQ(get_money(), before) << "on the dock";
    run("setGameSetting('unlock_all_components', false)");
    const auto mark = last_event<c_server_to_client_event_add_map_object>();
    const mm_vec3d marked = mark.position;
    run("d = g_savedata.delivery setObjectPos(d.crates[2], at(" + std::to_string(marked.x - mark.radius - 5) +
        ", d.y, " + std::to_string(marked.z) + "))");
    session.run(10);
    EXPECT_EQ(get_money(), before) << "outside the map's circle";
    run("setObjectPos(d.crates[2], at(" + std::to_string(marked.x - mark.radius + 5) + ", d.y, " +
        std::to_string(marked.z) + "))");
    session.run(10);
    EXPECT_EQ(get_money(), before + reward) << "where the map shows it";
    const int32_t earned_points = (reward + 999) / 1000;
    EXPECT_EQ(scene.game_data->research_points, points + earned_points);
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().message,
              "You have earned $" + std::to_string(reward) + " and " + std::to_string(earned_points) +
                  " research points. 2 left.");
    run("setGameSetting('unlock_all_components', true)");
    run("despawnObject(d.crates[1], true)"); // lost
    session.run(10);
    EXPECT_EQ(evaluate("#g_savedata.delivery.crates"), "1");
    const int32_t far_reward = std::stoi(evaluate("d.stops[2].reward"));
    EXPECT_GT(far_reward, 2 * reward) << "where a train goes";
    run("s = d.stops[2] setObjectPos(d.crates[1], at(s.x, s.y + 15, s.z))");
    session.run(10);
    EXPECT_EQ(get_money(), before + reward + far_reward);
    EXPECT_EQ(scene.game_data->research_points, points + earned_points) << "nothing to research";
    EXPECT_EQ(evaluate("g_savedata.delivery"), "nil");

    run("command('?cargo') lost = g_savedata.delivery.crates[1]");
    run("for i, crate in ipairs(g_savedata.delivery.crates) do setObjectPos(crate, at(-3000, 1, 40 * i)) end");
    session.run(10);
    run("command('?cargo')");
    session.run(10);
    EXPECT_EQ(evaluate("#g_savedata.delivery.crates, exists(getObjectPos(lost))"), "3 false") << "new ones";
}

TEST_F(income_slow, crates_that_arrive_on_one_boat_share_a_notice)
{
    start("default_cargo");
    run("command('?cargo') d = g_savedata.delivery");
    const int32_t before = get_money(), reward = 3 * std::stoi(evaluate("d.reward"));
    run("for i, crate in ipairs(d.crates) do setObjectPos(crate, at(d.x + 20, d.y + 5, d.z + 2 * i)) end");
    session.run(10);
    EXPECT_EQ(get_money(), before + reward);
    const auto notice = last_event<c_server_to_client_event_add_hud_notification>();
    EXPECT_EQ(notice.title, "3 crates delivered");
    EXPECT_EQ(notice.message,
              "You have earned $" + std::to_string(reward) + ". New ones come to the boat yard's dock in two minutes.");
}

TEST_F(income_slow, notices_of_payment_name_the_player_who_earned_it)
{
    start("default_cargo");
    session.join(76561198012345679);
    run("command('?cargo') d = g_savedata.delivery");
    session.run(5);
    run("place = at(d.x + 20, d.y + 5, d.z) setPlayerPos(1, place)");
    session.run(60);
    run("setObjectPos(d.crates[1], (getPlayerPos(1)))");
    session.run(10);
    const std::string name(session.network.find_joined_peer(player.get_id())->name.view());
    EXPECT_THAT(std::string(last_event<c_server_to_client_event_add_hud_notification>().message.view()),
                testing::EndsWith(". Thanks to " + name + ". 2 left."));

    // A whole crew reads it, too.
    run("setPlayerPos(2, place)");
    session.run(60);
    run("setObjectPos(d.crates[1], (getPlayerPos(1)))");
    session.run(10);
    EXPECT_THAT(std::string(last_event<c_server_to_client_event_add_hud_notification>().message.view()),
                testing::ContainsRegex(". Thanks to " + name + " and .+. 1 left."));
}

TEST_F(income_slow, crates_wait_at_the_boat_yard_wherever_players_begin)
{
    session.server.settings.mode.base_island = "data/tiles/oil_rig_playerbase.xml";
    start("default_cargo");
    run("command('?cargo') start = getStartTile()");
    session.run(5);
    EXPECT_EQ(evaluate("matrix.distance(at(start.x, start.y, start.z), at(0, 0, 0)) > 1000"), "true");
    EXPECT_EQ(evaluate("matrix.distance(getObjectPos(g_savedata.delivery.crates[1]), at(2.4, 3, -24)) < 5"), "true");
}

TEST_F(income_slow, new_crates_are_not_inside_a_vehicle_on_the_dock)
{
    place_vehicle(part("01_block", 0));
    run("setVehiclePos(v, at(2.4, 2.4, -25)) setPlayerPos(1, at(0, 3, -15))");
    session.run(5);
    ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    start("default_cargo");
    run("command('?cargo')");
    session.run(5);
    for (const auto& [crate, z] : {std::pair{"1", "-23.5"}, {"2", "-26.5"}, {"3", "-28"}})
        EXPECT_EQ(evaluate(std::string("matrix.distance(getObjectPos(g_savedata.delivery.crates[") + crate +
                           "]), at(2.4, 2.4, " + z + ")) < 0.5"),
                  "true")
            << crate;
}

// Storms washed them away, and players near the dock got no new ones.
TEST_F(income_slow, crates_stay_on_the_dock_in_a_storm_until_somebody_takes_them)
{
    start("default_cargo");
    run("command('?cargo') crates = g_savedata.delivery.crates setPlayerPos(1, at(0, 3, -15)) "
        "setGameSetting('override_weather', true)");
    session.run(60);
    const struct
    {
        const char* wind;
        const char* place;
        bool returns;
    } cases[] = {{"0", "at(2, 0, -32)", false}, {"1", "at(2, 0, -32)", true}, {"1", "at(1, 6, -15)", false}};
    for (int i = 1; const auto& row : cases)
    {
        const std::string crate = "crates[" + std::to_string(i++) + "]";
        run("setWeather(0, 0, " + std::string(row.wind) + ")");
        ASSERT_TRUE(wait_for("math.abs(getWeather(at(0, 0, 0)).wind - " + std::string(row.wind) + ") < 0.1"));
        run("dock = getObjectPos(" + crate + ") setObjectPos(" + crate + ", " + row.place + ")");
        session.run(40);
        EXPECT_EQ(evaluate("matrix.distance(getObjectPos(" + crate + "), dock) < 1"), row.returns ? "true" : "false")
            << row.wind << " " << row.place;
    }
}

// Another player's cargo vanished from the boat when somebody else asked for new crates.
TEST_F(income_slow, only_lost_crates_are_replaced)
{
    start("default_cargo");
    write_vehicle("Trawler", part("01_block", 0));
    run("boat = spawnVehicle(at(20, 30, 20), 'Trawler')");
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    run("setVehiclePos(boat, at(-3000, 1, 0))");
    ASSERT_TRUE(wait_for("not getVehicleSimulating(boat)"));
    run("function put(x, y, z) for i, c in ipairs(g_savedata.delivery.crates) do setObjectPos(c, at(x, y, z + i)) end "
        "end");
    const struct
    {
        const char* statements;
        const char* answer;
        bool is_replaced;
    } cases[] = {
        {"", "near you: one is ", false},
        {"x, _, z = matrix.position((getPlayerPos(1))) put(x - 9, -1, z)", " m west of you, under water.", false},
        {"put(2.4, 6, -25)", "near you: one is ", false},
        {"setPlayerPos(1, at(300, 1, 0)) setObjectPos(g_savedata.delivery.crates[3], at(310, 1, 0))", " m east of you",
         false}, // the nearest one, not those on the dock
        {"put(2.4, 6, -25) setPlayerPos(1, at(3000, 1, 0))", "on the boat yard's dock", false},
        {"put(-3000, 2, 10)", "on or below \"Trawler\", 6000 m west of you", false},
        {"for v in pairs(g_savedata.vehicles) do if getVehicleData(v).static then post = v end end "
         "setVehiclePos(post, at(-3000, 1, 2000)) put(-3000, 2, 2010)",
         "crates near the shore, 63", false},
        {"setVehicleEditable(boat, false) put(-3000, 2, 10)", "crates on or below a vehicle, 6000 m west of you",
         false},
        {"g_savedata.delivery.untouched = {} "
         "for _, c in ipairs(g_savedata.delivery.crates) do g_savedata.delivery.untouched[c] = 60 end",
         "The old crates were lost", true},
        {"put(-3000, -30, 10)", "The old crates were lost", true},
        {"put(-3000, 2, 900)", "The old crates were lost", true},
        {"put(3000, 1, 0) onPlayerLeave(1, 'Ben', 1) setPlayerPos(1, at(3000, 1, 900))", "where Ben left the game",
         false},
    };
    for (const auto& row : cases)
    {
        run(row.statements);
        session.run(10);
        run("old = g_savedata.delivery.crates[1] onCustomCommand('?cargo', 1, false, false, '?cargo')");
        session.run(10);
        EXPECT_EQ(evaluate("#g_savedata.delivery.crates, exists(getObjectPos(old))"),
                  row.is_replaced ? "3 false" : "3 true")
            << row.statements;
        EXPECT_THAT(last_event<c_server_to_client_event_add_hud_notification>().message.view(),
                    testing::HasSubstr(row.answer));
    }
}

// One player who held a crate kept everybody from new ones.
TEST_F(income_slow, crates_that_a_player_keeps_are_replaced_after_a_notice)
{
    start("default_cargo");
    session.run(5);
    const auto ask_as_another_player = [&]
    {
        run("onCustomCommand('?cargo', 99, false, false, '?cargo')");
        session.run(5);
        return evaluate("exists(getObjectPos(kept))") == "false";
    };
    const auto wait = [&](int minutes)
    {
        run("g_savedata.play_time = (g_savedata.play_time or 0) + 60 * " + std::to_string(minutes));
        session.run(5);
    };
    run("kept = g_savedata.delivery.crates[1]");
    EXPECT_FALSE(ask_as_another_player());
    wait(10);
    EXPECT_FALSE(ask_as_another_player()) << "it waits on the dock for anybody";
    const auto move = [&](const char* const x)
    {
        run("setPlayerPos(1, at(" + std::string(x) +
            ", 0, 0)) for i, crate in ipairs(g_savedata.delivery.crates) do "
            "setObjectPos(crate, at(" +
            x + ", 0, 2 * i)) end");
        session.run(60);
    };
    move("1000");
    EXPECT_FALSE(ask_as_another_player());
    EXPECT_THAT(last_event<c_server_to_client_event_add_hud_notification>().message.view(),
                testing::HasSubstr("Those near you are replaced if they are still here in 10 min."));
    move("1300");
    wait(10);
    EXPECT_FALSE(ask_as_another_player()) << "the player has taken them on";
    wait(9);
    EXPECT_FALSE(ask_as_another_player());
    wait(1);
    EXPECT_TRUE(ask_as_another_player());
    EXPECT_EQ(evaluate("#g_savedata.delivery.crates"), "3") << "new ones";
}

TEST_F(income_slow, whoever_has_the_crates_gets_the_notice_and_gains_no_time_by_passing_them_on)
{
    start("default_cargo");
    const bare_client& bob = session.join(76561198012345679);
    const std::string peer = std::to_string(bob.get_id());
    const auto count_notices = [](const bare_client& reader)
    {
        return std::ranges::count_if(reader.get_events<c_server_to_client_event_add_hud_notification>(),
                                     [](const auto* note)
                                     { return note->message.view().starts_with("Another player asks"); });
    };
    const auto ask_after = [&](int minutes)
    {
        run("g_savedata.play_time = (g_savedata.play_time or 0) + 60 * " + std::to_string(minutes));
        run("onCustomCommand('?cargo', 99, false, false, '?cargo')");
        session.run(5);
        return evaluate("exists(getObjectPos(kept))") == "false";
    };
    run("kept = g_savedata.delivery.crates[1] setPlayerPos(1, at(1080, 0, 0)) setPlayerPos(" + peer +
        ", at(1000, 0, 0)) "
        "for i, crate in ipairs(g_savedata.delivery.crates) do setObjectPos(crate, at(1000, 0, 2 * i)) end");
    session.run(60);
    EXPECT_FALSE(ask_after(0));
    EXPECT_EQ(count_notices(bob), 1);
    EXPECT_EQ(count_notices(player), 0) << "who joined earlier, but is farther away";

    run("setPlayerPos(1, at(1000, 0, 0)) setPlayerPos(" + peer + ", at(0, 4, 0))");
    session.run(60);
    EXPECT_FALSE(ask_after(9));
    EXPECT_EQ(count_notices(player), 1);
    run("setPlayerPos(1, at(0, 4, 0))"); // as if the player had left the game
    session.run(60);
    EXPECT_TRUE(ask_after(1));
}

// A player asked for new crates with one aboard, and another one who only passed by was named and warned.
TEST_F(income_slow, only_players_who_have_to_do_with_crates_are_named_or_warned)
{
    start("default_cargo");
    const bare_client& bob = session.join(76561198012345679);
    run("bob = " + std::to_string(bob.get_id()) +
        " for _, p in pairs(getPlayers()) do if p.id == 1 then passer = p.name end end"
        " function place(own, others, x) setPlayerPos(bob, at(own, 0, 0)) setPlayerPos(1, at(others, 0, 0))"
        " for i, c in ipairs(g_savedata.delivery.crates) do setObjectPos(c, at(x, 0, 2 * i)) end end");
    const auto get_notes = [](const bare_client& reader)
    {
        std::string notes;
        for (const auto* const note : reader.get_events<c_server_to_client_event_add_hud_notification>())
            notes += note->message.view();
        return notes;
    };
    const struct
    {
        const char *own_x, *others_x, *crates_x;
        const char* answer;
        bool warns_others;
    } cases[] = {
        {"1000", "1250", "1001", "near you: one is 2 m ", false},
        {"1300", "1250", "1001", "near you: one is 299 m ", false},
        {"2000", "1250", "1001", "The old crates were lost.", false},
        {"1010", "1002", "1001", "near you and ", true}, // on the same ship
        {"2000", "1250", "1001", "near ", true},         // who may come back for them
    };
    for (const auto& row : cases)
    {
        run(std::string("place(") + row.own_x + ", " + row.others_x + ", " + row.crates_x +
            ") g_savedata.delivery.notices = nil");
        session.run(70);
        const size_t read = get_notes(player).size();
        run("onCustomCommand('?cargo', bob, false, false, '?cargo')");
        session.run(5);
        EXPECT_THAT(std::string(bob.get_events<c_server_to_client_event_add_hud_notification>().back()->message.view()),
                    testing::HasSubstr(row.answer));
        EXPECT_EQ(get_notes(player).find("Another player asks", read) != std::string::npos, row.warns_others)
            << row.answer;
    }
}

// Boats land so close to the first stop that it took every crate before a train could.
TEST_F(income_slow, first_stop_leaves_crates_that_are_for_a_farther_one)
{
    start("default_cargo");
    run("command('?cargo') d = g_savedata.delivery harbor = d.stops[1]");
    run("command('?farther')");
    EXPECT_EQ(evaluate("d.x == d.stops[2].x, d.reward == d.stops[2].reward"), "true true") << "on the map";
    const int32_t before = get_money();
    run("setObjectPos(d.crates[1], at(harbor.x + 40, harbor.y + 3, harbor.z - 110))"); // on its dock
    run("setPlayerPos(1, at(harbor.x + 40, harbor.y + 5, harbor.z - 105))");
    session.run(10);
    EXPECT_EQ(get_money(), before);
    EXPECT_THAT(last_event<c_server_to_client_event_add_hud_notification>().message.view(),
                testing::HasSubstr(", not for Harbor Station."));
    run("setObjectPos(d.crates[1], at(d.x, d.y + 15, d.z))");
    session.run(10);
    const int32_t far_reward = std::stoi(evaluate("d.reward"));
    EXPECT_EQ(get_money(), before + far_reward);

    run("setObjectPos(d.crates[1], at(harbor.x + 40, harbor.y + 3, harbor.z - 110))");
    run("for i = 2, #d.stops do onCustomCommand('?farther', 1, false, false, '?farther') end"); // all the way around
    session.run(10);
    EXPECT_EQ(get_money(), before + far_reward + std::stoi(evaluate("harbor.reward")));
}

// Each new load went to Harbor Station again.
TEST_F(income_slow, chosen_stop_also_takes_the_next_crates)
{
    start("default_cargo");
    const auto renew = [&]
    {
        run("for _, crate in ipairs(g_savedata.delivery.crates) do despawnObject(crate, true) end");
        session.run(10);
        reload("default_cargo");
        EXPECT_EQ(evaluate("g_savedata.delivery"), "nil");
        run("onCustomCommand('?farther', 1, false, false, '?farther')");
        EXPECT_THAT(last_event<c_server_to_client_event_add_hud_notification>().message.view(),
                    testing::HasSubstr("no crates yet"));
        run("command('?cargo') d = g_savedata.delivery");
        session.run(5);
    };
    run("command('?cargo') command('?farther') d = g_savedata.delivery");
    const std::string chosen = evaluate("d.name");
    renew();
    EXPECT_EQ(evaluate("d.name, d.name == d.stops[2].name, d.x == d.stops[2].x"), chosen + " true true");
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().message,
              "Crates for " + chosen +
                  " are on the boat yard's dock. See your map (M). To choose another stop, type \"?farther\".");
    run("for i = 2, #d.stops do command('?farther') end"); // all the way around
    renew();
    EXPECT_EQ(evaluate("d.name"), "Harbor Station");
}

// Players chose a stop that trains can't reach.
TEST_F(income_slow, rails_lead_to_all_stops_that_players_can_choose)
{
    start("default_cargo");
    run("command('?cargo') d = g_savedata.delivery");
    const int count = std::stoi(evaluate("#d.stops"));
    ASSERT_GE(count, 3);
    const auto get_tile = [&](int stop)
    {
        const std::string place = "d.stops[" + std::to_string(stop) + "]";
        return world_to_tile_index({std::stod(evaluate(place + ".x")), 0, std::stod(evaluate(place + ".z"))});
    };
    for (int stop = 2; stop <= count; ++stop)
        EXPECT_TRUE(are_connected_by_rails(*scene.track_graph, get_tile(1), get_tile(stop))) << stop;

    // In a world of an earlier version, a player has chosen one without rails.
    run("far = {name = 'Long Bay Station', x = -18000, y = 0, z = -2000, reward = 14488}");
    run("table.insert(d.stops, far) d.chosen, d.name, d.x, d.z, d.reward = #d.stops, far.name, far.x, far.z, 14488");
    run("onCreate(false) onPlayerJoin(1, 'Ada', 1)");
    EXPECT_THAT(last_event<c_server_to_client_event_add_hud_notification>().message.view(),
                testing::StartsWith("Instead of Long Bay Station, Harbor Station pays $"));
    for (int i = 0; i < 2 * count; ++i)
    {
        EXPECT_EQ(evaluate("d.name == d.stops[" + std::to_string(i % count + 1) + "].name"), "true") << i;
        run("onCustomCommand('?farther', 1, false, false, '?farther')");
    }
    const int32_t before = get_money();
    run("setObjectPos(d.crates[1], at(far.x, 5, far.z))");
    session.run(10);
    EXPECT_EQ(get_money(), before + 14488) << "for a boat that is already there";
}

// Somebody under way to the first stop found that a friend ashore had chosen another one.
TEST_F(income_slow, only_players_with_the_crates_choose_another_stop)
{
    start("default_cargo");
    run("command('?cargo') d = g_savedata.delivery");
    run("function put(x) for i, c in ipairs(d.crates) do setObjectPos(c, at(x, 2, i)) end end");
    const auto choose = [&](const char* peer)
    {
        session.run(10);
        const std::string before = evaluate("d.name");
        run(std::string("onCustomCommand('?farther', ") + peer + ", false, false, '?farther')");
        return evaluate("d.name") != before;
    };
    run("setPlayerPos(1, at(-3000, 1, 0))");
    EXPECT_TRUE(choose("77")) << "the crates are on the dock";
    run("put(-3010)");
    EXPECT_TRUE(choose("1"));
    EXPECT_FALSE(choose("77")) << "a player who isn't there";
    run("setPlayerPos(1, at(3000, 1, 0))");
    EXPECT_TRUE(choose("77")) << "nobody is with the crates";
}

TEST_F(income_slow, players_read_once_which_stop_another_player_has_chosen)
{
    start("default_cargo");
    run("command('?cargo')");
    session.run(5);
    const auto count_notes = [&] { return player.get_events<c_server_to_client_event_add_hud_notification>().size(); };
    const size_t before = count_notes();
    run("for i = 1, 50 do onCustomCommand('?farther', 77, false, false, '?farther') end");
    session.run(300);
    EXPECT_EQ(count_notes(), before);
    session.run(400);
    EXPECT_EQ(count_notes(), before + 1);
    const std::string name = evaluate("g_savedata.delivery.name");
    EXPECT_TRUE(last_event<c_server_to_client_event_add_hud_notification>().message.view().starts_with(name)) << name;
    for (int i = 0; i < 3; ++i)
    {
        run("onCustomCommand('?farther', 77, false, false, '?farther')");
        session.run(700);
    }
    EXPECT_EQ(count_notes(), before + 1);
    session.run(3 * 3600);
    EXPECT_EQ(count_notes(), before + 2);
}

TEST_F(income_slow, ore_is_bought_once)
{
    start("default_resource_trading");
    // Two hoppers that share their contents, and one of its own.
    ASSERT_NO_FATAL_FAILURE(place_vehicle(part("coal_hopper", 0) + part("coal_hopper", 2) + part("coal_hopper", 20)));
    run("setVehicleHopper(v, 0, 0, 0, 10, 1) setVehicleHopper(v, 20, 0, 0, 4, 10) setVehicleHopper(v, 20, 0, 0, 7, 0)");
    session.run(5);
    const int32_t before = get_money();
    for (int i = 0; i < 3; ++i)
    {
        run("command('?sell')");
        session.run(1);
        if (i == 0) // while only some of the hoppers are empty
        {
            EXPECT_EQ(evaluate("#g_savedata.sale.hoppers"), "2");
            reload("default_resource_trading");
        }
        session.run(25);
    }
    session.run(60);
    EXPECT_EQ(get_money(), before + 10 * 7 + 4 * 130);
    EXPECT_EQ(std::ranges::count_if(player.get_events<c_server_to_client_event_add_hud_notification>(),
                                    [](const auto* notice) {
                                        return notice->message.view().starts_with(
                                            "You have earned $590 for 10 iron ore and 4 gold ingots.");
                                    }),
              1);
    EXPECT_EQ(evaluate("getVehicleHopper(v, 20, 0, 0).values[0]"), "7.0") << "coal is fuel";
}

// A guest sold the ore that a friend's furnace was smelting.
TEST_F(income_slow, ore_in_vehicles_of_others_is_sold_only_from_their_seats)
{
    start("default_resource_trading");
    session.join(76561198012345679);
    ASSERT_NO_FATAL_FAILURE(place_vehicle(part("coal_hopper", 0) + named_part("seat", 5, "wheel")));
    struct
    {
        const char* statements;
        int buyer;
        bool is_sold;
    } const rows[] = {
        {"", 2, false},
        {"", 1, true},
        {"", -1, true},
        {"setSeated((getPlayerCharacterID(1)), v, 'wheel')", 2, true},
    };
    for (const auto& row : rows)
    {
        SCOPED_TRACE(testing::Message() << row.statements << " buyer " << row.buyer);
        run(std::string(row.statements) + " setVehicleHopper(v, 0, 0, 0, 10, 1) onVehicleSpawn(v, " +
            std::to_string(row.buyer) + ", 0, 0, 0, 0)");
        session.run(10);
        const int32_t before = get_money();
        run("onCustomCommand('?sell', 1, false, false, '?sell')");
        session.run(10);
        EXPECT_EQ(get_money(), before + (row.is_sold ? 10 * 7 : 0));
        const std::string answer(last_event<c_server_to_client_event_add_hud_notification>().message.view());
        EXPECT_THAT(answer,
                    testing::StartsWith(row.is_sold ? "You have earned $70" : "The ore in other players' vehicles"));
    }
}

// Each empty hopper took a tick, so a pile of them kept everybody from selling.
TEST_F(income_slow, empty_hoppers_delay_no_sale)
{
    start("default_resource_trading");
    std::string parts;
    for (int32_t x = 0; x < 200; ++x)
        parts += part("coal_hopper", 2 * x);
    ASSERT_NO_FATAL_FAILURE(place_vehicle(parts));
    run("setVehicleHopper(v, 0, 0, 0, 10, 1)");
    session.run(5);
    const int32_t before = get_money();
    run("command('?sell')");
    session.run(1);
    const size_t notes = player.get_events<c_server_to_client_event_add_hud_notification>().size();
    run("onCustomCommand('?sell', 1, false, false, '?sell')");
    session.run(30);
    EXPECT_EQ(get_money(), before + 10 * 7);
    EXPECT_GT(player.get_events<c_server_to_client_event_add_hud_notification>().size(), notes + 1)
        << "whoever has to wait learns it";
}

TEST_F(income_slow, ore_is_not_both_sold_and_kept)
{
    start("default_resource_trading");
    ASSERT_NO_FATAL_FAILURE(place_vehicle(part("coal_hopper", 0)));
    scene.vehicles->records.back()->player_created = true; // its ore comes back with it
    for (uint32_t delay = 0; delay < 4; ++delay)
    {
        ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
        run("setVehicleHopper(v, 0, 0, 0, 0, 0) setVehicleHopper(v, 0, 0, 0, 10, 1)");
        session.run(5);
        const int32_t before = get_money();
        run("command('?sell')");
        session.run(delay);
        run("resetVehicleState(v)");
        session.run(5);
        ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
        session.run(60);
        const int32_t left = std::stoi(evaluate("getVehicleHopper(v, 0, 0, 0).values[1]"));
        EXPECT_EQ(get_money() + 7 * left, before + 10 * 7) << "reset after " << delay << " ticks";
    }
}

TEST_F(income_slow, players_learn_where_and_how_to_sell_ore)
{
    start("default_resource_trading");
    run("onPlayerJoin(1, 'Ada', 1)");
    const auto buyer = last_event<c_server_to_client_event_add_map_object>();
    EXPECT_THAT(buyer.hover_label.view(), testing::HasSubstr("type \"?sell\""));
    run("setPlayerPos(1, at(-3000, 1, 0))");
    session.run(10);
    run("onCustomCommand('?sell', 1, false, false, '?sell')");
    const auto answer = last_event<c_server_to_client_event_add_hud_notification>();
    EXPECT_THAT(answer.message.view(), testing::HasSubstr("See your map"));
}

// Notes wait until there is room on the screen, so one player could bury what the others have to read.
TEST_F(income_slow, notes_that_a_player_can_repeat_are_not_for_everybody)
{
    const auto ask_as_another_player = [&](const std::string& command)
    {
        const size_t before = player.get_events<c_server_to_client_event_add_hud_notification>().size();
        run("onCustomCommand('" + command + "', 99, false, false, '" + command + "')");
        session.run(10);
        return player.get_events<c_server_to_client_event_add_hud_notification>().size() - before;
    };
    start("default_resource_trading");
    write_vehicle("truck", part("coal_hopper", 0));
    run("v = spawnVehicle(at(20, 30, 20), 'truck')");
    ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    EXPECT_EQ(ask_as_another_player("?sell"), 0u);
    run("setVehicleHopper(v, 0, 0, 0, 3, 1)");
    session.run(5);
    EXPECT_EQ(ask_as_another_player("?sell"), 1u) << "the money is everybody's";

    start("default_cargo");
    session.run(5); // the first crates come at once
    run("for i, crate in ipairs(g_savedata.delivery.crates) do setObjectPos(crate, at(-3000, 1, 40 * i)) end");
    session.run(10);
    EXPECT_EQ(ask_as_another_player("?cargo"), 1u) << "whose crates they were";
    run("setPlayerPos(1, at(3000, 1, 0))");
    session.run(10);
    EXPECT_EQ(ask_as_another_player("?cargo"), 0u) << "the new ones are on the dock";
    EXPECT_EQ(evaluate("#g_savedata.delivery.crates"), "3");
}

// Who played for a few minutes at a time never earned the full pay again.
TEST_F(income_slow, rescues_pay_more_again_while_nobody_plays)
{
    start("default_mission_locations");
    run("g_savedata.rest, g_savedata.countdown = 1000, 2000");
    player.link.post_disconnect();
    ASSERT_TRUE(wait_for("#getPlayers() == 1")) << "only the server";
    const std::string countdown = evaluate("g_savedata.countdown");
    session.run(1000);
    EXPECT_EQ(evaluate("g_savedata.rest"), "0");
    EXPECT_EQ(evaluate("g_savedata.countdown"), countdown) << "the next one waits for players";
}

// Otherwise new boats have empty tanks once players have spawned a few.
TEST_F(income_slow, islands_with_vehicles_get_new_fuel)
{
    start("default_resource_trading");
    write_vehicle("block", part("01_block", 0));
    run("yard = at(20, 30, 20) v = spawnVehicle(yard, 'block')");
    ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    run("setTileInventory(yard, 0, 7, 0, 6000)");
    session.run(3600);
    EXPECT_EQ(evaluate("getTileInventory(yard)"), "100 7 5000.0 6000.0");
    run("setTileInventory(yard, 0, 7, 0, 10) v = spawnVehicle(yard, 'block')");
    ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    session.run(2);
    EXPECT_EQ(evaluate("getTileInventory(yard)"), "100 7 5000.0 10.0") << "the next vehicle gets diesel at once";
    session.run(3600);
    EXPECT_EQ(evaluate("getTileInventory(yard)"), "100 7 5000.0 210.0") << "jet fuel can be sold as crude oil";
    run("setTileInventory(yard, 0, 7, 0, 1990)");
    session.run(3600);
    EXPECT_EQ(evaluate("getTileInventory(yard)"), "100 7 5000.0 2000.0");
}

// One player who emptied the stock again and again kept jet fuel from everybody.
TEST_F(income_slow, each_player_has_a_share_of_jet_fuel)
{
    start("default_resource_trading");
    session.join(76561198012345679);
    write_vehicle("block", part("01_block", 0));
    run("yard = at(20, 30, 20) v = spawnVehicle(yard, 'block')");
    ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    const auto arrive = [&](const std::string& callback, int peer)
    {
        run("setTileInventory(yard, 100, 7, 5000, 0) " + callback + "(v, " + std::to_string(peer) + ", 20, 30, 20, 0)");
        session.run(2);
        const std::string before_load = evaluate("({getTileInventory(yard)})[4]");
        run("onVehicleLoad(v)");
        return before_load;
    };
    EXPECT_EQ(arrive("onVehicleSpawn", 1), "2000.0") << "before the vehicle takes its fuel";
    EXPECT_EQ(arrive("onVehicleTeleport", 1), "0.0") << "jet fuel can be sold as crude oil";
    EXPECT_EQ(arrive("onVehicleTeleport", 2), "2000.0");
    EXPECT_EQ(arrive("onVehicleTeleport", -1), "0.0") << "moved by an addon";
    session.run(3600);
    EXPECT_EQ(arrive("onVehicleTeleport", 1), "200.0");
}

// The nearest hose was aboard the rescue boat, which may be at sea.
TEST_F(income_slow, every_fuel_station_has_a_hose)
{
    start("default_resource_trading");
    const auto count_hoses = [&](const mm_vec3d& station)
    {
        return std::ranges::count_if(scene.dynamics->objects,
                                     [&](const std::unique_ptr<c_pseudo_object>& object)
                                     {
                                         return object->item.item == c_item_data::inventory_equipment_hose &&
                                                vec3d_distance(object->get_position(), station) < 2;
                                     });
    };
    uint32_t stations = 0;
    for (const char* const change :
         {"", "despawnObject(g_savedata.hoses[1], true)", "setObjectPos(g_savedata.hoses[1], at(90, 0, -90))"})
    {
        run(change);
        session.run(660);
        for (const c_pseudo_data_tile* const tile : scene.tiles->tiles)
        {
            for (const c_pseudo_data_tile::fuel_station_record& station : tile->fuel_stations)
            {
                EXPECT_EQ(count_hoses(station.position), 1) << tile->name.c_str() << " after: " << change;
                ++stations;
            }
        }
    }
    EXPECT_GE(stations, 12u) << "the refinery's, too";
}

// An electric train was stranded at the end of its way, because only the workbench that it came from charges it.
TEST_F(income_slow, stops_charge_trains)
{
    start("default_resource_trading");
    write_vehicle("battery", part("battery_large", 0));
    run("harbor = getTileTransform(at(0, 0, 0), 'data/tiles/island_harbor_station.xml') x, y, z = "
        "matrix.position(harbor)");
    for (const auto& [place, expected] : {std::pair{"at(x, 13, z + 40)", "1.00"}, {"at(x, 13, z + 400)", "0.50"}})
    {
        run(std::string("setPlayerPos(1, ") + place + ") v = spawnVehicle(" + place + ", 'battery')");
        scene.vehicles->records.back()->is_static = true;
        ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
        run("setVehicleBattery(v, 0, 0, 0, 0.5)");
        session.run(3600);
        EXPECT_EQ(evaluate("string.format('%.2f', getVehicleBattery(v, 0, 0, 0).charge)"), expected) << place;
    }
}

// Ships at the docks of the stops were out of reach.
TEST_F(income_slow, stops_charge_what_lies_behind_their_farthest_post)
{
    start("default_landmarks");
    std::vector<mm_vec3d> stops;
    const auto find_stops = [&]
    {
        run("onPlayerJoin(1, 'Ada', 1)");
        session.run(5);
        for (const auto* const event : player.get_events<c_server_to_client_event_set_map_label>())
            for (const c_map_script_label& label : event->labels)
                if (label.text.view().ends_with("(charges vehicles)"))
                    stops.push_back(label.position);
    };
    find_stops();
    EXPECT_TRUE(stops.empty()) << "without the addon that charges them";
    install("default_resource_trading");
    find_stops();
    EXPECT_GE(stops.size(), 5u);

    start("default_resource_trading");
    write_vehicle("battery", part("battery_large", 0));
    for (const mm_vec3d& stop : stops)
    {
        const auto get_place = [](const mm_vec3d& point)
        { return "at(" + std::to_string(point.x) + ", 13, " + std::to_string(point.z) + ")"; };
        run("setPlayerPos(1, " + get_place(stop) + ")");
        const c_pseudo_data_tile& tile = *scene.tiles->find_tile_at(stop);
        ASSERT_TRUE(wait_until([&] { return tile.is_simulating(); }));
        mm_vec3d farthest; // from the middle
        for (const c_scene_object_edit_grid& area : tile.get_definition()->edit_areas)
        {
            const mm_vec3d offset = area.get_position() - stop;
            if (vec3d_length(offset) > vec3d_length(farthest))
                farthest = offset;
        }
        constexpr double half_ship = 10; // meters
        run("v = spawnVehicle(" + get_place(stop + farthest + vec3d_normalized(farthest) * half_ship) + ", 'battery')");
        scene.vehicles->records.back()->is_static = true;
        ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
        run("setVehicleBattery(v, 0, 0, 0, 0.5)");
        session.run(660);
        EXPECT_EQ(evaluate("getVehicleBattery(v, 0, 0, 0).charge > 0.55"), "true") << tile.name.c_str();
    }
}

// The map showed crates that were worth nothing, and went on when they were gone.
TEST_F(income_slow, map_shows_drifting_crates_until_they_are_collected)
{
    start("default_landmarks");
    run("crate = spawnObject(at(-3000, 1, 0), 24) onSpawnAddonComponent(crate, 'Drifting crate', 'loot')");
    run("onPlayerJoin(1, 'Ada', 1)");
    session.run(5);
    const auto mark = last_event<c_server_to_client_event_add_map_object>();
    EXPECT_EQ(mark.position.x, -3000);
    EXPECT_THAT(mark.hover_label.view(), testing::HasSubstr("to get $1000 to $2000 at once"));
    const auto count_removals = [&] { return player.get_events<c_server_to_client_event_remove_map_object>().size(); };
    session.run(120);
    const size_t before = count_removals();
    run("despawnObject(crate, true)");
    session.run(120);
    EXPECT_EQ(count_removals(), before + 1);
}

// In a world of an earlier version, the map shows the place itself, whether crates are left there or not.
TEST_F(income_slow, new_crates_replace_the_marks_of_an_old_world)
{
    addon.script.path = "rom/data/missions/default_landmarks";
    scene.missions_global->load_addons(files, {addon.script.path});
    run("spawnAddonComponent(at(-3000, 0, 0), 0, 0, 0)");
    scene.cargo[0]->show_zone_on_map = true;
    start("default_landmarks");
    run("function name(id, text) setCharacterTooltip(id, text) return id end "
        "old = name(spawnObject(at(-3010, 1, 5), 2), 'Drifting crate') cargo = name(spawnObject(at(-3000, 1, 9), 2), "
        "'Crate')");
    run("g_savedata.crates = nil onCreate(false)");
    session.run(5);
    EXPECT_EQ(evaluate("#g_savedata.crates, #getZones('landmark,cargo')"), "2 1");
    EXPECT_EQ(evaluate("exists(getObjectPos(old)), exists(getObjectPos(cargo)), g_savedata.crates[2].x"),
              "false true -3010.0");
    EXPECT_FALSE(scene.cargo[0]->show_zone_on_map);
}

// Friends who can't build could never skip the night: there was one bed, and time passes faster only while all sleep.
TEST_F(income_slow, boat_yards_house_always_has_eight_beds)
{
    addon.script.path = "rom/data/missions/default_landmarks";
    scene.missions_global->load_addons(files, {addon.script.path});
    start("default_landmarks");
    run("function count_usable() local count = 0 for i, bed in ipairs(g_savedata.beds) do "
        "local place, is_free = getVehiclePos(bed), exists(getVehicleSeat(bed, 0, 1, 0)) "
        "for other = 1, i - 1 do is_free = is_free and "
        "matrix.distance(place, (getVehiclePos(g_savedata.beds[other]))) > 1.7 end "
        "if is_free and matrix.distance(place, at(-12, 2.4, 20)) < 6 then count = count + 1 end end return count end");
    ASSERT_TRUE(wait_for("count_usable() == 8"));

    run("old = g_savedata.beds[1] for i = 2, 8 do despawnVehicle(g_savedata.beds[i], true) end "
        "g_savedata.bed, g_savedata.beds = old, nil"); // a world of an earlier version
    session.run(5);
    run("onCreate(false) bed = g_savedata.beds[8] onCreate(false)");
    ASSERT_TRUE(wait_for("count_usable() == 8"));
    EXPECT_EQ(evaluate("g_savedata.beds[1] == old, g_savedata.beds[8] == bed, g_savedata.bed"), "true true nil");

    run("despawnVehicle(bed, true)");
    session.run(3700);
    EXPECT_EQ(evaluate("exists(getVehiclePos(bed)), g_savedata.beds[1] == old"), "false true");
    EXPECT_TRUE(wait_for("count_usable() == 8"));
}

// Who got the right while they dressed read afterwards that they couldn't build yet.
TEST_F(income_slow, players_read_whether_they_can_build_once_they_have_dressed)
{
    constexpr const char *refusal = "Workbench: You can build once", *permission = "Workbench: You can build now";
    mm_network_peer& peer = *session.network.find_joined_peer(player.get_id());
    size_t seen = player.get_events<c_server_to_client_event_add_hud_notification>().size();
    const auto read = [&]
    {
        std::string text;
        const auto notes = player.get_events<c_server_to_client_event_add_hud_notification>();
        for (; seen < notes.size(); ++seen)
            text += std::string(notes[seen]->title.view()) + ": " + std::string(notes[seen]->message.view()) + "\n";
        return text;
    };
    scene.clock->set_time(0, 12);
    start("default_landmarks");
    const struct
    {
        bool at_join, after_dressing;
        const char* note;
    } rows[] = {{false, false, refusal}, {false, true, permission}, {true, true, ""}, {true, false, refusal}};
    for (const auto& row : rows)
    {
        SCOPED_TRACE(testing::Message() << row.at_join << row.after_dressing);
        peer.is_authorized = row.at_join;
        run(std::string("onPlayerJoin(1, 'Ada', 1, false, ") + (row.at_join ? "true)" : "false)"));
        session.run(120);
        EXPECT_EQ(read(), "") << "in the wardrobe";
        peer.is_authorized = row.after_dressing;
        set_out();
        const std::string text = read();
        EXPECT_EQ(text.substr(0, std::string(row.note).size()), row.note);
        EXPECT_EQ(text.empty(), std::string(row.note).empty()) << text;
        session.run(120);
        EXPECT_EQ(read(), "") << "once";
    }
    peer.is_authorized = true;
    session.run(70);
    EXPECT_THAT(read(), testing::StartsWith(permission));
}

// Players read that they could build a bed, also those who may not build.
TEST_F(income_slow, only_players_who_can_build_read_how_to_build)
{
    const struct
    {
        bool is_authorized, can_spawn;
    } cases[] = {{false, true}, {true, false}, {true, true}};
    scene.env_data->oil_deposits.add({.pos = {20, -300, 30}, .radius = 250, .oil = 9}, 250);
    size_t expected = 0;
    for (const auto& row : cases)
    {
        SCOPED_TRACE(testing::Message() << row.is_authorized << row.can_spawn);
        session.network.find_joined_peer(player.get_id())->is_authorized = row.is_authorized;
        run(std::string("setGameSetting('vehicle_spawning', ") + (row.can_spawn ? "true)" : "false)"));
        scene.clock->set_time(0, 19);
        start("default_landmarks");
        set_out();
        expected += row.is_authorized && row.can_spawn;
        const auto notes = player.get_events<c_server_to_client_event_add_hud_notification>();
        EXPECT_EQ(std::ranges::count_if(notes, [](const auto* note) { return note->title == "Nightfall"; }), expected);
        run(std::string("onCustomCommand('?help', 1, false, ") + (row.is_authorized ? "true" : "false") + ", '?help')");
        session.run(5);
        ASSERT_FALSE(get_chat().empty());
        EXPECT_EQ(get_chat().back().find("search the parts") != std::string::npos, expected == 1);
    }
}

TEST_F(income_slow, players_in_the_dark_read_of_the_rescue_boat_only_if_there_is_one)
{
    session.network.find_joined_peer(player.get_id())->is_authorized = false;
    scene.clock->set_time(0, 22);
    for (const bool is_installed : {false, true})
    {
        if (is_installed)
            install("default_mission_locations");
        start("default_landmarks");
        set_out();
        const auto notes = player.get_events<c_server_to_client_event_add_hud_notification>();
        EXPECT_EQ(std::ranges::count(notes, "Night", [](const auto* note) { return note->title.view(); }),
                  is_installed ? 2 : 1);
        EXPECT_EQ(std::ranges::any_of(notes, [](const auto* note)
                                      { return note->message.view().find("rescue boat") != std::string::npos; }),
                  is_installed);
    }
}

// Players who got the right after the first hour of the night had read nothing.
TEST_F(income_slow, players_read_once_what_helps_in_the_dark)
{
    mm_network_peer& peer = *session.network.find_joined_peer(player.get_id());
    const auto run_at = [&](uint32_t hour, bool is_authorized)
    {
        peer.is_authorized = is_authorized;
        scene.clock->set_time(0, hour);
        set_out();
        std::string titles;
        for (const auto* const note : player.get_events<c_server_to_client_event_add_hud_notification>())
            if (note->title.view().starts_with("Night"))
                titles += std::string(note->title.view()) + " ";
        return titles;
    };
    peer.is_authorized = false;
    scene.clock->set_time(0, 12);
    start("default_landmarks");
    EXPECT_EQ(run_at(12, false), "");
    EXPECT_EQ(run_at(22, false), "Night ");
    EXPECT_EQ(run_at(23, true), "Night Nightfall ");
    EXPECT_EQ(run_at(2, true), "Night Nightfall ");
    reload("default_landmarks");
    EXPECT_EQ(run_at(2, true), "Night Nightfall ") << "after a reload";
    run("onPlayerLeave(1, 'Ada', 1)");
    EXPECT_EQ(run_at(2, true), "Night Nightfall Nightfall ") << "after joining again";
    run("onPlayerLeave(1, 'Ada', 1) onPlayerSit(1, 1, 'Bed')");
    EXPECT_EQ(run_at(2, true), "Night Nightfall Nightfall ") << "in a bed";
    EXPECT_EQ(run_at(2, false), "Night Nightfall Nightfall ") << "in a bed";
}

TEST_F(income_slow, injured_players_read_once_what_heals)
{
    start("default_mission_locations");
    const auto count_notes = [&]
    {
        return std::ranges::count_if(player.get_events<c_server_to_client_event_add_hud_notification>(),
                                     [](const auto* note) { return note->title == "Injured"; });
    };
    const struct
    {
        const char* health;
        int notes;
    } steps[] = {{"60", 0}, {"3", 1}, {"90", 1}, {"20", 1}};
    run("start = getPlayerPos(1) setPlayerPos(1, at(0, -25, -300)) setCharacterData(getPlayerCharacterID(1), 40, true, "
        "false)");
    session.run(130);
    EXPECT_EQ(count_notes(), 0) << "while drowning";
    run("setPlayerPos(1, start)");
    for (const auto& step : steps)
    {
        run("setCharacterData(getPlayerCharacterID(1), " + std::string(step.health) + ", true, false)");
        session.run(130);
        EXPECT_EQ(count_notes(), step.notes) << step.health;
    }
    reload("default_mission_locations");
    session.run(130);
    EXPECT_EQ(count_notes(), 1) << "after a reload";
    const auto names_own_kit = [&]
    {
        return last_event<c_server_to_client_event_add_hud_notification>().message.view().starts_with(
            "Use the first aid kit that you carry.");
    };
    EXPECT_FALSE(names_own_kit());
    run("setCharacterItem(getPlayerCharacterID(1), 9, " + std::to_string(c_item_data::inventory_equipment_first_aid) +
        ", false, 4) onPlayerLeave('', '', 1)"); // who reads it again then
    session.run(130);
    EXPECT_TRUE(names_own_kit());

    run("onPlayerLeave('', '', 1)");
    const int notes = count_notes();
    for (int health = 22; health < 40; health += 2) // as in a medical bed
    {
        run("setCharacterData(getPlayerCharacterID(1), " + std::to_string(health) + ", true, false)");
        session.run(60);
    }
    EXPECT_EQ(count_notes(), notes) << "while healing";
}

// Only those within 5 m give a collapsed player more than 5 s.
TEST_F(income_slow, players_close_to_one_who_collapses_read_how_to_help)
{
    start("default_mission_locations");
    const bare_client& other = session.join(76561198012345679);
    const std::string peer = std::to_string(other.get_id());
    run("setPlayerPos(1, at(0, 4, -30)) setPlayerPos(" + peer + ", at(0, 4, -40))");
    session.run(130);
    const auto set_health = [&](const char* health)
    {
        run("setCharacterData(getPlayerCharacterID(" + peer + "), " + health + ", true, false)");
        session.run(130);
    };
    set_health("0");
    const auto note = last_event<c_server_to_client_event_add_hud_notification>();
    EXPECT_THAT(note.title.c_str(), testing::EndsWith(" has collapsed"));
    EXPECT_THAT(note.message.c_str(), testing::StartsWith("They are 10 m south of you. Stay within 5 m"));

    const auto count_notes = [&] { return player.get_events<c_server_to_client_event_add_hud_notification>().size(); };
    const size_t notes = count_notes();
    for (const char* const health : {"100", "0", "100", "0"}) // as a modified client may report
        set_health(health);
    EXPECT_EQ(count_notes(), notes);
    session.run(1800);
    set_health("100");
    set_health("0");
    EXPECT_EQ(count_notes(), notes + 1);
}

TEST_F(income_slow, players_who_are_awake_read_once_that_somebody_is_in_bed)
{
    start("default_landmarks");
    bare_client& sleeper = session.join(76561198012345679);
    const auto count_notes = [](const bare_client& reader)
    {
        return std::ranges::count_if(reader.get_events<c_server_to_client_event_add_hud_notification>(),
                                     [](const auto* note) { return note->title == "Sleep"; });
    };
    const std::string peer = std::to_string(sleeper.get_id());
    run("onPlayerSit(" + peer + ", 1, 'Helm')");
    session.run(5);
    EXPECT_EQ(count_notes(player), 0);
    for (int i = 0; i < 3; ++i)
    {
        run("onPlayerSit(" + peer + ", 1, 'Bed') onPlayerUnsit(" + peer + ", 1, 'Bed')");
        if (i == 1)
            reload("default_landmarks");
    }
    session.run(5);
    EXPECT_EQ(count_notes(player), 1);
    EXPECT_EQ(count_notes(sleeper), 0);
}

TEST_F(income_slow, help_names_the_buyer_of_oil_and_the_nearest_deposit)
{
    start("default_landmarks");
    for (const double x : {20, 40})
        scene.env_data->oil_deposits.add({.pos = {x, -300, 30}, .radius = 250, .oil = 9}, 250);
    run("command('?help')");
    session.run(5);
    ASSERT_FALSE(get_chat().empty());
    EXPECT_THAT(get_chat().back(), testing::AllOf(testing::StartsWith("[Oil]|The refinery at X "),
                                                  testing::HasSubstr("The nearest deposit is at X 20, Y 30.")));
}

TEST_F(income_slow, map_shows_islands_for_sale_until_somebody_buys_them)
{
    start("default_landmarks");
    run("onPlayerJoin(1, 'Ada', 1)");
    session.run(5);
    const auto marks = player.get_events<c_server_to_client_event_add_map_object>();
    ASSERT_EQ(marks.size(), 3u) << "players own the start island";
    EXPECT_EQ(marks[0]->label, "Refinery");
    EXPECT_EQ(marks[1]->label, "Railway");
    EXPECT_EQ(marks[2]->label, "Oil Rig for Sale");
    const c_pseudo_data_tile* const rig = scene.tiles->find_tile_at(marks[2]->position);
    ASSERT_TRUE(rig && rig->is_purchasable);
    EXPECT_THAT(marks[2]->hover_label.view(), testing::HasSubstr("$" + std::to_string(rig->purchase_cost) + "."));
    // A loaded world's numbers have a decimal point.
    const mm_string text = marks[2]->hover_label;
    run("g_savedata.offers[1].cost = g_savedata.offers[1].cost + 0.0 onPlayerJoin(1, 'Ada', 1)");
    session.run(5);
    EXPECT_EQ(player.get_events<c_server_to_client_event_add_map_object>().back()->hover_label, text);
    const uint32_t mark = marks[2]->map_object_id;
    const auto count_removals = [&]
    {
        return std::ranges::count_if(player.get_events<c_server_to_client_event_remove_map_object>(),
                                     [&](const auto* removal) { return removal->map_object_id == mark; });
    };
    session.run(120);
    EXPECT_EQ(count_removals(), 0);
    run("setGameSetting('unlock_all_islands', true)");
    session.run(120);
    EXPECT_EQ(count_removals(), 1);
}

TEST_F(income_slow, help_fits_into_the_chat)
{
    run("answers = {}");
    for (const char* const name :
         {"default_cargo", "default_mission_locations", "default_resource_trading", "default_landmarks"})
    {
        start(name);
        run("table.insert(answers, onCustomCommand)");
    }
    run("function onCustomCommand(...) for _, answer in ipairs(answers) do answer(...) end end onTick = nil");
    scene.env_data->oil_deposits.add({.pos = {-13061, -300, -12280}, .radius = 250, .oil = 9}, 250);

    simulated_machine& client = session.start_client(76561198012345679, {1280, 720});
    ASSERT_TRUE(session.run_until(
        [&]
        {
            client.application.scene->is_local_appearance_ready = true; // Skips the character editor.
            return client.application.get_game_state() == e_game_state::simulation && client.network->own_peer_id != 0;
        },
        100000));
    c_ui_element_chat_box& chat = *client.application.menus->pause_menu->chat_box;
    const std::pair<uint16_t, const char*> cases[] = {{0, "This server has no administrator."},
                                                      {player.get_id(), "To use workbenches"},
                                                      {client.network->own_peer_id, "?kick N"}};
    for (const auto& [administrator, answer] : cases)
    {
        session.network.add_admin(files, administrator);
        session.run(60);
        const size_t before = find_visible<c_ui_element_text>(chat).size();
        client.ask<c_client_to_server_request_send_chat_message>(mm_string("?help"));
        session.run(60);
        const auto texts = find_visible<c_ui_element_text>(chat);
        ASSERT_EQ(texts.size(), before + 10) << "a sender and an answer for each addon and the server";
        EXPECT_THAT(texts.back()->text.view(), testing::StartsWith(answer));
        const c_ui_element_text& first = *texts[before];
        EXPECT_LE(first.get_absolute_position().y + first.size.y, chat.get_absolute_position().y + chat.size.y)
            << answer;
    }
}

// Players couldn't recognize the refinery, which buys oil, or the stations, where crates go. The map itself names only
// islands that are for sale.
TEST_F(income_slow, map_names_every_place)
{
    start("default_landmarks");
    run("onPlayerJoin(1, 'Ada', 1)");
    session.run(5);
    std::map<std::pair<double, double>, std::string> names;
    for (const auto* const event : player.get_events<c_server_to_client_event_set_map_label>())
        for (const c_map_script_label& label : event->labels)
            names[{label.position.x, label.position.z}] = label.text.view();
    size_t expected = 0;
    for (const c_pseudo_data_tile* const tile : scene.tiles->tiles)
    {
        for (const auto& label : tile->map_labels)
        {
            if (tile->is_purchasable)
                continue;
            ++expected;
            const std::string name = names[{label.position.x, label.position.z}];
            EXPECT_THAT(name, testing::StartsWith(std::string(label.text.view())));
        }
    }
    EXPECT_GT(expected, 3u);
    EXPECT_EQ(names.size(), expected) << "others";
}
