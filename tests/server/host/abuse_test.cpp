// The limits on what one account can do to the server and the other players, just below and just above each.
#include "foundation/io/archive.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "scene/events/notification_kind.h"
#include "serialisation/characters/character_visual_data.h"
#include "support/simulated/simulated_session.h"
#include "support/test_addon.h"
#include "support/values.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <set>

namespace
{

class abuse : public testing::Test, public simulated_session
{
protected:
    static size_t count_refusals(const bare_client& client)
    {
        return client.get_messages<c_network_message_server_to_client_fail_handshake>().size();
    }

    uint32_t count_objects(e_dynamic_object_type type) const
    {
        return static_cast<uint32_t>(
            std::ranges::count_if(server.application.scene->dynamics->objects, [&](const auto& object)
                                  { return object->type == type && !object->is_marked_for_removal(); }));
    }
    uint32_t count_bombs() const { return count_objects(e_dynamic_object_type::bomb); }
    std::set<uint32_t> get_bombs() const
    {
        std::set<uint32_t> ids;
        for (const auto& object : server.application.scene->dynamics->objects)
            if (object->type == e_dynamic_object_type::bomb && !object->is_marked_for_removal())
                ids.insert(object->id);
        return ids;
    }

    static void place_bombs(bare_client& client, uint32_t count)
    {
        c_request_list& requests = client.requests();
        for (uint32_t i = 0; i < count; ++i)
            send_record<c_client_to_server_request_place_bomb>(requests, c_component_address{c_pseudo_object::no_id, 1},
                                                               false, -1,
                                                               c_wire_matrix(at(i % 8 * 3.0, 20, i / 8 * 3.0)));
    }
};

} // namespace

TEST_F(abuse, a_payload_with_too_many_records_disconnects)
{
    for (const uint32_t count : {8192, 8193})
    {
        bare_client& client = join(count);
        for (uint32_t i = 0; i < count; ++i)
            client.set_loaded();
        run(30);
        EXPECT_EQ(client.is_disconnected, count > 8192);
    }
}

TEST_F(abuse, a_refused_account_waits_a_second_between_attempts_and_is_dropped)
{
    network.password = "open";
    bare_client* const clients[] = {&connect(10), &connect(10), &connect(10)};
    for (bare_client* client : clients)
        client->shake_hands("guess");
    const auto count_all = [&]
    { return count_refusals(*clients[0]) + count_refusals(*clients[1]) + count_refusals(*clients[2]); };
    run(60);
    EXPECT_EQ(count_all(), 1u);
    run(10);
    EXPECT_EQ(count_all(), 2u);
    run(70);
    EXPECT_EQ(count_all(), 3u);
    EXPECT_FALSE(clients[0]->is_disconnected);
    run(20);
    EXPECT_TRUE(clients[0]->is_disconnected);
}

TEST_F(abuse, an_account_that_keeps_rejoining_has_to_wait)
{
    const auto rejoin = [&]
    {
        bare_client& client = connect(10);
        client.shake_hands();
        run(5);
        const bool is_admitted = !client.get_messages<c_network_message_server_to_client_handshake>().empty();
        if (is_admitted)
            client.link.post_disconnect();
        run(5);
        return is_admitted;
    };
    network.network_tick = 625; // the start of the ten seconds in which one more may join
    for (int i = 0; i < 16; ++i)
        EXPECT_TRUE(rejoin()) << i;
    EXPECT_FALSE(rejoin());
    const bare_client& waiting = *bare_clients.back();
    EXPECT_FALSE(join(11).is_disconnected);

    EXPECT_TRUE(
        run_until([&] { return !waiting.get_messages<c_network_message_server_to_client_handshake>().empty(); }));
}

// New accounts cost nothing. Here, all have the same address.
TEST_F(abuse, an_address_whose_accounts_keep_joining_or_guess_the_password_has_to_wait)
{
    constexpr uint64_t known = 10, administrator = 11, guesser = 100, right_guesser = 200, visitor = 300;
    constexpr uint32_t limit = 64;
    network.settings.admins.push_back(administrator);
    const auto count_answers = [&](uint64_t account, const char* password)
    {
        bare_client& client = connect(account);
        client.shake_hands(password);
        run(5);
        const size_t answers = client.heard.size();
        client.link.post_disconnect();
        run(5);
        return answers;
    };
    bare_client& resident = join(known);
    // The server keeps characters older than five minutes.
    network.find_peer(resident.get_id())->character->time_alive = 22500;
    resident.link.post_disconnect();
    run(5);
    network.password = "open";
    const uint32_t start = network.network_tick;
    uint32_t guesses = 0;
    while (guesses < 2 * limit && count_answers(guesser + guesses, "guess") == 1)
        ++guesses;
    EXPECT_NEAR(guesses, limit + (network.network_tick - start) / 625, 1);
    EXPECT_EQ(count_answers(right_guesser, "open"), 0u) << "An answer would show that the guess is right.";
    EXPECT_EQ(count_answers(known, "open"), 1u);
    EXPECT_EQ(count_answers(administrator, "open"), 1u);

    network.password = "";
    const uint32_t joins_start = network.network_tick;
    uint32_t joins = 0;
    while (joins < 2 * limit && count_answers(visitor + joins, "") == 1)
        ++joins;
    EXPECT_LE(joins, limit + (network.network_tick - joins_start) / 625 + 1);
    EXPECT_GE(joins, 32u + 16u);
    EXPECT_EQ(count_answers(administrator, ""), 1u);
    bare_client& waiting = connect(right_guesser);
    waiting.shake_hands();
    EXPECT_TRUE(run_until([&] { return !waiting.heard.empty(); }, 2 * 625));
}

TEST_F(abuse, a_peer_that_never_loads_can_be_kicked_or_banned_and_times_out)
{
    network.settings.admins.push_back(10);
    bare_client& admin = join(10);
    bare_client* const silent[] = {&connect(11), &connect(12), &connect(13)};
    for (bare_client* client : silent)
        client->shake_hands();
    run(5);
    const mm_string silent_name = network.find_peer(silent[1]->get_id())->name;
    EXPECT_FALSE(silent_name.empty());
    send_record<c_client_to_server_request_send_chat_message>(admin.requests(),
                                                              "?kick " + std::to_string(silent[0]->get_id()));
    send_record<c_client_to_server_request_send_chat_message>(admin.requests(),
                                                              "?ban " + std::to_string(silent[1]->get_id()));
    run(5);
    EXPECT_FALSE(network.find_peer(silent[0]->get_id()) || network.find_peer(silent[1]->get_id()));
    ASSERT_EQ(network.settings.blacklist.size(), 1u);
    EXPECT_EQ(network.settings.blacklist[0].id, 12u);
    EXPECT_EQ(network.settings.blacklist[0].name, silent_name);

    network.network_tick += 7480;
    run(5);
    EXPECT_TRUE(silent[0]->is_disconnected && silent[1]->is_disconnected) << "after the time to read why";
    EXPECT_FALSE(silent[2]->is_disconnected);
    run(15);
    EXPECT_TRUE(silent[2]->is_disconnected);
    EXPECT_FALSE(admin.is_disconnected);
}

TEST_F(abuse, names_lose_control_characters_and_are_cut_to_64_bytes)
{
    const std::pair<std::string, std::string> cases[] = {{std::string(64, 'a'), std::string(64, 'a')},
                                                         {std::string(8000, 'b'), std::string(64, 'b')},
                                                         {std::string(63, 'c') + "\xC3\xA9", std::string(63, 'c')},
                                                         {"a\x1B[2J\n\x7F\xC2\n\x9B\xC3\xA9", "a[2J\xC3\xA9"}};
    for (uint64_t account = 10; const auto& [sent, stored] : cases)
    {
        bare_client& client = connect(account++);
        client.shake_hands().name = sent;
        run(5);
        EXPECT_EQ(network.find_peer(client.get_id())->name, stored);
    }
}

TEST_F(abuse, player_waits_after_a_chat_command_that_took_the_addons_long)
{
    network.settings.admins.push_back(12);
    test_addon addon(*server.application.scene->scripts,
                     "function onCustomCommand(message, peer) hear('onCustomCommand', peer) "
                     "if message == '?slow' then for i = 1, 3e7 do end end end");
    bare_client &ada = join(10), &bob = join(11), &admin = join(12);
    const auto type = [&](bare_client& player, const char* command)
    {
        for (int i = 0; i < 5; ++i)
            send_record<c_client_to_server_request_send_chat_message>(player.requests(), mm_string(command));
        run(10);
        return addon.take_calls("onCustomCommand").size();
    };
    EXPECT_EQ(type(ada, "?fast"), 5u);
    EXPECT_EQ(type(ada, "?slow"), 1u);
    EXPECT_EQ(type(ada, "?fast"), 0u);
    EXPECT_EQ(type(bob, "?fast"), 5u);
    EXPECT_EQ(type(admin, "?slow"), 5u);
    run(700);
    EXPECT_EQ(type(ada, "?fast"), 5u);
}

// Clients also leave out that they leave.
TEST_F(abuse, only_a_few_visitors_of_one_address_are_announced_in_a_minute)
{
    constexpr uint64_t administrator = 30;
    network.settings.admins.push_back(administrator);
    network.network_tick = 3750; // the start of a minute
    const simulated_machine& client = start_client(10);
    ASSERT_TRUE(run_until([&] { return network.find_joined_account(10) != nullptr; }));
    const bare_client& listener = join(11);
    std::vector<uint64_t> announced;
    for (const uint64_t account : {uint64_t{12}, uint64_t{13}, uint64_t{14}, uint64_t{15}, administrator})
    {
        const uint16_t id = join(account).get_id();
        ASSERT_TRUE(run_until([&] { return client.network->find_player(id) != nullptr; }, 100));
        if (client.network->find_player(id)->is_announced)
            announced.push_back(account);
    }
    EXPECT_EQ(announced, (std::vector<uint64_t>{12, 13, administrator}));
    const auto notes = listener.get_events<c_server_to_client_event_add_hud_notification>();
    EXPECT_EQ(
        std::ranges::count(notes, notification_player_joined, &c_server_to_client_event_add_hud_notification::kind), 3);
}

TEST_F(abuse, chat_and_voice_are_limited_per_account)
{
    const bare_client& listener = join(10);
    mm_buffer voice;
    voice.resize(1024 - 40);
    for (const uint32_t extra : {0, 5})
    {
        bare_client& speaker = join(11 + extra);
        const size_t lines = listener.get_events<c_server_to_client_event_chat_message>().size();
        const size_t samples = listener.get_events<c_server_to_client_event_voice_message>().size();
        c_request_list& requests = speaker.requests();
        for (uint32_t i = 0; i < 32 + extra; ++i)
            send_record<c_client_to_server_request_send_chat_message>(requests, std::string(1024 - 100, 'x'));
        for (uint32_t i = 0; i < 64 + extra; ++i)
            send_record<c_client_to_server_request_send_voice_message>(requests, voice, 0);
        run(60);
        EXPECT_EQ(listener.get_events<c_server_to_client_event_chat_message>().size() - lines, 32u);
        EXPECT_EQ(listener.get_events<c_server_to_client_event_voice_message>().size() - samples, 64u);
        network.network_tick += 2048; // until their address may write as much again
    }
}

TEST_F(abuse, accounts_of_one_address_share_what_they_may_write_beyond_honest_use)
{
    const bare_client& listener = join(10);
    const auto count_lines = [&](uint64_t account, uint32_t sent, uint32_t length)
    {
        bare_client& speaker = join(account);
        const size_t lines = listener.get_events<c_server_to_client_event_chat_message>().size();
        for (uint32_t i = 0; i < sent; ++i)
            send_record<c_client_to_server_request_send_chat_message>(speaker.requests(), std::string(length, 'x'));
        run(10);
        return listener.get_events<c_server_to_client_event_chat_message>().size() - lines;
    };
    EXPECT_EQ(count_lines(11, 40, 1024 - 100), 32u);
    EXPECT_LE(count_lines(12, 40, 1024 - 100), 4u);
    EXPECT_EQ(count_lines(13, 8, 20), 8u);
}

TEST_F(abuse, accounts_of_one_address_share_the_loudest_voices)
{
    const bare_client& listener = join(10);
    mm_buffer voice;
    voice.resize(1024 - 40);
    const auto count_samples = [&](uint64_t account)
    {
        bare_client& speaker = join(account);
        const size_t before = listener.get_events<c_server_to_client_event_voice_message>().size();
        c_request_list& requests = speaker.requests();
        for (uint32_t i = 0; i < 60; ++i)
            send_record<c_client_to_server_request_send_voice_message>(requests, voice, 0);
        run(60);
        return listener.get_events<c_server_to_client_event_voice_message>().size() - before;
    };
    EXPECT_EQ(count_samples(11), 60u);
    count_samples(12);
    EXPECT_GE(count_samples(13), 8u) << "four seconds of an ordinary one";
    EXPECT_LT(count_samples(14), 45u);
}

// Each byte would be sent once to every player.
TEST_F(abuse, unused_bytes_of_requests_reach_no_other_player)
{
    const bare_client& witness = join(10);
    bare_client& sender = join(11);
    c_character_visual_data look;
    look.color_mesh_hair = {1, 2, 3, 255};
    const mm_buffer honest = write_binary([&](mm_archive& archive) { look.serialize(archive); });
    mm_buffer longer = honest;
    longer.resize(honest.size + 1);
    mm_buffer shorter = honest;
    shorter.resize(honest.size - 1);
    for (const mm_buffer& data : {longer, honest, shorter})
        send_record<c_client_to_server_request_leave_wardrobe>(sender.requests(), data);
    for (const uint32_t length : {1000, 9})
        send_record<c_client_to_server_request_play_equipment_sfx>(sender.requests(), 1, std::string(length, 'x'), true,
                                                                   1.0f, 1.0f);
    run(10);
    const auto looks = witness.get_events<c_server_to_client_event_leave_wardrobe>();
    ASSERT_EQ(looks.size(), 1u);
    EXPECT_EQ(looks[0]->outfit_data, honest);
    const auto sounds = witness.get_events<c_server_to_client_event_play_equipment_sfx>();
    ASSERT_EQ(sounds.size(), 1u);
    EXPECT_EQ(sounds[0]->sound_name.length(), 9u);
}

TEST_F(abuse, respawning_drops_no_more_than_the_object_budget)
{
    server.settings.mode.respawning = true;
    bare_client& client = join(10);
    c_pseudo_object& character = *network.find_peer(client.get_id())->character;
    character.pseudo_incapacitated_ticks = 1000;
    c_request_list& requests = client.requests();
    for (int round = 0; round < 100; ++round)
    {
        for (int32_t slot = 1; slot <= 8; ++slot)
            send_record<c_client_to_server_request_sync_item_slot>(
                requests, slot, c_item_data{.item = c_item_data::inventory_equipment_strobe_light});
        send_record<c_client_to_server_request_respawn_player>(requests);
    }
    ASSERT_TRUE(run_until([&] { return count_objects(e_dynamic_object_type::item) > 0; }, 100));
    EXPECT_EQ(count_objects(e_dynamic_object_type::item), 64u);
}

// Each of them searches for a free place to stand. Thousands at once stopped the world for seconds.
TEST_F(abuse, respawning_and_fast_travel_are_limited)
{
    constexpr size_t max_at_once = 16;
    server.settings.mode.respawning = server.settings.difficulty.fast_travel = true;
    bare_client& traveller = join(10);
    bare_client& respawning = join(11);
    const auto count_travels = [&] { return traveller.get_events<c_server_to_client_event_fast_travel>().size(); };
    const auto flood = [&](uint32_t count)
    {
        for (uint32_t i = 0; i < count; ++i)
        {
            send_record<c_client_to_server_request_fast_travel>(traveller.requests(), mm_vec3d{0, 10, 0}, false);
            send_record<c_client_to_server_request_respawn_player>(respawning.requests());
        }
        run(5);
    };
    flood(1000);
    EXPECT_EQ(count_travels(), max_at_once);
    EXPECT_EQ(respawning.get_events<c_server_to_client_event_respawn_character>().size(), max_at_once);
    run(10);
    flood(1);
    EXPECT_EQ(count_travels(), max_at_once + 1);
}

// Whoever sits can get up, which searches for a free place on the server and on each client.
TEST_F(abuse, sitting_down_is_limited)
{
    constexpr size_t max_at_once = 128, max_per_tick = 3;
    bare_client& client = join(10);
    const uint32_t character_id = network.find_peer(client.get_id())->character->id;
    for (int i = 0; i < 1000; ++i)
        send_record<c_client_to_server_request_attach_character_to_seat>(client.requests(), character_id,
                                                                         c_component_address());
    run(5);
    const size_t count = client.get_events<c_server_to_client_event_attach_character_to_seat>().size();
    EXPECT_GE(count, max_at_once);
    EXPECT_LE(count, max_at_once + 5 * max_per_tick);
}

TEST_F(abuse, tying_ropes_is_limited_like_creating_objects)
{
    bare_client& client = join(10);
    c_request_list& requests = client.requests();
    for (const bool ties : {true, false})
        for (int i = 0; i < 80; ++i)
            send_record<c_client_to_server_request_use_rope_hook>(requests, c_component_address(), 1, c_item_data(),
                                                                  ties);
    run(30);
    const auto events = client.get_events<c_server_to_client_event_use_rope_hook>();
    EXPECT_EQ(std::ranges::count(events, true, [](const auto* event) { return event->attach; }), 64);
    EXPECT_EQ(events.size(), 64u + 80u);
}

TEST_F(abuse, rejoining_does_not_refill_the_object_budget_and_loose_objects_are_capped)
{
    get_content_pack_flags().weapons_content_enabled = true;
    bare_client& first = join(10);
    place_bombs(first, 64);
    run(3);
    EXPECT_EQ(count_bombs(), 64u);
    first.link.post_disconnect();
    run(3);
    bare_client& second = join(10);
    const uint32_t before = count_bombs();
    place_bombs(second, 64);
    run(3);
    EXPECT_LT(count_bombs(), before + 8);

    for (int round = 0; round < 3; ++round)
    {
        network.network_tick += 64 * 15;
        place_bombs(second, 64);
        run(3);
    }
    EXPECT_EQ(count_bombs(), 128u);
}

TEST_F(abuse, visitors_who_drop_things_and_leave_do_not_fill_the_world)
{
    get_content_pack_flags().weapons_content_enabled = true;
    place_bombs(join(10), 20);
    run(3);
    const std::set<uint32_t> own = get_bombs();
    EXPECT_EQ(own.size(), 20u);
    for (uint64_t visitor = 11; visitor < 35; ++visitor)
    {
        bare_client& client = join(visitor);
        place_bombs(client, 64);
        run(3);
        client.link.post_disconnect();
        run(3);
    }
    const std::set<uint32_t> left = get_bombs();
    EXPECT_LE(left.size(), 1024u + 64u);
    EXPECT_TRUE(std::ranges::includes(left, own));
}

TEST_F(abuse, full_world_loses_the_objects_of_the_address_that_dropped_most)
{
    get_content_pack_flags().weapons_content_enabled = true;
    const auto drop = [&](bare_client& client, uint32_t count, const char* address)
    {
        const std::set<uint32_t> before = get_bombs();
        place_bombs(client, count);
        run(3);
        std::set<uint32_t> added;
        std::ranges::set_difference(get_bombs(), before, std::inserter(added, added.end()));
        for (const uint32_t id : added)
            server.application.scene->dynamics->find_object(id)->creator_address = address;
        network.network_tick += 64 * 15;
        return added;
    };
    bare_client& honest = join(10);
    std::set<uint32_t> own = drop(honest, 60, "192.0.2.1");
    own.merge(drop(honest, 30, "192.0.2.1"));
    const std::set<uint32_t> neighbors = drop(join(11), 20, "192.0.2.2");
    for (uint64_t account = 12; account < 32; ++account)
        drop(join(account), 64, "192.0.2.2");
    own.merge(drop(honest, 10, "192.0.2.1"));
    EXPECT_EQ(own.size(), 100u);
    honest.link.post_disconnect();
    run(3);
    EXPECT_TRUE(std::ranges::includes(get_bombs(), own)) << "more than any other account has";
    EXPECT_TRUE(std::ranges::includes(get_bombs(), neighbors)) << "the others of their address have more";
    EXPECT_LE(get_bombs().size(), 1024u);
}

TEST_F(abuse, a_player_who_leaves_and_returns_within_one_update_is_admitted)
{
    for (const bool sends_message : {false, true})
    {
        bare_client& returning = connect(10 + sends_message); // earlier in the peer list than the old connection
        bare_client& leaving = join(10 + sends_message);
        if (sends_message)
            leaving.said.push_back(std::make_unique<c_network_message_client_to_server_disconnect>());
        else
            leaving.link.post_disconnect();
        returning.shake_hands();
        returning.set_loaded();
        ASSERT_TRUE(run_until([&] { return !returning.heard.empty(); }, 100));
        EXPECT_EQ(count_refusals(returning), 0u);
        EXPECT_TRUE(network.find_joined_peer(returning.get_id()));
    }
}
