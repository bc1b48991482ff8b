// The participants of a session and their message queues.
#pragma once

#include <optional>

#include "foundation/containers/shared_buffer.h"
#include "foundation/containers/shared_ptr.h"
#include "network/events/event.h"
#include "network/messages/message.h"
#include "network/relayed_fields.h"
#include "network/requests/request.h"
#include "platform/player_audio_stream.h"
#include "serialisation/characters/character_input.h"

class c_pseudo_object;

// Why a player left, as sent to the players.
enum class e_leave_reason : uint32_t
{
    disconnected = 0,
    poor_network = 3, // this server doesn't send it
    auth_failed = 4,
    kicked = 5,
    banned = 6,
    gave_place = 7 // on a full server, to a player from another address
};

// The player data that every process knows. Clients store only this.
struct mm_network_peer_info
{
    uint16_t peer_id = 0; // 0 is the server's own player, which has no character
    mm_string name;
    c_pseudo_object* character = nullptr;
    bool is_loopback = false; // this process's local player, whose messages move in memory
    bool is_host = false;     // hosts the session, and doesn't count as a player
    bool is_admin = false;
    bool is_authorized = false;
    // Only in the list of a client: whether a notification has said that the player joined, or they were there before.
    bool is_announced = false;

    // The position that the player's client last reported.
    mm_vec3d reported_position; // in body space while attached to a body
    mm_vec3d world_position;
    uint32_t attached_vehicle_id = 0; // 0 if not attached
    uint32_t attached_body_index = 0;
    mm_vec3d sync_position; // world position, kept in step with the body by the server; used for distances
    mm_vec3d vehicle_lead;  // how far the server's vehicle was ahead of the reported world position; 0 if not attached
    bool has_transform = false;
    c_relayed_animation_state animation;

    // Returns whether the player's client has stopped answering, long before the connection counts as lost.
    bool is_silent() const { return round_trip_ms >= 10000; }
    // Returns whether it has missed a few answers. It may still return before anybody can take its player's place.
    bool is_stalled() const { return round_trip_ms >= 3000; }

    std::array<uint32_t, 5> statistics = {};               // reported by the player's client
    uint32_t round_trip_ms = 0;                            // or how long the client hasn't answered, if that is longer
    mm_shared_ptr<mm_player_audio_stream> platform_object; // the player's voice; set in mm_network_api::players
};

// The body transforms last sent to a peer for one vehicle.
struct c_peer_vehicle_motion
{
    std::vector<mm_mat4d> last_transforms; // the first body in the world, the others relative to it
    uint32_t next_send_tick = 0;
    uint32_t interval = 0; // network ticks
};

// A vehicle that a peer was sent.
struct c_peer_vehicle
{
    uint32_t vehicle_id = 0;
    uint32_t answers_left = 16; // replies can be megabytes; a client needs two, plus requests already in flight
    bool wants_data = false;    // requests that wait for an answer
    bool wants_state = false;
    uint32_t data_request_tick = 0;
    bool was_burning = false;      // in the design that it was sent
    bool has_baseline = false;     // the peer has the full state and receives deltas
    bool has_snapped_rope = false; // that snapped before the peer had the full state
    mm_shared_buffer baseline;     // the peer's current state, which deltas are relative to
    c_peer_vehicle_motion motion;
};

// A zone on a peer's map.
struct c_peer_map_zone
{
    uint32_t zone_index = 0;
    mm_string name;
    mm_vec3d position;
};

struct mm_network_peer : mm_network_peer_info
{
    enum e_state : int32_t
    {
        connected,
        accepted, // passed the handshake
        joined    // has loaded the world
    };

    mm_network_peer();
    ~mm_network_peer();

    // Returns the events of this tick's update, or of the next one if none is open. Returns null if the peer hasn't
    // joined.
    c_event_list* get_events();
    // Adds an event to the peer's next update, from its fields in wire order. Does nothing before the peer has joined.
    template <class event, class... field> void send(const field&... fields)
    {
        if (c_event_list* const events = get_events())
            events->push_back(std::unique_ptr<c_server_to_client_event>(new event(make_event<event>(fields...))));
    }
    void open_update(uint32_t network_tick, uint32_t elapsed_ms);

    c_peer_vehicle* find_loaded_vehicle(uint32_t vehicle_id); // null if the peer wasn't sent the vehicle
    c_peer_vehicle& add_loaded_vehicle(uint32_t vehicle_id);
    void remove_loaded_vehicle(uint32_t vehicle_id);
    bool has_map_vehicle(uint32_t vehicle_id) const;
    void add_map_addon_zone(const c_peer_map_zone& zone);

    int32_t state = connected;
    uint32_t connected_ms = 0;                     // get_time_milliseconds at connection
    uint64_t steam_id = 0;                         // account id; 0 for the local player
    std::string address;                           // "192.0.2.7"; empty if it isn't known
    std::optional<uint32_t> admitted_tick;         // network tick of the first admission
    std::optional<uint32_t> refused_tick;          // and of the first refusal since the last admission
    uint32_t last_request_tick = 0;                // network tick of its last requests, or 0
    double recent_way = 0;                         // meters moved lately, beyond flying; see is_arriving
    c_request_list waiting_requests;               // until the player has arrived
    std::optional<c_character_input> paused_input; // the controls that were released because it is silent
    uint32_t handshake_count = 0;
    e_leave_reason leave_reason = e_leave_reason::disconnected; // if the server removes the player
    const char* removal_cause = nullptr;                        // for the log; null if they left by themselves
    uint32_t records_before_admission = 0;
    bool has_exceeded_limit = false; // the connection is closing, and its data is discarded
    bool is_host_link = false;

    c_network_message_list incoming;
    c_network_message_list list_queue;   // to be sent together
    c_network_message_list single_queue; // sent one by one on channel 1, so that they don't delay updates
    c_network_message_server_to_client_update* update_message = nullptr; // in list_queue
    c_event_list waiting_events; // sent while no update is open, for the next one

    // Bytes of payload.
    uint32_t bytes_received = 0;
    uint32_t last_received = 0;
    uint32_t bytes_sent = 0;
    uint32_t last_sent = 0;

    // What the peer has been sent of the world.
    mm_ring_queue<c_peer_vehicle> loaded_vehicles;
    mm_ring_queue<uint32_t> map_vehicles; // ids
    mm_ring_queue<c_peer_map_zone> map_zones;
    int32_t tile_x = 0; // the player's tile, updated with hysteresis
    int32_t tile_z = 0;
    bool recompute_tile = true;
    mm_string workbench_vehicle_name; // of the vehicle that the player took into a workbench, until the next spawn
    bool waiting_to_spawn = false;    // notify the player once their surroundings are loaded
    bool sleeping = false;
    bool map_open = false;
    bool needs_ropes = false; // the next update replaces the client's ropes
};
