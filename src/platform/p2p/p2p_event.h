// What the accounts and datagrams service tells its callbacks.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

enum class e_p2p_event : uint32_t
{
    servers_connected = 101,       // follows LogOnAnonymous
    servers_connect_failure = 102, // never comes: there is nobody to log on to
    servers_disconnected = 103,    // never comes either
    auth_ticket_response = 143,    // `account`'s ticket was checked, `result` 0 accepts it
    join_requested = 337,          // the player wants to join what `connect_text` names
    session_request = 1202,        // `account` sends packets; they wait until its session is accepted
    session_connect_fail = 1203    // no session with `account` came about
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
    static constexpr size_t max_size = 1024; // nobody pumps: the oldest goes

    void post(mm_p2p_event event);
    // The oldest event for the callbacks of a game server, or for all others.
    [[nodiscard]] bool take(bool game_server, mm_p2p_event& event);
    void remove(e_p2p_event id, uint64_t account);

private:
    std::vector<mm_p2p_event> events;
};
