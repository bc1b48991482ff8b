#include "platform/p2p/p2p_peers.h"
#include "support/run_until.h"

#include <deque>
#include <fstream>
#include <map>
#include <random>
#include <thread>

#include <sys/stat.h>

namespace
{

// Sends a packet and waits until the session that it needs has come about.
void meet(uint64_t& time, test_server& server, test_client& client)
{
    ASSERT_TRUE(client.service.SendP2PPacket(server.id, byte_list{1}, 0));
    pass(time, 1000, {&server, &client});
    ASSERT_EQ(read_all(server.service, 0), (std::vector<received_packet>{{client.id, {1}}}));
}

} // namespace

TEST(p2p_service, accepts_only_the_ticket_that_an_account_made_for_this_session)
{
    uint64_t time = 1000;
    test_server server(time);
    test_server other_server(time);
    test_client client(time, 1);
    test_client other_client(time, 2);
    meet(time, server, client);
    const byte_list earlier = from_hexadecimal(client.service.GetAuthSessionTicket(server.id));
    EXPECT_TRUE(client.service.CloseP2PSessionWithUser(server.id));
    EXPECT_EQ(client.service.GetAuthSessionTicket(server.id), "");
    meet(time, server, client);
    meet(time, server, other_client);
    meet(time, other_server, client);

    const byte_list good = from_hexadecimal(client.service.GetAuthSessionTicket(server.id));
    ASSERT_EQ(good.size(), 104);
    byte_list changed = good;
    changed.back() ^= 1;
    byte_list longer = good;
    longer.push_back(0);
    const struct
    {
        const char* what;
        byte_list ticket;
        uint64_t account;
    } refused[] = {
        {"made for an earlier session", earlier, client.id},
        {"made for another server", from_hexadecimal(client.service.GetAuthSessionTicket(other_server.id)), client.id},
        {"another account's", from_hexadecimal(other_client.service.GetAuthSessionTicket(server.id)), client.id},
        {"used by another account", good, other_client.id},
        {"used by an account that isn't there", good, client.id + 1},
        {"changed", changed, client.id},
        {"longer", longer, client.id},
        {"cut", {good.begin(), good.begin() + 40}, client.id},
        {"empty", {}, client.id},
    };
    for (const auto& [what, ticket, account] : refused)
    {
        EXPECT_NE(server.service.BeginAuthSession(ticket, account), 0) << what;
    }
    pass(time, 10, {&server});
    EXPECT_EQ(server.owner.count(e_p2p_event::auth_ticket_response), 0);

    EXPECT_EQ(server.service.BeginAuthSession(good, client.id), 0);
    pass(time, 10, {&server});
    ASSERT_EQ(server.owner.count(e_p2p_event::auth_ticket_response), 1);
    EXPECT_EQ(server.owner.events.back().account, client.id);
    EXPECT_EQ(server.owner.events.back().result, 0);
}

TEST(p2p_service, flushes_buffered_datagrams_before_waiting)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client client(time, 1);
    meet(time, server, client);
    const byte_list longest(mm_p2p_service::max_packet_size, 7);
    EXPECT_TRUE(server.service.SendP2PPacket(client.id, longest, 0));
    server.service.wait_for_packets(0);
    client.service.wait_for_packets(10000); // returns at once
    EXPECT_EQ(read_all(client.service, 0), (std::vector<received_packet>{{server.id, longest}}));
}

class recorded_session : public testing::TestWithParam<bool>
{
};

TEST_P(recorded_session, delivers_nothing_when_it_is_replayed)
{
    struct recorder final : test_relay
    {
        using test_relay::test_relay;
        void to_server(std::span<const uint8_t> datagram) override
        {
            recorded.emplace_back(datagram.begin(), datagram.end());
            test_relay::to_server(datagram);
        }
        std::vector<byte_list> recorded;
    };

    uint64_t time = 1000;
    test_server server(time, GetParam() ? lose_every_third() : nullptr);
    recorder relay(server);
    test_client client(time, 1, GetParam() ? lose_every_third() : nullptr);
    for (int i = 0; i < 100; ++i)
    {
        ASSERT_TRUE(client.service.SendP2PPacket(relay.id, byte_list{7}, 3));
        pass(time, 50, {&client, &relay, &server});
    }
    EXPECT_GE(read_all(server.service, 3).size(), 60);
    const size_t requests = server.owner.count(e_p2p_event::session_request);

    const auto replay = [&]
    {
        for (const byte_list& datagram : relay.recorded)
        {
            relay.server_side.send(relay.server_address, datagram);
            pass(time, 10, {&server});
        }
        return read_all(server.service, 3).size();
    };
    EXPECT_EQ(replay(), 0) << "into the living session";
    EXPECT_TRUE(server.service.CloseP2PSessionWithUser(client.id));
    EXPECT_EQ(replay(), 0) << "after its end";
    EXPECT_EQ(server.owner.count(e_p2p_event::session_request), requests);
    EXPECT_FALSE(server.service.AcceptP2PSessionWithUser(client.id)) << "no session may have come about";
}

INSTANTIATE_TEST_SUITE_P(, recorded_session, testing::Bool(),
                         [](const auto& test)
                         { return test.param ? "with_every_third_datagram_lost" : "on_a_good_line"; });

TEST(p2p_service, delivers_nothing_twice_or_changed_over_a_bad_line)
{
    // Loses, doubles, delays, reorders and damages datagrams in both directions.
    struct bad_line final : test_relay
    {
        using test_relay::test_relay;
        void to_server(std::span<const uint8_t> datagram) override { put(true, datagram); }
        void to_client(std::span<const uint8_t> datagram) override { put(false, datagram); }
        void put(bool is_to_server, std::span<const uint8_t> datagram)
        {
            const uint32_t copies = std::array{0, 1, 1, 1, 2}[random() % 5];
            for (uint32_t i = 0; i < copies; ++i)
            {
                byte_list data(datagram.begin(), datagram.end());
                if (random() % 10 == 0)
                {
                    data[random() % data.size()] ^= 1 << random() % 8;
                }
                waiting.push_back({is_to_server, std::move(data)});
            }
        }
        void turn() override
        {
            test_relay::turn();
            while (waiting.size() > 20)
            {
                const auto chosen = waiting.begin() + random() % waiting.size();
                chosen->first ? test_relay::to_server(chosen->second) : test_relay::to_client(chosen->second);
                waiting.erase(chosen);
            }
        }
        std::mt19937 random{12345};
        std::vector<std::pair<bool, byte_list>> waiting;
    };

    uint64_t time = 1000;
    test_server server(time);
    bad_line line(server);
    test_client client(time, 1);
    const auto make_packet = [](uint32_t number)
    {
        byte_list data(4 + number % 1197, static_cast<uint8_t>(number));
        std::memcpy(data.data(), &number, 4);
        return data;
    };

    constexpr uint32_t sent = 3000;
    std::vector<received_packet> at_server;
    std::vector<received_packet> at_client;
    for (uint32_t i = 0; i < sent; ++i)
    {
        client.service.SendP2PPacket(line.id, make_packet(i), 2);
        server.service.SendP2PPacket(client.id, make_packet(i), 2);
        pass(time, 10, {&client, &line, &server});
        std::ranges::move(read_all(server.service, 2), std::back_inserter(at_server));
        std::ranges::move(read_all(client.service, 2), std::back_inserter(at_client));
    }
    const struct
    {
        const char* where;
        const std::vector<received_packet>& packets;
        uint64_t sender;
    } sides[] = {{"server", at_server, client.id}, {"client", at_client, line.id}};
    for (const auto& [where, packets, sender] : sides)
    {
        std::vector<bool> is_received(sent);
        for (const received_packet& packet : packets)
        {
            uint32_t number = 0;
            std::memcpy(&number, packet.data.data(), 4);
            ASSERT_LT(number, sent) << where;
            EXPECT_EQ(packet, (received_packet{sender, make_packet(number)})) << where;
            EXPECT_FALSE(is_received[number]) << where << " got packet " << number << " twice";
            is_received[number] = true;
        }
        EXPECT_GE(packets.size(), sent / 3) << where; // the line keeps 20 datagrams, so the set-up takes seconds
    }
}

TEST(p2p_service, keeps_the_first_packets_until_the_session_is_accepted)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client client(time, 1);
    server.owner.accepts = false;
    for (uint8_t i = 0; i < 64; ++i)
    {
        EXPECT_TRUE(client.service.SendP2PPacket(server.id, byte_list{i}, 4));
    }
    EXPECT_FALSE(client.service.SendP2PPacket(server.id, byte_list{64}, 4)) << "no more wait for a session";
    pass(time, 9000, {&server, &client});
    EXPECT_TRUE(read_all(server.service, 4).empty());
    EXPECT_EQ(server.owner.count(e_p2p_event::session_request), 1);

    EXPECT_TRUE(server.service.AcceptP2PSessionWithUser(client.id));
    const std::vector<received_packet> packets = read_all(server.service, 4);
    ASSERT_EQ(packets.size(), 64);
    for (uint8_t i = 0; i < 64; ++i)
    {
        EXPECT_EQ(packets[i], (received_packet{client.id, {i}}));
    }
}

TEST(p2p_service, forgets_a_session_that_is_not_accepted_in_ten_seconds)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client client(time, 1);
    server.owner.accepts = false;
    EXPECT_TRUE(client.service.SendP2PPacket(server.id, byte_list{1}, 4));
    pass(time, 10100, {&server, &client});
    EXPECT_FALSE(server.service.AcceptP2PSessionWithUser(client.id));
}

TEST(p2p_service, reports_after_ten_seconds_that_nobody_answers)
{
    uint64_t time = 1000;
    test_client client(time, 1);
    mm_udp_socket silent;
    const uint16_t port = find_free_port([&](uint16_t tried) { return silent.open({loopback_ip, tried}); });
    const uint64_t nobody = make_server_id({loopback_ip, port});
    EXPECT_TRUE(client.service.SendP2PPacket(nobody, byte_list{1}, 0));
    pass(time, 9900, {&client});
    EXPECT_EQ(client.owner.count(e_p2p_event::session_connect_fail), 0);
    pass(time, 200, {&client});
    ASSERT_EQ(client.owner.count(e_p2p_event::session_connect_fail), 1);
    EXPECT_EQ(client.owner.events.back().account, nobody);
    EXPECT_FALSE(client.service.CloseP2PSessionWithUser(nobody)) << "it must be forgotten";
}

TEST(p2p_service, refuses_packets_that_cannot_go_out)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client client(time, 1);
    meet(time, server, client);
    EXPECT_FALSE(client.service.SendP2PPacket(server.id, {}, 0));
    EXPECT_FALSE(client.service.SendP2PPacket(server.id, byte_list(1201), 0));
    EXPECT_FALSE(client.service.SendP2PPacket(client.id, byte_list{1}, 0)) << "players can't be dialled";
    EXPECT_FALSE(server.service.SendP2PPacket(client.id + 1, byte_list{1}, 0)) << "a server dials nobody";
    EXPECT_TRUE(server.service.SendP2PPacket(client.id, byte_list(1200), 0));
}

TEST(p2p_service, drops_the_oldest_packets_of_a_channel_that_nobody_reads)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client client(time, 1);
    meet(time, server, client);
    for (uint16_t i = 0; i < 4100; ++i)
    {
        client.service.SendP2PPacket(server.id, byte_list{uint8_t(i), uint8_t(i >> 8)}, 7);
        server.turn();
    }
    client.service.SendP2PPacket(server.id, byte_list{1}, 8);
    EXPECT_EQ(read_all(server.service, 8).size(), 1);
    const std::vector<received_packet> packets = read_all(server.service, 7);
    ASSERT_EQ(packets.size(), 4095);
    EXPECT_EQ(packets.front().data, (byte_list{5, 0}));
    EXPECT_EQ(packets.back().data, (byte_list{4099 & 0xFF, 4099 >> 8}));
}

TEST(p2p_service, sets_up_a_new_session_after_the_other_side_closed)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client client(time, 1);
    meet(time, server, client);
    EXPECT_TRUE(server.service.SendP2PPacket(client.id, byte_list{9}, 1));
    EXPECT_TRUE(server.service.CloseP2PSessionWithUser(client.id));
    EXPECT_FALSE(server.service.SendP2PPacket(client.id, byte_list{9}, 1));
    EXPECT_EQ(read_all(client.service, 1).size(), 1) << "what came before the close can still be read";
    meet(time, server, client);
    EXPECT_EQ(server.owner.count(e_p2p_event::session_request), 2);
}

TEST(p2p_service, sets_up_a_new_session_when_the_server_forgot_it_silently)
{
    uint64_t time = 1000;
    bool is_line_cut = false;
    test_server server(time, [&, lose = lose_every_third()](std::span<const uint8_t> datagram) mutable
                       { return is_line_cut || lose(datagram); });
    test_client client(time, 1);
    meet(time, server, client);
    for (uint32_t lost = 0; lost < 5; ++lost)
    {
        pass(time, 5000, {&server, &client});
        meet(time, server, client);
        EXPECT_EQ(client.service.count_lost_sessions(server.id), lost) << "silence alone loses no session";
        is_line_cut = true; // the client doesn't receive the close
        EXPECT_TRUE(server.service.CloseP2PSessionWithUser(client.id));
        is_line_cut = false;
        pass(time, 5000, {&server, &client});
        meet(time, server, client);
        EXPECT_EQ(client.service.count_lost_sessions(server.id), lost + 1);
    }
}

// They don't know the server's answer that their session is lost.
TEST(p2p_service, clients_of_earlier_versions_reach_a_server_that_forgot_them)
{
    constexpr uint8_t restarted = 9;
    uint64_t time = 1000;
    bool is_line_cut = false;
    test_server server(time,
                       [&](std::span<const uint8_t> datagram) { return is_line_cut || datagram[0] == restarted; });
    test_client client(time, 1);
    meet(time, server, client);
    is_line_cut = true;
    EXPECT_TRUE(server.service.CloseP2PSessionWithUser(client.id));
    is_line_cut = false;
    pass(time, 5000, {&server, &client});
    ASSERT_TRUE(client.service.SendP2PPacket(server.id, byte_list{1}, 0));
    pass(time, 3000, {&server, &client});
    EXPECT_EQ(read_all(server.service, 0), (std::vector<received_packet>{{client.id, {1}}}));
}

// A router may give the port of one player to another one behind it.
TEST(p2p_service, keeps_a_protected_session_whose_address_another_account_takes)
{
    uint64_t time = 1000;
    test_server server(time);
    test_relay router(server);
    test_client first(time, 1), second(time, 2);
    const auto meet_through_router = [&](test_client& client)
    {
        EXPECT_TRUE(client.service.SendP2PPacket(router.id, byte_list{1}, 0));
        pass(time, 1000, {&server, &router, &client});
        EXPECT_EQ(read_all(server.service, 0), (std::vector<received_packet>{{client.id, {1}}}));
    };
    meet_through_router(first);
    server.service.protect_session(first.id, true);
    meet_through_router(second);
    EXPECT_FALSE(server.service.SendP2PPacket(first.id, byte_list{1}, 0));
    meet_through_router(first);
    EXPECT_EQ(first.service.count_lost_sessions(router.id), 0);
}

TEST(p2p_service, follows_an_account_to_its_newest_process)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client old_process(time, 1);
    test_client new_process(time, 1);
    meet(time, server, old_process);
    meet(time, server, new_process);
    EXPECT_TRUE(server.service.SendP2PPacket(new_process.id, byte_list{1}, 1));
    EXPECT_TRUE(read_all(old_process.service, 1).empty());
    EXPECT_EQ(read_all(new_process.service, 1).size(), 1);
    EXPECT_TRUE(old_process.service.SendP2PPacket(server.id, byte_list{1}, 0));
    EXPECT_TRUE(read_all(server.service, 0).empty());
}

TEST(p2p_service, makes_a_key_once_and_never_overwrites_a_file)
{
    const test_folder folder;
    const std::string key_file = folder.path + "/new/account.key";
    const auto start = [](const std::string& file)
    {
        mm_p2p_service service;
        return service.start_client(file, "Ada") ? service.get_own_id() : 0;
    };
    const uint64_t id = start(key_file);
    EXPECT_GE(id, uint64_t(1) << 62);
    EXPECT_LT(id, uint64_t(1) << 63);
    EXPECT_EQ(start(key_file), id);
    EXPECT_NE(start(folder.path + "/other.key"), id);
    struct stat status;
    ASSERT_EQ(stat(key_file.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600);

    const std::string no_key(40, 'x');
    std::ofstream(key_file) << no_key;
    EXPECT_EQ(start(key_file), 0);
    std::string content;
    std::ifstream(key_file) >> content;
    EXPECT_EQ(content, no_key);
}

TEST(p2p_service, names_a_server_by_its_address)
{
    EXPECT_EQ(make_server_id({loopback_ip, 25564}), 72197232014746588);
    EXPECT_EQ(get_server_address(72197232014746588), (mm_udp_address{loopback_ip, 25564}));
    for (const uint64_t id : {uint64_t(0), uint64_t(1) << 56, make_server_id({loopback_ip, 0}),
                              make_server_id({loopback_ip, 1}) + (uint64_t(1) << 57), uint64_t(0x0110000100000001)})
    {
        EXPECT_FALSE(get_server_address(id)) << id;
    }
}

TEST(p2p_service, needs_both_ports_and_can_be_started_again)
{
    uint64_t time = 1000;
    test_server server(time);
    mm_p2p_service second;
    EXPECT_FALSE(second.start_server(loopback_ip, server.port)) << "the game port is taken";
    EXPECT_FALSE(second.start_server(loopback_ip, server.port - 1)) << "the port for questions is taken";
    EXPECT_FALSE(second.start_server(loopback_ip, 65535)) << "there is no next port";
    EXPECT_EQ(second.get_own_id(), 0);
    find_free_port([&](uint16_t port) { return second.start_server(loopback_ip, port); });
    EXPECT_NE(second.get_own_id(), 0);
}

TEST(p2p_service, answers_queries_while_advertised)
{
    uint64_t time = 1000;
    test_server server(time);
    mm_udp_socket asking;
    ASSERT_TRUE(asking.open({loopback_ip, 0}));
    const auto ask = [&](size_t request_size)
    {
        asking.send({loopback_ip, static_cast<uint16_t>(server.port + 1)}, byte_list(request_size));
        asking.flush();
        pass(time, 20, {&server});
        std::string answer;
        for (const mm_udp_datagram& datagram : asking.receive())
        {
            answer.append(datagram.data.begin(), datagram.data.end());
        }
        return answer;
    };

    mm_p2p_service& service = server.service;
    service.SetModDir("Tidewright");
    service.SetProduct("Tidewright");
    service.SetGameDescription("An ocean");
    service.SetServerName("Reef\nplayers=99");
    service.SetMaxPlayerCount(32);
    service.SetDedicatedServer(true);
    service.SetGameTags("v1.8.8-3-0");
    service.SetMapName("Career");
    service.SetPasswordProtected(true);
    service.SetBotPlayerCount(2);
    EXPECT_EQ(ask(512), "");
    service.SetAdvertiseServerActive(true);
    EXPECT_EQ(ask(511), "");
    EXPECT_EQ(ask(512), "game_port=" + std::to_string(server.port) +
                            "\nplayers=2\nmax_players=32\npassword=1\ndedicated=1\nmap=Career\ntags=v1.8.8-3-0\n"
                            "product=Tidewright\nmod_dir=Tidewright\ndescription=An ocean\nname=Reefplayers=99\n");

    service.set_stalled_game_tags("stalled");
    for (const auto& [hang, tags] : std::map<uint64_t, std::string>{{980, "v1.8.8-3-0"}, {990, "stalled"}})
    {
        time += hang; // the first frame comes 10 ms later, after the answer
        EXPECT_NE(ask(512).find("\ntags=" + tags + "\n"), std::string::npos) << hang;
        EXPECT_NE(ask(512).find("\ntags=v1.8.8-3-0\n"), std::string::npos) << "the game goes on";
    }

    std::string long_text;
    for (int i = 0; i < 1000; ++i)
    {
        long_text += "\u00E9";
    }
    service.SetServerName("x" + long_text);
    service.SetMapName("x" + long_text);
    const std::string answer = ask(512);
    EXPECT_LE(answer.size(), 512);
    EXPECT_GE(answer.size(), 510);
    EXPECT_TRUE(answer.ends_with("\u00E9\n"));
    EXPECT_NE(answer.find("\u00E9\ntags="), std::string::npos);
}

TEST(p2p_service, runs_each_callback_in_its_own_pump)
{
    uint64_t time = 1000;
    test_peer peer(time);
    peer.service.LogOnAnonymous();
    peer.service.join("+connect 72197232014746588");
    peer.service.GameServer_RunCallbacks();
    ASSERT_EQ(peer.owner.events.size(), 1);
    EXPECT_EQ(peer.owner.events[0].id, e_p2p_event::servers_connected);
    peer.service.RunCallbacks();
    ASSERT_EQ(peer.owner.events.size(), 2);
    EXPECT_EQ(peer.owner.events[1].id, e_p2p_event::join_requested);
    EXPECT_EQ(peer.owner.events[1].connect_text, "+connect 72197232014746588");
}

TEST(p2p_service, waits_for_a_running_callback_before_it_closes_one)
{
    struct listener
    {
        void on_event(const mm_p2p_event&)
        {
            is_running = true;
            while (!may_end)
            {
                std::this_thread::yield();
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            is_running = false;
        }
        std::atomic<bool> is_running = false;
        std::atomic<bool> may_end = false;
        mm_p2p_callback callback;
    };

    mm_p2p_service service;
    listener closed;
    closed.callback.open<&listener::on_event>(service, e_p2p_event::servers_connected, closed);
    service.LogOnAnonymous();
    std::thread pump([&] { service.GameServer_RunCallbacks(); });
    EXPECT_TRUE(poll_until([&] { return closed.is_running.load(); }, [] {}));
    closed.may_end = true;
    closed.callback.close();
    EXPECT_FALSE(closed.is_running);
    pump.join();
}

TEST(p2p_service, serves_the_network_thread_and_the_main_thread_at_once)
{
    mm_p2p_service server;
    test_owner owner(server);
    const uint16_t port = find_free_port([&](uint16_t tried) { return server.start_server(loopback_ip, tried); });
    mm_p2p_service client;
    ASSERT_TRUE(client.start_client(test_key_file(1), "Ada"));
    const uint64_t server_id = make_server_id({loopback_ip, port});

    std::atomic<uint32_t> answers = 0;
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    const auto is_over = [&] { return answers >= 200 || std::chrono::steady_clock::now() > end; };
    std::thread network(
        [&]
        {
            while (!is_over())
            {
                for (const received_packet& packet : read_all(server, 0))
                {
                    server.SendP2PPacket(packet.sender, packet.data, 1);
                }
                client.SendP2PPacket(server_id, byte_list{1}, 0);
                answers += read_all(client, 1).size();
            }
        });
    while (!is_over())
    {
        server.GameServer_RunCallbacks();
        server.SetBotPlayerCount(answers);
        std::this_thread::yield();
    }
    network.join();
    EXPECT_GE(answers, 200u);
    EXPECT_EQ(owner.count(e_p2p_event::session_request), 1);
}

TEST(p2p_service, evicts_the_longest_silent_session_that_is_not_protected)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client clients[] = {test_client(time, 1), test_client(time, 2), test_client(time, 3), test_client(time, 4)};
    for (test_client& client : clients)
    {
        meet(time, server, client);
        server.service.protect_session(clients[0].id, true);
    }
    for (size_t i = 0; i < std::size(clients); ++i)
        EXPECT_EQ(server.service.SendP2PPacket(clients[i].id, byte_list{1}, 0), i != 1) << i;
}

TEST(p2p_service, evicts_sessions_of_the_address_that_has_the_most)
{
    uint64_t time = 1000;
    test_server server(time);
    test_relay line(server, loopback_ip + 1);
    test_client distant(time, 1);
    EXPECT_TRUE(distant.service.SendP2PPacket(line.id, byte_list{1}, 0));
    pass(time, 500, {&server, &line, &distant});
    EXPECT_EQ(read_all(server.service, 0).size(), 1);
    test_client crowd[] = {test_client(time, 2), test_client(time, 3), test_client(time, 4)};
    for (test_client& client : crowd)
        meet(time, server, client);
    EXPECT_TRUE(server.service.SendP2PPacket(distant.id, byte_list{1}, 0));
    for (size_t i = 0; i < std::size(crowd); ++i)
        EXPECT_EQ(server.service.SendP2PPacket(crowd[i].id, byte_list{1}, 0), i != 0) << i;
}

// 10,000 hellos a second, and a client on a line of 400 ms. They come from 200 forged addresses, or from three real
// ones that return the server's cookies.
TEST(p2p_service, lets_a_client_in_during_a_flood_of_hellos)
{
    struct slow_relay final : test_relay
    {
        slow_relay(const test_server& server, const uint64_t& now) : test_relay(server), time(now) {}

        void turn() override
        {
            test_relay::turn();
            for (; !waiting.empty() && waiting.front().due <= time; waiting.pop_front())
                if (waiting.front().is_for_server)
                    test_relay::to_server(waiting.front().data);
                else
                    test_relay::to_client(waiting.front().data);
            client_side.flush();
            server_side.flush();
        }
        void to_server(std::span<const uint8_t> datagram) override { hold(datagram, true); }
        void to_client(std::span<const uint8_t> datagram) override { hold(datagram, false); }
        void hold(std::span<const uint8_t> datagram, bool is_for_server)
        {
            waiting.push_back({time + 200, is_for_server, {datagram.begin(), datagram.end()}});
        }

        struct held_datagram
        {
            uint64_t due;
            bool is_for_server;
            byte_list data;
        };
        const uint64_t& time;
        std::deque<held_datagram> waiting;
    };
    struct forgers final : test_part
    {
        forgers(const test_server& server, uint32_t address_count, bool returns_cookies)
            : target{loopback_ip, server.port}, returns_cookies(returns_cookies)
        {
            for (uint32_t i = 0; i < sockets.size(); ++i)
                EXPECT_TRUE(sockets[i].open({loopback_ip + 1 + i % address_count, 0}));
        }
        void turn() override
        {
            constexpr size_t cookie_size = 16, cookie_offset = 65; // in a hello
            for (int sent = 0; sent < 100; ++sent)
            {
                const size_t i = random() % sockets.size();
                byte_list hello(128);
                hello[0] = 1;
                for (size_t key = 1; key < 33; ++key)
                    hello[key] = static_cast<uint8_t>(random());
                for (const mm_udp_datagram& answer : sockets[i].receive())
                    if (returns_cookies && answer.data[0] == 8)
                        std::ranges::copy(answer.data.last(cookie_size), cookies[i].begin());
                std::ranges::copy(cookies[i], hello.begin() + cookie_offset);
                sockets[i].send(target, hello);
                sockets[i].flush();
            }
        }
        mm_udp_address target;
        bool returns_cookies;
        std::array<mm_udp_socket, 800> sockets;
        std::array<std::array<uint8_t, 16>, 800> cookies = {};
        std::mt19937 random{5};
    };

    for (const auto& [address_count, returns_cookies] : {std::pair(200u, false), {3u, true}})
    {
        uint64_t time = 1000;
        test_server server(time);
        slow_relay relay(server, time);
        forgers attackers(server, address_count, returns_cookies);
        test_client client(time, 1);
        pass(time, 1000, {&attackers, &server});
        ASSERT_TRUE(client.service.SendP2PPacket(relay.id, byte_list{7}, 3));
        pass(time, 1600, {&client, &attackers, &relay, &server});
        EXPECT_EQ(read_all(server.service, 3), (std::vector<received_packet>{{client.id, {7}}})) << address_count;
    }
}
