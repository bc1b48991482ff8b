// One direction-pair of a link: sends numbered records until they are acknowledged, and puts the other side's in order.
//
// Sequence numbers are 16 bits wide and wrap; only their differences count.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "network/transport/network_record.h"

class mm_network_channel
{
public:
    static constexpr uint32_t window = 256; // records that may be under way at once
    static constexpr uint32_t fragment_size = 256;
    static constexpr uint32_t max_fragment_count = 40960; // a message of 10 MB
    static constexpr uint32_t max_undelivered = max_fragment_count + window;
    static constexpr uint32_t first_resend_ms = 500;
    static constexpr uint32_t later_resend_ms = 1000; // what is lost again and again holds up all behind it

    void push_payload(const mm_buffer& payload, uint8_t channel);
    void push_ping() { push_numbered(e_network_record_type::ping, mm_network_record::control_channel); }
    void push_disconnect() { push_numbered(e_network_record_type::disconnect, mm_network_record::control_channel); }
    void push_connect(uint64_t token);
    void push_ack(uint16_t sequence, uint8_t channel);
    void clear_outgoing();

    // The record that an acknowledgement of this number is for, or null.
    const mm_network_record* find_unacknowledged(uint16_t sequence) const;
    bool remove_acknowledged(uint16_t sequence);

    // Writes what is due. `examined` sums up the sizes of all records looked at and ends the work above the budget.
    // False when the packet is full.
    [[nodiscard]] bool write_due_records(mm_byte_stream& packet, uint32_t now, uint32_t budget, uint32_t& examined,
                                         uint32_t& written);

    enum class e_received
    {
        acknowledge, // stored, or received before
        ignore,      // there is no room for it yet: the other side will send it again
        broken       // can't be part of any message: nothing on this channel would ever be delivered again
    };
    [[nodiscard]] e_received receive(mm_network_record&& record);

    // Takes the next message that has arrived whole. Its payload is that of all its fragments.
    [[nodiscard]] bool deliver(mm_network_record& message);

private:
    mm_network_record& push_numbered(e_network_record_type type, uint8_t channel);
    uint32_t find_outgoing(uint16_t sequence) const; // outgoing.size() when there is none
    uint32_t unbroken_count() const { return static_cast<uint16_t>(next_expected_sequence - next_deliver_sequence); }
    bool continues_message(uint32_t i) const;

    mm_ring_queue<mm_network_record> once;     // to be sent without a number, before all others
    mm_ring_queue<mm_network_record> outgoing; // numbered, until they are acknowledged
    mm_ring_queue<mm_network_record> incoming; // by sequence, the first unbroken_count() without a gap
    uint16_t next_send_sequence = 0;
    uint16_t next_expected_sequence = 0; // behind the longest unbroken run received
    uint16_t next_deliver_sequence = 0;
};
