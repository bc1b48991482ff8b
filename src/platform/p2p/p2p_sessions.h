// The authenticated, encrypted UDP sessions of a server or a client.
//
// A session is set up in six datagrams. The client repeats its own until the answer comes.
//   hello   u8 1, client key (32), first client key (32), cookie (16), padded to 128 bytes so that no answer is longer
//   cookie  u8 8, client key (32), cookie (16). The answer to a hello without the cookie of the sender's address; the
//           client repeats the hello with it. A server keeps nothing for an address that may be forged.
//   key     u8 2, client key (32), server key (32)
//   proof   sealed: public key of the account, nonce and signature (104)
//   ready   sealed: nothing. Only now does the session exist, and the server has kept no more than three keys before.
// After that either side sends
//   packet  sealed: u16 channel, 1 to 1200 bytes
//   close   sealed: nothing
//
// A client that has received nothing for a while renews its session with another set-up. The first client key is then
// the one from the session's first set-up, and otherwise 0. An account has one session, its newest. If another of its
// clients has been admitted since, the server answers the proof of a renewal with
//   replaced  u8 7, sealed: nothing
// If the server doesn't have the session, because it has restarted or dropped the client, it opens another one and
// answers the first proofs with this instead of "ready":
//   restarted  u8 9, sealed: nothing
#pragma once

#include "platform/p2p/account.h"
#include "platform/p2p/sealed_link.h"
#include "platform/p2p/udp_socket.h"
#include "platform/p2p/unread_packets.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class mm_p2p_event_queue;

// A server is known by its address: 2^56 + ip * 2^16 + port, always 17 digits.
uint64_t make_server_id(mm_udp_address address);
std::optional<mm_udp_address> get_server_address(uint64_t server_id);

// Not safe for several threads at once. All times are in milliseconds.
class mm_p2p_sessions
{
public:
    static constexpr uint32_t max_packet_size = mm_p2p_packet::max_size;

    mm_p2p_sessions(mm_p2p_event_queue& events, mm_udp_socket::lose_function lose, size_t max_sessions);
    ~mm_p2p_sessions();

    [[nodiscard]] bool start_server(mm_udp_address local);
    [[nodiscard]] bool start_client(const mm_account& account, uint32_t local_ip);

    // Processes received datagrams, repeats unanswered setup steps and expires old sessions.
    void update(uint64_t now);

    // Sends a packet. A client without a session starts one and holds the packet until it is open.
    [[nodiscard]] bool send(uint64_t remote, std::span<const uint8_t> data, uint16_t channel, uint64_t now);
    mm_unread_packets& unread_packets() { return unread; }

    // Sends the socket's buffered datagrams. Returns the socket handle for mm_datagram_wait.
    int flush();

    [[nodiscard]] bool accept(uint64_t remote);
    [[nodiscard]] bool close(uint64_t remote);
    void protect(uint64_t remote, bool is_protected);
    std::optional<mm_udp_address> get_address(uint64_t remote) const; // empty without a session

    // Empty without a session.
    std::optional<mm_account_proof> make_ticket(uint64_t server) const;
    // For a client: how often the server has answered a renewal with "replaced" or "restarted".
    uint32_t count_lost_sessions(uint64_t server) const;
    bool is_replaced(uint64_t server) const; // by a newer session of the same account
    [[nodiscard]] bool check_ticket(std::span<const uint8_t> ticket, uint64_t remote) const;

private:
    struct session;
    struct pending_client;

    void receive(const mm_udp_datagram& datagram);
    void receive_hello(const mm_udp_datagram& datagram);
    void drop_pending_client();
    [[nodiscard]] bool evict_session();
    void receive_cookie(const mm_udp_datagram& datagram);
    void receive_key(const mm_udp_datagram& datagram);
    void receive_proof(const mm_udp_datagram& datagram);
    void receive_sealed(const mm_udp_datagram& datagram);
    void receive_packet(session& from, std::span<const uint8_t> datagram);

    // Proves that a client can receive at the address. `age` 1 gives the one of the minute before.
    using cookie = std::array<uint8_t, 16>;
    cookie make_cookie(mm_udp_address address, uint32_t age) const;

    void start_set_up(session& with);
    void send_step(session& to);
    void finish_set_up(session& with);
    void open_session(const pending_client& client, const mm_account_owner& owner);

    void send_sealed(session& to, uint8_t type, std::span<const uint8_t> content);
    void send_sealed(mm_udp_address address, mm_sealed_link& link, uint8_t type, std::span<const uint8_t> content);
    void update_session(session& updated);
    void release_held(session& holder);
    void erase(session& erased);

    session* find(uint64_t remote) const;
    session* find(mm_udp_address address) const;

    mm_p2p_event_queue& events;
    mm_udp_socket socket;
    const size_t max_sessions;           // beyond this, an unprotected session is evicted
    const mm_account* account = nullptr; // a client's own
    bool is_server = false;
    uint64_t now = 0;
    uint64_t last_sweep = 0;

    mm_unread_packets unread;
    std::unordered_map<uint64_t, std::unique_ptr<session>> sessions; // by the other side's id
    std::unordered_map<uint64_t, session*> by_address;               // by its address, as a server id
    std::unordered_set<uint64_t> protected_accounts;                 // also while their session is being renewed
    std::vector<pending_client> pending;                             // oldest first, one per address
    std::vector<uint32_t> new_pending;                               // their addresses, since the last sweep
    std::array<uint8_t, 32> cookie_secret = {};
};
