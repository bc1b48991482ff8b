#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "serialisation/game_settings.h"
#include "support/captured_log.h"
#include "support/session_in_memory.h"
#include "support/test_folder.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <gmock/gmock.h>

#include <filesystem>

TEST(requests, route_voices_by_air_and_radio)
{
    session_in_memory server;
    mm_network_peer& speaker = server.join(1, {0, 0, 0});
    mm_network_peer& listener = server.join(2, {20, 0, 0});
    const struct
    {
        const char* what;
        std::vector<std::tuple<float, float, int32_t>> radios; // x, range, owner
        float range, x;                                        // 0 if the listener isn't sent the voice
        bool is_radio;
        double distance = 20;
    } cases[] = {
        {"by air", {}, 15, -14, false, 14},
        {"not out of earshot", {}, 0, 0, false, 16},
        {"by a radio of nobody's", {{120, 1000, -1}}, 1000, 100, true},
        {"by his own radio", {{20, 200, 2}}, 200, 0, true},
        {"by another's loudspeaker", {{30, 1000, 3}}, 15, 10, false},
        {"not at the end of a radio's reach", {{120, 100, -1}}, 0, 0, false},
        {"by the first of two that are as good", {{30, 100, -1}, {10, 100, -1}}, 100, 10, true},
    };
    for (const auto& heard : cases)
    {
        SCOPED_TRACE(heard.what);
        std::vector<mm_shared_ptr<c_scene_audio_source>> radios;
        for (const auto& [x, range, owner] : heard.radios)
        {
            radios.push_back(server.application.scene->env_data->add_audio_source());
            radios.back()->samples.push_back(1);
            radios.back()->position = {x, 0, 0};
            radios.back()->range = range;
            radios.back()->owner_id = owner;
            radios.back()->level = 0.25f;
        }
        listener.sync_position = {heard.distance, 0, 0};
        server.ask<c_client_to_server_request_send_voice_message>(speaker, mm_buffer("abc", 3), 7);
        server.application.scene->env_data->audio_sources.clear();
        EXPECT_EQ(take<c_server_to_client_event_voice_message>(speaker).size(), 1u);
        const auto events = take<c_server_to_client_event_voice_message>(listener);
        ASSERT_EQ(events.size(), heard.range > 0);
        if (events.empty())
            continue;
        EXPECT_EQ(events[0].voice_data.size, 3u);
        EXPECT_EQ(events[0].peer_id, 1u);
        EXPECT_EQ(events[0].range, heard.range);
        EXPECT_EQ(events[0].source_position.x, heard.x);
        EXPECT_EQ(events[0].via_radio, heard.is_radio);
        EXPECT_EQ(events[0].radio_level, heard.is_radio ? 0.75f : 0);
    }
}

// Otherwise, a few players could make the server send everybody a lot.
TEST(requests, send_sounds_and_gestures_only_to_those_near)
{
    session_in_memory server;
    mm_network_peer& sender = server.join(1, {1000, 0, 0});
    mm_network_peer& near = server.join(2, {1400, 0, 0});
    mm_network_peer& far = server.join(3, {0, 0, 0});
    server.ask<c_client_to_server_request_play_equipment_sfx>(sender, 1, mm_string("primary"), true, 1.0f, 1.0f);
    server.ask<c_client_to_server_request_play_emote_index>(sender, 2);
    server.ask<c_client_to_server_request_reload_handheld_equipment>(sender, sender.character->id, 80);
    const auto count = [](mm_network_peer& peer)
    {
        return std::tuple(take<c_server_to_client_event_play_equipment_sfx>(peer).size(),
                          take<c_server_to_client_event_play_emote_index>(peer).size(),
                          take<c_server_to_client_event_reload_handheld_equipment>(peer).size());
    };
    for (mm_network_peer* const peer : {&sender, &near, server.network.joined_peers[0]})
        EXPECT_EQ(count(*peer), std::tuple(1u, 1u, 1u)) << peer->peer_id;
    EXPECT_EQ(count(far), std::tuple(0u, 0u, 0u));
}

TEST(requests, fast_travel_moves_only_the_sender)
{
    session_in_memory server;
    mm_network_peer& traveller = server.join(4, {});
    mm_network_peer& other = server.join(7, {});
    server.ask<c_client_to_server_request_fast_travel>(traveller, mm_vec3d{1, 2, 1e300}, true);
    const auto own = take<c_server_to_client_event_fast_travel>(traveller);
    ASSERT_EQ(own.size(), 1u);
    EXPECT_EQ(own[0].position, (mm_vec3d{1, 2, 1e6}));
    const auto seen = take<c_server_to_client_event_teleport_player>(other);
    ASSERT_EQ(seen.size(), 1u);
    EXPECT_EQ(seen[0].peer_id, 4);
    EXPECT_TRUE(take<c_server_to_client_event_teleport_player>(*server.network.joined_peers[0]).empty());
}

TEST(requests, drop_what_an_incapacitated_player_carries)
{
    session_in_memory server;
    mm_network_peer& player = server.join(1, {5, 6, 7});
    c_pseudo_object& character = *player.character;
    character.inventory.slots[2] = {.item = c_item_data::inventory_equipment_coal, .uses = 6, .is_active = true};
    const mm_ring_queue<c_pseudo_object*>& things = server.application.scene->dynamics->live_objects;

    get_game_mode_settings().respawning = true;
    server.ask<c_client_to_server_request_respawn_player>(player);
    EXPECT_EQ(things.size(), 0u);
    character.pseudo_incapacitated_ticks = 100;
    get_game_mode_settings().respawning = false;
    server.ask<c_client_to_server_request_respawn_player>(player);
    EXPECT_EQ(things.size(), 0u);
    get_game_mode_settings().respawning = true;
    for (int i = 0; i < 2; ++i)
        server.ask<c_client_to_server_request_respawn_player>(player);
    ASSERT_EQ(things.size(), 1u);
    EXPECT_EQ(things[0]->item.uses, 6);
    EXPECT_FALSE(things[0]->item.is_active);
    EXPECT_EQ(things[0]->lifespan, 14400u);
    EXPECT_EQ(things[0]->get_position(), (mm_vec3d{5, 6, 7}));
    EXPECT_EQ(character.inventory.slots[2], c_item_data());
    EXPECT_EQ(take<c_server_to_client_event_respawn_character>(player).size(), 3u);
}

TEST(requests, eruption_without_a_volcano_is_answered)
{
    session_in_memory server;
    mm_network_peer& admin = server.join(1, {});
    admin.is_admin = true;
    server.ask<c_client_to_server_request_spawn_volcanic_eruption>(admin, mm_vec3d());
    EXPECT_EQ(take<c_server_to_client_event_add_hud_notification>(admin).size(), 1u);
}

TEST(requests, need_the_right)
{
    session_in_memory server;
    mm_network_peer& admin = server.join(1, {});
    mm_network_peer& guest = server.join(2, {});
    admin.is_admin = true;
    get_game_mode_settings().host_lock = true;
    const auto ask_for_all = [&](mm_network_peer& sender)
    {
        server.ask<c_client_to_server_request_ban_steam_id>(sender, uint64_t(1002), false);
        server.ask<c_client_to_server_request_spawn_rogue_wave>(sender, mm_vec3d(), 2.0f);
        server.ask<c_client_to_server_request_set_master_data>(sender, 0u, 0u);
        server.ask<c_client_to_server_request_set_daylight_hours>(sender, 0.25f, 0.75f, 45u);
        server.ask<c_client_to_server_request_set_weather_stepping>(sender, false);
        server.ask<c_client_to_server_request_set_weather_parameters>(sender, /*rain*/ 1.0f, /*fog*/ 0.25f,
                                                                      /*wind*/ 0.5f);
        server.ask<c_client_to_server_request_set_time_of_day>(sender, 30, 6);
        server.ask<c_client_to_server_request_sync_character_health>(sender, admin.character->id, true, 0.0f, 0, 0.0f,
                                                                     0.0f);
        auto settings = std::make_unique<c_client_to_server_request_sync_creative_menu_settings>();
        settings->settings.no_clip = true;
        c_request_list requests;
        requests.push_back(std::move(settings));
        handle_client_request(server.session, sender, requests);
    };
    const captured_log log;
    ask_for_all(guest);
    EXPECT_TRUE(server.network.peers_to_remove.empty());
    EXPECT_TRUE(server.application.scene->ocean->can_start_tsunami(0));
    EXPECT_TRUE(take<c_server_to_client_event_set_master_data>(admin).empty()) << "nobody else may hide";
    EXPECT_TRUE(take<c_server_to_client_event_sync_character_health>(admin).empty());
    auto settings = take<c_server_to_client_event_sync_creative_menu_settings>(guest);
    ASSERT_EQ(settings.size(), 1u);
    EXPECT_TRUE(settings[0].settings.host_lock);
    EXPECT_FALSE(settings[0].settings.no_clip);

    ask_for_all(admin);
    ASSERT_EQ(server.network.peers_to_remove.size(), 1u);
    EXPECT_EQ(server.network.peers_to_remove[0], 2u);
    EXPECT_EQ(server.application.scene->ocean->tsunami.scale, 1);
    EXPECT_EQ(take<c_server_to_client_event_set_master_data>(guest).at(0).peer_id, admin.peer_id);
    EXPECT_EQ(take<c_server_to_client_event_sync_character_health>(admin).size(), 1u);
    settings = take<c_server_to_client_event_sync_creative_menu_settings>(guest);
    EXPECT_TRUE(settings.at(0).settings.no_clip);
    EXPECT_THAT(log.text(), testing::ContainsRegex("Peer 1 .* changed the rules: .*no_clip=\"true\""));
    EXPECT_THAT(log.text(), testing::ContainsRegex("Peer 1 .* used \"Spawn Tsunami\""));
    for (const char* const setting :
         {R"("Override Weather": on)", R"("Fog, Wind or Rain": fog 25%, wind 50%, rain 100%)",
          R"("Current Time": 06:30)"})
        EXPECT_THAT(log.text(), testing::HasSubstr(std::string("used ") + setting));
    EXPECT_THAT(log.text(), testing::ContainsRegex("Peer 1 .* day_night_length=\"45\""));
    {
        const captured_log unchanged;
        c_game_mode_settings& rules = get_game_mode_settings();
        std::tie(rules.sunrise, rules.sunset, rules.day_night_length) = std::tuple(0.25f, 0.75f, 45u);
        server.ask<c_client_to_server_request_set_daylight_hours>(admin, 0.25f, 0.75f, 45u);
        EXPECT_EQ(unchanged.text(), "");
    }
    EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr("Peer 2")));
}

TEST(requests, rate_limit_refills_over_time)
{
    session_in_memory server;
    mm_network_peer& player = server.join(1, {});
    const auto count_heard = [&](uint32_t asked)
    {
        c_request_list requests;
        for (uint32_t i = 0; i < asked; ++i)
            send_record<c_client_to_server_request_set_throwing>(requests, true);
        handle_client_request(server.session, player, requests);
        return take<c_server_to_client_event_set_throwing>(player).size();
    };
    EXPECT_EQ(count_heard(5000), 4096u);
    EXPECT_EQ(count_heard(1), 0u);
    server.network.network_tick += 2;
    EXPECT_EQ(count_heard(500), 128u);
    server.network.network_tick += UINT32_MAX / 2;
    EXPECT_EQ(count_heard(5000), 4096u);
}

// Large requests cost more, since each is copied to all players.
TEST(requests, count_by_their_size)
{
    session_in_memory server;
    mm_network_peer& player = server.join(1, {});
    c_request_list requests;
    for (int i = 0; i < 1000; ++i)
        send_record<c_client_to_server_request_send_chat_message>(requests, "as if it were long").wire_size = 8191;
    handle_client_request(server.session, player, requests);
    EXPECT_EQ(take<c_server_to_client_event_chat_message>(player).size(), 128u);
}

// New accounts cost nothing. A player who sends as much as an honest one doesn't depend on the others at their address.
TEST(requests, of_one_address_are_limited_together)
{
    session_in_memory server;
    mm_network_peer& witness = server.join(1, {});
    const auto count_relayed = [&](mm_network_peer& sender, int count)
    {
        c_request_list requests;
        for (int i = 0; i < count; ++i)
            send_record<c_client_to_server_request_set_throwing>(requests, true).wire_size = 1024;
        handle_client_request(server.session, sender, requests);
        return take<c_server_to_client_event_set_throwing>(witness).size();
    };
    constexpr size_t own = 15, shared = 127, per_account = 500;
    size_t relayed = 0;
    for (uint16_t id = 2; id < 12; ++id)
        relayed += count_relayed(server.join(id, {}), per_account);
    EXPECT_EQ(relayed, 10 * own + shared);
    mm_network_peer& honest = server.join(12, {});
    for (int second = 0; second < 10; ++second)
    {
        EXPECT_EQ(count_relayed(honest, 1), 1u);
        server.network.network_tick += 62;
    }
}

TEST(requests, save_does_not_replace_another_that_waits)
{
    session_in_memory server;
    mm_network_peer& admin = server.join(1, {});
    admin.is_admin = true;
    const auto count_answers = [&](const char* message)
    {
        server.ask<c_client_to_server_request_send_chat_message>(admin, mm_string(message));
        return take<c_server_to_client_event_chat_message>(admin).size();
    };
    EXPECT_EQ(count_answers("?save first"), 0u);
    EXPECT_EQ(count_answers("?save first"), 0u);
    EXPECT_EQ(count_answers("?save second"), 1u);
    EXPECT_EQ(server.application.scene->requested_save_name, "first");
}

TEST(requests, administrators_read_that_a_ban_is_not_stored)
{
    const test_folder folder;
    session_in_memory server;
    server_directory_override() = folder.path + "/";
    std::filesystem::create_directory(folder.path + "/server_config.xml"); // can't be written
    mm_network_peer& admin = server.join(1, {});
    mm_network_peer& eve = server.join(2, {});
    admin.is_admin = true;
    server.ask<c_client_to_server_request_send_chat_message>(admin, mm_string("?ban 2"));
    const auto lines = take<c_server_to_client_event_chat_message>(admin);
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0].message, "This couldn't be stored yet. The server's log says why.");
    EXPECT_EQ(take<c_server_to_client_event_chat_message>(eve).size(), 0u);
    server_directory_override() = mm_string();
}

TEST(requests, rights_admit_the_right_players)
{
    mm_network_peer guest, authorized, admin, own;
    c_pseudo_object character;
    guest.character = &character;
    authorized.is_authorized = admin.is_admin = own.is_loopback = true;
    const auto who_may = [&](e_request_right right)
    {
        std::string marks;
        for (const mm_network_peer* const peer : {&guest, &authorized, &admin, &own})
            marks += may_ask(*peer, right) ? 'x' : '-';
        return marks;
    };
    get_game_mode_settings().host_lock = false;
    EXPECT_EQ(who_may(e_request_right::world), "xxxx");
    get_game_mode_settings().host_lock = true; // the default, which later tests rely on
    EXPECT_EQ(who_may(e_request_right::own_character), "x--x");
    EXPECT_EQ(who_may(e_request_right::workbench), "-xxx");
    EXPECT_EQ(who_may(e_request_right::world), "--xx");
    EXPECT_EQ(who_may(e_request_right::server_only), "---x");
}
