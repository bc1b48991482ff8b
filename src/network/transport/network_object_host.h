// The server's end of all links. The owner posts commands and polls events; the network thread does the rest.
//
// Carrier channels: a client connects on 0 and is answered on 1. Connection N then uses 4N + 4 toward the host and 4N +
// 5 toward the client (see mm_network_channel_pair).
#pragma once

#include "foundation/threads/locked_queue.h"
#include "network/transport/network_link.h"
#include "platform/p2p/p2p_callback.h"

#include <atomic>
#include <map>
#include <mutex>

enum class e_network_host_command : uint32_t
{
    start,
    shutdown,
    send,
    admit,
    close_connection,
    session_failed
};

struct mm_network_host_command
{
    e_network_host_command type = {};
    uint16_t connection_id = 0;
    mm_buffer payload;
    uint8_t channel = 0; // 0 to 7
    uint64_t account = 0;
};

enum class e_network_host_event : uint32_t
{
    connected,
    disconnected, // may refer to a connection that the owner has already removed
    data,         // `payload` is one complete message
    round_trip,
    closed
};

struct mm_network_host_event
{
    e_network_host_event type = {};
    uint16_t connection_id = 0;
    uint64_t account = 0;
    uint32_t reason = 0;
    mm_buffer payload;
    uint32_t round_trip_ms = 0;
};

struct mm_network_connection : mm_network_link
{
    uint16_t id = 0;
    bool closing = false; // a disconnect is under way
    bool is_admitted = false;
    uint32_t closing_start_ms = 0;
    uint32_t last_ping_ms = 0;
    uint32_t last_heard_ms = 0; // when it was made, or acknowledged a ping
};

class mm_network_object_host
{
public:
    static constexpr uint16_t max_connection_id = 16382; // the last one whose channels have 16-bit numbers
    static constexpr uint32_t ping_interval_ms = 1000;
    static constexpr uint32_t link_timeout_ms = 60000;
    static constexpr uint32_t shutdown_timeout_ms = 1000;
    static constexpr uint32_t closing_timeout_ms = 2000; // for the acknowledgement of a disconnect
    static constexpr uint32_t max_connections_per_account = 3;
    // Enough for a handshake, and for the request message that a client sends each frame while it waits for the reply.
    static constexpr uint32_t max_bytes_before_admission = 128 << 10;

    explicit mm_network_object_host(mm_packet_carrier& carrier) : packet(carrier) {}

    // For the owner, on any thread.
    void listen_for_sessions(mm_p2p_service& service); // before the service starts
    void post_start();
    void post_send(uint16_t connection_id, mm_buffer payload, uint8_t channel);
    void post_admit(uint16_t connection_id); // lifts max_bytes_before_admission and protects the session
    void post_close_connection(uint16_t connection_id);
    void post_shutdown();
    // Returns how many bytes posted on a data channel other than 0 haven't arrived yet.
    uint64_t get_download_backlog(uint16_t connection_id) const;
    [[nodiscard]] bool poll_event(std::unique_ptr<mm_network_host_event>& event) { return events.pop(event); }
    bool is_closed() const { return closed; } // the network thread is done with it

    // For the network thread. False when the host has finished.
    [[nodiscard]] bool tick(uint32_t now);
    void close(uint32_t reason);

private:
    enum class e_state
    {
        created,
        running,
        closing
    };

    void post(mm_network_host_command command);
    void post_event(mm_network_host_event event);
    void on_callback_p2p_session_request(const mm_p2p_event& event);
    void on_callback_p2p_session_connect_fail(const mm_p2p_event& event);

    void run_commands(uint32_t now);
    void run_command(mm_network_host_command& command, uint32_t now);
    void accept_clients(uint32_t now);
    void send_accept(mm_network_connection& connection);
    void receive_packets(uint32_t now);
    [[nodiscard]] bool handle_packet(mm_network_connection& connection, uint32_t now); // false if it was removed
    void handle_acknowledged_ping(mm_network_connection& connection, const mm_network_record& received, uint32_t now);
    void report_round_trip(const mm_network_connection& connection, uint32_t milliseconds);
    void update_connection(mm_network_connection& connection, uint32_t now);
    [[nodiscard]] bool update_shutdown(uint32_t now);
    void deliver(mm_network_connection& connection);

    mm_network_connection* find_connection(uint16_t id);
    mm_network_connection* find_connection_of(uint64_t account);
    mm_network_connection* add_connection(uint64_t account, uint64_t client_token, uint32_t now);
    void start_closing(mm_network_connection& connection, uint32_t now);
    void remove_connection(uint16_t id);

    e_state state = e_state::created;
    uint16_t last_connection_id = 0;
    mm_ring_queue<mm_network_connection> connections;
    mm_network_packet_buffer packet;
    uint32_t closing_start_ms = 0;

    std::atomic<bool> closed = false;
    locked_queue<mm_network_host_event> events;
    locked_queue<mm_network_host_command> commands;

    // Bytes on the data channels other than 0, by connection.
    struct c_download
    {
        uint64_t posted = 0;         // commands that haven't run yet
        uint64_t unacknowledged = 0; // records on the channels
    };
    void update_download(mm_network_connection& connection, uint64_t taken_bytes);
    mutable std::mutex download_lock;
    std::map<uint16_t, c_download> downloads;
    mm_p2p_callback session_request;
    mm_p2p_callback session_connect_fail;
};
