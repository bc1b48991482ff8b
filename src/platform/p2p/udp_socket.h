// A UDP socket over IPv4 that never blocks.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

struct mm_udp_address
{
    uint32_t ip = 0; // host byte order: 127.0.0.1 is 0x7F000001
    uint16_t port = 0;
    uint32_t own_ip = 0; // of this machine, to send from; 0 lets the kernel choose one

    bool operator==(const mm_udp_address&) const = default;
};

struct mm_udp_datagram
{
    mm_udp_address from; // with the address of this machine that the datagram was sent to
    std::span<uint8_t> data;
};

class mm_udp_socket
{
public:
    // Longer datagrams are truncated to one byte more than this, so that the receiver can detect them.
    static constexpr uint32_t max_datagram_size = 1227;
    static constexpr uint32_t batch_size = 32;

    // Test hook, called before each send; returning true drops the datagram.
    using lose_function = std::function<bool(std::span<const uint8_t>)>;

    explicit mm_udp_socket(lose_function lose = {});
    ~mm_udp_socket();
    mm_udp_socket(const mm_udp_socket&) = delete;
    mm_udp_socket& operator=(const mm_udp_socket&) = delete;

    // An ip of 0 listens on all addresses of the machine, a port of 0 takes any free one.
    [[nodiscard]] bool open(mm_udp_address local);
    void close();

    // Sends a datagram, or drops it if the kernel's buffer is full. Long datagrams may be buffered, because sending
    // several at once with UDP segmentation takes a fifth of the time. A short datagram flushes the buffer.
    void send(mm_udp_address to, std::span<const uint8_t> data);
    void flush();

    // At most `batch_size` datagrams that have arrived, valid until the next call.
    std::span<const mm_udp_datagram> receive();

    int get_handle() const { return handle; }

private:
    struct receive_batch;
    struct send_batch;

    void send_now(mm_udp_address to, std::span<const uint8_t> data);
    bool send_segments(mm_udp_address to, std::span<const uint8_t> data, uint16_t segment_size);

    int handle = -1;
    lose_function lose;
    std::unique_ptr<receive_batch> arrived;
    std::unique_ptr<send_batch> waiting; // null if the kernel lacks UDP segmentation
};

// Lets the reading thread sleep on a socket. It uses only the handle, so other threads may use the socket meanwhile.
class mm_datagram_wait
{
public:
    mm_datagram_wait();
    ~mm_datagram_wait();
    mm_datagram_wait(const mm_datagram_wait&) = delete;
    mm_datagram_wait& operator=(const mm_datagram_wait&) = delete;

    // Returns when a datagram is available, the time is up, or wake has been called since the last wait.
    void wait(int socket_handle, uint32_t milliseconds);
    void wake();

private:
    int event;
};
