#include "network/events/session_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "serialisation/game_settings.h"
#include "support/session_in_memory.h"
#include "support/test_addon.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

using testing::ElementsAre;

namespace
{

class addon_callbacks : public testing::Test
{
protected:
    void say(const char* message)
    {
        server.ask<c_client_to_server_request_send_chat_message>(player, mm_string(message));
    }

    session_in_memory server;
    c_scene& scene = *server.application.scene;
    mm_network_peer& player = server.join(1, {});
    test_addon addon{*scene.scripts};
};

} // namespace

TEST_F(addon_callbacks, deliver_chat_and_custom_commands)
{
    for (const char* message : {"hello", "", "?save"})
        say(message);
    player.is_admin = true;
    for (const char* message : {"?save", "?reload_scripts", "?kick 9", "?kick 9 10", "?kicks 9"})
        say(message);
    EXPECT_THAT(addon.take_calls(),
                ElementsAre("onChatMessage 1 Player 1 hello", "onCustomCommand ?save 1 false false ?save",
                            "onCustomCommand ?kicks 9 1 true false ?kicks 9"));
}

TEST_F(addon_callbacks, players_read_that_no_addon_has_answered_their_command)
{
    const test_addon answering(*scene.scripts, R"lua(
        function onCustomCommand(message, peer, is_admin, is_auth, command)
            if command == "?depth" then server.getPlayers() end
            if command == "?go" then is_started = true end
            if command == "?wreck" then fail() end
        end)lua");
    answering.script.context.application_data = &server.application_data;
    const test_addon broken(*scene.scripts, "if command == '?race' then start(");
    const test_addon misspelled(*scene.scripts,
                                "function onCustomComand(_, _, _, _, c) if c == '?salvage' then end end");
    for (const auto& [message, answer] : {std::pair{"?depth 1", ""},
                                          {"?dept 1", "No addon has answered \"?dept\"."},
                                          {"?race", "No addon has answered \"?race\"."},
                                          {"?salvage", "No addon has answered \"?salvage\"."},
                                          {"?go", ""},
                                          {"?wreck", ""}})
    {
        say(message);
        std::string lines;
        for (const auto& line : take<c_server_to_client_event_chat_message>(player))
            lines += line.message.c_str();
        EXPECT_EQ(lines, answer);
    }
}

TEST_F(addon_callbacks, players_read_no_refusal_of_a_command_that_an_addon_has)
{
    const test_addon moderators(*scene.scripts, R"lua(
        function onCustomCommand(message, peer, is_admin, is_auth, command)
            if command == "?kick" or command == "?save" or command == "?unban" then calls = (calls or 0) + 1 end
        end)lua");
    struct c_row
    {
        bool is_admin;
        const char *message, *answer;
        int32_t calls; // of the addon, so far
    };
    for (const c_row& row : {c_row{false, "?kick 9", "", 1},
                             {false, "?save", "", 2},
                             {false, "?ban 9", "You aren't an administrator of this server.", 2},
                             {true, "?kick Bob", "", 3},
                             {true, "?save the day", "", 4},
                             {true, "?unban Bob", "", 5},
                             {true, "?kick 9", "No player has the number 9.", 5}})
    {
        player.is_admin = row.is_admin;
        say(row.message);
        std::string lines;
        for (const auto& line : take<c_server_to_client_event_chat_message>(player))
            lines += line.message.c_str();
        EXPECT_EQ(lines, row.answer) << row.message;
        EXPECT_EQ(test_addon::evaluate(moderators.script, "calls"), std::to_string(row.calls)) << row.message;
    }
}

TEST_F(addon_callbacks, report_player_death_and_respawn)
{
    get_game_mode_settings().respawning = true;
    player.character->set_inventory_item(2, {.item = c_item_data::inventory_equipment_transponder});
    player.character->pseudo_incapacitated_ticks = 100;
    server.ask<c_client_to_server_request_set_map_state>(player, true);
    server.ask<c_client_to_server_request_notify_dead>(player);
    server.ask<c_client_to_server_request_respawn_player>(player);
    EXPECT_THAT(addon.take_calls(), ElementsAre("onToggleMap 1 true", "onPlayerDie 1001 Player 1 1 false false",
                                                "onEquipmentDrop 1 2 25", "onPlayerRespawn 1"));
}

TEST_F(addon_callbacks, report_only_hazards_that_start)
{
    player.is_admin = true;
    server.ask<c_client_to_server_request_spawn_whirlpool>(player, mm_vec3d{1, 2, 3}, 0.5f);
    server.ask<c_client_to_server_request_spawn_rogue_wave>(player, mm_vec3d{1, 2, 3}, 0.25f); // the weaker one
    server.ask<c_client_to_server_request_spawn_rogue_wave>(player, mm_vec3d{4, 5, 6}, 7.0f);
    server.ask<c_client_to_server_request_spawn_tornado>(player, mm_vec3d{7, 8, 9});
    EXPECT_THAT(addon.take_calls(),
                ElementsAre("onWhirlpool (1.0 2.0 3.0) 0.5", "onTsunami (4.0 5.0 6.0) 1.0", "onTornado (7.0 8.0 9.0)"));
}

TEST_F(addon_callbacks, report_each_cleared_vehicle_once)
{
    player.is_admin = true;
    scene.vehicles->add_record({}).player_created = false;
    scene.vehicles->add_record({});
    for (int i = 0; i < 2; ++i)
        server.ask<c_client_to_server_request_clear_all_vehicles>(player);
    EXPECT_THAT(addon.take_calls(), ElementsAre("onVehicleDespawn 2 -1"));
}
