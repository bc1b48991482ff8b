#include "foundation/clock.h"
#include "network/events/session_events.h"
#include "network/network_peer.h"
#include "platform/role.h"
#include "support/captured_log.h"
#include "support/test_addon.h"

#include <thread>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace
{

class script_host : public testing::Test
{
protected:
    script_host()
    {
        player.peer_id = 3;
        player.steam_id = 76561198000000001;
        player.name = "Ann";
        player.is_authorized = true;
        player.state = mm_network_peer::joined;
        player.open_update(0, 0);
    }

    // What the player reads of a tick.
    std::vector<std::string> tick()
    {
        host.tick(peers, 1);
        std::vector<std::string> lines;
        for (c_event_list& events = *player.get_events(); !events.empty(); events.pop_front())
        {
            const auto& chat = static_cast<c_server_to_client_event_chat_message&>(*events.front());
            lines.emplace_back((chat.sender_name + "|" + chat.message).view());
        }
        return lines;
    }

    static constexpr const char* counting = "ticks = 0 function onTick(n) ticks = ticks + n end\n";
    c_playlist_script_host host;
    mm_network_peer player;
    mm_ring_queue<mm_network_peer*> peers = {&player};
};

// Gives the script a function that calls back into the host, as the game's operations do.
void add_native_function(test_addon& addon, const char* name, std::function<void()>& function)
{
    lua_State* const lua = addon.script.get_state();
    lua_pushlightuserdata(lua, &function);
    lua_pushcclosure(
        lua,
        [](lua_State* lua)
        {
            (*static_cast<std::function<void()>*>(lua_touserdata(lua, lua_upvalueindex(1))))();
            return 0;
        },
        1);
    lua_setglobal(lua, name);
}

} // namespace

TEST_F(script_host, gives_each_callback_its_arguments)
{
    test_addon first(host), second(host);
    const auto expect = [&](const char* call)
    {
        EXPECT_THAT(first.take_calls(), ElementsAre(call));
        EXPECT_THAT(second.take_calls(), ElementsAre(call));
    };
    mm_mat4d place;
    mat4d_get_translation(place) = {1, 2, 3};
    constexpr uint16_t nobody = c_playlist_script_host::no_peer;

    host.call_on_create(true), expect("onCreate true");
    host.call_on_custom_command("?a  b ", nobody, true, false), expect("onCustomCommand ?a  b  -1 true false ?a  b ");
    host.call_on_chat_message(nobody, "Ann", "hi"), expect("onChatMessage 65535 Ann hi");
    host.call_on_player_join(player), expect("onPlayerJoin 76561198000000001 Ann 3 false true");
    host.call_on_player_leave(player), expect("onPlayerLeave 76561198000000001 Ann 3 false true");
    host.call_on_player_die(player), expect("onPlayerDie 76561198000000001 Ann 3 false true");
    host.call_on_player_respawn(3), expect("onPlayerRespawn 3");
    host.call_on_toggle_map(3, true), expect("onToggleMap 3 true");
    host.call_on_player_sit(3, 4, "helm"), expect("onPlayerSit 3 4 helm");
    host.call_on_player_unsit(3, 4, "helm"), expect("onPlayerUnsit 3 4 helm");
    host.call_on_character_sit(5, 4, "bed"), expect("onCharacterSit 5 4 bed");
    host.call_on_character_unsit(5, 4, "bed"), expect("onCharacterUnsit 5 4 bed");
    host.call_on_creature_sit(6, 4, "bed"), expect("onCreatureSit 6 4 bed");
    host.call_on_creature_unsit(6, 4, "bed"), expect("onCreatureUnsit 6 4 bed");
    host.call_on_character_pickup(5, 7), expect("onCharacterPickup 5 7");
    host.call_on_creature_pickup(5, 6, 28), expect("onCreaturePickup 5 6 28");
    host.call_on_equipment_pickup(5, 8, 11), expect("onEquipmentPickup 5 8 11");
    host.call_on_equipment_drop(5, 8, 11), expect("onEquipmentDrop 5 8 11");
    host.call_on_vehicle_spawn(UINT32_MAX, nobody, {1, 2, 3}, 50),
        expect("onVehicleSpawn 4294967295 -1 1.0 2.0 3.0 50.0");
    host.call_on_vehicle_teleport(4, nobody, {1, 2, 3}), expect("onVehicleTeleport 4 -1 1.0 2.0 3.0");
    host.call_on_vehicle_despawn(4, nobody), expect("onVehicleDespawn 4 -1");
    host.call_on_vehicle_damaged(4, 0, {}, 0);
    host.call_on_vehicle_damaged(4, -5, {1, 2, 3}, 1), expect("onVehicleDamaged 4 -5.0 1.0 2.0 3.0 1");
    host.call_on_button_press(4, nobody, "horn", true), expect("onButtonPress 4 -1 horn true");
    host.call_on_spawn_addon_component(9, "Buoy", "object", 2), expect("onSpawnAddonComponent 9 Buoy object 2");
    host.call_on_tsunami(place, 0.5f), expect("onTsunami (1.0 2.0 3.0) 0.5");
    host.call_on_whirlpool(place, 0.5f), expect("onWhirlpool (1.0 2.0 3.0) 0.5");
    host.call_on_meteor(place, 0.5f), expect("onMeteor (1.0 2.0 3.0) 0.5");
    host.call_on_tornado(place), expect("onTornado (1.0 2.0 3.0)");
    host.call_on_volcano(place), expect("onVolcano (1.0 2.0 3.0)");
    host.call_on_fire_extinguished({1, 2, 3}), expect("onFireExtinguished 1.0 2.0 3.0");
    host.call_on_forest_fire_spawned(1, {1, 2, 3}), expect("onForestFireSpawned 1 1.0 2.0 3.0");
    host.call_on_forest_fire_extinguished(1, {1, 2, 3}), expect("onForestFireExtinguished 1 1.0 2.0 3.0");
    host.call_on_oil_spill({-1, 2}, 0.5f, 4, -1), expect("onOilSpill -1.0 2.0 0.5 4.0 -1");
    host.call_http_reply(80, "/a", "timeout"), expect("httpReply 80 /a timeout");
}

TEST_F(script_host, delivers_notifications_before_the_tick_and_those_that_they_cause_in_the_next)
{
    using enum c_script_load_notification::e_kind;
    test_addon addon(host, "function onTick(n) hear('onTick', n) end function onObjectLoad(id) unload() end");
    std::function<void()> unload = [&] { host.queue_notification({object_unloaded, 9}); };
    add_native_function(addon, "unload", unload);
    host.queue_notification({object_loaded, 9});
    for (const auto kind : {vehicle_spawned, vehicle_loaded, vehicle_unloaded, vehicle_teleported, vehicle_despawned})
        host.queue_notification({kind, 4, 3, {1, 2, 3}});
    EXPECT_THAT(addon.take_calls(), IsEmpty());

    host.tick(peers, 400);
    EXPECT_THAT(addon.take_calls(),
                ElementsAre("onVehicleSpawn 4 3 1.0 2.0 3.0 0.0", "onVehicleLoad 4", "onVehicleUnload 4",
                            "onVehicleTeleport 4 3 1.0 2.0 3.0", "onVehicleDespawn 4 3", "onTick 400"));
    host.tick(peers, 1);
    EXPECT_THAT(addon.take_calls(), ElementsAre("onObjectUnload 9", "onTick 1"));

    unload = [&] { host.queue_notification({object_loaded, 9}); }; // without end
    unload();
    host.tick(peers, 1);
    EXPECT_THAT(addon.take_calls(), ElementsAre("onTick 1"));
}

TEST_F(script_host, a_failed_callback_costs_one_tick_and_the_next_player_reads_about_it)
{
    test_addon failing(host, counting + std::string("function onPlayerRespawn() matrix.identity(1) end"));
    test_addon other(host, counting);
    host.call_on_player_respawn(3);
    EXPECT_THAT(other.take_calls(), ElementsAre("onPlayerRespawn 3"));

    g_is_dedicated_server = player.is_loopback = true;
    EXPECT_THAT(tick(), IsEmpty());
    g_is_dedicated_server = player.is_loopback = false;
    EXPECT_THAT(tick(), ElementsAre("data/missions/test| 2: Wrong number of args (identity takes 0, not 1)"));
    EXPECT_THAT(tick(), IsEmpty());
    EXPECT_EQ(failing.evaluate("ticks"), "2");
    EXPECT_EQ(other.evaluate("ticks"), "3");
}

TEST_F(script_host, only_administrators_read_that_a_reload_may_mend_shipped_addons)
{
    for (const char* path : {"data/missions/mine", "rom/data/missions/shipped"})
        for (const bool is_admin : {false, true})
        {
            host.scripts.clear();
            test_addon addon(host, "function onTick() fail() end");
            addon.script.path = path;
            addon.script.store = mm_file_root::plain_too;
            player.is_admin = is_admin;
            const std::vector<std::string> lines = tick();
            ASSERT_EQ(lines.size(), *path == 'r' && is_admin ? 2u : 1u);
            EXPECT_THAT(lines.back(), HasSubstr(lines.size() == 2 ? "?reload_scripts" : "|1: attempt to call"));
        }
}

TEST_F(script_host, an_administrator_who_joins_later_reads_once_what_ended_a_script)
{
    for (const char* source : {"function onTick() fail() end", "fail(", "function onTornado() fail() end"})
    {
        player.is_admin = false;
        test_addon addon(host, source);
        host.call_on_tornado({});
        const std::vector<std::string> lines = tick();
        EXPECT_THAT(lines, ElementsAre(HasSubstr("|1: ")));
        EXPECT_THAT(tick(), IsEmpty());
        player.is_admin = true;
        const bool still_runs = addon.script.gets_ticks();
        EXPECT_EQ(tick(), still_runs ? std::vector<std::string>() : lines);
        EXPECT_THAT(tick(), IsEmpty());
    }
}

TEST_F(script_host, a_failed_tick_or_source_ends_the_ticks_but_not_the_other_callbacks)
{
    for (const char* fault : {"function onTick() ticks = ticks + 1 fail() end", "ticks = 1 fail()"})
    {
        test_addon addon(host, counting + std::string("function onTornado() fail() end\n") + fault);
        EXPECT_THAT(tick(), ElementsAre(AllOf(HasSubstr("|3: attempt to call a nil value"),
                                              HasSubstr("gets no more ticks until ?reload_scripts"))));
        host.call_on_tornado({});
        host.call_on_player_respawn(3);
        EXPECT_THAT(tick(), ElementsAre(AllOf(HasSubstr("|2: attempt to call a nil value"),
                                              Not(HasSubstr("?reload_scripts")))));
        host.call_on_tornado({});
        EXPECT_THAT(tick(), IsEmpty());
        EXPECT_EQ(addon.evaluate("ticks"), "1");
        EXPECT_THAT(addon.take_calls(), ElementsAre("onPlayerRespawn 3"));
    }
}

TEST_F(script_host, errors_name_their_line)
{
    const char* const cases[][2] = {{"\nmatrix.position(7)", "| 2: bad matrix input type: 3"},
                                    {"\nmatrix.position({'x'})", "| 2: bad value in matrix: x"},
                                    {"a = t[\"a\"]:b() c =\n:", "| 2: unexpected symbol near ':'"},
                                    {"\nmatrix.position(nil)", "| 2: matrix was nil"},
                                    {"\nlocal a = ('x'):rep(300 << 20)", "|2: not enough memory"},
                                    {"\ntable.sort({1, 'x'})", "|2: attempt to compare"},
                                    {"a = {}\nwhile true do\na[#a + 1] = {} end", "|3: not enough memory"}};
    for (const auto& [source, line] : cases)
    {
        host.scripts.clear();
        test_addon addon(host, source);
        EXPECT_THAT(tick(), ElementsAre(HasSubstr(line)));
    }
}

TEST_F(script_host, stops_scripts_that_take_all_the_memory_or_stack)
{
    test_addon hungry(host, "function onTick() kept = ('x'):rep(300 << 20) end");
    test_addon deep(host, "function onTick() ('x'):gsub('x', onTick) end");
    test_addon wordy(host, "function onTick() matrix.invert({('x'):rep(1 << 20)}) end");
    EXPECT_THAT(tick(), ElementsAre(HasSubstr("not enough memory"), HasSubstr("stack overflow"),
                                    testing::SizeIs(testing::Lt(2000u))));
}

TEST_F(script_host, survives_a_callback_that_causes_itself)
{
    test_addon addon(host, "depth = 0 function onPlayerRespawn() depth = depth + 1 again() end");
    std::function<void()> again = [&] { host.call_on_player_respawn(3); };
    add_native_function(addon, "again", again);
    const captured_log log;
    again();
    EXPECT_EQ(addon.evaluate("depth"), "16");
    EXPECT_THAT(log.text(), HasSubstr("onPlayerRespawn"));
    EXPECT_EQ(lua_gettop(addon.script.get_state()), 0);
}

using script_host_slow = script_host;

TEST_F(script_host_slow, stops_an_endless_loop_though_it_causes_other_callbacks)
{
    test_addon addon(host, "function onPlayerRespawn() end\nfunction onTick() while true do respawn() end end");
    std::function<void()> respawn = [&] { host.call_on_player_respawn(3); };
    add_native_function(addon, "respawn", respawn);
    addon.script.slow_call_ms = 100;
    addon.script.max_call_time_ms = 1000;
    const uint64_t start = get_thread_time_nanoseconds();
    EXPECT_THAT(tick(), testing::Contains(HasSubstr(" max execution time exceeded (1000ms) at line 2")));
    EXPECT_NEAR((get_thread_time_nanoseconds() - start) / 1e9, 1.1, 0.15);
}

TEST_F(script_host_slow, names_the_line_of_an_endless_loop_not_that_of_its_call)
{
    for (const std::string work : {"", "('x'):rep(1000)", "table.sort({3, 2, 1})"})
    {
        test_addon addon(host, "local function f()\nwhile true do " + work + " end end\nfunction onTick()\nf() end");
        addon.script.slow_call_ms = 20;
        addon.script.max_call_time_ms = 50;
        const captured_log log;
        EXPECT_THAT(tick(), ElementsAre(HasSubstr("|2:  max execution time exceeded (50ms) at line 2"))) << work;
        EXPECT_THAT(log.text(), HasSubstr("more than 20 ms at line 2.")) << work;
    }
}

TEST_F(script_host_slow, does_not_blame_a_script_for_a_process_that_stood_still)
{
    test_addon addon(host, "function onTick() stand_still() for i = 1, 100000 do end end");
    addon.script.max_call_time_ms = 1000;
    std::function<void()> stand_still = [] { std::this_thread::sleep_for(std::chrono::milliseconds(1100)); };
    add_native_function(addon, "stand_still", stand_still);
    EXPECT_THAT(tick(), IsEmpty());
}

TEST_F(script_host, charges_each_addon_its_own_computing_time)
{
    test_addon caller(host, "function onTick() respawn() wait() work() end");
    test_addon called(host, "function onPlayerRespawn() work() work() end");
    std::function<void()> respawn = [&] { host.call_on_player_respawn(3); };
    std::function<void()> wait = [] { std::this_thread::sleep_for(std::chrono::milliseconds(50)); };
    std::function<void()> work = []
    {
        const uint64_t start = get_thread_time_nanoseconds();
        while (get_thread_time_nanoseconds() - start < 5'000'000)
            ;
    };
    add_native_function(caller, "respawn", respawn);
    add_native_function(caller, "wait", wait);
    add_native_function(caller, "work", work);
    add_native_function(called, "work", work);
    tick();
    EXPECT_NEAR(static_cast<double>(host.scripts[0]->tick_time) / 1e6, 5, 1);
    EXPECT_NEAR(static_cast<double>(host.scripts[1]->tick_time) / 1e6, 10, 1);
}

TEST_F(script_host, names_an_addon_that_slows_the_world)
{
    test_addon addon(host, "function onTick() look() local start = now while now < start + 15 do look() end end");
    std::function<void()> look = [&]
    {
        lua_pushnumber(addon.script.get_state(), static_cast<double>(get_thread_time_nanoseconds()) / 1e6);
        lua_setglobal(addon.script.get_state(), "now");
    };
    add_native_function(addon, "look", look);
    addon.script.busy_call_ms = 1;
    const captured_log log;
    for (int i = 0; i < 110; ++i)
        tick();
    EXPECT_THAT(log.text(), HasSubstr("slows the world"));
}
