#include "platform/p2p/p2p_peers.h"

TEST(p2p_service, carries_a_packet_to_a_server_that_is_known_by_its_id_alone)
{
    uint64_t time = 1000;
    test_server server(time);
    test_client client(time, 1);
    EXPECT_TRUE(client.service.SendP2PPacket(server.id, byte_list{1, 2, 3}, 5));
    pass(time, 100, {&server, &client});
    EXPECT_EQ(read_all(server.service, 5), (std::vector<received_packet>{{client.id, {1, 2, 3}}}));
}
