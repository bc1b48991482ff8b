// Feeds packets from a connected account to a host or, if the first byte is odd, to a client. Each packet in the input
// is a u8 elapsed time in units of 16 ms, a u16 size, and its records.
#include "foundation/io/byte_stream.h"
#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "network/transport/packet_carrier.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace
{

constexpr uint64_t other_side = 1;

struct one_packet_carrier final : mm_packet_carrier
{
    void send(uint64_t, std::span<const uint8_t> packet, uint16_t) override
    {
        if (packet.size() > max_packet_size)
            std::abort();
        if (first_sent.empty())
            first_sent.assign(packet.begin(), packet.end());
    }
    uint32_t receive(std::span<uint8_t> buffer, uint64_t& sender, uint16_t channel) override
    {
        if (channel != next_channel)
            return 0;
        next_channel = 0xffff;
        sender = other_side;
        std::copy(next.begin(), next.end(), buffer.begin());
        return static_cast<uint32_t>(next.size());
    }
    void accept_session(uint64_t) override {}
    void close_session(uint64_t) override {}

    void put(uint16_t channel, uint64_t token, std::span<const uint8_t> records)
    {
        next.resize(sizeof(token));
        std::memcpy(next.data(), &token, sizeof(token));
        next.insert(next.end(), records.begin(), records.end());
        next_channel = channel;
    }
    // A client's connect record and a host's accept both begin with the token that the other side must use.
    uint64_t issued_token() const
    {
        uint64_t token;
        std::memcpy(&token, first_sent.data() + sizeof(token) + mm_network_record::header_size, sizeof(token));
        return token;
    }

    std::vector<uint8_t> next;
    std::vector<uint8_t> first_sent;
    uint16_t next_channel = 0xffff;
};

// Checks that no more bytes are delivered than were received, whatever the records claim.
template <class object, class event_type> void check_events(object& receiver, uint64_t& received)
{
    std::unique_ptr<event_type> event;
    while (receiver.poll_event(event))
    {
        if (event->payload.size > received)
            std::abort();
        received -= event->payload.size;
    }
}

template <class event_type, class object>
void play(object& receiver, one_packet_carrier& carrier, uint16_t channel, uint64_t token,
          std::span<const uint8_t> input)
{
    uint32_t now = 0;
    uint64_t received = 0;
    while (input.size() > 3)
    {
        now += input[0] * 16u;
        const size_t size = std::min<size_t>({size_t(input[1] | input[2] << 8), input.size() - 3, max_packet_size - 8});
        carrier.put(channel, token, input.subspan(3, size));
        input = input.subspan(3 + size);
        received += size;
        const bool goes_on = receiver.tick(now);
        check_events<object, event_type>(receiver, received);
        if (!goes_on)
            return;
    }
}

std::vector<uint8_t> make_records(e_network_record_type type, std::span<const uint8_t> payload)
{
    mm_network_record record;
    record.type = type;
    record.payload.assign(payload.data(), static_cast<uint32_t>(payload.size()));
    mm_buffer bytes;
    bytes.resize(max_packet_size);
    mm_byte_stream stream(bytes, true);
    if (!record.write(stream))
        std::abort();
    return {bytes.data, bytes.data + stream.bytes_used()};
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    const std::span<const uint8_t> input(data + 1, size - 1);
    one_packet_carrier carrier;
    if (data[0] % 2 == 0)
    {
        mm_network_object_host host(carrier);
        host.post_start();
        const uint8_t client_token[8] = {5};
        carrier.put(0, 0, make_records(e_network_record_type::connect, client_token));
        if (!host.tick(0))
            std::abort();
        play<mm_network_host_event>(host, carrier, 8, carrier.issued_token(), input);
    }
    else
    {
        mm_network_object_client client(carrier);
        client.post_connect(other_side);
        if (!client.tick(0))
            std::abort();
        const uint64_t token = carrier.issued_token();
        const uint8_t accept[10] = {5, 0, 0, 0, 0, 0, 0, 0, 8, 0};
        carrier.put(1, token, make_records(e_network_record_type::accept, accept));
        if (!client.tick(0))
            std::abort();
        play<mm_network_client_event>(client, carrier, 9, token, input);
    }
    return 0;
}
