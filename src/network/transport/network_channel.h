// One reliable, ordered channel of a link. It resends numbered records until they are acknowledged, and reassembles
// the other side's records into messages.
//
// Sequence numbers are 16 bits wide and wrap; only their differences count.
#pragma once

#include <deque>

#include "foundation/containers/ring_queue.h"
#include "network/transport/network_record.h"

class mm_congestion_control;

// The state of one packet while the channels write to it.
struct mm_packet_writer
{
    [[nodiscard]] bool write(mm_network_record& record);

    mm_byte_stream& stream;
    mm_congestion_control& congestion;
    uint32_t now;
    uint32_t examined = 0; // total size of the records considered, which bounds the work per packet
    uint32_t written = 0;  // number of records
};

class mm_network_channel
{
public:
    static constexpr uint32_t window = 256; // records that may be in flight at once
    static constexpr uint32_t fragment_size = 256;
    static constexpr uint32_t max_fragment_count = 40960; // a message of 10 MB
    static constexpr uint32_t max_payload_size = max_fragment_count * fragment_size;
    static constexpr uint32_t max_undelivered = max_fragment_count + window;
    static constexpr uint32_t ack_repeat_ms = 20;

    void push_payload(mm_buffer payload, uint8_t channel); // ignores an empty one
    void push_ping() { push_control(e_network_record_type::ping); }
    void push_disconnect() { push_control(e_network_record_type::disconnect); }
    void push_connect(uint64_t token);
    void push_ack(uint16_t sequence, uint8_t channel);
    void clear_outgoing();

    // Returns the record that an acknowledgement of this number refers to, or null.
    const mm_network_record* find_unacknowledged(uint16_t sequence) const;
    bool remove_acknowledged(uint16_t sequence);
    void receive_ack(uint16_t sequence, mm_congestion_control& congestion, uint32_t now);

    // Writes new acknowledgements, resends and new records. Returns false if the packet is full.
    [[nodiscard]] bool write_due_records(mm_packet_writer& packet);

    // Writes the second copies of acknowledgements from earlier packets: with other records, or alone once they have
    // waited ack_repeat_ms. Call it last for every packet.
    void write_repeated_acks(mm_packet_writer& packet);

    enum class e_received
    {
        acknowledge, // stored, or received before
        ignore,      // there is no room for it yet: the other side will send it again
        broken       // can't be part of any message: nothing on this channel would ever be delivered again
    };
    [[nodiscard]] e_received receive(mm_network_record&& record);

    // Removes the next complete message. Its payload is that of all its fragments.
    [[nodiscard]] bool deliver(mm_network_record& message);

    // These count wire sizes.
    uint64_t get_backlog_bytes() const { return backlog_bytes; }
    uint64_t get_undelivered_bytes() const { return undelivered_bytes; }
    uint64_t get_received_bytes() const { return received_bytes; } // in total, without duplicates

private:
    struct whole_payload
    {
        mm_buffer payload;
        uint8_t channel = 0;
        uint32_t fragment_count = 0;
        uint32_t fragments_made = 0;
    };

    mm_network_record& push_numbered(e_network_record_type type, uint8_t channel);
    void push_control(e_network_record_type type);
    void fragment_payloads();
    uint32_t find_outgoing(uint16_t sequence) const; // outgoing.size() when there is none
    uint32_t unbroken_count() const { return static_cast<uint16_t>(next_expected_sequence - next_deliver_sequence); }
    bool continues_message(uint32_t i) const;

    mm_ring_queue<mm_network_record> once;          // to be sent without a number, before all others
    mm_ring_queue<mm_network_record> repeated_acks; // sent once so far
    uint32_t acks_in_packet = 0;                    // the last repeated_acks, which are in the packet being written
    mm_ring_queue<mm_network_record> outgoing;      // numbered, until they are acknowledged
    std::deque<whole_payload> whole_payloads;       // to be appended to `outgoing`
    mm_ring_queue<mm_network_record> incoming;      // by sequence, the first unbroken_count() without a gap
    uint16_t next_send_sequence = 0;
    uint16_t next_expected_sequence = 0; // after the longest unbroken run received
    uint16_t next_deliver_sequence = 0;

    uint64_t backlog_bytes = 0;
    uint64_t undelivered_bytes = 0;
    uint64_t received_bytes = 0;
    uint32_t bytes_in_flight = 0;
};
