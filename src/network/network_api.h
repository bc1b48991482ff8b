// The network session: its peers, their message queues and the "network" thread.
//
// The server has a local player, peer 0, whose messages move in memory between the entry with id 0 in `peers` and
// `host_peer`, which represents the server as it does on a client.
#pragma once

#include <deque>
#include <map>

#include "foundation/containers/shared_ptr.h"
#include "foundation/threads/thread.h"
#include "network/network_peer.h"
#include "network/requests/request.h"
#include "network/server_settings.h"

class c_stranger_log;
class mm_network_object_client;
class mm_network_object_host;
class mm_p2p_packet_carrier;
class mm_p2p_service;
struct mm_network_client_event;
struct mm_network_host_event;
struct c_account_budget;
struct c_address_budget;
struct c_network_packet_logger;

mm_p2p_service& get_p2p_service();

// A player who is or was in this session, or an account of which only the number is known.
struct c_player_account
{
    uint16_t peer_id = 0;
    uint64_t steam_id = 0;
    mm_string name;
};

enum class e_connection_state : uint32_t
{
    idle = 0,
    running = 2,   // hosting, or receiving from the server
    connected = 3, // nothing received from the server yet
    failed = 4     // disconnect_text gives the reason
};

// All members are used only by the logic thread.
class mm_network_api : public mm_thread_object
{
public:
    explicit mm_network_api(mm_p2p_service& service = get_p2p_service());
    ~mm_network_api();

    mm_shared_ptr<mm_network_object_host> create_host();
    mm_shared_ptr<mm_network_object_client> create_client(uint64_t server);

    // Closes hosts and clients that have no other owner. Call it regularly, since closing takes several calls.
    void close_unreferenced_connections();
    void finish_connections(); // at exit: waits briefly until the remote ends have been notified

    // ---- The session. content_mask lists the world's content packs ----

    void reset_host(); // starts listening again, with no peers
    void start_session(uint32_t content_mask);
    void end_session(uint32_t content_mask);

    // Handle the transport's events.
    void handle_host_event(mm_network_host_event& event);
    void handle_client_event(mm_network_client_event& event, uint32_t content_mask);
    void update_client(uint32_t content_mask);

    // Send the queued messages: to all peers on the server, to the server on a client.
    void flush_server_queues();
    void flush_client_queues();

    // ---- Sending events. Pass the event's fields in wire order, or a filled event. mm_network_peer::send addresses
    // one peer ----

    // Sends to every joined peer. The server's own peer applies the event in its next update.
    template <class event, class... field> void send_to_all(const field&... fields)
    {
        broadcast(make_event<event>(fields...), &copy_event<event>, true, nullptr);
    }
    // Sends a change that the server has already applied.
    template <class event, class... field> void send_to_remote_peers(const field&... fields)
    {
        broadcast(make_event<event>(fields...), &copy_event<event>, false, nullptr);
    }
    // Sends a change that the sender's client has already applied.
    template <class event, class... field> void send_to_others(const mm_network_peer& sender, const field&... fields)
    {
        broadcast(make_event<event>(fields...), &copy_event<event>, true, &sender);
    }

    // Sends what can only be seen or heard from nearby, such as a gesture.
    template <class event, class... field> void send_to_near(const mm_vec3d& position, const field&... fields)
    {
        broadcast(make_event<event>(fields...), &copy_event<event>, true, nullptr, &position);
    }

    // ---- Peers. The find functions return null if there is no match ----

    static constexpr uint32_t max_records_per_payload = 8192;
    static constexpr uint32_t max_records_before_admission = 8192; // in total

    mm_network_peer& create_host_peer();
    mm_network_peer& add_peer(uint16_t id, uint64_t steam_id);
    mm_network_peer* find_peer(uint16_t id);
    mm_network_peer* find_joined_peer(uint16_t id);
    mm_network_peer* find_joined_account(uint64_t account) const;
    mm_network_peer_info* find_player(uint16_t id);
    mm_network_peer_info& find_or_add_player(uint16_t id, const mm_string& name, bool is_host, bool is_admin,
                                             bool is_authorized);
    uint32_t count_players() const;         // all admitted players, joined or not
    void remove_peer(uint16_t id);          // the last peer takes its place
    void admit_peer(mm_network_peer& peer); // after a valid handshake: lifts the limits of unadmitted peers
    // Removes the peer at the end of the update. The log continues "left, because" with the cause.
    void remove_later(mm_network_peer& peer, const char* cause);
    void disconnect_peer(uint16_t id, e_leave_reason reason);

    c_account_budget& get_budget(const mm_network_peer& peer) { return get_budget(peer.steam_id); }
    c_account_budget& get_budget(uint64_t account); // see account_budget.h
    c_address_budget& get_address_budget(const mm_network_peer& peer);
    // Returns whether the text, which an account has caused, may be logged or shown: once per interval.
    [[nodiscard]] bool take_text(uint64_t account, const char* text, uint32_t interval_ticks);
    // Logs what the peer does, such as exceeding a limit. Each action is logged at most once in ten seconds per
    // account.
    void warn_about_peer(const mm_network_peer& peer, const char* action);
    std::string describe_account(const mm_network_peer& peer) const; // for the log: the account's id and address
    std::string describe_account(uint64_t account) const;            // for the log: such as "account 77 (Bob)"
    // Returns whether a log line about the peer, who isn't admitted, is within the limit.
    [[nodiscard]] bool take_stranger_line(const mm_network_peer& peer);

    // ---- Administrator actions (admin_actions.cpp). Each is announced to all players and, except for a kick, saved to
    // the config at once. Administrators can't be kicked or banned ----

    void kick_peer(uint16_t id);
    void ban_peer(mm_file_system& files, uint16_t id);
    // Also bans players who aren't here.
    void ban_account(mm_file_system& files, const c_player_account& player);
    void unban_account(mm_file_system& files, uint64_t account);
    void store_ban(mm_file_system& files, const c_player_account& player); // announces and disconnects nobody
    // Finds a player, who may have left, by their peer id or their account. The name of an unknown account is empty.
    std::optional<c_player_account> find_account(uint64_t number) const;
    void add_admin(mm_file_system& files, uint16_t id);
    void remove_admin(mm_file_system& files, uint16_t id);
    void add_auth(mm_file_system& files, uint16_t id);
    void remove_auth(mm_file_system& files, uint16_t id);

    mm_shared_ptr<mm_network_object_host> host;     // on a server
    mm_shared_ptr<mm_network_object_client> client; // on a client
    uint64_t connect_target_steam_id = 0;           // the server to join next
    uint32_t bytes_sent = 0;                        // of payload, in this session
    uint32_t bytes_received = 0;
    bool session_active = false;
    uint32_t max_players = 10;
    mm_string password; // required by a server, or supplied by a client
    std::unique_ptr<mm_network_peer> host_peer;
    mm_ring_queue<std::unique_ptr<mm_network_peer>> peers;
    mm_ring_queue<mm_network_peer*> joined_peers;                 // in the order of joining
    mm_ring_queue<c_pseudo_object*> departed_characters;          // removed from the world in the next tick
    mm_ring_queue<uint32_t> peers_to_remove;                      // ids
    mm_ring_queue<std::unique_ptr<mm_network_peer_info>> players; // as the server announced them
    mm_network_peer_info* local_player = nullptr;                 // peer 0 on a server, one of `players` on a client
    c_server_settings settings;
    uint16_t own_peer_id = 0; // assigned by the server
    uint32_t network_tick = 0;
    c_request_queue requests;
    c_network_message_list pending_single_messages; // for the server
    e_connection_state connection_state = e_connection_state::idle;
    mm_string disconnect_text;
    const std::unique_ptr<c_network_packet_logger> packet_logger;

private:
    using event_copier = std::unique_ptr<c_server_to_client_event> (*)(const c_server_to_client_event&);
    void broadcast(const c_server_to_client_event& event, event_copier copy, bool includes_loopback,
                   const mm_network_peer* excluded, const mm_vec3d* perceived_at = nullptr);

    template <class object> struct owned_object
    {
        mm_shared_ptr<object> handle;
        bool close_requested = false;
    };

    void tick() override;
    void on_end() override;
    template <class object> uint32_t tick_all(mm_ring_queue<object*>& objects);
    template <class object, class function>
    void close_unreferenced(mm_ring_queue<owned_object<object>>& handles, mm_ring_queue<object*>& ticked,
                            function request_close);

    uint32_t receive(mm_network_peer& peer, const mm_buffer& payload, uint32_t max_records);
    void receive_from_client(mm_network_peer& peer, const mm_buffer& payload);
    template <class function> void send_queues(mm_network_peer& peer, function post);
    void send_queues_to_client(mm_network_peer& peer);
    void announce(const mm_network_peer& peer, const char* text, bool send_rights);

    mm_p2p_service& service;
    const std::unique_ptr<mm_p2p_packet_carrier> carrier;
    std::map<uint64_t, std::unique_ptr<c_account_budget>> budgets; // by account
    std::map<std::string, std::unique_ptr<c_address_budget>> address_budgets;
    const std::unique_ptr<c_stranger_log> stranger_log;
    std::vector<std::pair<uint16_t, uint32_t>> informed_connections; // to be closed at that network tick
    std::deque<c_player_account> departed_players;                   // in this session, the latest last
    uint64_t connected_server = 0;                                   // the target of the last create_client

    std::mutex lock; // guards `hosts`, `clients` and the network thread's use of their elements
    mm_ring_queue<mm_network_object_host*> hosts;
    mm_ring_queue<mm_network_object_client*> clients;

    mm_ring_queue<owned_object<mm_network_object_host>> host_handles;
    mm_ring_queue<owned_object<mm_network_object_client>> client_handles;
};

void serialize_message_list_to_buffer(mm_buffer& out, c_network_message_list& list);

// Sends the list as one payload, or splits it, and if necessary its updates, into several that the receiver appends in
// order. A single message above the limit is dropped and logged.
void send_message_list(c_network_message_list list, uint32_t max_payload_size,
                       const std::function<void(mm_buffer payload)>& send);
