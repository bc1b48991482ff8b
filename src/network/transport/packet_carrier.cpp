#include "network/transport/packet_carrier.h"

#include "platform/p2p/p2p_service.h"

void mm_p2p_packet_carrier::send(uint64_t account, std::span<const uint8_t> packet, uint16_t channel)
{
    service.SendP2PPacket(account, packet, channel); // a failed send is treated as packet loss
}

uint32_t mm_p2p_packet_carrier::receive(std::span<uint8_t> buffer, uint64_t& sender, uint16_t channel)
{
    uint32_t size = 0;
    if (!service.IsP2PPacketAvailable(size, channel) || !service.ReadP2PPacket(buffer, size, sender, channel))
        return 0;
    return size;
}

void mm_p2p_packet_carrier::accept_session(uint64_t account)
{
    service.AcceptP2PSessionWithUser(account);
}

void mm_p2p_packet_carrier::close_session(uint64_t account)
{
    service.CloseP2PSessionWithUser(account);
}

void mm_p2p_packet_carrier::protect_session(uint64_t account, bool is_protected)
{
    service.protect_session(account, is_protected);
}

uint32_t mm_p2p_packet_carrier::count_lost_sessions(uint64_t server)
{
    return service.count_lost_sessions(server);
}

bool mm_p2p_packet_carrier::is_session_replaced(uint64_t server)
{
    return service.is_session_replaced(server);
}
