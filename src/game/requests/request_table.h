// The request table: each request's handler and the right that its sender needs.
#pragma once

#include <optional>
#include <string>

#include "foundation/math/vector.h"
#include "game/session.h"
#include "network/requests/request.h"

struct c_network_message_client_to_server_request_spawn_vehicle;
struct mm_network_peer;

// The server's own peer, through which scripts act, has every right.
enum class e_request_right : uint8_t
{
    anyone,        // any joined player
    own_character, // a player with a character; any character id in the request must be that one
    workbench,     // an authorized player, while the rules allow spawning (or resetting) vehicles
    world,         // an administrator, or anyone while the settings menu isn't locked
    weapons,       // any joined player, while the rules allow weapons
    server_only
};

struct c_request_row
{
    using function = void (*)(const c_session& session, mm_network_peer& sender, c_client_to_server_request& request);

    int32_t id = 0;
    e_request_right right = e_request_right::anyone;
    function handle = nullptr;
    uint32_t cost = 1;                // of the sender's budget, in ordinary requests
    bool is_relayed = true;           // to all players in the same tick, and so charged to the budgets for that
    const char* menu_entry = nullptr; // of the Custom Menu, for the log; null if other players won't ask who did it
    // Returns what the request sets, for the log. Null if its entry only starts something.
    std::string (*describe_setting)(const c_client_to_server_request& request) = nullptr;
    uint32_t (*get_character_id)(const c_client_to_server_request& request) = nullptr; // null if it has none
    // Returns what the sender must be near, if that exists. Null if the request works at any distance.
    std::optional<mm_vec3d> (*find_target)(const c_scene& scene, const c_client_to_server_request& request) = nullptr;
};

bool may_ask(const mm_network_peer& sender, e_request_right right);
// For actions that spend what all players share. Returns whether the sender may use workbenches. Otherwise, they read
// that the action needs this right, and how to get it.
[[nodiscard]] bool check_workbench_right(mm_network_peer& sender, const char* action);

const c_request_row* find_request_row(int32_t id); // null for an unknown id

void log_action(const mm_network_peer& sender, const std::string& action); // names the sender and their account
// Logs who does this to a vehicle that they didn't buy, once in ten minutes.
void log_use_of_vehicle(const c_session& session, const mm_network_peer& sender, const char* action,
                        uint32_t vehicle_id);

// Takes those that have to wait until the sender has arrived.
void handle_client_request(const c_session& session, mm_network_peer& sender, c_request_list& requests);
// Call once per tick, before handling new ones.
void handle_waiting_requests(const c_session& session, mm_network_peer& sender);
// Handles a vehicle spawn. It is a separate message because of its size, but is checked like a request.
void handle_spawn_vehicle(const c_session& session, mm_network_peer& sender,
                          c_network_message_client_to_server_request_spawn_vehicle message);
