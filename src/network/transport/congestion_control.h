// Decides when one link resends and how much it keeps in flight, from its measured round trip and throughput. All times
// are in milliseconds.
#pragma once

#include <array>
#include <cstdint>

struct mm_network_record;

class mm_congestion_control
{
public:
    static constexpr uint32_t initial_resend_ms = 250; // until the first acknowledgement
    static constexpr uint32_t max_resend_ms = 1000;

    void on_received(uint32_t now); // any record
    void on_sent(mm_network_record& record, uint32_t now);
    void on_acknowledged(const mm_network_record& record, uint32_t now);

    // Returns whether a record that was sent and not acknowledged should be sent again.
    bool is_resend_due(const mm_network_record& record, uint32_t now) const;

    // Returns whether a channel that has `channel_bytes` in flight may send a new record.
    bool may_send(uint8_t channel, uint32_t channel_bytes) const;

    // Returns whether to send a new record again with the next packet. If a datagram was lost lately, this spares the
    // records of a channel with little traffic the round trip that a resend takes.
    bool should_repeat(const mm_network_record& record, uint32_t channel_bytes, uint32_t now) const;

    void clear_flight() { bytes_in_flight = 0; }

private:
    float get_flight_rounds() const;
    void count_loss(uint32_t now);
    void add_sample(uint32_t sample, uint32_t now);
    void update_minimum(uint32_t sample, uint32_t now);

    bool has_sample = false;
    float mean = 0;
    float spread = 0; // mean deviation
    uint32_t last_sample_ms = 0;

    // What was sent during a long silence is resent as soon as the line works again.
    uint32_t last_received_ms = 0;
    uint32_t silence_end_ms = 0;
    bool was_silent = false;

    uint32_t minimum = initial_resend_ms; // the line's round trip without queuing
    uint32_t minimum_seen_ms = 0;         // when a sample last came close to it

    // While probing, the channels send at their minimum rate, so that the line's queue drains and the minimum can be
    // measured again. Measuring it behind the link's own queue would raise it, and the rate with it, without end.
    bool probing = false;
    uint32_t probe_start_ms = 0;
    uint32_t probe_minimum = 0;

    // These cover all channels. Measured separately, each channel's best round could be the whole line's capacity.
    uint32_t bytes_in_flight = 0;
    std::array<uint32_t, 8> acknowledged_by_round = {}; // in bytes, newest first
    uint32_t round_start_ms = 0;

    uint64_t send_counter = 0;
    uint64_t newest_acknowledged = 0; // the highest send_order that is known to have arrived
    bool has_loss = false;
    bool is_lossy = false; // there were several losses lately
    uint32_t last_loss_ms = 0;
    float reordered_share = 0; // of the records that were sent once
};
