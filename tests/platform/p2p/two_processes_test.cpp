#include "platform/p2p/p2p_peers.h"

#include <sys/wait.h>

namespace
{

constexpr uint16_t ticket_channel = 500;
constexpr uint16_t foreign_ticket_channel = 502;
constexpr std::array<uint16_t, 4> channels = {0, 1, 8, 65000};
constexpr std::array<size_t, 6> sizes = {1, 2, 3, 500, 1199, 1200};

byte_list make_content(int account, uint16_t channel, size_t size)
{
    byte_list content(size);
    for (size_t i = 0; i < size; ++i)
    {
        content[i] = static_cast<uint8_t>(account * 100 + channel + size + i * i);
    }
    return content;
}

// Resends a packet until its reply arrives on the next channel. Replies to earlier packets may arrive late.
bool send_until_answered(mm_p2p_service& client, uint64_t server, uint16_t channel, const byte_list& content,
                         const byte_list& answer)
{
    for (int attempt = 0; attempt < 500; ++attempt)
    {
        client.SendP2PPacket(server, content, channel);
        for (int wait = 0; wait < 20; ++wait)
        {
            for (const received_packet& packet : read_all(client, channel + 1))
            {
                if (packet == received_packet{server, answer})
                {
                    return true;
                }
            }
            usleep(1000);
        }
    }
    return false;
}

// Runs the client process and returns its exit code.
bool run_client(int account, uint64_t server, uint64_t other_server, bool is_lossy)
{
    mm_p2p_service client({{}, is_lossy ? lose_every_third() : nullptr});
    if (!client.start_client(test_key_file(account), "Ada"))
    {
        return false;
    }
    for (const uint16_t channel : channels)
    {
        for (const size_t size : sizes)
        {
            const byte_list content = make_content(account, channel, size);
            if (!send_until_answered(client, server, channel, content, content))
            {
                return false;
            }
        }
    }
    if (!send_until_answered(client, other_server, 0, make_content(account, 0, 1), make_content(account, 0, 1)))
    {
        return false;
    }
    const std::string ticket = client.GetAuthSessionTicket(server);
    const std::string foreign_ticket = client.GetAuthSessionTicket(other_server);
    return ticket.size() == 208 && foreign_ticket.size() == 208 &&
           send_until_answered(client, server, ticket_channel, {ticket.begin(), ticket.end()}, {'0'}) &&
           send_until_answered(client, server, foreign_ticket_channel, {foreign_ticket.begin(), foreign_ticket.end()},
                               {'1'});
}

} // namespace

class two_processes : public testing::TestWithParam<bool>
{
};

TEST_P(two_processes, exchange_packets_and_prove_their_accounts)
{
    mm_p2p_service server({{}, GetParam() ? lose_every_third() : nullptr});
    mm_p2p_service other_server({{}, GetParam() ? lose_every_third() : nullptr});
    test_owner owner(server);
    test_owner other_owner(other_server);
    find_free_port([&](uint16_t port) { return server.start_server(loopback_ip, port); });
    find_free_port([&](uint16_t port) { return other_server.start_server(0, port); });

    std::map<uint64_t, int> accounts;
    std::vector<pid_t> clients;
    for (const int number : {1, 2})
    {
        mm_account account;
        ASSERT_TRUE(account.load_or_create(test_key_file(number)));
        accounts[account.id()] = number;
        const pid_t process = fork();
        ASSERT_GE(process, 0);
        if (process == 0)
        {
            alarm(60);
            _exit(run_client(number, server.get_own_id(), other_server.get_own_id(), GetParam()) ? 0 : 1);
        }
        clients.push_back(process);
    }

    std::map<uint64_t, byte_list> tickets;
    const auto answer_ticket = [&](uint16_t channel)
    {
        for (const received_packet& packet : read_all(server, channel))
        {
            const byte_list ticket = from_hexadecimal({packet.data.begin(), packet.data.end()});
            const uint32_t result = server.BeginAuthSession(ticket, packet.sender);
            server.SendP2PPacket(packet.sender, byte_list{static_cast<uint8_t>('0' + result)}, channel + 1);
            if (result == 0)
            {
                tickets[packet.sender] = ticket;
            }
        }
    };
    const auto echo = [&](mm_p2p_service& service)
    {
        for (const uint16_t channel : channels)
        {
            for (const received_packet& packet : read_all(service, channel))
            {
                ASSERT_TRUE(accounts.contains(packet.sender));
                EXPECT_EQ(packet.data, make_content(accounts[packet.sender], channel, packet.data.size()));
                service.SendP2PPacket(packet.sender, packet.data, channel + 1);
            }
        }
    };
    while (!clients.empty())
    {
        server.GameServer_RunCallbacks();
        other_server.GameServer_RunCallbacks();
        echo(server);
        echo(other_server);
        answer_ticket(ticket_channel);
        answer_ticket(foreign_ticket_channel);
        int status = 0;
        if (const pid_t ended = waitpid(-1, &status, WNOHANG); ended > 0)
        {
            std::erase(clients, ended);
            EXPECT_EQ(status, 0) << "a client's process failed";
        }
        usleep(1000);
    }

    ASSERT_EQ(tickets.size(), 2);
    const auto& [first_account, first_ticket] = *tickets.begin();
    const auto& [second_account, second_ticket] = *tickets.rbegin();
    EXPECT_EQ(server.BeginAuthSession(first_ticket, first_account), 0);
    EXPECT_NE(server.BeginAuthSession(first_ticket, second_account), 0) << "another account's ticket";
}

INSTANTIATE_TEST_SUITE_P(, two_processes, testing::Bool(),
                         [](const auto& test)
                         { return test.param ? "with_every_third_datagram_lost" : "on_a_good_line"; });
