// What one account, and one address, may cause on the server. Budgets outlive connections, so reconnecting doesn't
// refill them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

// A token bucket that gains `refill` tokens every `ticks` network ticks.
template <uint32_t capacity, uint32_t refill, uint32_t ticks = 1> class c_rate_limit
{
public:
    static constexpr uint32_t max_tokens = capacity;

    uint32_t get_tokens(uint32_t network_tick) const
    {
        const uint64_t gained = uint64_t(network_tick / ticks - last_tick / ticks) * refill;
        return static_cast<uint32_t>(std::min<uint64_t>(tokens + gained, capacity));
    }

    // Returns false, and takes nothing, if there are too few tokens.
    [[nodiscard]] bool take(uint32_t network_tick, uint32_t cost = 1)
    {
        tokens = get_tokens(network_tick);
        last_tick = network_tick;
        if (cost > tokens)
            return false;
        tokens -= cost;
        return true;
    }

    bool is_full(uint32_t network_tick) const { return get_tokens(network_tick) == capacity; }

private:
    uint32_t tokens = capacity;
    uint32_t last_tick = 0;
};

// All limits are far above honest play. There are 62.5 network ticks per second.
struct c_account_budget
{
    static constexpr uint32_t bytes_per_request = 256;   // a longer request counts as several
    static constexpr uint32_t bytes_per_chat_line = 100; // charged in addition to the text
    static constexpr uint32_t max_loose_objects = 128;   // without drill rods that a rig holds
    static constexpr uint32_t refusal_wait_ticks = 63;

    // Returns whether the budget is the same as a new one, so that it needn't be kept.
    bool is_unused(uint32_t tick) const
    {
        return received_bytes.is_full(tick) && received_records.is_full(tick) && requests.is_full(tick) &&
               own_requests.is_full(tick) && request_bytes.is_full(tick) && own_request_bytes.is_full(tick) &&
               relayed_bytes.is_full(tick) && own_relayed_bytes.is_full(tick) && objects.is_full(tick) &&
               chat_bytes.is_full(tick) && own_chat_bytes.is_full(tick) && voice_bytes.is_full(tick) &&
               own_voice_bytes.is_full(tick) && admissions.is_full(tick) && tile_changes.is_full(tick) &&
               loose_objects.empty() && tick >= next_handshake_tick &&
               std::ranges::all_of(next_text_ticks, [&](const auto& line) { return tick >= line.second; }) &&
               tick >= commands_paid_tick;
    }

    // Exceeding these disconnects the player. They hold two maximal payloads, or the requests of a minute's outage.
    c_rate_limit<24 << 20, 16 << 10> received_bytes;
    c_rate_limit<32768, 512> received_records;

    // A handshake beyond these waits. Each admission and departure is logged, and sent to every player.
    c_rate_limit<16, 1, 625> admissions; // one per 10 s

    // Requests beyond these are ignored. What exceeds an `own_` limit also counts for the address.
    c_rate_limit<4096, 64> requests;
    c_rate_limit<1024, 8> own_requests;
    c_rate_limit<1280 << 10, 1024> request_bytes; // 64 KB/s
    c_rate_limit<8 << 10, 128> own_request_bytes; // 8 KB/s
    // Of requests that the server relays to all players. Looking around takes 1.25 KB/s, and each moving axis 0.6 KB/s.
    c_rate_limit<128 << 10, 128> relayed_bytes;   // 8 KB/s
    c_rate_limit<16 << 10, 24> own_relayed_bytes; // 1.5 KB/s
    c_rate_limit<64, 1, 15> objects;
    // Clients report their own position, and each tile that one reaches loads and reveals the 25 around it.
    c_rate_limit<16, 1, 188> tile_changes;      // one per 3 s, which suffices for 300 m/s
    c_rate_limit<32 << 10, 16> chat_bytes;      // 1 KB/s
    c_rate_limit<1 << 10, 1, 2> own_chat_bytes; // a line every four seconds
    c_rate_limit<64 << 10, 384> voice_bytes;    // 24 KB/s
    c_rate_limit<8 << 10, 32> own_voice_bytes;  // 2 KB/s

    std::map<std::string, uint32_t> next_text_ticks; // by log line about the account, or notice to the players
    std::vector<uint32_t> loose_objects;             // ids of what the player dropped, threw or placed, oldest first
    uint32_t next_handshake_tick = 0;                // a handshake waits until then
    uint32_t commands_paid_tick = 0;                 // until then, the player pays for the time of their chat commands
};

// What all accounts of one address may cause together, because new accounts cost nothing. An honest player hardly needs
// it, so that nobody else behind the same router or tunnel can use it up for them. It suffices for 32 players behind
// one router who all join, and join again at once.
struct c_address_budget
{
    bool is_unused(uint32_t tick) const
    {
        return requests.is_full(tick) && request_bytes.is_full(tick) && relayed_bytes.is_full(tick) &&
               chat_bytes.is_full(tick) && voice_bytes.is_full(tick) && admissions.is_full(tick) &&
               wrong_passwords.is_full(tick) && tick >= commands_paid_tick;
    }

    c_rate_limit<65536, 128> requests;
    c_rate_limit<2 << 20, 2048> request_bytes;  // 128 KB/s
    c_rate_limit<128 << 10, 256> relayed_bytes; // 16 KB/s
    c_rate_limit<32 << 10, 16> chat_bytes;      // 1 KB/s
    c_rate_limit<64 << 10, 384> voice_bytes;    // 24 KB/s

    // Handshakes wait while these are used up, except those of players whom the server knows.
    c_rate_limit<64, 1, 625> admissions;      // one per 10 s
    c_rate_limit<64, 1, 625> wrong_passwords; // one per 10 s

    uint32_t commands_paid_tick = 0; // like the account's
};
