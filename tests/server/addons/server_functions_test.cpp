#include "characters/character.h"
#include "scripting/api/server_functions.h"
#include "server/addons/script_session.h"

#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "network/events/character_control_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "physics/physics_scene_object.h"
#include "serialisation/game_data.h"
#include "support/http_listener.h"
#include "support/vehicle_rig.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/seat.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/ropes/ropes.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

using server_functions = script_session;

#define COUNT_FUNCTION(...) +1
static const std::string function_count = std::to_string(0 SERVER_FUNCTIONS(COUNT_FUNCTION));
#undef COUNT_FUNCTION

TEST_F(server_functions, players_and_administration)
{
    ASSERT_TRUE(wait_for("getObjectSimulating(getPlayers()[2].object_id)"));
    check({{"n = 0 for _ in pairs(server) do n = n + 1 end", "n", function_count.c_str()},
           {"p = getPlayers()[2]", "#getPlayers(), p.id, p.steam_id, p.admin", "2 1 76561198012345678 false"},
           {"", "getPlayerName(1)", "Player true"}, // without the account that the name had
           {"", "getPlayerName(9)", " false"},
           {"", "getPlayerCharacterID(1) == p.object_id, getPlayerCharacterID(0)", "true -1 false"},
           {"", "getPlayerLookDirection(9)", "0.0 0.0 0.0 false"},
           {"x, y, z, ok = getPlayerLookDirection(1)", "z, ok", "1.0 true"},
           {"", "where(getPlayerPos(9))", "0 0 0 false"},
           {"ok = setPlayerPos(1, at(40, 3, 50))", "ok, where(getPlayerPos(1))", "true 40 3 50 true"},
           {"addAdmin(1) addAuth(1)", "getPlayers()[2].admin, getPlayers()[2].auth", "true true"},
           {"removeAdmin(1) removeAuth(1)", "getPlayers()[2].admin, getPlayers()[2].auth", "false false"},
           {"setTutorial(true)", "getTutorial(), getVideoTutorial(), isDev()", "true true true"},
           {"", "despawnObject(p.object_id, true), setCharacterTooltip(p.object_id, 'x')", "true false"},
           {"", "notify(1, 'a', 'b')", "error: 1: Wrong number of args (notify takes 4, not 3)"}});
    run("other = spawnCharacter(at(5, 0, 5))");
    EXPECT_EQ(scene.dynamics->objects.back()->parent_mission_path, "data/missions/test");
    scene.dynamics->objects.back()->char_network_peer_id = 1; // as saved in an earlier session
    addon.take_calls();
    run("command('?a b') killCharacter(p.object_id) killCharacter(other)");
    EXPECT_THAT(addon.take_calls(),
                ElementsAre("onCustomCommand ?a b -1 true true ?a b", HasSubstr("onPlayerDie 76561198012345678")));

    run("save('by_script')");
    EXPECT_TRUE(wait_until([&] { return files.user_file_exists("saves/by_script/scene.xml"); }));
    run("kickPlayer(1)");
    EXPECT_TRUE(wait_for("#getPlayers() == 1"));
    session.join(5);
    run("banPlayer(getPlayers()[2].id)");
    EXPECT_TRUE(wait_for("#getPlayers() == 1"));
}

TEST_F(server_functions, messages_and_map_marks_reach_the_addressed_player)
{
    run(R"lua(announce("n", "all") announce("n", "you", 1) announce("n", "nobody", 3) announce("one argument")
        notify(-1, "title", "text", 4) setAudioMood(-1, 3)
        addMapObject(1, getMapID(), 1, 2, 3, 4, 5, 6, 7, 8, "label", 9, "hover", nil, 300, 5, -1)
        addMapLabel(-1, getMapID(), 2, "name", 100, -40)
        addMapLine(65535, 3, at(1, 50, 2), at(3, -20, 4), 0.5)
        setPopupScreen(1, 4, "name", 0, "text", 0.5, -0.25))lua");
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().message, "text");
    EXPECT_THAT(get_chat(), testing::IsSupersetOf({"n|all", "n|you"}));
    EXPECT_THAT(get_chat(), testing::Not(Contains("n|nobody")));
    EXPECT_EQ(last_event<c_server_to_client_event_set_audio_mood>().mood, 3);
    EXPECT_TRUE(last_event<c_server_to_client_event_add_map_object>().fields() ==
                std::make_tuple(1, 2, mm_vec3d{3, 50, 4}, mm_vec3d{5, 50, 6}, 7u, 8u, "label", "hover", 9.0f, 1u,
                                mm_color8{220, 255, 5, 255}));
    EXPECT_THAT(last_event<c_server_to_client_event_set_map_label>().labels,
                ElementsAre(c_map_script_label{{100, 50, -40}, "name", 2, 2}));
    EXPECT_TRUE(last_event<c_server_to_client_event_add_map_line>().fields() ==
                std::make_tuple(mm_vec3d{1, 0, 2}, mm_vec3d{3, 0, 4}, 0.5f, 3u, mm_color8{220, 0, 0, 255}));
    EXPECT_TRUE(last_event<c_server_to_client_event_set_popup>().fields() ==
                std::make_tuple("name", true, false, "text", 0.5f, 0.0f, -0.25f, 0.0f, 4u, 0u, 0u));
    run("setPopup(1, 5, 'a', false, 'b', 1, 2, 3, 40, 6) removeMapID(1, 7)");
    EXPECT_TRUE(last_event<c_server_to_client_event_set_popup>().fields() ==
                std::make_tuple("a", false, true, "b", 1.0f, 2.0f, 3.0f, 40.0f, 5u, 6u, 0u));

    const auto removed_ids = [&]
    {
        return std::vector{last_event<c_server_to_client_event_remove_map_object>().map_object_id,
                           last_event<c_server_to_client_event_remove_map_label>().label_id,
                           last_event<c_server_to_client_event_remove_map_line>().map_line_id,
                           last_event<c_server_to_client_event_remove_popup>().popup_id};
    };
    EXPECT_THAT(removed_ids(), ElementsAre(7, 7, 7, 7));
    run("removeMapObject(1, 1) removeMapLabel(1, 2) removeMapLine(1, 3) removePopup(1, 4)");
    EXPECT_THAT(removed_ids(), ElementsAre(1, 2, 3, 4));
}

TEST_F(server_functions, objects_characters_and_fires)
{
    check(
        {{"o = spawnObject(at(9e4, 0, 0), 2)", "getObjectSimulating(o)", "false true"},
         {"setObjectPos(o, at(8e4, 1, 2))", "where(getObjectPos(o))", "80000 1 2 true"},
         {"despawnObject(o, true)", "getObjectData(o), despawnObject(o, true)", "nil false"},
         {"", "spawnObject(at(0, 0, 0), 9999)", "-1 false"},
         {"", "spawnObject(matrix.invert(zeros), 2)", "-1 false"},
         {"", "getObjectData((spawnEquipment(at(9e4, 0, 0), 78, 1, 2))).object_type", "65.0"},
         {"", "spawnEquipment(at(0, 0, 0), 79, 1, 2)", "error: 1: Invalid equipment type"},
         {"", "getObjectData((spawnAnimal(at(9e4, 0, 0), 4, 1))).object_type", "59.0"},
         {"", "spawnAnimal(at(0, 0, 0), 2, 1)", "error: 1: Invalid animal type"},
         {"shark = spawnAnimal(at(9e4, 0, 0), 0, 1)", "getObjectData(shark).dead", "false"},
         {"killCharacter(shark)", "getObjectData(shark).dead", "true"},
         {"", "dlcArid(), dlcWeapons()", "false false"},
         {"", "spawnExplosion()", "error: 1: DLC is not enabled"},
         {"c = spawnCharacter(at(5, 0, 5), 3) setCharacterTooltip(c, 'Ann')", "getCharacterData(c).name", "Ann"},
         {"", "setCharacterItem(c, 2, 4, false), setCharacterItem(c, 11, 0, false)", "false false"},
         {"setCharacterItem(c, 10, 4, false)", "getCharacterItem(c, 10)", "4 true"},
         {"", "getCharacterItem(c, 4e9)", "-1 false"},
         {"setAITarget(c, at(1, 2, 3)) setAITargetVehicle(c, 7) setAIState(c, 1) t = getAITarget(c)",
          "t.vehicle, t.character, t.z", "7 4294967295 3.0"},
         {"setAITargetCharacter(c, 8)", "getAITarget(c).character, getAITarget(999), setAITarget(999, zeros)", "8 nil"},
         {"f = spawnFire(at(9e4, 5, 0), 1, 0.5, true, false, 0, 1)", "getFireData(f)", "true true"},
         {"setFireData(f, false, false)", "getFireData(f)", "false true"},
         {"setFireData(c, true, true)", "getFireData(c)", "false false"},
         {"", "getFireData(999)", "false false"}});
    ASSERT_TRUE(wait_for("getObjectSimulating(c)"));
    run("setCharacterTooltip(c, 'Bea')");
    const auto renamed = last_event<c_server_to_client_event_update_object>();
    c_pseudo_object_table seen;
    EXPECT_EQ(seen.apply_object_data(renamed.object_id, renamed.object_data).network_name, "Bea");
    check({{"killCharacter(c)", "getCharacterData(c).hp", "0.0"},
           {"reviveCharacter(c)", "getCharacterData(c).hp > 0", "true"},
           {"setObjectPos(c, at(60, 0, 70))", "matrix.distance(getObjectPos(c), at(60, 0, 70)) < 2", "true"}});
    EXPECT_EQ(last_event<c_server_to_client_event_teleport_dynamic_object>().position, (mm_vec3d{60, 0, 70}));

    get_content_pack_flags() = {true, true};
    check({{"k = spawnCreature(at(9, 0, 9), 28, 2)", "getObjectData(k).scale, setCreatureMoveTarget(k, at(1, 2, 3))",
            "2.0 true"},
           {"", "spawnCreature(at(0, 0, 0), 105, 1)", "error: 1: Invalid creature type"}});
    run("spawnExplosion(at(500, 9, 0), 0.5)");
    EXPECT_EQ(last_event<c_server_to_client_event_spawn_explosion>().magnitude, 0.5f);
}

TEST_F(server_functions, vehicles)
{
    write_vehicle("plank", row_of_blocks(4));
    check({{"", "spawnVehicle(at(0, 0, 0), 'missing')", "-1 false"},
           {"", "getVehicleData(99)", " false"},
           {"v = spawnVehicle(at(9e4, 0, 0), 'plank')", "getVehicleLocal(v), getVehicleName(v)", "false plank true"},
           {"setVehicleEditable(v, false) setVehicleInvulnerable(v, true) setVehicleShowOnMap(v, false)",
            "getVehicleData(v).editable, getVehicleData(v).invulnerable", "false true"},
           {"", "setVehiclePos(v, at(9e4, 0, 0)), setVehiclePos(v, matrix.invert(zeros))", "false false"},
           {"", "isLocationClear(at(9e4, 0, 1), 2, 2, 2), isLocationClear(at(9e4, 0, 2), 2, 2, 2)", "false true"},
           {"w = spawnVehicle(at(0, 0, 9e4), 'plank') ok, m = setVehiclePosSafe(w, at(9e4, 5, 10))", "ok, where(m)",
            "true 90000 5 10 nil"},
           {"setVehicleTooltip(v, 'a\\0b') setVehicleTransponder(v, true) setVehiclePos(v, at(20, 0, 0))",
            "getVehicleFireCount(v)", "0 true"}});
    const c_vehicle_record& record = *scene.vehicles->records[0];
    EXPECT_EQ(record.custom_tooltip, "a");
    EXPECT_EQ(record.parent_mission_path, "data/missions/test");
    EXPECT_FALSE(record.on_map);
    ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    check({{"d = getVehicleData(v)", "d.voxels, d.mass, #d.components.seats, #d.characters", "4.0 4.0 0 0"},
           {"", "matrix.distance(getVehiclePos(v, 3, 0, 0), (getVehiclePos(v, 0, 0, 0))) * 100 // 25 > 1.9", "true"},
           {"", "matrix.distance(getVehiclePos(v, 99, 0, 0), (getVehiclePos(v)))", "0.0"}});
    ASSERT_EQ(scene.env_data->transponders.size(), 1u);
    EXPECT_NEAR(scene.env_data->transponders[0]->position.x, 20, 2);
    run("setVehicleTransponder(v, false)");
    EXPECT_TRUE(scene.env_data->transponders.empty());

    run("setVehiclePos(v, at(100, 0, 0)) setVehiclePos(v, at(200, 0, 0))");
    ASSERT_TRUE(wait_for("not getVehicleSimulating(v)") && wait_for("getVehicleSimulating(v)"));
    EXPECT_NEAR(record.get_position().x, 200, 2);

    run("setGameSetting('vehicle_damage', true) setVehicleInvulnerable(v, false)");
    session.run(5);
    addon.take_calls();
    run("addDamage(v, 100, 1, 0, 0)");
    session.run(10);
    EXPECT_FALSE(addon.take_calls("onVehicleDamaged").empty());
    run("setVehiclePos(v, at(100, 0, 0))"); // its files now hold the damage
    ASSERT_TRUE(wait_for("not getVehicleSimulating(v)") && wait_for("getVehicleSimulating(v)"));
    EXPECT_GT(record.entry->vehicle->find_component_at_voxel({1, 0, 0})->damage, 0u);
    run("resetVehicleState(v)");
    ASSERT_TRUE(wait_for("not getVehicleSimulating(v)") && wait_for("getVehicleSimulating(v)"));
    EXPECT_EQ(record.entry->vehicle->find_component_at_voxel({1, 0, 0})->damage, 0u);
    run("cleanVehicles()");
    EXPECT_TRUE(wait_until([&] { return scene.vehicles->records.empty(); }));
}

TEST_F(server_functions, vehicle_components)
{
    ASSERT_NO_FATAL_FAILURE(spawn_test_rig());
    check({{"pressVehicleButton(v, 'horn')", "getVehicleButton(v, 'horn').on", "true"},
           {"idle = true", "getVehicleButton(v, 0, 0, 0).on, getVehicleButton(v, 'none')", "false nil false"},
           {"setVehicleKeypad(v, 'pad', 0, 7)", "getVehicleButton(v, 'pad').value2", "7.0"},
           {"setVehicleKeypad(v, 'pad', 0, 0) setVehicleKeypad(v, 'pad', 0, 7)", "getVehicleButton(v, 'pad').value2",
            "7.0"},
           {"setVehicleKeypad(v, 5, 0, 0, 3)", "getVehicleButton(v, 'pad').value", "3.0"},
           {"setVehicleTank(v, 't', 20, 1)", "getVehicleTank(v, 't').values[1]", "20.0"},
           {"setVehicleTank(v, 't', 5, 4000000000)", "getVehicleTank(v, 't').value", "20.0"},
           {"setVehicleTank(v, 10, 0, 0, 0 / 0, 1)", "getVehicleTank(v, 't').value", "0.0"},
           {"setVehicleBattery(v, 'cell', 0)", "getVehicleBattery(v, 20, 0, 0).charge", "0.0"},
           {"setVehicleHopper(v, 'coal', 3.9, 2)", "getVehicleHopper(v, 'coal').values[2]", "3.0"},
           {"setVehicleWeapon(v, 'gun', 1)", "getVehicleWeapon(v, 'gun').ammo", "1.0"},
           {"", "getVehicleDial(v, 'dial').value, getVehicleSign(v, 65, 0, 0).pos.x", "0.0 65"},
           {"", "getVehicleRopeHook(v, 70, 0, 0).pos.x, #getVehicleData(v).components.buttons", "70 2"}});

    run("setVehicleSeat(v, 'helm', 0.25, 0.5, 3, -7, false, true, false, false, false, false, true)");
    const c_scene_vehicle_component_seat& seat =
        *scene.vehicles->records[0]->entry->vehicle->registries.seats[0].component;
    EXPECT_THAT(seat.axis_inputs, ElementsAre(0.5f, 0.25f, -1, 1, 0, 0, 0, 0));
    EXPECT_TRUE(seat.button_inputs[1] && seat.trigger_input);
    run("spawnVehicleRope(v, 70, 0, 0, v, 75, 0, 0, 3, 0)");
    EXPECT_EQ(scene.ropes->active.size(), 1u);

    run("c = spawnCharacter(at(5, 0, 5))");
    ASSERT_TRUE(wait_for("getObjectSimulating(c)"));
    addon.take_calls();
    check({{"setSeated(c, v, 'helm')", "getCharacterVehicle(c)", "1 true"},
           {"", "getVehicleSeat(v, 'helm').seated_id == c, getVehicleData(v).characters[1] == c", "true true"},
           {"setVehiclePos(v, at(90, 20, 0))", "getCharacterVehicle(c)", "0 false"}});
    EXPECT_THAT(addon.take_calls("onCharacter"), ElementsAre("onCharacterSit 2 1 helm", "onCharacterUnsit 2 1 helm"));
}

// Scripts that buy fuel empty what they have counted.
TEST_F(server_functions, tanks_in_a_room_of_the_hull_are_filled_and_emptied_like_others)
{
    const vehicle_design barge = vehicle_design()
                                     .add("fluid_spawner", {0, 0, 0}, "fluid_type='1' fill_fraction='1'")
                                     .add("fluid_port", {2, 0, 0})
                                     .shell({-4, 0, -4}, {4, 6, 4})
                                     .make_static();
    ASSERT_TRUE(files.write_user_text_file("data/vehicles/barge.xml", barge.to_xml()));
    run("v = spawnVehicle(at(30, 20, 0), 'barge')");
    ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
    session.run(60);
    check({{"", "getVehicleTank(v, 0, 0, 0).values[1] > 1000", "true"},
           {"setVehicleTank(v, 0, 0, 0, 0, 1)", "getVehicleTank(v, 0, 0, 0).value", "0.0"},
           {"setVehicleTank(v, 0, 0, 0, 50, 2)", "getVehicleTank(v, 0, 0, 0).values[2]", "50.0"}});
    const captured_log log;
    run("setVehicleTank(v, 2, 0, 0, 50, 2)");
    EXPECT_THAT(log.text(), testing::HasSubstr("the vehicle has no such part at voxel 2, 0, 0."));
}

TEST_F(server_functions, crews_keep_their_seats_until_the_vehicle_is_gone)
{
    run("setPlayerPos(1, at(0, 20, 0))");
    ASSERT_NO_FATAL_FAILURE(spawn_test_rig());
    run("c = spawnCharacter(at(30, 22, 5))");
    ASSERT_TRUE(wait_for("getObjectSimulating(c)"));
    run("setSeated(c, v, 'helm')");
    ASSERT_TRUE(wait_for("getCharacterVehicle(c) == v"));
    run("setPlayerPos(1, at(3e4, 0, 0))");
    ASSERT_TRUE(wait_for("not getVehicleSimulating(v)"));
    run("setPlayerPos(1, at(0, 20, 0))");
    ASSERT_TRUE(wait_for("getCharacterVehicle(c) == v"));
    addon.take_calls();
    run("despawnVehicle(v, true)");
    session.run(10);
    EXPECT_THAT(addon.take_calls(),
                ElementsAre("onCharacterUnsit " + evaluate("c") + " 1 helm", "onVehicleDespawn 1 -1"));
}

TEST_F(server_functions, crews_keep_their_seats_when_scripts_change_their_data)
{
    ASSERT_NO_FATAL_FAILURE(spawn_test_rig());
    run("c = spawnCharacter(at(5, 0, 5))");
    ASSERT_TRUE(wait_for("getObjectSimulating(c)"));
    run("setSeated(c, v, 'helm')");
    ASSERT_TRUE(wait_for("getCharacterVehicle(c) == v"));
    addon.take_calls();
    for (const std::string statement :
         {"setCharacterData(c, 100, false, true)", "setCharacterData(c, 50, false, false)",
          "setCharacterData(c, 100, true, true)", "setCharacterItem(c, 10, 4, false)", "setCharacterTooltip(c, 'Ann')",
          "setAITarget(c, at(0, 0, 500)) setAIState(c, 1)", "reviveCharacter(c)", "setSeated(c, v, 'helm')",
          "setVehicleTooltip(v, 'Boat')", "setVehicleEditable(v, false)", "setVehicleInvulnerable(v, true)"})
    {
        run(statement);
        session.run(10);
        EXPECT_EQ(addon.take_calls("onCharacter"), std::vector<std::string>()) << statement;
    }
    EXPECT_EQ(evaluate("getCharacterVehicle(c) == v"), "true");
}

TEST_F(server_functions, scripts_overrule_what_players_pick_up_and_drop)
{
    run(R"lua(
        function onEquipmentPickup(character, object)
            is_moved, is_removed = setObjectPos(object, at(5, 0, 5)), despawnObject(object, true)
            setCharacterItem(character, 2, 0, false)
        end
        function onEquipmentDrop(character) setCharacterItem(character, 3, 11, false, 4) end
        player, item = getPlayerCharacterID(1), spawnEquipment(at(1, 0, 1), 8, 1, 1)
        setCharacterItem(player, 3, 11, false, 4))lua");
    ASSERT_TRUE(wait_for("getObjectSimulating(item)"));
    const auto id = [&](const char* object) { return static_cast<uint32_t>(std::stoul(evaluate(object))); };
    // The player's client applies the events in the order in which they arrive.
    const auto get_last_item = [&] { return last_event<c_server_to_client_event_set_inventory_item>().item.item; };
    send_record<c_client_to_server_request_collect_dynamic_item>(player.requests(), 2, c_item_data(), id("item"), 0,
                                                                 c_item_data());
    session.run(10);
    EXPECT_EQ(evaluate("exists(getObjectPos(item)), getCharacterItem(player, 2)"), "false 0 true");
    EXPECT_EQ(evaluate("is_moved, is_removed"), "false false") << "the player has the item already";
    EXPECT_EQ(get_last_item(), c_item_data::inventory_none);
    send_record<c_client_to_server_request_discard_inventory_item>(player.requests(), 3, c_item_data(), id("player"),
                                                                   c_wire_matrix(), mm_vec3());
    session.run(10);
    EXPECT_EQ(evaluate("getCharacterItem(player, 3)"), "11 true");
    EXPECT_EQ(get_last_item(), c_item_data::inventory_equipment_first_aid);
}

TEST_F(server_functions, callbacks_tell_what_players_do)
{
    get_content_pack_flags() = {true, true};
    ASSERT_NO_FATAL_FAILURE(spawn_test_rig());
    EXPECT_THAT(addon.take_calls("onVehicleLoad"), ElementsAre("onVehicleLoad 1"));
    run("player, dog, man = getPlayerCharacterID(1), spawnCreature(at(4, 0, 4), 18, 1), spawnCharacter(at(5, 0, 5)) "
        "item = spawnEquipment(at(6, 0, 6), 11, 1, 1)");
    for (const std::string object : {"player", "dog", "man", "item"})
        ASSERT_TRUE(wait_for("getObjectSimulating(" + object + ")")) << object;
    session.run(2);
    EXPECT_EQ(addon.take_calls("onObjectLoad").size(), 3u);
    const auto id = [&](const char* object) { return static_cast<uint32_t>(std::stoul(evaluate(object))); };
    const uint32_t player_id = id("player"), dog = id("dog"), man = id("man"), item = id("item");
    const auto expect = [&](const char* beginning, std::initializer_list<std::string> calls)
    {
        session.run(10);
        EXPECT_EQ(addon.take_calls(beginning), std::vector(calls));
    };
    const std::string player_text = std::to_string(player_id), dog_text = std::to_string(dog);

    run("setPlayerPos(1, at(30, 20, 3))");
    session.run(5);
    send_record<c_client_to_server_request_use_vehicle_button>(player.requests(), c_component_address{1, 0, {}}, true,
                                                               mm_vec3(), false, mm_string("forged"));
    expect("onButton", {"onButtonPress 1 1 horn true"});
    send_record<c_client_to_server_request_collect_dynamic_item>(player.requests(), 2, c_item_data(), item, 0,
                                                                 c_item_data());
    expect("onEquipment", {"onEquipmentPickup " + player_text + " " + std::to_string(item) + " 11"});

    run("setSeated(player, v, 'helm')");
    expect("onPlayer", {"onPlayerSit 1 1 helm"});
    send_record<c_client_to_server_request_detach_character_from_seat>(player.requests(), player_id);
    expect("onPlayer", {"onPlayerUnsit 1 1 helm"});
    run("setSeated(player, v, 'helm')");
    expect("onPlayer", {"onPlayerSit 1 1 helm"});
    send_record<c_client_to_server_request_fast_travel>(player.requests(), mm_vec3d{500, 2, 0}, false);
    expect("onPlayer", {"onPlayerUnsit 1 1 helm"});
    run("setSeated(dog, v, 'helm')");
    expect("onCreature", {"onCreatureSit " + dog_text + " 1 helm"});
    c_scene_vehicle_component_seat& seat = *scene.vehicles->records[0]->entry->vehicle->registries.seats[0].component;
    seat.custom_name = "";
    const std::string unnamed_seat = " 1 " + std::string(seat.get_name().view());
    session.server.ask<c_client_to_server_request_detach_character_from_seat>(dog);
    expect("onCreature", {"onCreatureUnsit " + dog_text + unnamed_seat});
    run("setSeated(dog, v, 40, 0, 0)");
    expect("onCreature", {"onCreatureSit " + dog_text + unnamed_seat});
    run("setVehiclePos(v, at(60, 20, 0))");
    expect("onCreature", {"onCreatureUnsit " + dog_text + unnamed_seat});

    run("setPlayerPos(1, at(5, 3, 5)) setObjectPos(dog, at(4, 3, 4)) setObjectPos(man, at(5, 3, 4))");
    session.run(5);
    for (const uint32_t carried : {dog, man})
        send_record<c_client_to_server_request_attach_character_to_character>(player.requests(), player_id, carried);
    expect("onC", {"onCreaturePickup " + player_text + " " + dog_text + " 18",
                   "onCharacterPickup " + player_text + " " + std::to_string(man)});
}

TEST_F(server_functions, ropes_reach_clients_that_have_the_vehicle)
{
    ASSERT_NO_FATAL_FAILURE(spawn_test_rig());
    const c_scene& seen = *session.start_client(2).application.scene;
    ASSERT_TRUE(wait_until([&] { return seen.local_vehicles->find_vehicle(1) != nullptr; }));
    run("spawnVehicleRope(v, 70, 0, 0, v, 75, 0, 0, 7, 0)");
    ASSERT_TRUE(wait_until([&] { return seen.ropes->active.size() == 1; }));
    EXPECT_EQ(seen.ropes->active[0]->rope_length, scene.ropes->active[0]->rope_length);
}

TEST_F(server_functions, addons_locations_and_zones)
{
    const std::string bounds = R"(<spawn_bounds><min x="-5" y="-5" z="-5"/><max x="5" y="5" z="5"/></spawn_bounds>)";
    const std::string folder =
        write_addon(session.server.folder.path, "test", "x = 1",
                    addon_location(R"(name="camp")", R"(<c id="1" name="a,b" display_name="Gate">)" + bounds + "</c>" +
                                                         R"(<c id="2" name="b"/><c id="3" component_type="3" name="boat"
                                                 vehicle_is_transponder_active="true"/>)"));
    std::ofstream(folder + "/vehicle_3.xml") << vehicle_text({row_of_blocks(2)});
    scene.missions_global->load_addons(files, {"rom/data/missions/default_landmarks", "data/missions/test"});
    check(
        {{"", "getAddonCount(), getPlaylistIndexCurrent(), getAddonIndex()", "2 1 1 true"},
         {"", "getPlaylistIndexByName('Landmarks'), getAddonIndex('none')", "0 4294967295 false"},
         {"", "getAddonData(1).path_id, getAddonData(0).file_store, getAddonData(-1)", "data/missions/test false nil"},
         {"", "getAddonPath('test', false), getAddonPath('test', true)", "data/missions/test none false"},
         {"", "getLocationIndex(1, 'camp'), getLocationData(1, 0).component_count, getLocationData(1, 1)",
          "0 3 nil false"},
         {"d = getLocationComponentData(1, 0, 0)", "d.type, d.tags[2], d.display_name", "zone b Gate"},
         {"", "where(spawnAddonLocation(at(9e4, 0, 0), 1, 0))", "90000 0 0 true"},
         {"", "#getZones(), #getZones('a,b'), #getZones('b'), #getZones('')", "2 1 2 2"},
         {"", "#getZones(function(tags) return tags[1] == 'a' or fail() end)", "1"},
         {"", "#getZones(function() return spawnNamedAddonLocation('camp', at(0, 0, 9e4)) end), #getZones()", "2 4"},
         {"", "isInZone(at(90005, 0, 0), 'Gate'), isInZone(at(90006, 0, 0), 'Gate')", "true false true"},
         {"", "isInTransformArea(at(11, 0, 0), at(10, 0, 0), 2, 2, 2), isInZone(zeros, 'none')", "true false false"},
         {"", "spawnAddonComponent(at(9e4, 0, 0), 1, 0, 2).type, spawnAddonComponent(zeros, 1, 0, 3)",
          "vehicle nil false"},
         {"v = spawnAddonVehicle(at(9e4, 0, 0), 1, 3) cleanVehicles()",
          "getVehicleData(v).tags[1], spawnAddonVehicle(zeros, 1, 2)", "boat -1 false"}});
    EXPECT_EQ(scene.env_data->transponders.size(), 5u);
}

TEST_F(server_functions, nothing_piles_up_where_a_location_is_emptied_and_comes_back)
{
    const std::string folder = write_addon(
        session.server.folder.path, "test", "x = 1",
        addon_location(R"(name="mine")", R"(<c id="1" name="a" display_name="Pit"/><c id="2" vehicle_parent_id="3"/>
            <c id="3" component_type="3" vehicle_is_transponder_active="true"/><c component_type="5"/>
            <c component_type="1" dynamic_object_type="25"/><c component_type="2"/><c component_type="6"/>)"));
    std::ofstream(folder + "/vehicle_3.xml") << vehicle_text({row_of_blocks(2)});
    scene.missions_global->load_addons(files, {"data/missions/test"});
    const uint32_t player_count = scene.dynamics->objects.size();
    for (int i = 0; i < 30; ++i)
    {
        run("spawnAddonLocation(at(100, 10, 0), 0, 0)");
        session.run(5);
        ASSERT_EQ(scene.vehicles->records.size(), 1u);
        ASSERT_GE(scene.dynamics->objects.size(), player_count + 4);
        for (const auto& object : scene.dynamics->objects)
            if (object->is_mission)
                object->mark_for_removal();
        scene.vehicles->records[0]->request_removal();
        ASSERT_TRUE(wait_until([&] { return scene.vehicles->records.empty(); }));
    }
    EXPECT_TRUE(wait_until([&] { return scene.dynamics->objects.size() == player_count; }));
    EXPECT_EQ(scene.cargo.size(), 1u) << "a zone stays, once";
    EXPECT_EQ(scene.env_data->transponders.size(), 0u);
}

TEST_F(server_functions, settings_time_and_disasters)
{
    check(
        {{"setCurrency(99 * 0.5, 1e12)", "getCurrency(), getResearchPoints()", "49 2147483647"},
         {"setCurrency(-5, 7) setCurrency(12)", "getCurrency(), getResearchPoints()", "12 7"},
         {"n = 0 for _ in pairs(getGameSettings()) do n = n + 1 end", "n, getGameSettings().day_night_length",
          "37 60.0"},
         {"setGameSetting('sharks', 0) setGameSetting('rogue_mode', true) setGameSetting('starting_currency', 1e12)",
          "getGameSettings().sharks, getGameSettings().rogue_mode", "true false"},
         {"setTileInventory(at(1400, 0, 0), 1, 2, 50, 20)", "getTileInventory(at(600, 0, 0))", "1 2 50.0 20.0"},
         {"setOilSpill(at(0, 0, 0), 40)", "getOilSpill(at(0, 0, 0)) > 30", "true"},
         {"", "getDateValue(), getDate()", "0 0 5 2032"},
         {"", "math.type(getTimeMillisec()), math.type(getSeasonalEvent()), type(getWeather(zeros).snow)",
          "integer integer number"},
         {"", "spawnTsunami(at(1, 0, 2), 5), spawnTsunami(at(1, 0, 2), 1), spawnVolcano(zeros)", "true false false"}});
    EXPECT_EQ(get_difficulty_settings().starting_currency, uint32_t(INT32_MAX));
    EXPECT_EQ(last_event<c_server_to_client_event_set_currency>().currency, 12);
    EXPECT_TRUE(last_event<c_server_to_client_event_sync_creative_menu_settings>().settings.sharks);
    EXPECT_THAT(addon.take_calls("onTsunami"), ElementsAre("onTsunami (1.0 0.0 2.0) 1.0"));

    scene.clock->set_date(0, 7, 2032);
    scene.clock->time = scene.clock->day_length / 2;
    EXPECT_EQ(evaluate("getDateValue(), getTime().hour, getTime().minute, getTime().daylight_factor"),
              "61 12.0 0.0 1.0");

    add_fallout({}, *scene.env_data, 1);
    add_oil_deposit({1, 2, 3}, *scene.env_data, 4, 5);
    check({{"cancelGerstner() clearRadiation() setWeather(0.25, 0.5, 1)", "getOilDeposits()[1].oil", "40.0"}});
    EXPECT_EQ(scene.ocean->tsunami.state, e_tsunami_state::fading);
    EXPECT_EQ(scene.env_data->fallout_spots.size(), 0u);
    EXPECT_EQ(scene.weather->rain_override.target, 0.5f);

    scene.ocean->tsunami = {};
    run("spawnTsunami(zeros, 0.01)");
    EXPECT_EQ(scene.ocean->tsunami.scale, 0.03f) << "the weakest wave";
    addon.take_calls();
    run("m = at(9e3, 0, 0) spawnWhirlpool(m, 0.5) spawnTornado(m) spawnMeteor(m, 2, false) spawnMeteorShower(m, 0.5, "
        "1)");
    EXPECT_THAT(addon.take_calls(), ElementsAre("onWhirlpool (9000.0 0.0 0.0) 0.5", "onTornado (9000.0 0.0 0.0)",
                                                "onMeteor (9000.0 0.0 0.0) 2.0", "onMeteor (9000.0 0.0 0.0) 0.5"));
    session.run(3);
    EXPECT_EQ(scene.weather->tornadoes.size(), 1u);
    EXPECT_EQ(scene.env_data->meteors.size(), 7u);
}

TEST_F(server_functions, calls_log_why_they_do_nothing)
{
    ASSERT_NO_FATAL_FAILURE(spawn_test_rig());
    const captured_log log;
    run(R"lua(for vehicle = v, v + 1 do -- the second one doesn't exist, which may be a matter of time
        for _ = 1, 3 do
            pressVehicleButton(vehicle, 'hron') setVehicleTank(vehicle, 10, 0, 0, 5, 1)
            setVehicleTank(vehicle, 11, 0, 0, 5, 1)
            setVehicleSeat(vehicle, 'horn', 0, 0, 0, 0, false, false, false, false, false, false, false)
            setSeated(1, vehicle, 'horn')
            spawnVehicleRope(vehicle, 0, 0, 0, vehicle, 0, 0, 0, 5, 0)
            setGameSetting('shraks', true) setGameSetting('sharks', true)
            addDamage(vehicle, 1, 1, 0, 0) addDamage(vehicle, 1, 80, 0, 0)
            setCharacterItem(getPlayerCharacterID(1), 2, 4, false) setCharacterItem(-1, 2, 4, false)
            setVehicleTank(vehicle, 10, 0, 0, 5, 10)
        end end)lua");
    std::vector<std::string> lines;
    std::istringstream text(log.text());
    for (std::string line; std::getline(text, line);)
        lines.push_back(line.substr(0, 7) + line.substr(line.find(": ")));
    EXPECT_THAT(lines, testing::ElementsAre("Line 3 : the vehicle has no such part called \"hron\".",
                                            "Line 4 : the vehicle has no such part at voxel 11, 0, 0.",
                                            "Line 5 : the vehicle has no such part called \"horn\".",
                                            "Line 6 : the vehicle has no such part called \"horn\".",
                                            "Line 7 : the vehicle has no such part at voxel 0, 0, 0.",
                                            "Line 8 : scripts can't set \"shraks\".",
                                            "Line 9 : the vehicle has no such part at voxel 1, 0, 0.",
                                            "Line 10: slot 2 doesn't take items of type 4.",
                                            "Line 11: there is no fluid 10."));
}

TEST_F(server_functions, settings_changed_in_successive_ticks_all_last)
{
    run(R"lua(keys = {"sharks", "no_clip", "ceasefire", "infinite_fuel", "megalodon"}
        function onTick() setGameSetting(table.remove(keys), true) end)lua");
    session.run(10);
    EXPECT_EQ(evaluate("(function(s) return s.sharks, s.no_clip, s.ceasefire, s.infinite_fuel, s.megalodon end)"
                       "(getGameSettings())"),
              "true true true true true");
}

TEST_F(server_functions, http_replies_reach_the_scripts_and_the_queue_is_bounded)
{
    http_listener listener;
    run("port = " + std::to_string(listener.port) + " httpGet(port, '/a?b=1')");
    session.run(2);
    EXPECT_THAT(listener.receive(), testing::StartsWith("GET /a?b=1 "));
    listener.send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi");
    listener.hang_up();
    ASSERT_TRUE(wait_for("(heard[#heard] or ''):find('httpReply') ~= nil"));
    EXPECT_THAT(addon.take_calls("httpReply"), ElementsAre(testing::EndsWith(" /a?b=1 hi")));

    run("for i = 1, 1001 do httpGet(port, '/' .. i) end");
    session.run(12);
    EXPECT_THAT(addon.take_calls("httpReply"), Contains(testing::EndsWith(" /1001 too many requests")));
}

TEST_F(server_functions, a_silent_http_server_holds_up_only_the_requests_of_one_addon_to_it)
{
    http_listener silent, quick;
    test_addon other(*scene.scripts, "");
    const std::string ports = "silent, quick = " + std::to_string(silent.port) + ", " + std::to_string(quick.port);
    run(ports + " httpGet(silent, '/1') httpGet(silent, '/2') httpGet(quick, '/3')");
    session.run(4);
    EXPECT_THAT(silent.receive(), testing::StartsWith("GET /1 "));
    EXPECT_THAT(quick.receive(), testing::StartsWith("GET /3 "));
    EXPECT_FALSE(silent.was_called()) << "the replies from one port come in order";

    scene.scripts->queue_http_request(other.script, silent.port, "/4");
    session.run(4);
    // The first connection stays open until the listener takes the next one.
    EXPECT_THAT(silent.receive(), testing::StartsWith("GET /4 "));
}

TEST_F(server_functions, loot_pays_once_and_only_loot_does)
{
    run("setCurrency(0) loot = spawnObject(at(3, 0, 3), 24) crate = spawnObject(at(6, 0, 6), 2)");
    for (const char* object : {"crate", "loot", "loot"})
        send_record<c_client_to_server_request_collect_loot>(player.requests(),
                                                             static_cast<uint32_t>(std::stoi(evaluate(object))));
    session.run(10);
    ASSERT_EQ(player.get_events<c_server_to_client_event_give_rewards>().size(), 1u);
    EXPECT_EQ(scene.game_data->currency, last_event<c_server_to_client_event_give_rewards>().rewards[0].amount);
    EXPECT_THAT(scene.game_data->currency, testing::AllOf(testing::Ge(1000), testing::Le(2000)));
    EXPECT_EQ(evaluate("getObjectData(loot), getObjectData(crate) ~= nil"), "nil true");
}

namespace
{

struct server_functions_on_islands_slow : script_session
{
    server_functions_on_islands_slow() : script_session(e_test_world::islands) {}

    c_playlist_script_instance& start_example_mission()
    {
        scene.missions_global->load_addons(files, {"rom/data/missions/default_mission_locations"});
        return start_script("default_mission_locations", true);
    }
    c_playlist_script_instance& start_script(const std::string& name, bool is_new_world)
    {
        c_playlist_script_instance& instance = scene.scripts->add_script();
        instance.store = mm_file_root::rom;
        instance.path = ("data/missions/" + name).c_str();
        instance.script.context = addon.script.context;
        instance.load_script(files);
        test_addon::evaluate(instance.script, is_new_world ? "onCreate(true)" : "onCreate(false)");
        return instance;
    }
};

} // namespace

TEST_F(server_functions_on_islands_slow, tiles_and_routes)
{
    check({{"s = getStartTile() home = at(s.x, s.y, s.z)", "s.name, getTile(home).name == s.name, getTile(home).cost",
            "data/tiles/island12.xml true 20000.0"},
           {"m, ok = getTileTransform(home, s.name)", "ok, matrix.distance(m, home) < 700", "true true"},
           {"", "where(getTileTransform(home, 'x', 1e9))", "0 0 0 false"},
           {"sea, ok = getOceanTransform(home, 4000, 6000)", "ok, getOceanFloor(sea) < 0", "true true"},
           {"far = getOceanTransform(home, 9000, 11000)",
            "#pathfindOcean(sea, far) > 1, #pathfind(sea, far, 'x', '') > 1", "true false"},
           {"name, volcano = next(getVolcanos())", "math.type(volcano.tile_x)", "integer"},
           {"rig = getTileTransform(home, 'data/tiles/oil_rig_playerbase.xml', 3e5)", "getTilePurchased(rig)", "false"},
           {"setGameSetting('unlock_all_islands', true)", "getTilePurchased(rig)", "true"}});

    run("crater = at(volcano.x, volcano.y + 50, volcano.z) setPlayerPos(1, crater)");
    ASSERT_TRUE(wait_for("spawnVolcano(crater)"));
    EXPECT_FALSE(addon.take_calls("onVolcano").empty());
}

// The dock's own posts and fuel station once drove vehicles 100 m away, into the hill and the sea.
TEST_F(server_functions_on_islands_slow, moved_vehicles_find_room_on_the_same_ground)
{
    write_vehicle("plank", row_of_blocks(12));
    run(R"lua(
        v, w = spawnVehicle(at(-50, 4, 20), 'plank'), spawnVehicle(at(-40, 4, 20), 'plank')
        function move(x, y, z)
            local _, first = setVehiclePosSafe(v, at(x, y, z))
            local _, second = setVehiclePosSafe(w, at(x, y, z))
            return matrix.distance(first, at(x, y, z)) < 0.01, matrix.distance(first, second) < 6, first[14], second[14]
        end
    )lua");
    const auto wait_until_loaded = [&]
    {
        ASSERT_TRUE(wait_for("getVehicleSimulating(v) and getVehicleSimulating(w)"));
        session.run(5); // their records then follow their centers of mass
    };
    const char* const places[][2] = {{"on the dock", "0, 3.5, -48"}, {"in the berth", "7, 1, -50"}};
    for (const auto& [name, place] : places)
    {
        SCOPED_TRACE(name);
        wait_until_loaded();
        run("is_there, is_beside, y, other_y = move(" + std::string(place) + ")");
        EXPECT_EQ(evaluate("is_there, is_beside, math.abs(other_y - y) < 0.5"), "true true true");
        session.run(5);
    }
    wait_until_loaded();
    run("is_there, is_beside, y, other_y = move(-37, -5, 102)");
    EXPECT_EQ(evaluate("is_there, is_beside, y > 5, other_y > 5"), "false true true true") << "inside the hill";
    EXPECT_EQ(evaluate("isLocationClear(at(6, 1, -50), 5, 5, 14), isLocationClear(at(3, 2, -50), 5, 5, 14)"),
              "true false");
}

TEST_F(server_functions_on_islands_slow, vehicles_moved_safely_into_the_hill_before_their_first_load_appear_on_top)
{
    write_vehicle("plank", row_of_blocks(12));
    const auto is_hill_loaded = [&] { return scene.tiles->find_tile_at({-10, 0, 150})->is_simulating(); };
    run("setPlayerPos(1, at(0, 5, 9000))");
    ASSERT_TRUE(wait_until([&] { return !is_hill_loaded(); }));
    run(R"lua(
        safe, taken_as_given = spawnVehicle(at(0, 90, 8000), 'plank'), spawnVehicle(at(30, 5, 150), 'plank')
        has_moved = setVehiclePosSafe(safe, at(-10, 5, 150))
        setPlayerPos(1, at(10, 5, 10))
    )lua");
    ASSERT_TRUE(wait_for("getVehicleSimulating(safe) and getVehicleSimulating(taken_as_given)"));
    session.run(60);
    EXPECT_EQ(evaluate("has_moved, (getVehiclePos(safe))[14] > 15, (getVehiclePos(taken_as_given))[14] < 6"),
              "true true true");
}

// Herds dispersed over the whole island within minutes.
TEST_F(server_functions_on_islands_slow, strayed_animals_return_to_their_herd)
{
    constexpr int32_t highland_sheep = 58;
    scene.missions_global->load_addons(files, {"rom/data/missions/default_wildlife"});
    run("a = getAddonIndex('Wildlife') for i = 0, getAddonData(a).location_count - 1 do "
        "spawnAddonLocation(matrix.identity(), a, i) end");
    std::vector<c_pseudo_object*> herd;
    for (const std::unique_ptr<c_pseudo_object>& object : scene.dynamics->objects)
    {
        if (object->creature_type == highland_sheep && vec3d_length(object->get_position()) < 200)
            herd.push_back(object.get());
    }
    ASSERT_GE(herd.size(), 4u);
    herd.resize(4);
    const mm_vec3d home = herd[0]->get_position();
    const auto get_distance = [&](const c_pseudo_object* animal)
    { return vec3d_distance(animal->get_position(), home); };
    ASSERT_TRUE(
        wait_until([&] { return std::ranges::all_of(herd, [](const auto* one) { return one->live != nullptr; }); }));
    for (size_t i = 0; i < herd.size(); ++i)
        run("setObjectPos(" + std::to_string(herd[i]->id) + ", at(" + std::to_string(4.0 * i - 35) + ", 5, 20))");
    session.run(60);
    ASSERT_TRUE(std::ranges::all_of(herd, [&](const auto* animal) { return get_distance(animal) > 90; }));

    // In a world of an earlier version, the animals have strayed before the script learns of them.
    c_playlist_script_instance& script = start_script("default_wildlife", false);
    const c_pseudo_object* const carried = herd[0];
    test_addon::evaluate(script.script, "onCreaturePickup(1, " + std::to_string(carried->id) + ")");
    herd.erase(herd.begin());
    ASSERT_TRUE(wait_until(
        [&]
        {
            EXPECT_NE(carried->live->creature->behaviour_mode, e_creature_mode::go_to_point);
            return std::ranges::all_of(herd, [&](const auto* animal) { return get_distance(animal) < 20; });
        }));
    EXPECT_GT(get_distance(carried), 60) << "where a player has put it";

    // Hares that fell into the sea: one can climb the bank, and a current keeps the other away from it.
    constexpr int32_t mountain_hare = 43;
    std::vector<const c_pseudo_object*> hares;
    for (const std::unique_ptr<c_pseudo_object>& object : scene.dynamics->objects)
    {
        if (object->creature_type == mountain_hare && vec3d_length(object->get_position()) < 200)
            hares.push_back(object.get());
    }
    ASSERT_GE(hares.size(), 2u);
    const auto put_into_sea = [&](const c_pseudo_object& hare, int z)
    { run("setObjectPos(" + std::to_string(hare.id) + ", at(-60, 0, " + std::to_string(z) + "))"); };
    put_into_sea(*hares[0], -27);
    put_into_sea(*hares[1], -200);
    session.run(60);
    ASSERT_LT(hares[0]->get_position().y, 0.5);
    EXPECT_TRUE(wait_until([&] { return hares[0]->get_position().y > 2; }));
    const mm_vec3d& place = hares[1]->get_position();
    ASSERT_TRUE(wait_until(
        [&]
        {
            if (place.z > -100 && place.y < 1)
                put_into_sea(*hares[1], -200);
            return place.y > 2;
        }));
    const double height = place.y;
    session.run(120);
    EXPECT_NEAR(place.y, height, 0.5) << "it was put on the ground";
}

TEST_F(server_functions_on_islands_slow, rescue_boat_stays_close_to_the_dock_in_any_wind)
{
    c_playlist_script_instance& mission = start_example_mission();
    run("setGameSetting('override_weather', true) command('?rescue')");
    const std::string id = test_addon::evaluate(mission.script, "g_savedata.mission.boat");
    run("boat = " + id + " setPlayerPos(1, at(0, 3, -40))");
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    const c_scene_vehicle_body& hull = *scene.local_vehicles->find_vehicle(std::stoul(id))->bodies[0];
    constexpr double dock = -3; // its edge
    run("setGameSetting('override_wind', true) setWeather(0, 0, 1)");
    session.run(300);
    // High waves towards the dock, which would lift the rudder onto it.
    uint32_t wave_seed = 71271;
    scene.ocean->reseed(wave_seed);
    scene.weather->set_wind_direction(1.5f * pi, *session.server.network);
    for (const char* const wind : {"1", "0.3"})
    {
        run(std::string("setWeather(0, 0, ") + wind + ")");
        double least = 100, most = 0;
        for (int i = 0; i < 900; ++i)
        {
            session.run(4);
            for (const mm_vec3i& ladder : {mm_vec3i{-4, 8, -21}, {4, 8, -21}})
            {
                const mm_vec3 place = voxel_to_position(ladder, hull.centre_of_mass);
                const double gap = dock - (hull.physics_object->transform * vec3d_init_from_vec3(place)).x;
                least = std::min(least, gap);
                most = std::max(most, gap);
            }
        }
        EXPECT_GT(least, 0.4) << wind;
        EXPECT_LT(most, 1.6) << wind;
    }
}

// Characters walk straight ahead, so the wheelhouse held them until the boat touched the shore.
TEST_F(server_functions_on_islands_slow, rescued_survivor_leaves_a_floating_boat_but_nobodys_arms)
{
    c_playlist_script_instance& mission = start_example_mission();
    run("command('?rescue')");
    const std::string id = test_addon::evaluate(mission.script, "g_savedata.mission.survivor");
    run("survivor, boat = " + id + ", " + test_addon::evaluate(mission.script, "g_savedata.mission.boat") +
        " setPlayerPos(1, at(1, 4, -35))");
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    const c_scene_vehicle_body& hull = *scene.local_vehicles->find_vehicle(std::stoul(evaluate("boat")))->bodies[0];
    const mm_vec3d& place = scene.dynamics->find_object(std::stoul(id))->transform.columns[3].xyz;
    const mm_vec3d home = {-35, 3, -5};
    const auto put_aboard = [&](const mm_vec3i& voxel)
    {
        const mm_vec3d point =
            hull.physics_object->transform * vec3d_init_from_vec3(voxel_to_position(voxel, hull.centre_of_mass));
        run("setObjectPos(survivor, at(" + std::to_string(point.x) + ", " + std::to_string(point.y + 0.7) + ", " +
            std::to_string(point.z) + "))");
    };
    const auto run_until_ashore = [&](int seconds)
    {
        for (int i = 0; i < seconds && place.x < -3; ++i)
            session.run(60);
        return place.x > -3 && place.y > 2;
    };
    const mm_vec3i beside_helm = {-2, 7, 6};
    put_aboard(beside_helm);
    session.run(60);
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().title, "Survivor rescued");
    EXPECT_TRUE(run_until_ashore(10)) << place.x << " " << place.y << " " << place.z;
    session.run(60 * 60);
    EXPECT_LT(vec3d_distance(place, home), 5) << place.x << " " << place.y << " " << place.z;

    // In a seat, they leave only once the boat has stopped.
    run("setSeated(survivor, boat, 2, 7, 12)");
    session.run(5);
    ASSERT_EQ(evaluate("getCharacterVehicle(survivor) == boat"), "true");
    constexpr float speed = 4; // m/s
    for (int i = 0; i < 600; ++i)
    {
        const mm_vec3 velocity = hull.physics_object->linear_velocity;
        scene.physics->set_linear_velocity(hull.physics_object, {-speed, velocity.y, 0});
        session.run(1);
    }
    EXPECT_EQ(evaluate("getCharacterVehicle(survivor) == boat"), "true");
    EXPECT_TRUE(run_until_ashore(30)) << place.x << " " << place.y << " " << place.z;

    run("setPlayerPos(1, at(-20, 0, -30))");
    session.run(60);
    run("setObjectPos(survivor, matrix.multiply(getPlayerPos(1), at(1, 0, 0)))");
    session.run(5);
    const uint32_t carrier = std::stoul(evaluate("getPlayerCharacterID(1)")), carried = std::stoul(id);
    send_record<c_client_to_server_request_attach_character_to_character>(player.requests(), carrier, carried);
    session.run(12 * 60);
    EXPECT_TRUE(scene.dynamics->find_character(carried)->is_held());
    send_record<c_client_to_server_request_pickup_movable_object>(player.requests(), carrier, carried, false,
                                                                  mm_vec3());
    EXPECT_TRUE(run_until_ashore(12)) << place.x << " " << place.y << " " << place.z;
}

// It may have been plundered, damaged or left without fuel.
TEST_F(server_functions_on_islands_slow, players_on_the_dock_get_a_new_rescue_boat_but_nobody_aboard_falls_into_the_sea)
{
    c_playlist_script_instance& mission = start_example_mission();
    const auto has_new_boat = [&](const char* const place) // of the player who types "?rescue"
    {
        run(std::string("setPlayerPos(1, ") + place + ")");
        session.run(5);
        run("old = boat");
        test_addon::evaluate(mission.script, "onCustomCommand('?rescue', 1, false, false, '?rescue')");
        run("boat = " + test_addon::evaluate(mission.script, "g_savedata.mission.boat"));
        EXPECT_TRUE(wait_for("getVehicleSimulating(boat)"));
        return evaluate("boat ~= old") == "true";
    };
    const auto get_note = [&]
    { return std::string(last_event<c_server_to_client_event_add_hud_notification>().message.view()); };
    const auto finish = [&]
    {
        run("setObjectPos(" + test_addon::evaluate(mission.script, "g_savedata.mission.survivor") + ", at(0, 4, 3))");
        session.run(5);
        EXPECT_THAT(get_note(), HasSubstr("Store nothing in it"));
    };
    const char *const beside_boat = "at(-2.5, 4, -54)", *const aboard =
                                                            "matrix.multiply(getVehiclePos(boat), at(0, 2, -4))";
    ASSERT_TRUE(has_new_boat(beside_boat));
    test_addon::evaluate(mission.script, "onPlayerJoin(1, 'Ada', 1)");
    EXPECT_THAT(get_note(), HasSubstr("A boat is waiting at the boat yard's dock."));
    finish();
    EXPECT_TRUE(has_new_boat(beside_boat)) << "for the next rescue";
    EXPECT_FALSE(has_new_boat(beside_boat))
        << "it may hold what players have stored, whatever they read before the last rescue";
    EXPECT_THAT(get_note(), HasSubstr("To replace it and all that is in it"));
    EXPECT_FALSE(has_new_boat(aboard));
    EXPECT_THAT(get_note(), HasSubstr("leave it and type"));
    const std::string friend_peer = std::to_string(session.join(76561198012345679).get_id());
    run("setPlayerPos(" + friend_peer + ", " + aboard + ")");
    EXPECT_FALSE(has_new_boat(beside_boat));
    EXPECT_THAT(get_note(), testing::ContainsRegex("or until .+ has left it, and type"));
    run("setPlayerPos(" + friend_peer + ", at(0, 4, 3))");
    session.run(5);

    run("obstacle = spawnAddonVehicle(at(0, 0, 0), getAddonIndex('Rescue'), 3)"); // a post, as low as a raft
    run("setVehiclePos(obstacle, at(-8, 0, -51.95))");
    ASSERT_TRUE(wait_for("getVehicleSimulating(obstacle)"));
    mm_aabb& obstacle_bounds =
        scene.local_vehicles->find_vehicle(std::stoul(evaluate("obstacle")))->bodies[0]->local_bounds;
    obstacle_bounds = {{-150, -9, -150}, {150, 9, 150}};
    EXPECT_FALSE(has_new_boat(beside_boat));
    EXPECT_THAT(get_note(), HasSubstr("leave no room"));
    EXPECT_EQ(evaluate("exists(getVehiclePos(boat))"), "true") << "it isn't removed for nothing";
    const uint32_t boat = std::stoul(evaluate("boat"));
    const auto count_ropes = [&]
    {
        return std::count_if(scene.ropes->active.begin(), scene.ropes->active.end(),
                             [&](const std::unique_ptr<c_rope>& rope) { return rope->has_end_on(boat); });
    };
    for (int i = 0; i < 10 && count_ropes() != 4; ++i)
        session.run(60);
    EXPECT_EQ(count_ropes(), 4) << "it is moored again";
    run("setVehiclePos(boat, at(-8, 0.5, -42))"); // which unties it
    EXPECT_FALSE(has_new_boat(beside_boat));
    EXPECT_FALSE(has_new_boat(beside_boat));
    session.run(120);
    EXPECT_THAT(get_note(), HasSubstr("leave no room")) << "and not that ropes came off";
    obstacle_bounds = {{-5, -2, -5}, {5, 2, 5}};
    const auto is_near_berth = [&](const char* const distance)
    { return evaluate(std::string("matrix.distance(getVehiclePos(boat), at(-8, 0, -54)) < ") + distance) == "true"; };
    EXPECT_FALSE(has_new_boat(beside_boat));
    EXPECT_TRUE(has_new_boat(beside_boat)) << "beside the other vehicle";
    EXPECT_FALSE(is_near_berth("5"));
    EXPECT_THAT(get_note(), HasSubstr("where another vehicle is in its place"));
    session.run(5 * 3600);
    EXPECT_TRUE(is_near_berth("40")) << "it is moored";
    run("despawnVehicle(obstacle, true)");
    EXPECT_FALSE(has_new_boat(beside_boat));
    EXPECT_TRUE(has_new_boat(beside_boat)) << "on request";
    EXPECT_TRUE(is_near_berth("5"));
    for (int i = 0; i < 3; ++i)
        EXPECT_FALSE(has_new_boat(beside_boat)) << "everybody reads about it";
    EXPECT_THAT(get_note(), HasSubstr("It is a replacement. The next one can come in 5 min."));
    session.run(5 * 3600);
    EXPECT_FALSE(has_new_boat(beside_boat)) << "the first command only says what the second one does";
    EXPECT_TRUE(has_new_boat(beside_boat));
    run("setPlayerPos(1, " + std::string(aboard) + ")");
    finish();
    EXPECT_FALSE(has_new_boat(aboard));
    EXPECT_THAT(get_note(), HasSubstr("For a new one, leave it"));
    EXPECT_TRUE(mission.script.errors.empty()) << mission.script.errors.front().view();
}

TEST_F(server_functions_on_islands_slow, every_rescue_has_one_new_boat_while_another_vehicle_is_in_the_berth)
{
    c_playlist_script_instance& mission = start_example_mission();
    run("setPlayerPos(1, at(0, 4, -30)) obstacle = spawnAddonVehicle(at(0, 0, 0), getAddonIndex('Rescue'), 3)");
    run("setVehiclePos(obstacle, at(-8, 0, -51.95))");
    ASSERT_TRUE(wait_for("getVehicleSimulating(obstacle)"));
    const auto get = [&](const char* const name)
    { return test_addon::evaluate(mission.script, std::string("g_savedata.mission.") + name); };
    for (int i = 0; i < 3; ++i)
    {
        run("old = " + get("boat") + " setObjectPos(" + get("survivor") + ", at(0, 4, 3))"); // the end of this rescue
        session.run(5);
        test_addon::evaluate(mission.script, "onCustomCommand('?rescue', 1, false, false, '?rescue')");
        EXPECT_THAT(std::string(last_event<c_server_to_client_event_add_hud_notification>().message.view()),
                    HasSubstr("where another vehicle is in its place"));
        run("boat = " + get("boat"));
        ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
        EXPECT_EQ(evaluate("boat ~= old, exists(getVehiclePos(old))"), "true false") << i;
    }
    EXPECT_TRUE(mission.script.errors.empty()) << mission.script.errors.front().view();
}

// One player ended all rescues by staying in the rescue boat, or at sea with the survivor in their arms.
TEST_F(server_functions_on_islands_slow, nobody_keeps_others_from_the_rescue_boat_or_from_new_rescues)
{
    c_playlist_script_instance& mission = start_example_mission();
    c_playlist_script_instance& cargo = start_script("default_cargo", true);
    const bare_client& friend_ashore = session.join(76561198012345679);
    const std::string asker = std::to_string(friend_ashore.get_id());
    const auto get_from_mission = [&](const char* const name)
    { return test_addon::evaluate(mission.script, std::string("g_savedata.mission.") + name); };
    const auto ask = [&]
    {
        test_addon::evaluate(mission.script, "onCustomCommand('?rescue', " + asker + ", false, false, '?rescue')");
        session.run(5);
        run("boat, survivor = " + get_from_mission("boat") + ", " + get_from_mission("survivor"));
    };
    const auto get_answer = [&]
    {
        return std::string(
            friend_ashore.get_events<c_server_to_client_event_add_hud_notification>().back()->message.view());
    };
    const auto has_read = [&](const std::string& text)
    {
        const auto notes = player.get_events<c_server_to_client_event_add_hud_notification>();
        return std::ranges::any_of(notes,
                                   [&](const auto* note) { return note->message.view().find(text) != text.npos; });
    };
    const auto count_crates_on_dock = [&]
    {
        return test_addon::evaluate(
            cargo.script,
            "(function() local n = 0 for _, crate in "
            "ipairs(g_savedata.delivery.crates) do local x, y = matrix.position((server.getObjectPos(crate))) "
            "if x > 0 and y > 2 then n = n + 1 end end return n end)()");
    };
    const auto put_crates_aboard = [&]
    {
        test_addon::evaluate(cargo.script,
                             "(function() for i, crate in ipairs(g_savedata.delivery.crates) do "
                             "server.setObjectPos(crate, matrix.translation(-11 + i, 2, -54)) end end)()");
    };
    run("setPlayerPos(" + asker + ", at(0, 4, -30))");
    session.run(5);
    ask();
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    run("old, me = boat, getPlayerCharacterID(1) setSeated(me, boat, 2, 7, 12)");
    session.run(5);
    ASSERT_EQ(evaluate("getCharacterVehicle(me) == boat"), "true");
    put_crates_aboard();
    run("setObjectPos(survivor, at(0, 4, 3))"); // the end of this rescue
    session.run(5);
    ask();
    session.run(30);
    EXPECT_EQ(evaluate("boat == old"), "true") << "the next rescue has the same boat";
    EXPECT_EQ(count_crates_on_dock(), "0");
    ask();
    EXPECT_TRUE(has_read("Leave the dock with it within 60 s."));
    EXPECT_THAT(get_answer(), testing::ContainsRegex("wait 60 s or until .+ has left it, and type"));
    session.run(50 * 60);
    ask();
    EXPECT_EQ(evaluate("boat == old"), "true");
    session.run(11 * 60);
    run("setVehiclePos(boat, at(-8, 0.5, -54))"); // It has drifted.
    session.run(10);
    put_crates_aboard();
    session.run(10);
    ask();
    ASSERT_EQ(evaluate("boat == old"), "false") << get_answer();
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    session.run(60);
    EXPECT_EQ(evaluate("matrix.distance(getPlayerPos(1), at(-0.6, 3, -53)) < 1"), "true") << "on the dock";
    EXPECT_EQ(count_crates_on_dock(), "3") << "and not in the new boat's hull";

    // At anchor in front of the dock.
    run("old = boat setVehiclePos(boat, at(-60, 0.5, -54)) setPlayerPos(1, at(-60, 3, -54))");
    session.run(5);
    ask();
    EXPECT_THAT(get_answer(), HasSubstr("If it is still in use in 5 min, type"));
    session.run(4 * 3600);
    run("setPlayerPos(1, (getVehiclePos(boat)))");
    session.run(5);
    ask();
    EXPECT_EQ(evaluate("boat == old"), "true");
    session.run(3600);
    run("setPlayerPos(1, (getVehiclePos(boat)))");
    session.run(5);
    ask();
    EXPECT_EQ(evaluate("boat == old, exists(getVehiclePos(old))"), "false true") << "its crew keeps it";

    run("setPlayerPos(1, at(-20, 0, -300)) held = survivor");
    session.run(60);
    run("setObjectPos(survivor, matrix.multiply(getPlayerPos(1), at(1, 0, 0)))");
    session.run(5);
    const uint32_t carrier = std::stoul(evaluate("me")), carried = std::stoul(evaluate("survivor"));
    send_record<c_client_to_server_request_attach_character_to_character>(player.requests(), carrier, carried);
    session.run(60);
    ASSERT_TRUE(scene.dynamics->find_character(carried)->is_held());
    ask();
    EXPECT_TRUE(has_read("If you are hardly closer in 5 min, others can start a new rescue."));
    EXPECT_THAT(get_answer(),
                HasSubstr("is with the survivor. If the survivor is hardly closer to the boat yard in 5 min"));
    run("setPlayerPos(1, at(-20, 0, -140)) setObjectPos(survivor, at(-20, 0, -140))");
    session.run(5 * 3600);
    ask();
    EXPECT_EQ(evaluate("survivor == held"), "true") << "they are on their way home";
    session.run(5 * 3600);
    ask();
    EXPECT_EQ(evaluate("survivor == held, exists(getObjectPos(held))"), "false false");
    EXPECT_TRUE(has_read(" didn't bring the survivor home."));
    EXPECT_TRUE(mission.script.errors.empty()) << mission.script.errors.front().view();
    EXPECT_TRUE(cargo.script.errors.empty()) << cargo.script.errors.front().view();
}

// A player who had the survivor asked for help, and another one who only passed by was named and warned.
TEST_F(server_functions_on_islands_slow, only_players_who_have_the_survivor_are_named_or_warned)
{
    c_playlist_script_instance& mission = start_example_mission();
    const bare_client& rescuer = session.join(76561198012345679);
    const std::string peer = std::to_string(rescuer.get_id());
    run("command('?rescue')");
    session.run(5);
    run("survivor = " + test_addon::evaluate(mission.script, "g_savedata.mission.survivor"));
    const auto ask_from = [&](const char* const place)
    {
        run("setPlayerPos(1, at(250, 0, -900)) setObjectPos(survivor, at(0, 0, -900)) setPlayerPos(" + peer + ", " +
            place + ")");
        session.run(70);
        test_addon::evaluate(mission.script, "onCustomCommand('?rescue', " + peer + ", false, false, '?rescue')");
        session.run(5);
        return test_addon::evaluate(mission.script, "g_savedata.mission.survivor == " + evaluate("survivor"));
    };
    EXPECT_EQ(ask_from("at(1, 0, -900)"), "true");
    EXPECT_THAT(std::string(rescuer.get_events<c_server_to_client_event_add_hud_notification>().back()->message.view()),
                testing::StartsWith("Make them follow you"));
    EXPECT_EQ(ask_from("at(300, 0, -900)"), "true") << "the rescuer comes back";
    EXPECT_EQ(ask_from("at(0, 4, -30)"), "false") << "the survivor was left alone";
    for (const auto* const note : player.get_events<c_server_to_client_event_add_hud_notification>())
        EXPECT_THAT(std::string(note->title.view()), testing::Not(testing::HasSubstr("Others are waiting")));
    EXPECT_TRUE(mission.script.errors.empty()) << mission.script.errors.front().view();
}

TEST_F(server_functions_on_islands_slow, example_mission_pays_for_the_rescue)
{
    c_playlist_script_instance& mission = start_example_mission();
    run("setCurrency(0) command('?rescue')");
    const std::string survivor = test_addon::evaluate(mission.script, "g_savedata.mission.survivor");
    const auto marker = last_event<c_server_to_client_event_add_map_object>();
    EXPECT_EQ(marker.label, "Survivor");
    EXPECT_EQ(std::to_string(marker.object_id), survivor) << "it follows whoever carries them off";
    run("command('?rescue')");
    const std::string offer =
        " The rescue boat is at the boat yard's dock. To replace it and all that is in it, type \"?rescue\" again. "
        "See your map (M).";
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().message,
              ("Somebody is still waiting to be rescued." + offer).c_str());
    run("boat = " + test_addon::evaluate(mission.script, "g_savedata.mission.boat"));
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    EXPECT_EQ(evaluate("getCurrency()"), "0");

    run("start = getPlayerPos(1) setPlayerPos(1, (getObjectPos(" + survivor + ")))");
    session.run(5);
    const auto goal = last_event<c_server_to_client_event_add_map_object>();
    EXPECT_EQ(goal.radius, 60);
    EXPECT_EQ(goal.map_object_id, marker.map_object_id) << "it leads those on who have marked the mission as active";
    EXPECT_EQ(last_event<c_server_to_client_event_set_map_label>().labels[0].text, "Bring Survivor Here");
    const std::string where_to =
        "Make them follow you (tap the interact key) or carry them (hold it) to the boat yard or its dock.";
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().message,
              (where_to + " See your map (M).").c_str());
    session.run(60 * 60);
    run("setPlayerPos(1, start)");
    session.run(5);
    run("command('?rescue')");
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().message, (where_to + offer).c_str())
        << "also for who missed it";
    run("s = getStartTile() setObjectPos(" + survivor + ", at(s.x, s.y + 3, s.z - 65))");
    EXPECT_EQ(evaluate("getCurrency()"), "0");

    run("setObjectPos(" + survivor + ", at(s.x, s.y, s.z + 3))");
    const auto notice = last_event<c_server_to_client_event_add_hud_notification>();
    EXPECT_EQ(notice.title, "Survivor rescued");
    EXPECT_THAT(notice.message.c_str(), HasSubstr("the rescue boat until the next rescue"));
    EXPECT_EQ(last_event<c_server_to_client_event_remove_map_object>().map_object_id, goal.map_object_id);
    EXPECT_NEAR(scene.game_data->currency, 7000, 100); // the island's fuel station trades meanwhile
    session.run(1800);
    EXPECT_LT(std::stod(evaluate("matrix.distance(getObjectPos(" + survivor + "), at(s.x - 35, s.y, s.z - 5))")), 3)
        << "the survivor walks home";

    run("command('?rescue')");
    const std::string reward = test_addon::evaluate(mission.script, "g_savedata.mission.reward");
    EXPECT_NEAR(std::stod(reward), 2000 + 5000 * 1800 / 36000, 50) << "half a minute instead of ten after the last one";
    EXPECT_THAT(last_event<c_server_to_client_event_add_hud_notification>().message.c_str(), HasSubstr("$" + reward));
    const struct
    {
        const char* rest; // ticks until the full pay, of 50,400
        const char* text;
    } pays[] = {{"10070", "It pays $5602, and more later, up to $7000."}, {"5", "It pays $7000."}};
    for (const auto& pay : pays)
    {
        test_addon::evaluate(mission.script, "(function() g_savedata.rest = " + std::string(pay.rest) + " end)()");
        session.run(10);
        test_addon::evaluate(mission.script, "onPlayerJoin(1, 'Ada', 1)");
        EXPECT_THAT(last_event<c_server_to_client_event_add_hud_notification>().message.c_str(),
                    testing::EndsWith(pay.text));
    }
    ASSERT_TRUE(wait_for("not exists(getVehiclePos(boat))")) << "the first boat makes room for the next one";

    const auto find_boat = [&] { run("boat = " + test_addon::evaluate(mission.script, "g_savedata.mission.boat")); };
    find_boat();
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    run("setVehiclePos(boat, at(s.x - 2000, s.y, s.z - 2000))");
    session.run(5);
    const std::string adrift = test_addon::evaluate(mission.script, "g_savedata.mission.survivor");
    run("lost = boat command('?rescue')");
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().title, "Rescue boat replaced");
    EXPECT_EQ(test_addon::evaluate(mission.script, "g_savedata.mission.survivor"), adrift);
    ASSERT_TRUE(wait_for("not exists(getVehiclePos(lost))"));
    find_boat();
    EXPECT_LT(std::stod(evaluate("matrix.distance(getVehiclePos(boat), at(s.x - 10, s.y, s.z - 54))")), 5)
        << "a new one at the dock";

    // Waves lower a boat that floats as far as one that has sunk.
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    const std::string rescued = test_addon::evaluate(mission.script, "g_savedata.mission.survivor");
    run("wreck = at(s.x, s.y, s.z - 400) setPlayerPos(1, wreck) setObjectPos(" + rescued + ", wreck)");
    run("setGameSetting('override_weather', true) setWeather(0, 0, 1) setVehiclePos(boat, wreck)");
    ASSERT_TRUE(wait_for("getVehiclePos(boat)[14] < -1.5"));
    session.run(60);
    EXPECT_NE(last_event<c_server_to_client_event_add_hud_notification>().title, "Rescue boat lost");
    run("setWeather(0, 0, 0) setVehiclePos(boat, wreck) spawnTsunami(at(s.x, s.y, s.z - 800), 0.1)");
    ASSERT_TRUE(wait_for("getVehiclePos(boat)[14] > 3"));
    session.run(1800);
    EXPECT_NE(last_event<c_server_to_client_event_add_hud_notification>().title, "Rescue boat lost");
    run("cancelGerstner()");
    ASSERT_TRUE(wait_for("getVehiclePos(boat)[14] < 0.5"));
    test_addon::evaluate(mission.script, "(function() g_savedata.wave = 0 end)()");

    // The crew loses the boat and swims with the survivor.
    const struct
    {
        const char *name, *statements;
    } losses[] = {
        {"capsized", "setVehiclePos(boat, matrix.multiply(at(s.x, s.y, s.z - 410), matrix.rotationZ(math.pi)))"},
        {"sunk", "for z = -18, 18, 4 do for x = -7, 7, 7 do addDamage(boat, 100, x, 3, z) end end"},
        {"on land", "setVehiclePos(boat, at(s.x + 60, s.y + 5, s.z))"},
        {"gone", "despawnVehicle(boat, true)"},
    };
    for (const auto& loss : losses)
    {
        run("lost = boat setVehiclePos(boat, wreck)");
        session.run(60);
        ASSERT_TRUE(wait_for("getVehicleSimulating(boat)")) << loss.name;
        run(loss.statements);
        ASSERT_TRUE(wait_until(
            [&] { return last_event<c_server_to_client_event_add_hud_notification>().title == "Rescue boat lost"; }))
            << loss.name;
        run("command('?rescue')");
        find_boat();
        EXPECT_EQ(evaluate("boat ~= lost, exists(getVehiclePos(boat))"), "true true") << loss.name;
        EXPECT_EQ(test_addon::evaluate(mission.script, "g_savedata.mission.survivor"), rescued) << loss.name;
        EXPECT_EQ(evaluate("exists(getObjectPos(" + rescued + "))"), "true") << loss.name;
    }

    // It drifts away while the crew is in the water with the survivor.
    run("lost = boat setVehiclePos(boat, at(s.x, s.y, s.z - 700))");
    session.run(5);
    run("command('?rescue')");
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().title, "Rescue boat replaced");
    EXPECT_EQ(evaluate("exists(getObjectPos(" + rescued + "))"), "true");
    find_boat();
    EXPECT_EQ(evaluate("boat ~= lost, exists(getVehiclePos(boat))"), "true true");

    // It is adrift close to the dock, where another player stands.
    const bare_client& friend_ashore = session.join(76561198012345679);
    const std::string friend_peer = std::to_string(friend_ashore.get_id());
    run("dock = at(s.x, s.y, s.z - 54) setPlayerPos(1, dock) setPlayerPos(" + friend_peer + ", dock)");
    test_addon::evaluate(mission.script,
                         "(function() for _, cleat in pairs(g_savedata.mission.cleats) do "
                         "server.despawnVehicle(cleat, true) end g_savedata.mission.cleats = {} end)()");
    const auto ask_for_boat = [&](const char* const place)
    {
        ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
        run("lost = boat setVehiclePos(boat, " + std::string(place) + ")");
        session.run(5);
        run("command('?rescue')");
        find_boat();
    };
    ask_for_boat("at(s.x - 18, s.y - 3, s.z - 54)");
    EXPECT_THAT(last_event<c_server_to_client_event_add_hud_notification>().message.view(),
                HasSubstr("The rescue boat is 15 m west of the boat yard's dock."));
    EXPECT_EQ(evaluate("boat == lost"), "true");
    run("setPlayerPos(" + friend_peer + ", at(s.x - 95, s.y, s.z - 54))");
    ask_for_boat("at(s.x - 98, s.y - 3, s.z - 54)");
    EXPECT_EQ(evaluate("boat == lost"), "true") << "the friend is aboard";
    run("setPlayerPos(" + friend_peer + ", dock)");
    ask_for_boat("at(s.x - 98, s.y - 3, s.z - 54)");
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().title, "Rescue boat replaced");
    EXPECT_EQ(evaluate("boat ~= lost, exists(getVehiclePos(boat))"), "true true");
    run("setPlayerPos(" + friend_peer + ", at(s.x, s.y + 2, s.z - 30))");

    // Another player sails away with the boat, as for cargo, and goes ashore.
    ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
    run("setVehiclePos(boat, at(s.x - 2000, s.y, s.z - 2000)) setPlayerPos(1, at(s.x - 2200, s.y + 4, s.z - 2000))");
    session.run(5);
    run("taken = boat");
    test_addon::evaluate(mission.script, "onCustomCommand('?rescue', 77, false, false, '?rescue')");
    session.run(5);
    find_boat();
    EXPECT_EQ(evaluate("boat ~= taken, exists(getVehiclePos(boat)), exists(getVehiclePos(taken))"), "true true true");

    // Somebody took the survivor far away, and left them there: with the boat, while somebody is aboard it at
    // the dock, and while it waits there.
    const struct
    {
        const char *boat, *player;
    } departures[] = {
        {"far", "at(s.x, s.y + 2, s.z)"}, {"nil", "(getVehiclePos(boat))"}, {"nil", "at(s.x, s.y + 2, s.z)"}};
    for (const auto& departure : departures)
    {
        SCOPED_TRACE(&departure - departures);
        find_boat();
        ASSERT_TRUE(wait_for("getVehicleSimulating(boat)"));
        const std::string carried_off = test_addon::evaluate(mission.script, "g_savedata.mission.survivor");
        run("far, lost = at(s.x - 2000, s.y, s.z + 2000), boat setObjectPos(" + carried_off + ", far)");
        run("if " + std::string(departure.boat) + " then setVehiclePos(boat, far) end setPlayerPos(1, far)");
        session.run(5);
        run("command('?rescue')");
        EXPECT_EQ(evaluate("exists(getObjectPos(" + carried_off + "))"), "true") << "somebody is with them";
        run("setPlayerPos(1, " + std::string(departure.player) + ")");
        session.run(5);
        run("command('?rescue')");
        EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().title, "Person overboard");
        EXPECT_EQ(evaluate("exists(getObjectPos(" + carried_off + "))"), "false");
        find_boat();
        EXPECT_EQ(evaluate("exists(getVehiclePos(boat))"), "true");
    }

    constexpr uint32_t red = 2;
    run("despawnObject(" + test_addon::evaluate(mission.script, "g_savedata.mission.survivor") + ", true)");
    session.run(5);
    const auto failure = last_event<c_server_to_client_event_add_hud_notification>();
    EXPECT_EQ(failure.title, "Rescue failed");
    EXPECT_EQ(failure.kind, red);
    run("command('?rescue')");
    EXPECT_EQ(last_event<c_server_to_client_event_add_hud_notification>().title, "Person overboard");

    // Players who come back tie their boat to the posts.
    run("setPlayerPos(1, at(s.x, s.y + 2, s.z - 30))");
    const auto count_posts = [&] {
        return std::ranges::count_if(scene.vehicles->records,
                                     [](const auto& record) { return record->is_invulnerable; });
    };
    const auto run_in_mission = [&](const std::string& statements)
    { EXPECT_EQ(test_addon::evaluate(mission.script, "(function() " + statements + " end)()"), ""); };
    ASSERT_TRUE(wait_until([&] { return scene.ropes->active.size() == 4; }));
    EXPECT_EQ(count_posts(), 4);
    // As in a world of an earlier version.
    run_in_mission("local m = g_savedata.mission m.posts, m.cleats = m.cleats, nil onCreate(false)");
    run_in_mission("server.getVehicleDial = function() return {value = 20} end");
    EXPECT_TRUE(wait_until([&] { return scene.ropes->active.empty(); })) << "the engine's power casts the boat off";
    EXPECT_EQ(count_posts(), 4);
    EXPECT_TRUE(mission.script.errors.empty()) << mission.script.errors.front().view();
}
