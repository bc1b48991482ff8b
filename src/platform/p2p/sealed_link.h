// Authenticated encryption for the datagrams of one session.
#pragma once

#include "platform/p2p/account.h"

#include <cstdint>
#include <optional>
#include <span>

struct mm_key_pair
{
    mm_key_bytes public_key;
    mm_key_bytes secret_key;
};

mm_key_pair make_session_key_pair();

// A sealed datagram is a u8 type, a u64 counter (little-endian), the encrypted content, and a 16-byte tag over all
// three. Each direction has its own key, and a counter is never reused with a key.
class mm_sealed_link
{
public:
    static constexpr size_t header_size = 1 + 8;
    static constexpr size_t overhead = header_size + 16;

    // These return false for a weak remote key, which would give a predictable shared secret.
    [[nodiscard]] bool start_client(const mm_key_pair& own, const mm_key_bytes& server_key);
    [[nodiscard]] bool start_server(const mm_key_pair& own, const mm_key_bytes& client_key);

    // Writes content.size() + overhead bytes.
    void seal(uint8_t type, std::span<const uint8_t> content, uint8_t* datagram);

    // Decrypts datagram.size() - overhead bytes. Returns false for a datagram that is forged, replayed or older than
    // the replay window.
    [[nodiscard]] bool open(std::span<const uint8_t> datagram, uint8_t* content);

private:
    static constexpr uint64_t window_size = 64;

    bool is_new(uint64_t counter) const;
    void mark_opened(uint64_t counter);

    mm_key_bytes send_key = {};
    mm_key_bytes receive_key = {};
    uint64_t last_sent = 0;
    uint64_t newest_opened = 0;
    uint64_t opened = 0; // bit n: newest_opened - n was opened
};
