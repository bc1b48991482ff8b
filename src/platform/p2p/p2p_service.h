// Accounts, sessions and datagrams: carries packets between processes over UDP and proves who sent them.
//
// A server is dialled by its id alone, which is its address. A player's id is made from a key that only he has, so the
// sender of every packet read here is known for certain. Ids are never 0 and below 2^63.
#pragma once

#include "platform/p2p/account.h"
#include "platform/p2p/p2p_event.h"
#include "platform/p2p/server_registration.h"
#include "platform/p2p/udp_socket.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

class mm_p2p_callback;
class mm_p2p_sessions;

// What tests replace. Left empty, the steady clock counts and every datagram is sent.
struct mm_p2p_options
{
    std::function<uint64_t()> now_ms;
    mm_udp_socket::lose_function lose_datagram;
};

// One process plays one part, once: a server or a client. All operations may be called by any thread, unless they say
// otherwise.
class mm_p2p_service
{
public:
    static constexpr uint32_t max_packet_size = 1200;

    explicit mm_p2p_service(mm_p2p_options options = {});
    ~mm_p2p_service();
    mm_p2p_service(const mm_p2p_service&) = delete;
    mm_p2p_service& operator=(const mm_p2p_service&) = delete;

    // Takes the game port for packets and the next one for questions about the server; false when either is taken.
    // A bind address of 0 stands for all addresses of the machine.
    [[nodiscard]] bool start_server(uint32_t bind_address, uint16_t game_port);
    // An empty key file stands for the user's own. A missing one is made, which takes a moment.
    [[nodiscard]] bool start_client(const std::string& key_file, const std::string& display_name);
    // 0 before the start. Takes no lock, so a crashing process may ask.
    uint64_t get_own_id() const { return own_id; }

    // Packets. Any of them may get lost, come twice or overtake another on its way.
    // False for a packet that surely won't go out: no session, nobody can have that id, or not 1 to 1200 bytes.
    bool SendP2PPacket(uint64_t remote, std::span<const uint8_t> data, uint16_t channel);
    // Also does the work on the sockets, for sent packets too: some thread must ask until there is none, every few
    // milliseconds.
    [[nodiscard]] bool IsP2PPacketAvailable(uint32_t& size, uint16_t channel);
    // Takes the packet; what doesn't fit into the buffer is cut off. False when there is none.
    [[nodiscard]] bool ReadP2PPacket(std::span<uint8_t> buffer, uint32_t& size, uint64_t& sender, uint16_t channel);
    // For the thread that reads them: what was sent last goes out, then it sleeps until something arrives or another
    // thread wakes it, since it has something to send.
    void wait_for_packets(uint32_t at_most_ms);
    void wake_reader() { reader_wait.wake(); }
    // Both are false when there is no session.
    bool AcceptP2PSessionWithUser(uint64_t remote);
    bool CloseP2PSessionWithUser(uint64_t remote);
    // Packets always travel directly: relaying can be forbidden, but not allowed.
    bool AllowP2PPacketRelay(bool allow) { return !allow; }

    // Accounts, the client's side. The ticket is upper-case hexadecimal text that only this server takes, and only
    // during the present session; it is empty when there is none.
    std::string GetPersonaName() const;
    std::string GetAuthSessionTicket(uint64_t server) const;
    void join(const std::string& connect_text); // "+connect " and a server's id

    // The server's side. 0 accepts the ticket, and e_p2p_event::auth_ticket_response follows.
    [[nodiscard]] uint32_t BeginAuthSession(std::span<const uint8_t> ticket, uint64_t account);
    void EndAuthSession(uint64_t account);

    // What the second port answers, once it is advertised.
    void SetModDir(const std::string& mod_dir);
    void SetProduct(const std::string& product);
    void SetGameDescription(const std::string& description);
    void SetServerName(const std::string& name);
    void SetMaxPlayerCount(uint32_t count);
    void SetDedicatedServer(bool is_dedicated);
    void SetGameTags(const std::string& tags);
    void SetMapName(const std::string& name);
    void SetPasswordProtected(bool is_protected);
    void SetBotPlayerCount(uint32_t count);
    void SetAdvertiseServerActive(bool is_active);
    void LogOnAnonymous();

    // Callbacks run inside these two only, on the thread that calls them: the main thread, once a turn.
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

    std::recursive_mutex callback_lock; // held while a callback runs, so that its end can be waited for
    std::vector<mm_p2p_callback*> callbacks;
};

// The process's own. It is never destroyed, since threads may use it until the very end.
mm_p2p_service& get_p2p_service();

// Calls a member function for every event of one kind, until it is closed or destroyed.
class mm_p2p_callback
{
public:
    mm_p2p_callback() = default;
    ~mm_p2p_callback() { close(); }
    mm_p2p_callback(const mm_p2p_callback&) = delete;
    mm_p2p_callback& operator=(const mm_p2p_callback&) = delete;

    // `callback.open<&c_example::on_event>(service, id, *this)`, before the service starts: what happens while nobody
    // listens is lost. The function must not take a lock that is held anywhere while a callback is closed.
    template <auto function, class owner> void open(mm_p2p_service& from, e_p2p_event event_id, owner& object)
    {
        close();
        id = event_id;
        target = &object;
        call = [](void* called, const mm_p2p_event& event) { (static_cast<owner*>(called)->*function)(event); };
        service = &from;
        service->RegisterCallback(*this);
    }

    // Waits for a call that is running, unless it is that call which closes.
    void close();

private:
    friend class mm_p2p_service;

    mm_p2p_service* service = nullptr; // while open
    e_p2p_event id = {};
    void* target = nullptr;
    void (*call)(void*, const mm_p2p_event&) = nullptr;
};
