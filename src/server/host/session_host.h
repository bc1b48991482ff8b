// The server side of a session: admits players, handles their messages, ticks the world and sends the results.
//
// Runs on the logic thread.
#pragma once

#include <map>
#include <string>

#include "foundation/math/vector.h"
#include "foundation/threads/locked_queue.h"
#include "game/session.h"
#include "network/record_list.h"
#include "platform/p2p/p2p_callback.h"

class c_application_state_game;
struct c_network_message_client_to_server_request;
struct c_network_message_client_to_server_request_spawn_vehicle;
struct mm_network_peer;

class c_session_host
{
public:
    static constexpr uint32_t max_elapsed_ms = 100; // the longest time that one update reports

    c_session_host(c_application_state_game& owner, const c_session& hosted);
    ~c_session_host();

    // Runs a server update if one is due, and returns whether it did.
    bool step();

    // Makes the next update disconnect an account whose ticket was rejected. Callable from any thread.
    void on_callback_validate_auth_ticket_response(const mm_p2p_event& event);

    bool are_all_sleeping = false; // the clock is fast-forwarding

private:
    void server_network_update();
    void evaluate_sleep_vote(mm_network_api& network);
    void set_all_sleeping(bool all_sleeping);
    void follow_wildlife_setting(mm_network_api& network);
    void advance_world();
    void send_player_states(mm_network_api& network);
    void remove_leaving_players(mm_network_api& network);
    void remove_banned_characters(mm_network_api& network);
    void process_peer_messages();                        // admission.cpp
    void apply_pending_events();                         // player_sync.cpp
    void sync_new_peer(mm_network_peer& joining);        // player_sync.cpp
    void keep_on_vehicle(mm_network_peer& peer);         // player_sync.cpp
    void free_from_carrier(const mm_network_peer& peer); // player_sync.cpp
    void announce(const mm_network_peer& joining);       // player_sync.cpp

    c_application_state_game& application;
    const c_session& session;
    bool is_wildlife_enabled;   // as last announced
    uint32_t logic_mark_ms = 0; // the time up to which updates have run
    uint32_t last_update_ms = 0;
    uint32_t net_stats_counter = 0;      // updates since the statistics were sent
    uint32_t peer_transform_counter = 0; // updates since the players' transforms were sent
    uint32_t peer_transform_period = 10;
    uint32_t checked_ban_count = 0; // the length of the list of bans when the characters were last compared with it
    uint32_t announcement_minute = 0;
    std::map<std::string, uint32_t> announcements; // in this minute, by address
    locked_queue<uint64_t> auth_failed_ids;        // accounts whose ticket was rejected
    record_list<c_network_message_client_to_server_request> received_request_messages;
    record_list<c_network_message_client_to_server_request_spawn_vehicle> received_spawn_vehicle_messages;
    mm_p2p_callback auth_ticket_response; // last, so that it closes before the members that it uses are destroyed
};
