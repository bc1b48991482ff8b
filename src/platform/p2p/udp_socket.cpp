#include "platform/p2p/udp_socket.h"

#include <array>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace
{

sockaddr_in to_system_address(mm_udp_address address)
{
    sockaddr_in result = {};
    result.sin_family = AF_INET;
    result.sin_addr.s_addr = htonl(address.ip);
    result.sin_port = htons(address.port);
    return result;
}

} // namespace

struct mm_udp_socket::receive_batch
{
    receive_batch()
    {
        for (uint32_t i = 0; i < batch_size; ++i)
        {
            parts[i] = {buffers[i].data(), buffers[i].size()};
            messages[i].msg_hdr.msg_iov = &parts[i];
            messages[i].msg_hdr.msg_iovlen = 1;
            messages[i].msg_hdr.msg_name = &senders[i];
        }
    }

    std::array<std::array<uint8_t, max_datagram_size + 1>, batch_size> buffers = {};
    std::array<iovec, batch_size> parts = {};
    std::array<sockaddr_in, batch_size> senders = {};
    std::array<mmsghdr, batch_size> messages = {};
    std::array<mm_udp_datagram, batch_size> datagrams;
};

mm_udp_socket::mm_udp_socket(lose_function lose_datagram)
    : lose(std::move(lose_datagram)), batch(std::make_unique<receive_batch>())
{
}

mm_udp_socket::~mm_udp_socket()
{
    close();
}

bool mm_udp_socket::open(mm_udp_address local)
{
    close();
    handle = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (handle < 0)
    {
        return false;
    }
    // Room for what arrives between two turns of the reader; the system grants what its own limit allows.
    const int buffer_size = 4 * 1024 * 1024;
    setsockopt(handle, SOL_SOCKET, SO_RCVBUF, &buffer_size, sizeof(buffer_size));
    setsockopt(handle, SOL_SOCKET, SO_SNDBUF, &buffer_size, sizeof(buffer_size));

    const sockaddr_in address = to_system_address(local);
    if (bind(handle, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0)
    {
        close();
        return false;
    }
    return true;
}

void mm_udp_socket::close()
{
    if (handle >= 0)
    {
        ::close(handle);
        handle = -1;
    }
}

void mm_udp_socket::send(mm_udp_address to, std::span<const uint8_t> data)
{
    if (handle < 0 || (lose && lose(data)))
    {
        return;
    }
    const sockaddr_in address = to_system_address(to);
    sendto(handle, data.data(), data.size(), MSG_NOSIGNAL, reinterpret_cast<const sockaddr*>(&address),
           sizeof(address));
}

std::span<const mm_udp_datagram> mm_udp_socket::receive()
{
    if (handle < 0)
    {
        return {};
    }
    for (mmsghdr& message : batch->messages)
    {
        message.msg_hdr.msg_namelen = sizeof(sockaddr_in);
    }
    const int count = recvmmsg(handle, batch->messages.data(), batch_size, MSG_DONTWAIT, nullptr);
    if (count <= 0)
    {
        return {};
    }
    for (int i = 0; i < count; ++i)
    {
        const sockaddr_in& sender = batch->senders[i];
        batch->datagrams[i] = {{ntohl(sender.sin_addr.s_addr), ntohs(sender.sin_port)},
                               {batch->buffers[i].data(), batch->messages[i].msg_len}};
    }
    return {batch->datagrams.data(), static_cast<size_t>(count)};
}
