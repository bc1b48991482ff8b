#include "game_states/simulation/simulation_state.h"
#include "network/creative_rules.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "platform/p2p/p2p_service.h"
#include "scene/world_clock.h"
#include "server/host/session_host.h"
#include "support/captured_log.h"
#include "support/simulated/simulated_session.h"
#include "tiles/tile_streaming_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

using refusal_message = c_network_message_server_to_client_fail_handshake;
using update_message = c_network_message_server_to_client_update;

class admission : public testing::Test, public simulated_session
{
protected:
    static constexpr uint32_t round_trip = 5; // frames, with a margin

    // Returns the refusal reasons that the client received, or "in" if it was admitted.
    static std::string get_answers(const bare_client& client)
    {
        std::string answers;
        for (const auto& message : client.heard)
        {
            if (message->type_id == network_record_id<refusal_message>)
                answers += std::to_string(static_cast<const refusal_message&>(*message).reason);
            else if (message->type_id == network_record_id<c_network_message_server_to_client_handshake>)
                answers += "in";
        }
        return answers;
    }

    static std::string get_chat(const bare_client& client)
    {
        std::string chat;
        for (const auto* const line : client.get_events<c_server_to_client_event_chat_message>())
            chat += std::string(line->sender_name.view()) + ": " + line->message.c_str() + "\n";
        return chat;
    }

    uint32_t count_joined() const { return network.joined_peers.size() - 1; }
};

} // namespace

TEST_F(admission, sends_the_world_within_a_second_and_in_order)
{
    network.password = "open";
    const uint64_t start = line.time;
    const bare_client& client = join(10);
    EXPECT_LT(line.time - start, 1000u);

    std::string order;
    for (uint32_t i = 0; i < 4; ++i)
        order += get_message_name(client.heard[i]->type_id) + std::strlen("server_to_client_") + std::string(" ");
    EXPECT_EQ(order, "handshake set_network_tick update connected_players ");
    order.clear();
    for (const auto& event : client.get_messages<update_message>()[0]->events)
    {
        if (std::string_view name = get_event_name(event->type_id); name != "set_net_stats" && !name.ends_with("_tile"))
            order += get_event_name(event->type_id) + std::string(" ");
    }
    EXPECT_EQ(order,
              "set_currency spawn_player set_daylight_hours clear_unlisted_rules unlock_all_components "
              "set_time_of_day set_game_date set_weather_stepping "
              "set_time_of_day_stepping set_wildlife_enabled spawn_rogue_wave initialise_island_positions "
              "add_hud_notification initialise_map_data load_tree_states load_oil_spill_states load_env_state "
              "set_unlocked_research set_inventory set_sleep sync_creative_menu_settings set_weather_parameters ");
    EXPECT_EQ(client.get_events<c_server_to_client_event_add_hud_notification>().at(0)->message,
              "There is 1 player connected");
}

TEST_F(admission, loading_client_receives_a_change_of_the_daylight_hours)
{
    bare_client& client = connect(10);
    client.shake_hands();
    run(round_trip);
    ASSERT_EQ(get_answers(client), "in");
    server.ask<c_client_to_server_request_set_daylight_hours>(0.3f, 0.7f, 45u);
    run(round_trip);
    client.set_loaded();
    run(10 * round_trip);
    const auto changes = client.get_events<c_server_to_client_event_set_daylight_hours>();
    ASSERT_EQ(changes.size(), 1u);
    EXPECT_EQ(changes[0]->day_night_length, 45u);
}

TEST_F(admission, refused_client_receives_only_the_reason)
{
    const bare_client& inside = join(10);
    const struct
    {
        const char* answers;
        const char* logged;
        std::function<void(c_network_message_client_to_server_handshake&)> prepare;
    } cases[] = {
        {"0", "no password", [&](auto& said) { said.password = ""; }},
        {"1", "password is wrong", [&](auto& said) { said.password = std::string_view("open\0", 5); }},
        {"2", "version (v0.1 instead of v", [&](auto& said) { said.version = "v0.1"; }},
        {"3", "full", [&](auto&) { network.max_players = 1; }},
        {"5", "whitelist", [&](auto&) { network.settings.whitelist.push_back(10); }},
        {"6", "banned", [&](auto&) { network.settings.blacklist.push_back(11); }},
        {"9", "verified", [&](auto&) { server.application.is_ticket_valid = [](auto, uint64_t) { return false; }; }},
    };
    for (const auto& refused : cases)
    {
        network.password = "open";
        network.max_players = 2;
        network.settings = {};
        run(160); // the previous refusal's wait and connection end
        const captured_log log;
        bare_client& outside = connect(11);
        refused.prepare(outside.shake_hands("open"));
        outside.set_loaded();
        send_record<c_client_to_server_request_send_chat_message>(outside.requests(inside.get_id()), "let me in");
        run(round_trip);
        EXPECT_EQ(get_answers(outside), refused.answers);
        EXPECT_EQ(outside.heard.size(), 1u);
        EXPECT_NE(log.text().find("Refused account 11"), std::string::npos) << log.text();
        EXPECT_NE(log.text().find(refused.logged), std::string::npos) << log.text();
    }
    EXPECT_EQ(get_chat(inside), "");
    EXPECT_EQ(count_joined(), 1u);
}

TEST_F(admission, ignores_messages_out_of_order)
{
    const struct
    {
        std::string_view said; // a good handshake, a bad one, loaded, disconnect
        const char* answers;
        bool joins;
    } cases[] = {
        {"L", "", false},     {"LG", "in", false},   {"GLL", "in", true},
        {"GLG", "in", true},  {"GLB", "in", true},   {"GBL", "in1", false},
        {"BGL", "1in", true}, {"GLDD", "in", false}, {"BBBBBBBBBGL", "11111111", false},
    };
    network.password = "open";
    for (uint64_t account = 10; const auto& tried : cases)
    {
        SCOPED_TRACE(tried.said);
        const uint32_t before = count_joined();
        bare_client& client = connect(account++);
        for (const char message : tried.said)
        {
            if (message == 'L')
                client.set_loaded();
            else if (message == 'D')
                client.said.push_back(std::make_unique<c_network_message_client_to_server_disconnect>());
            else
                client.shake_hands(message == 'G' ? "open" : "guess");
        }
        run(tried.said.size() > 8 ? 160 : 130);
        if (!client.is_disconnected) // a closed connection drops the answers
        {
            EXPECT_EQ(get_answers(client), tried.answers);
        }
        EXPECT_EQ(client.is_disconnected, tried.said.ends_with('D') || tried.said.size() > 8);
        EXPECT_EQ(count_joined(), before + tried.joins);
        EXPECT_EQ(network.players.size(), count_joined());
    }
}

TEST_F(admission, last_place_goes_to_one_client_and_silent_ones_time_out)
{
    network.max_players = 1;
    const bare_client& silent = connect(10);
    bare_client& first = connect(11);
    bare_client& second = connect(12);
    first.shake_hands();
    second.shake_hands();
    run(round_trip);
    EXPECT_EQ(get_answers(first), "in");
    EXPECT_EQ(get_answers(second), "3");
    network.settings.admins.push_back(13);
    bare_client& administrator = connect(13);
    administrator.shake_hands();
    run(round_trip);
    EXPECT_EQ(get_answers(administrator), "in");

    for (const auto& peer : network.peers)
        peer->connected_ms -= 60001;
    run(round_trip);
    EXPECT_TRUE(silent.is_disconnected);
    EXPECT_TRUE(second.is_disconnected);
    EXPECT_FALSE(first.is_disconnected);

    const captured_log log;
    *network.find_peer(first.get_id())->admitted_tick -= 7501;
    run(round_trip);
    EXPECT_TRUE(first.is_disconnected);
    EXPECT_NE(log.text().find("left, because they didn't finish loading in time: Player 11\n"), std::string::npos);
}

TEST_F(admission, names_belong_to_players_with_rights)
{
    network.settings.admins = {{10, "Olga"}, 11};
    network.settings.authorized = {{12, "Max"}, {13, "Max"}};
    const struct
    {
        uint64_t account;
        const char* wanted;
        const char* shown;
    } joins[] = {{20, "\u041elga", "\u041elga (2)"}, // a Cyrillic O
                 {21, "max", "max (2)"},
                 {22, "Ben", "Ben"},
                 {10, "Olga", "Olga"},
                 {11, "Ben", "Ben (2)"}, // the first time that the server reads this administrator's name
                 {12, "Olga", "Olga (3)"},
                 {13, "Max", "Max"}};
    for (const auto& [account, wanted, shown] : joins)
    {
        bare_client& client = connect(account);
        client.shake_hands().name = wanted;
        run(round_trip);
        EXPECT_EQ(network.find_peer(client.get_id())->name, shown) << account;
    }
    EXPECT_EQ(network.settings.admins[1].name, "Ben") << "theirs the next time";
    EXPECT_EQ(network.settings.authorized[0].name, "Olga (2)");
}

// New accounts cost nothing, so one computer could take all places.
TEST_F(admission, full_server_gives_places_of_the_address_that_holds_most)
{
    network.max_players = 6;
    network.settings.authorized = {11, 20};
    network.settings.blacklist = {19};
    const captured_log log;
    const struct
    {
        uint64_t account;
        const char* address;
        const char* answer;
        std::vector<uint64_t> players; // afterwards
    } newcomers[] = {
        {10, "192.0.2.1", "in", {10}},
        {11, "192.0.2.1", "in", {10, 11}},
        {12, "192.0.2.1", "in", {10, 11, 12}},
        {13, "192.0.2.1", "in", {10, 11, 12, 13}},
        {14, "192.0.2.1", "in", {10, 11, 12, 13, 14}},
        {15, "192.0.2.1", "in", {10, 11, 12, 13, 14, 15}},
        {16, "192.0.2.1", "3", {10, 11, 12, 13, 14, 15}},
        {19, "192.0.2.2", "6", {10, 11, 12, 13, 14, 15}}, // is banned
        {17, "192.0.2.2", "in", {10, 11, 12, 13, 14, 17}},
        {20, "192.0.2.1", "in", {10, 11, 12, 13, 17, 20}}, // has rights
        {18, "192.0.2.3", "in", {10, 11, 12, 17, 18, 20}}, // so has 11
        {21, "192.0.2.4", "3", {10, 11, 12, 17, 18, 20}},  // four may be a family
    };
    for (const auto& newcomer : newcomers)
    {
        SCOPED_TRACE(newcomer.account);
        bare_client& client = connect(newcomer.account);
        const auto is_new = [&](const auto& peer) { return peer->steam_id == newcomer.account; };
        (*std::ranges::find_if(network.peers, is_new))->address = newcomer.address;
        client.shake_hands();
        client.set_loaded();
        EXPECT_TRUE(run_until([&] { return !client.heard.empty(); }));
        EXPECT_EQ(get_answers(client), newcomer.answer);
        std::vector<uint64_t> players;
        for (const mm_network_peer* const player : network.joined_peers)
            if (!player->is_loopback)
                players.push_back(player->steam_id);
        std::ranges::sort(players);
        EXPECT_EQ(players, newcomer.players);
    }
    EXPECT_NE(log.text().find("address 192.0.2.1 holds 6 of the 6 places"), std::string::npos) << log.text();
}

TEST_F(admission, account_cannot_join_twice_while_loading)
{
    for (const uint16_t id : {100, 101})
        queue_message_client_to_server_handshake(network.add_peer(id, 10).incoming, "Twin", "", 0);
    run(1);
    for (const auto& peer : network.peers)
        queue_message_client_to_server_set_loaded(peer->incoming);
    run(1);
    EXPECT_LE(count_joined(), 1u);
}

TEST_F(admission, sender_is_the_connection_not_the_claimed_id)
{
    network.settings.admins.push_back(10);
    bare_client& admin = join(10);
    bare_client& eve = join(11);
    const bare_client& victim = join(12);
    const std::string own = std::to_string(eve.get_id()), other = std::to_string(victim.get_id());
    for (const uint16_t claimed : {uint16_t(0), admin.get_id(), no_peer_id})
    {
        c_request_list& requests = eve.requests(claimed);
        for (const std::string& line : {"?ban " + other, "?kick " + other, "?add_admin " + own, "?add_auth " + own,
                                        std::string("?save"), std::string("it's me")})
            send_record<c_client_to_server_request_send_chat_message>(requests, line);
        send_record<c_client_to_server_request_ban_steam_id>(requests, 12, true);
    }
    run(round_trip);
    EXPECT_EQ(get_chat(victim), "Player 11: it's me\nPlayer 11: it's me\nPlayer 11: it's me\n");
    EXPECT_EQ(count_joined(), 3u);
    EXPECT_TRUE(network.settings.blacklist.empty());
    EXPECT_FALSE(network.settings.is_authorized(11));

    for (const std::string& line : {"?Kick " + other, "?kick x" + other, "?add_admin " + other + " " + other,
                                    "?kick " + std::to_string(admin.get_id()), std::string("?kick 0"),
                                    std::string("?ban -1"), std::string("?ban 99999999999999999999"), std::string("?")})
        send_record<c_client_to_server_request_send_chat_message>(admin.requests(), line);
    run(round_trip);
    EXPECT_EQ(count_joined(), 3u);
    send_record<c_client_to_server_request_send_chat_message>(admin.requests(), "?kick  " + other + " ");
    EXPECT_TRUE(run_until([&] { return victim.is_disconnected; }, 300)) << "even if the client doesn't leave itself";
    EXPECT_TRUE(get_chat(eve).ends_with("me\n[Server]: Kicked Player 12\n"));
}

// The server's own world applies a change one update after the clients.
TEST_F(admission, joiner_receives_changes_made_just_before)
{
    network.settings.admins.push_back(10);
    bare_client& admin = join(10);
    bare_client& newcomer = connect(11);
    newcomer.shake_hands();
    run(round_trip);

    c_creative_menu_settings wanted = get_creative_menu_settings();
    wanted.no_clip = !wanted.no_clip;
    auto change = std::make_unique<c_client_to_server_request_sync_creative_menu_settings>();
    change->settings = wanted;
    admin.requests().push_back(std::move(change));
    send_record<c_client_to_server_request_set_time_of_day>(admin.requests(), 7, 3);
    run(1);
    newcomer.set_loaded();
    run(60);
    EXPECT_EQ(newcomer.get_events<c_server_to_client_event_set_time_of_day>().at(0)->minutes, 7);
    EXPECT_EQ(newcomer.get_events<c_server_to_client_event_sync_creative_menu_settings>().at(0)->settings.no_clip,
              wanted.no_clip);
    EXPECT_EQ(get_creative_menu_settings().no_clip, wanted.no_clip);
}

TEST_F(admission, joiner_receives_no_dormant_objects)
{
    mm_mat4d far_away;
    far_away.columns[3].xyz = {50000, 0, 0};
    server.application.scene->dynamics->spawn_object(far_away, e_dynamic_object_type::item);
    const c_pseudo_object* const nearby =
        server.application.scene->dynamics->spawn_object({}, e_dynamic_object_type::item);
    join(10);
    ASSERT_TRUE(run_until([&] { return nearby->state == e_pseudo_object_state::live; }));
    std::set<uint32_t> told;
    for (const auto* const added : join(11).get_events<c_server_to_client_event_add_object>())
        told.insert(added->object_id);
    EXPECT_TRUE(told.contains(nearby->id));
    EXPECT_FALSE(told.contains(nearby->id - 1));
}

TEST_F(admission, rejected_ticket_disconnects_the_player)
{
    const bare_client& honest = join(10);
    const bare_client& forger = join(11);
    for (const mm_p2p_event& answer :
         {mm_p2p_event{.account = 10, .result = 0}, {.account = 12, .result = 1}, {.account = 11, .result = 8}})
        server.application.host->on_callback_validate_auth_ticket_response(answer);
    run(round_trip);
    EXPECT_TRUE(forger.is_disconnected);
    const auto gone = honest.get_messages<c_network_message_server_to_client_player_disconnected>();
    ASSERT_EQ(gone.size(), 1u);
    EXPECT_EQ(gone[0]->peer_id, forger.get_id());
    EXPECT_EQ(gone[0]->reason, 4u);
    EXPECT_FALSE(honest.is_disconnected);
}

TEST_F(admission, fast_forward_ends_when_the_last_sleeper_leaves)
{
    bare_client& sleeper = join(10);
    send_record<c_client_to_server_request_set_sleep>(sleeper.requests(), true);
    run(round_trip);
    EXPECT_EQ(server.application.scene->clock->rate, 400);
    sleeper.link.post_disconnect();
    run(round_trip);
    EXPECT_EQ(server.application.scene->clock->rate, 1);
}

TEST_F(admission, survives_maximum_length_names_and_messages)
{
    const bare_client& listener = join(10);
    network.find_joined_peer(listener.get_id())->is_admin = true;
    bare_client& loud = connect(11);
    std::string longest("\xFF%s###\x1B\0\"&]]>", 13);
    longest.resize(mm_byte_stream::max_string_length, '<');
    loud.shake_hands().name = longest;
    loud.set_loaded();
    send_record<c_client_to_server_request_send_chat_message>(loud.requests(), longest);
    send_record<c_client_to_server_request_send_chat_message>(loud.requests(), "still readable");
    run(60);
    EXPECT_TRUE(get_chat(listener).ends_with(": still readable\n"));

    c_game_logic& logic = server.application.simulation->game_logic;
    logic.start_save(server.platform.file_system, "");
    ASSERT_TRUE(logic.wait_for_save());
    c_scene loaded;
    loaded.start_session(server.platform.file_system, server.application_data);
    ASSERT_TRUE(loaded.load_scene_file(server.platform.file_system));
    EXPECT_EQ(loaded.dynamics->objects.size(), 2u);
}
