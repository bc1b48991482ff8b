#include "network/transport/congestion_control.h"

#include "network/transport/network_record.h"

#include <algorithm>
#include <cmath>

static constexpr uint32_t shortest_round_ms = 10; // the resolution of the network thread's timers

void mm_congestion_control::on_received(uint32_t now)
{
    constexpr uint32_t long_silence_ms = 500;
    if (now - std::exchange(last_received_ms, now) < long_silence_ms)
        return;
    was_silent = true;
    silence_end_ms = now;
}

void mm_congestion_control::on_sent(mm_network_record& record, uint32_t now)
{
    if (record.send_count++ == 0)
    {
        record.first_send_ms = now;
        bytes_in_flight += record.wire_size();
    }
    record.last_send_ms = now;
    record.send_order = ++send_counter;
}

void mm_congestion_control::on_acknowledged(const mm_network_record& record, uint32_t now)
{
    // The acknowledgement of a resent record may belong to any of its copies, so it normally gives no sample. But on a
    // line that is slower than the timeout every record is resent; its first copy then gives an upper bound.
    constexpr uint32_t max_sample_age_ms = 500;
    const uint32_t since_first_send = now - record.first_send_ms;
    if (record.send_count == 1)
        add_sample(since_first_send, now);
    else if (!has_sample || now - last_sample_ms > max_sample_age_ms)
        add_sample(std::min(since_first_send, max_resend_ms), now);

    if (record.send_count == 1)
        reordered_share += ((record.send_order < newest_acknowledged ? 1.0f : 0.0f) - reordered_share) / 64;
    else if (now - record.last_send_ms >= minimum) // the answer is to the resent copy
        count_loss(now);
    if (record.send_count == 1 || static_cast<float>(now - record.last_send_ms) >= mean)
        newest_acknowledged = std::max(newest_acknowledged, record.send_order);

    // A round starts with an acknowledgement and lasts for the minimum round trip, so it measures what the line
    // carries without a queue.
    if (now - round_start_ms >= std::max(minimum, shortest_round_ms))
    {
        round_start_ms = now;
        std::shift_right(acknowledged_by_round.begin(), acknowledged_by_round.end(), 1);
        acknowledged_by_round[0] = 0;
    }
    acknowledged_by_round[0] += record.wire_size();
    bytes_in_flight -= record.wire_size();
}

// Since the last loss that was noticed: the repeated records hide nearly all others.
static constexpr uint32_t lossy_ms = 600000;

void mm_congestion_control::count_loss(uint32_t now)
{
    constexpr uint32_t first_interval_ms = 10000; // a single loss may be a coincidence

    const uint32_t interval = now - std::exchange(last_loss_ms, now);
    if (!std::exchange(has_loss, true) || static_cast<float>(interval) <= mean) // records that were lost together
        return;
    is_lossy = interval < (is_lossy ? lossy_ms : first_interval_ms);
}

bool mm_congestion_control::should_repeat(const mm_network_record& record, uint32_t channel_bytes, uint32_t now) const
{
    constexpr uint32_t max_channel_bytes = 10 << 10;
    constexpr uint32_t min_distance_ms = 10; // losses come in bursts
    constexpr float tolerance_ms = 10;

    // A narrow line loses what doesn't fit into its queue, and would lose even more.
    const bool is_queue_empty = mean < static_cast<float>(minimum) + 4 * spread + tolerance_ms;
    return is_lossy && now - last_loss_ms < lossy_ms && record.send_count == 1 && !record.is_repeated &&
           now - record.last_send_ms >= min_distance_ms && channel_bytes < max_channel_bytes && is_queue_empty;
}

// Returns how many of the best round's bytes may be in flight. On a line that reorders datagrams, most take longer than
// the minimum round trip without a queue.
float mm_congestion_control::get_flight_rounds() const
{
    constexpr float usual = 1.3f;
    constexpr float min_reordered_share = 0.1f; // fewer may come from lost acknowledgements
    return reordered_share < min_reordered_share
               ? usual
               : usual + 3 * spread / static_cast<float>(std::max(minimum, shortest_round_ms));
}

bool mm_congestion_control::may_send(uint8_t channel, uint32_t channel_bytes) const
{
    // Channel 0's usual share alone keeps a queue on a 2 Mbit/s line, so a probe halves it.
    const uint32_t guaranteed = channel != 0 ? 2 << 10 : probing ? 8 << 10 : 16 << 10;
    return channel_bytes < guaranteed ||
           (!probing && static_cast<float>(bytes_in_flight) <
                            static_cast<float>(std::ranges::max(acknowledged_by_round)) * get_flight_rounds());
}

// Smooths with the gains of RFC 6298.
void mm_congestion_control::add_sample(uint32_t sample, uint32_t now)
{
    const float value = static_cast<float>(sample);
    if (!has_sample)
    {
        has_sample = true;
        mean = value;
        spread = value / 2;
        minimum = sample;
    }
    spread += (std::abs(value - mean) - spread) / 4;
    mean += (value - mean) / 8;
    last_sample_ms = now;
    update_minimum(sample, now);
}

// A minimum that no sample has come close to for a second is measured again, so it follows a line that gets slower.
void mm_congestion_control::update_minimum(uint32_t sample, uint32_t now)
{
    constexpr uint32_t max_age_ms = 1000;
    constexpr uint32_t tolerance_ms = 5;

    minimum = std::min(minimum, sample);
    if (sample <= minimum + minimum / 8 + tolerance_ms)
    {
        minimum_seen_ms = now;
        probing = false;
    }
    else if (probing)
    {
        probe_minimum = std::min(probe_minimum, sample);
        if (now - probe_start_ms > 2 * sample) // one round trip to drain the queue, and one to measure
        {
            minimum = probe_minimum;
            minimum_seen_ms = now;
            probing = false;
        }
    }
    else if (now - minimum_seen_ms > max_age_ms)
    {
        probing = true;
        probe_start_ms = now;
        probe_minimum = sample;
    }
}

bool mm_congestion_control::is_resend_due(const mm_network_record& record, uint32_t now) const
{
    constexpr float min_margin_ms = 20;
    constexpr uint32_t tries_per_doubling = 3;

    const float waited = static_cast<float>(now - record.last_send_ms);
    // A later record overtook it, and not only because datagrams take different times.
    if (record.send_order < newest_acknowledged && waited > mean + std::max(3 * spread, mean / 16))
        return true;
    // A record that was lost twice holds up everything after it. While the line works, its next copies don't wait for
    // an answer to the last.
    if (record.send_count > 2 && has_sample && now - last_sample_ms < 100 && waited > mean / 2)
        return true;
    if (was_silent && static_cast<int32_t>(silence_end_ms - record.last_send_ms) > 0 && waited > mean)
        return true;
    const float timeout = has_sample ? mean + std::max(4 * spread, min_margin_ms) : initial_resend_ms;
    const uint32_t doublings = std::min((record.send_count - 1) / tries_per_doubling, 6u);
    return waited >= std::min(timeout * static_cast<float>(1u << doublings), static_cast<float>(max_resend_ms));
}
