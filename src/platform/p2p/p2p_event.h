// Events that the P2P service delivers to its callbacks.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

enum class e_p2p_event : uint32_t
{
    servers_connected = 101,       // follows LogOnAnonymous
    servers_connect_failure = 102, // never posted: there is no central service
    servers_disconnected = 103,    // never posted
    auth_ticket_response = 143,    // `account`'s ticket was checked, `result` 0 accepts it
    join_requested = 337,          // the player wants to join what `connect_text` names
    session_request = 1202,        // `account` sends packets; they wait until its session is accepted
    session_connect_fail = 1203    // setting up a session with `account` failed, or a server has evicted it
};

struct mm_p2p_event
{
    e_p2p_event id = {};
    uint64_t account = 0;
    uint32_t result = 0;
    std::string connect_text;
};

// Events wait here until the main thread pumps them.
class mm_p2p_event_queue
{
public:
    static constexpr size_t max_size = 1024; // the oldest event is dropped beyond this

    void post(mm_p2p_event event);
    // The oldest event for the callbacks of a game server, or for all others.
    [[nodiscard]] bool take(bool game_server, mm_p2p_event& event);
    void remove(e_p2p_event id, uint64_t account);

private:
    std::vector<mm_p2p_event> events;
};
