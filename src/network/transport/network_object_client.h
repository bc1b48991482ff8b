// The client's end of its link to a server. The owner posts commands and polls events; the network thread does the
// rest.
#pragma once

#include "foundation/threads/locked_queue.h"
#include "network/transport/network_link.h"

#include <atomic>

enum class e_network_client_command : uint32_t
{
    connect,
    send, // dropped unless connected
    disconnect
};

struct mm_network_client_command
{
    e_network_client_command type = {};
    uint64_t server = 0;
    mm_buffer payload;
    uint8_t channel = 0; // 0 to 7
};

enum class e_network_client_event : uint32_t
{
    connected,
    data, // `payload` is one complete message from the server
    disconnected
};

enum class e_disconnect_reason : uint32_t
{
    requested = 0,
    not_accepted = 4,
    link_timeout = 5,
    by_server = 6,
    replaced = 7 // by another client with the same account
};

struct mm_network_client_event
{
    e_network_client_event type = {};
    e_disconnect_reason reason = {};
    mm_buffer payload;
};

class mm_network_object_client
{
public:
    static constexpr uint32_t connect_interval_ms = 250;
    static constexpr uint32_t link_timeout_ms = 60000;
    static constexpr uint32_t disconnect_timeout_ms = 1000;

    explicit mm_network_object_client(mm_packet_carrier& carrier) : packet(carrier) {}

    // For the owner, on any thread.
    void post_connect(uint64_t server);
    void post_send(mm_buffer payload, uint8_t channel);
    void post_disconnect();
    [[nodiscard]] bool poll_event(std::unique_ptr<mm_network_client_event>& event) { return events.pop(event); }
    bool is_closed() const { return closed; } // the network thread is done with it

    // For the network thread. False when the client has finished.
    [[nodiscard]] bool tick(uint32_t now);
    void disconnect(e_disconnect_reason reason);

private:
    enum class e_state
    {
        idle,
        connecting,
        connected,
        disconnecting
    };

    void post(mm_network_client_command command);
    void post_event(mm_network_client_event event);

    void run_commands(uint32_t now);
    void connect(uint64_t server, uint32_t now);
    void start_disconnecting(uint32_t now);
    void receive_accept(uint32_t now);
    void receive_packets(uint32_t now);
    void handle_packet(uint32_t now);
    void deliver();
    void check_timeout(uint32_t now);

    e_state state = e_state::idle;
    uint32_t last_heard_ms = 0; // when the state began, or the server's last ping came
    uint32_t last_connect_ms = 0;
    uint32_t lost_sessions = 0; // of the carrier, when the link was made
    mm_network_link link;
    mm_network_packet_buffer packet;

    std::atomic<bool> closed = false;
    locked_queue<mm_network_client_event> events;
    locked_queue<mm_network_client_command> commands;
};
