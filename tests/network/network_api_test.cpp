#include "network/network_api.h"

#include "network/events/session_events.h"
#include "network/messages/messages.h"
#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "platform/p2p/p2p_peers.h"
#include "platform/p2p/p2p_service.h"
#include "support/simulated/simulated_network.h"

// Uses real threads and sockets. The test thread acts as the main thread of both sides.
TEST(network_api, carries_payloads_and_closes_unreferenced_hosts)
{
    mm_p2p_service server_service;
    mm_p2p_service client_service;
    mm_network_api server(server_service);
    mm_network_api client(client_service);
    mm_shared_ptr<mm_network_object_host> host = server.create_host();
    find_free_port([&](uint16_t port) { return server_service.start_server(loopback_ip, port); });
    ASSERT_TRUE(client_service.start_client(test_key_file(1), "Ada"));
    const mm_shared_ptr<mm_network_object_client> link = client.create_client(server_service.get_own_id());

    constexpr uint32_t payload_count = 20;
    const auto payload = [](uint32_t i) { return make_payload(1 + i * 5000, i); };
    bool is_admitted = false;
    uint32_t sent_back = 0;
    uint32_t received = 0;
    std::optional<e_disconnect_reason> reason;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!reason && std::chrono::steady_clock::now() < end)
    {
        server_service.GameServer_RunCallbacks();
        client_service.RunCallbacks();
        server.close_unreferenced_connections();
        client.close_unreferenced_connections();

        std::unique_ptr<mm_network_host_event> host_event;
        while (host && host->poll_event(host_event))
        {
            EXPECT_EQ(host_event->connection_id, 1);
            EXPECT_NE(host_event->type, e_network_host_event::disconnected);
            if (host_event->type == e_network_host_event::connected)
            {
                host->post_admit(1);
                is_admitted = true;
            }
            if (host_event->type != e_network_host_event::data)
                continue;
            ++sent_back;
            host->post_send(1, std::move(host_event->payload), 0);
        }
        std::unique_ptr<mm_network_client_event> event;
        while (is_admitted && link->poll_event(event))
        {
            if (event->type == e_network_client_event::connected)
            {
                for (uint32_t i = 0; i < payload_count; ++i)
                    link->post_send(payload(i), 1);
            }
            else if (event->type == e_network_client_event::data)
                EXPECT_EQ(event->payload, payload(received++));
            else
                reason = event->reason;
        }
        if (received == payload_count)
            host.release();
        std::this_thread::yield();
    }
    EXPECT_EQ(sent_back, payload_count);
    EXPECT_EQ(received, payload_count);
    EXPECT_EQ(reason, e_disconnect_reason::by_server);
}

// The server also sends events while it handles the transport's events, when no update is open.
TEST(network_api, events_between_updates_go_out_with_the_next_one)
{
    mm_p2p_service service;
    mm_network_api network(service);
    const auto add_peer = [&](uint16_t id, int32_t state) -> mm_network_peer&
    {
        mm_network_peer& peer = network.add_peer(id, id);
        peer.state = state;
        return peer;
    };
    mm_network_peer& ada = add_peer(1, mm_network_peer::joined);
    mm_network_peer& bob = add_peer(2, mm_network_peer::joined);
    mm_network_peer& loading = add_peer(3, mm_network_peer::accepted);
    ada.send<c_server_to_client_event_set_sleep>(true);
    network.send_to_remote_peers<c_server_to_client_event_set_sleep>(false);
    network.send_to_others<c_server_to_client_event_set_sleep>(ada, true);
    for (mm_network_peer* const peer : {&ada, &bob, &loading})
        peer->open_update(1, 16);
    ada.send<c_server_to_client_event_set_sleep>(true);

    const auto get_values = [](const mm_network_peer& peer)
    {
        std::vector<bool> values;
        for (const std::unique_ptr<c_server_to_client_event>& event : peer.update_message->events)
            values.push_back(static_cast<const c_server_to_client_event_set_sleep&>(*event).all_sleeping);
        return values;
    };
    EXPECT_EQ(get_values(ada), (std::vector<bool>{true, false, true}));
    EXPECT_EQ(get_values(bob), (std::vector<bool>{false, true}));
    EXPECT_TRUE(get_values(loading).empty()) << "joining sends the whole world";
}
