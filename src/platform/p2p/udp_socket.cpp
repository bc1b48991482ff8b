#include "platform/p2p/udp_socket.h"

#include <array>
#include <cstring>

#include <netinet/in.h>
#include <netinet/udp.h>
#include <poll.h>
#include <sys/eventfd.h>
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

// Room for the control messages of one datagram or batch.
struct alignas(cmsghdr) control_space
    : std::array<uint8_t, CMSG_SPACE(sizeof(in_pktinfo)) + CMSG_SPACE(sizeof(uint16_t))>
{
};

// Appends a control message to the header, whose buffer must have room for it.
template <class content> void add_control(msghdr& message, int level, int type, const content& value)
{
    auto* const option =
        reinterpret_cast<cmsghdr*>(static_cast<uint8_t*>(message.msg_control) + message.msg_controllen);
    option->cmsg_level = level;
    option->cmsg_type = type;
    option->cmsg_len = CMSG_LEN(sizeof(value));
    std::memcpy(CMSG_DATA(option), &value, sizeof(value));
    message.msg_controllen += CMSG_SPACE(sizeof(value));
}

// A machine with several addresses would otherwise answer from its main one, and the other side ignore the answer.
void add_own_address(msghdr& message, mm_udp_address to)
{
    if (to.own_ip == 0)
        return;
    in_pktinfo source = {};
    source.ipi_spec_dst.s_addr = htonl(to.own_ip);
    add_control(message, IPPROTO_IP, IP_PKTINFO, source);
}

uint32_t read_own_address(msghdr& message)
{
    for (cmsghdr* option = CMSG_FIRSTHDR(&message); option != nullptr; option = CMSG_NXTHDR(&message, option))
    {
        if (option->cmsg_level != IPPROTO_IP || option->cmsg_type != IP_PKTINFO)
            continue;
        in_pktinfo destination;
        std::memcpy(&destination, CMSG_DATA(option), sizeof(destination));
        return ntohl(destination.ipi_spec_dst.s_addr);
    }
    return 0;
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
            messages[i].msg_hdr.msg_control = controls[i].data();
        }
    }

    std::array<std::array<uint8_t, max_datagram_size + 1>, batch_size> buffers = {};
    std::array<iovec, batch_size> parts = {};
    std::array<sockaddr_in, batch_size> senders = {};
    std::array<control_space, batch_size> controls = {};
    std::array<mmsghdr, batch_size> messages = {};
    std::array<mm_udp_datagram, batch_size> datagrams;
};

// Datagrams to one address, all of the first one's size but for the last, which may be shorter.
struct mm_udp_socket::send_batch
{
    static constexpr uint32_t max_count = 16;
    static constexpr uint32_t long_size = 512; // a datagram this long is likely to be followed by another

    bool takes(mm_udp_address next_to, size_t next_size) const
    {
        return count == 0 || (next_to == to && next_size <= datagram_size);
    }

    mm_udp_address to;
    uint16_t datagram_size = 0;
    uint32_t count = 0;
    size_t size = 0;
    std::array<uint8_t, max_count * max_datagram_size> data;
};

mm_udp_socket::mm_udp_socket(lose_function lose_datagram)
    : lose(std::move(lose_datagram)), arrived(std::make_unique<receive_batch>())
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
    // Request large buffers for the traffic between two reads. The kernel caps them at its own limit.
    const int buffer_size = 4 * 1024 * 1024;
    setsockopt(handle, SOL_SOCKET, SO_RCVBUF, &buffer_size, sizeof(buffer_size));
    setsockopt(handle, SOL_SOCKET, SO_SNDBUF, &buffer_size, sizeof(buffer_size));

    const int yes = 1;
    setsockopt(handle, IPPROTO_IP, IP_PKTINFO, &yes, sizeof(yes));

    const sockaddr_in address = to_system_address(local);
    if (bind(handle, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0)
    {
        close();
        return false;
    }
    int segment_size = 0;
    socklen_t size = sizeof(segment_size);
    if (getsockopt(handle, SOL_UDP, UDP_SEGMENT, &segment_size, &size) == 0)
    {
        waiting = std::make_unique<send_batch>();
    }
    return true;
}

void mm_udp_socket::close()
{
    if (handle >= 0)
    {
        flush();
        waiting.reset();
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
    if (waiting == nullptr || data.size() > max_datagram_size)
    {
        send_now(to, data);
        return;
    }
    if (!waiting->takes(to, data.size()))
    {
        flush();
    }
    if (waiting->count == 0)
    {
        waiting->to = to;
        waiting->datagram_size = static_cast<uint16_t>(data.size());
    }
    std::copy(data.begin(), data.end(), waiting->data.data() + waiting->size);
    waiting->size += data.size();
    ++waiting->count;
    const bool is_last = data.size() < waiting->datagram_size || data.size() < send_batch::long_size;
    if (is_last || waiting->count == send_batch::max_count)
    {
        flush();
    }
}

void mm_udp_socket::flush()
{
    if (waiting == nullptr || waiting->count == 0)
    {
        return;
    }
    const std::span<const uint8_t> data = {waiting->data.data(), waiting->size};
    const size_t step = waiting->datagram_size;
    if (waiting->count == 1 || !send_segments(waiting->to, data, waiting->datagram_size))
    {
        for (size_t start = 0; start < data.size(); start += step)
        {
            send_now(waiting->to, data.subspan(start, std::min(step, data.size() - start)));
        }
    }
    waiting->count = 0;
    waiting->size = 0;
}

void mm_udp_socket::send_now(mm_udp_address to, std::span<const uint8_t> data)
{
    static_cast<void>(send_segments(to, data, 0));
}

// Returns false, having sent nothing, if the route doesn't support segmentation. A segment size of 0 sends one
// datagram.
bool mm_udp_socket::send_segments(mm_udp_address to, std::span<const uint8_t> data, uint16_t segment_size)
{
    sockaddr_in address = to_system_address(to);
    iovec part = {const_cast<uint8_t*>(data.data()), data.size()};
    control_space control = {};
    msghdr message = {};
    message.msg_name = &address;
    message.msg_namelen = sizeof(address);
    message.msg_iov = &part;
    message.msg_iovlen = 1;
    message.msg_control = control.data();
    if (segment_size != 0)
        add_control(message, SOL_UDP, UDP_SEGMENT, segment_size);
    add_own_address(message, to);
    return sendmsg(handle, &message, MSG_NOSIGNAL) >= 0 || errno == EAGAIN;
}

std::span<const mm_udp_datagram> mm_udp_socket::receive()
{
    if (handle < 0)
    {
        return {};
    }
    for (mmsghdr& message : arrived->messages)
    {
        message.msg_hdr.msg_namelen = sizeof(sockaddr_in);
        message.msg_hdr.msg_controllen = sizeof(control_space);
    }
    const int count = recvmmsg(handle, arrived->messages.data(), batch_size, MSG_DONTWAIT, nullptr);
    if (count <= 0)
    {
        return {};
    }
    for (int i = 0; i < count; ++i)
    {
        const sockaddr_in& sender = arrived->senders[i];
        arrived->datagrams[i] = {
            {ntohl(sender.sin_addr.s_addr), ntohs(sender.sin_port), read_own_address(arrived->messages[i].msg_hdr)},
            {arrived->buffers[i].data(), arrived->messages[i].msg_len}};
    }
    return {arrived->datagrams.data(), static_cast<size_t>(count)};
}

mm_datagram_wait::mm_datagram_wait() : event(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {}

mm_datagram_wait::~mm_datagram_wait()
{
    ::close(event);
}

void mm_datagram_wait::wait(int socket_handle, uint32_t milliseconds)
{
    pollfd waited[] = {{socket_handle, POLLIN, 0}, {event, POLLIN, 0}}; // poll ignores a negative handle
    if (poll(waited, 2, static_cast<int>(milliseconds)) > 0 && waited[1].revents != 0)
    {
        eventfd_t ignored;
        eventfd_read(event, &ignored);
    }
}

void mm_datagram_wait::wake()
{
    eventfd_write(event, 1);
}
