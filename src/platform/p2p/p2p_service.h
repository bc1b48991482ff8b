// The P2P service: authenticated, encrypted packets between processes over UDP.
//
// A server's id encodes its address. A player's id is derived from their key, so the sender of every packet is
// authenticated. Ids are never 0 and are below 2^63.
#pragma once

#include "platform/p2p/account.h"
#include "platform/p2p/p2p_callback.h"
#include "platform/p2p/p2p_event.h"
#include "platform/p2p/server_registration.h"
#include "platform/p2p/udp_socket.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

class mm_p2p_sessions;

// Hooks for tests. By default the steady clock is used and no datagram is dropped.
struct mm_p2p_options
{
    std::function<uint64_t()> now_ms;
    mm_udp_socket::lose_function lose_datagram;
    size_t max_sessions = 256;
    uint32_t client_address = 0; // which a client sends from, such as 127.0.0.2; 0 leaves the choice to the system
};

// A service is started once, as either a server or a client. All operations are thread-safe unless noted.
class mm_p2p_service
{
public:
    static constexpr uint32_t max_packet_size = 1200;

    explicit mm_p2p_service(mm_p2p_options options = {});
    ~mm_p2p_service();
    mm_p2p_service(const mm_p2p_service&) = delete;
    mm_p2p_service& operator=(const mm_p2p_service&) = delete;

    // Binds the game port for packets and the next port for server queries. Returns false if either is in use. A bind
    // address of 0 means all addresses.
    [[nodiscard]] bool start_server(uint32_t bind_address, uint16_t game_port);
    // An empty key file name selects the user's default key. A missing key is generated, which takes a moment.
    [[nodiscard]] bool start_client(const std::string& key_file, const std::string& display_name);
    // Returns 0 before the start. Takes no lock, so the crash handler may call it.
    uint64_t get_own_id() const { return own_id; }

    // Sends a packet, which may be lost, duplicated or reordered. Returns false if there is no session, the id is
    // invalid or the size isn't 1 to 1200 bytes.
    bool SendP2PPacket(uint64_t remote, std::span<const uint8_t> data, uint16_t channel);
    // Also services the sockets, including pending sends, so some thread must poll it every few milliseconds.
    [[nodiscard]] bool IsP2PPacketAvailable(uint32_t& size, uint16_t channel);
    // Removes the next packet, truncated to the buffer's size. Returns false if there is none.
    [[nodiscard]] bool ReadP2PPacket(std::span<uint8_t> buffer, uint32_t& size, uint64_t& sender, uint16_t channel);
    // Flushes pending sends, then sleeps until a datagram arrives or another thread calls wake_reader.
    void wait_for_packets(uint32_t at_most_ms);
    void wake_reader() { reader_wait.wake(); }
    // Both are false when there is no session.
    bool AcceptP2PSessionWithUser(uint64_t remote);
    bool CloseP2PSessionWithUser(uint64_t remote);
    // A protected session is never evicted to make room for a new one.
    void protect_session(uint64_t remote, bool is_protected);
    std::string get_address(uint64_t remote) const; // "192.0.2.7"; empty without a session
    // For a client: how often it has lost its session, because the account has joined the server from elsewhere, or the
    // server has restarted or dropped the client.
    uint32_t count_lost_sessions(uint64_t server) const;
    // Returns whether the latest loss was to another client with the same account.
    bool is_session_replaced(uint64_t server) const;
    // Packets always travel directly: relaying can be forbidden, but not allowed.
    bool AllowP2PPacketRelay(bool allow) { return !allow; }

    // Client-side account functions. The ticket is upper-case hexadecimal, valid only for this server and session, and
    // empty if there is no session.
    std::string GetPersonaName() const;
    std::string GetAuthSessionTicket(uint64_t server) const;
    void join(const std::string& connect_text); // "+connect " and a server's id

    // The server's side. 0 accepts the ticket, and e_p2p_event::auth_ticket_response follows.
    [[nodiscard]] uint32_t BeginAuthSession(std::span<const uint8_t> ticket, uint64_t account);
    void EndAuthSession(uint64_t account);

    // Set the information that the query port returns while the server is advertised.
    void SetModDir(const std::string& mod_dir);
    void SetProduct(const std::string& product);
    void SetGameDescription(const std::string& description);
    void SetServerName(const std::string& name);
    void SetMaxPlayerCount(uint32_t count);
    void SetDedicatedServer(bool is_dedicated);
    void SetGameTags(const std::string& tags);
    void set_stalled_game_tags(const std::string& tags); // returned while no frame has run for a second
    void SetMapName(const std::string& name);
    void SetPasswordProtected(bool is_protected);
    void SetBotPlayerCount(uint32_t count);
    void SetAdvertiseServerActive(bool is_active);
    void LogOnAnonymous();

    // Run the pending callbacks on the calling thread. The main thread calls these once per frame.
    void GameServer_RunCallbacks();
    void RunCallbacks();

private:
    friend class mm_p2p_callback;
    void RegisterCallback(mm_p2p_callback& callback);
    void UnregisterCallback(mm_p2p_callback& callback);
    void run_callbacks(bool game_server);

    uint64_t now() const;
    void answer_queries();

    const mm_p2p_options options;
    std::atomic<uint64_t> own_id = 0;
    mm_datagram_wait reader_wait;

    mutable std::mutex lock; // guards all up to the blank line; never held while a callback runs
    mm_p2p_event_queue events;
    std::unique_ptr<mm_p2p_sessions> sessions;
    mm_account account;
    std::string display_name;
    mm_server_registration registration;
    mm_udp_socket query_socket;
    uint64_t last_query_check = 0;
    uint64_t last_frame = 0;             // when GameServer_RunCallbacks ran
    std::optional<uint64_t> last_update; // of the sessions; 0 after each wait_for_packets, empty before the first

    std::recursive_mutex callback_lock; // held while a callback runs, so that close can wait for it
    std::vector<mm_p2p_callback*> callbacks;
};
