#include "network/account_budget.h"
#include "network/events/session_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "platform/p2p/p2p_peers.h"
#include "platform/p2p/p2p_service.h"
#include "platform/role.h"

#include <gmock/gmock.h>

namespace
{

struct network_session : testing::Test
{
    network_session() { g_is_server = g_is_dedicated_server = true; }
    ~network_session() override { g_is_server = g_is_dedicated_server = false; }

    mm_network_peer& join(uint16_t id)
    {
        mm_network_peer& peer = network.add_peer(id, id + 1000u);
        peer.state = mm_network_peer::joined;
        network.joined_peers.push_back(&peer);
        return peer;
    }

    mm_p2p_service service;
    mm_network_api network{service};
};

std::vector<int> types_of(const c_network_message_list& list)
{
    std::vector<int> types;
    for (const auto& message : list)
        types.push_back(message->type_id);
    return types;
}

std::vector<std::string> chat_of(const c_network_message_list& list)
{
    std::vector<std::string> texts;
    for (const auto& message : list)
        if (message->type_id == network_record_id<c_network_message_server_to_client_update>)
            for (const auto& event : static_cast<c_network_message_server_to_client_update&>(*message).events)
                texts.push_back(static_cast<c_server_to_client_event_chat_message&>(*event).message.c_str());
    return texts;
}

using testing::ElementsAre;

} // namespace

TEST_F(network_session, moves_the_messages_of_the_servers_own_player_in_memory)
{
    network.password = "tide";
    network.start_session(3);
    mm_network_peer& own = *network.find_peer(0);
    ASSERT_THAT(types_of(own.incoming), ElementsAre(1));
    const auto& handshake = static_cast<c_network_message_client_to_server_handshake&>(*own.incoming[0]);
    EXPECT_STREQ(handshake.name.c_str(), "Server");
    EXPECT_STREQ(handshake.password.c_str(), "tide");
    EXPECT_EQ(handshake.content_mask, 3u);

    own.open_update(7, 16);
    own.single_queue.push_back(std::make_unique<c_network_message_server_to_client_set_vehicle_data>());
    queue_fail_handshake(own.list_queue, 1);
    network.flush_server_queues();
    EXPECT_THAT(types_of(network.host_peer->incoming), ElementsAre(8, 6, 12));
    EXPECT_EQ(own.update_message, nullptr);

    queue_message_client_to_server_set_loaded(network.host_peer->list_queue);
    network.flush_client_queues();
    EXPECT_THAT(types_of(own.incoming), ElementsAre(1, 2));
    EXPECT_EQ(network.bytes_sent, 0u);

    network.end_session(3);
    EXPECT_TRUE(network.peers.empty() && !network.host_peer && !network.local_player && !g_is_server);
    network.end_session(3);
}

TEST_F(network_session, announces_a_joined_players_departure)
{
    network.start_session(0);
    join(1);
    join(2);
    join(3);
    network.add_peer(4, 1004).state = mm_network_peer::accepted;
    network.add_peer(5, 1005); // not admitted
    network.find_peer(0)->is_host = true;
    EXPECT_EQ(network.count_players(), 4u);

    network.disconnect_peer(5, e_leave_reason::disconnected);
    network.disconnect_peer(4, e_leave_reason::disconnected);
    network.disconnect_peer(99, e_leave_reason::disconnected);
    EXPECT_TRUE(network.find_peer(1)->list_queue.empty());

    auto* const character = reinterpret_cast<c_pseudo_object*>(&network);
    network.find_peer(1)->character = character;
    network.disconnect_peer(1, e_leave_reason::auth_failed);
    EXPECT_EQ(network.find_peer(1), nullptr);
    EXPECT_EQ(network.peers[1]->peer_id, 3); // the last one took the place
    ASSERT_EQ(network.joined_peers.size(), 2u);
    EXPECT_EQ(network.joined_peers[0]->peer_id, 2);
    EXPECT_TRUE(network.departed_characters == mm_ring_queue<c_pseudo_object*>{character});
    for (const mm_network_peer* peer : network.joined_peers)
    {
        ASSERT_THAT(types_of(peer->list_queue), ElementsAre(11));
        const auto& news = static_cast<c_network_message_server_to_client_player_disconnected&>(*peer->list_queue[0]);
        EXPECT_EQ(news.peer_id, 1);
        EXPECT_EQ(news.reason, 4u);
    }
}

TEST_F(network_session, keeps_what_its_own_player_must_know_until_it_has_joined)
{
    network.start_session(0);
    mm_network_peer& own = *network.find_peer(0);
    mm_network_peer& joined = join(1);
    mm_network_peer& loading = network.add_peer(2, 1002);
    joined.open_update(1, 16);
    network.send_to_all<c_server_to_client_event_chat_message>("first", "");
    EXPECT_THAT(chat_of(joined.list_queue), ElementsAre("first"));
    EXPECT_TRUE(own.list_queue.empty() && loading.list_queue.empty());

    own.open_update(2, 16);
    network.send_to_all<c_server_to_client_event_chat_message>("second", "");
    EXPECT_THAT(chat_of(own.list_queue), ElementsAre("first", "second"));
}

TEST_F(network_session, ignores_a_repeated_connected_event)
{
    mm_network_host_event event = {.type = e_network_host_event::connected, .connection_id = 5, .account = 77};
    network.handle_host_event(event);
    network.handle_host_event(event);
    ASSERT_EQ(network.peers.size(), 1u);
    EXPECT_EQ(network.peers[0]->steam_id, 77u);

    c_network_message_list sent;
    queue_message_client_to_server_set_loaded(sent);
    event.type = e_network_host_event::data;
    serialize_message_list_to_buffer(event.payload, sent);
    for (const uint16_t id : {5, 6}) // 6 is an unknown connection
    {
        event.connection_id = id;
        network.handle_host_event(event);
    }
    EXPECT_THAT(types_of(network.peers[0]->incoming), ElementsAre(2));
    EXPECT_EQ(network.bytes_received, event.payload.size);

    event.type = e_network_host_event::disconnected;
    network.handle_host_event(event);
    EXPECT_TRUE(network.peers_to_remove == mm_ring_queue<uint32_t>{6});
}

TEST_F(network_session, divides_what_is_too_large_for_one_payload)
{
    c_network_message_list list;
    queue_fail_handshake(list, 1);
    auto& update = queue_message_server_to_client_update(list, 9, 16);
    std::vector<std::string> texts;
    for (int i = 0; i < 100; ++i)
    {
        texts.push_back(std::to_string(i));
        send_record<c_server_to_client_event_chat_message>(update.events, texts.back(), "");
    }
    send_record<c_server_to_client_event_chat_message>(update.events, std::string(2000, 'x'), ""); // never fits
    queue_message_client_to_server_set_loaded(list);

    c_network_message_list received;
    uint32_t payloads = 0;
    send_message_list(std::move(list), 300,
                      [&](mm_buffer payload)
                      {
                          EXPECT_LE(payload.size, 300u);
                          mm_byte_stream stream(payload, false);
                          serialize_message_list(received, stream);
                          ++payloads;
                      });
    EXPECT_GT(payloads, 4u);
    EXPECT_EQ(chat_of(received), texts);
    EXPECT_EQ(received[0]->type_id, 6);
    EXPECT_EQ(received.back()->type_id, 2);
    uint32_t elapsed_ms = 0;
    for (const auto& message : received)
        if (message->type_id == 8)
            elapsed_ms += static_cast<c_network_message_server_to_client_update&>(*message).elapsed_ms;
    EXPECT_EQ(elapsed_ms, 16u);
}

// Uses real threads and sockets. The test thread acts as the main thread of both sides.
TEST_F(network_session, carries_messages_from_handshake_to_disconnect)
{
    mm_p2p_service client_service;
    mm_network_api client(client_service);
    client.password = "tide";
    network.reset_host();
    find_free_port([&](uint16_t port) { return service.start_server(loopback_ip, port); });
    ASSERT_TRUE(client_service.start_client(test_key_file(1), "Ada"));
    client.client = client.create_client(service.get_own_id());

    const auto run_until = [&](auto condition)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (!condition() && std::chrono::steady_clock::now() < end)
        {
            service.GameServer_RunCallbacks();
            client_service.RunCallbacks();
            for (std::unique_ptr<mm_network_host_event> event; network.host->poll_event(event);)
                network.handle_host_event(*event);
            network.flush_server_queues();
            g_is_server = false;
            client.update_client(2);
            client.flush_client_queues();
            g_is_server = true;
            std::this_thread::yield();
        }
        return condition();
    };

    ASSERT_TRUE(run_until([&] { return !network.peers.empty() && !network.peers[0]->incoming.empty(); }));
    mm_network_peer& ada = *network.peers[0];
    EXPECT_EQ(ada.steam_id, client_service.get_own_id());
    const auto& handshake = static_cast<c_network_message_client_to_server_handshake&>(*ada.incoming[0]);
    EXPECT_STREQ(handshake.name.c_str(), "Ada");
    EXPECT_STREQ(handshake.password.c_str(), "tide");
    EXPECT_FALSE(handshake.auth_ticket.empty());
    EXPECT_EQ(client.connection_state, e_connection_state::connected);

    ada.open_update(1, 0);
    send_record<c_server_to_client_event_chat_message>(*ada.get_events(), "welcome", "[Server]");
    ASSERT_TRUE(run_until([&] { return !client.host_peer->incoming.empty(); }));
    EXPECT_THAT(chat_of(client.host_peer->incoming), ElementsAre("welcome"));
    EXPECT_EQ(client.connection_state, e_connection_state::running);
    EXPECT_EQ(client.bytes_received, network.bytes_sent);

    network.disconnect_peer(ada.peer_id, e_leave_reason::disconnected);
    ASSERT_TRUE(run_until([&] { return client.connection_state == e_connection_state::failed; }));
    EXPECT_STREQ(client.disconnect_text.c_str(), "Disconnected from server");
}

// The payload is a list of one request message with `count` - 1 requests.
static mm_network_host_event make_data_event(uint16_t id, uint32_t count, uint32_t padding = 0)
{
    c_network_message_list list;
    c_request_list& requests = queue_message_client_to_server_request(list, id).requests;
    while (requests.size() + 1 < count)
        requests.push_back(create_request(network_record_id<c_client_to_server_request_respawn_player>));
    mm_network_host_event event = {.type = e_network_host_event::data, .connection_id = id};
    serialize_message_list_to_buffer(event.payload, list);
    event.payload.resize(event.payload.size + padding);
    return event;
}

TEST_F(network_session, disconnects_a_peer_just_above_each_receive_limit)
{
    const struct
    {
        const char* limit;
        bool is_admitted;
        uint32_t payloads, records, padding; // just within the limit
        uint32_t extra_payloads, extra_records;
    } cases[] = {{"records per payload", true, 1, 8192, 0, 0, 1},
                 {"records per account", true, 8, 4096, 0, 1, 0},
                 {"bytes per account", true, 2, 1, 10 << 20, 1, 0},
                 {"records before admission", false, 8192, 1, 0, 1, 0}};
    uint16_t id = 0;
    for (const auto& test : cases)
    {
        for (const bool exceeds : {false, true})
        {
            mm_network_peer& peer = join(++id);
            peer.state = test.is_admitted ? mm_network_peer::joined : mm_network_peer::connected;
            mm_network_host_event event =
                make_data_event(id, test.records + exceeds * test.extra_records, test.padding);
            for (uint32_t i = 0; i < test.payloads + exceeds * test.extra_payloads; ++i)
                network.handle_host_event(event);
            EXPECT_EQ(network.peers_to_remove.remove_value(id), exceeds) << test.limit;
            EXPECT_EQ(peer.incoming.size(), exceeds ? 0 : test.payloads) << test.limit;
        }
    }
}

TEST_F(network_session, budget_survives_a_reconnect_and_refills_over_time)
{
    ASSERT_TRUE(network.get_budget(network.add_peer(1, 77)).objects.take(network.network_tick, 64));
    network.disconnect_peer(1, e_leave_reason::disconnected);
    c_account_budget& budget = network.get_budget(network.add_peer(2, 77));
    EXPECT_FALSE(budget.objects.take(14));
    EXPECT_TRUE(budget.objects.take(15));
    EXPECT_FALSE(budget.objects.take(15));
}
