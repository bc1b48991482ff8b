// Who takes part in the session, and what the server and each of them still have to tell each other.
#pragma once

#include "network/events/event.h"
#include "network/messages/message.h"
#include "network/relayed_fields.h"

class c_pseudo_object;

// A player as all processes of the session know him. Clients keep just this.
struct mm_network_peer_info
{
    uint16_t peer_id = 0; // 0 is the server's own player, which has no character
    mm_string name;
    c_pseudo_object* character = nullptr;
    bool is_loopback = false; // the player of this very process: what it says moves in memory
    bool is_host = false;     // who hosts the session; doesn't count as a player
    bool is_admin = false;
    bool is_authorized = false;

    // Where he is, as his own process last said.
    mm_vec3d reported_position; // in the body's space while he is attached to one
    mm_vec3d world_position;
    uint32_t attached_vehicle_id = 0; // 0: to none
    uint32_t attached_body_index = 0;
    mm_vec3d sync_position; // in the world, kept up with the body by the server; what distances are measured from
    bool has_transform = false;
    c_character_animation_state animation;

    std::array<uint32_t, 5> statistics = {}; // of his process
    uint32_t round_trip_ms = 0;
};

// What a peer was last told of where a vehicle's bodies are.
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
    uint32_t answers_left = 16; // each can be megabytes. He needs two, and some for questions that were on their way
    bool has_baseline = false;  // he has all of it, and follows it
    mm_buffer baseline;         // the state that he has; he gets what differs from it
    c_peer_vehicle_motion motion;
};

// A zone on a peer's map.
struct c_peer_map_zone
{
    uint32_t zone_index = 0;
    mm_string name;
    mm_vec3d position;
};

// What a player may still ask for. It comes back with the updates.
struct c_request_budget
{
    static constexpr uint32_t most_requests = 4096;
    static constexpr uint32_t requests_an_update = 64;
    static constexpr uint32_t bytes_a_request = 256; // a longer one counts as several: all players get a copy of it
    static constexpr uint32_t most_objects = 64;     // that he throws or puts into the world
    static constexpr uint32_t updates_an_object = 15;

    void refill(uint32_t network_tick);

    uint32_t requests = most_requests;
    uint32_t objects = most_objects;
    uint32_t refill_tick = 0;
    bool is_exceeded = false; // until it is whole again: the log says it once
};

struct mm_network_peer : mm_network_peer_info
{
    enum e_state : int32_t
    {
        connected,
        accepted, // the handshake was good
        joined    // has loaded the world
    };

    mm_network_peer();
    ~mm_network_peer();

    // What he is told with the update of this tick. Null while none is open, and before he has joined.
    c_event_list* get_events();
    void open_update(uint32_t network_tick, uint32_t elapsed_ms);

    c_peer_vehicle* find_loaded_vehicle(uint32_t vehicle_id); // null when he doesn't have it
    c_peer_vehicle& add_loaded_vehicle(uint32_t vehicle_id);
    void remove_loaded_vehicle(uint32_t vehicle_id);
    bool has_map_vehicle(uint32_t vehicle_id) const;
    void add_map_addon_zone(const c_peer_map_zone& zone);

    int32_t state = connected;
    uint32_t connected_ms = 0; // when he came, by get_time_milliseconds
    uint64_t steam_id = 0;     // his account; 0 for this process
    uint32_t handshake_count = 0;
    bool is_host_link = false;

    c_request_budget request_budget;
    c_network_message_list incoming;
    c_network_message_list list_queue;   // to be sent together
    c_network_message_list single_queue; // each by itself, on a channel where it holds up nothing else
    c_network_message_server_to_client_update* update_message = nullptr; // in list_queue
    c_event_list waiting_events; // of the server's own player, for his next update: see mm_network_api::tell_all

    // Bytes of payload.
    uint32_t bytes_received = 0;
    uint32_t last_received = 0;
    uint32_t bytes_sent = 0;
    uint32_t last_sent = 0;

    // What he knows of the world.
    mm_ring_queue<c_peer_vehicle> loaded_vehicles;
    mm_ring_queue<uint32_t> map_vehicles; // ids
    mm_ring_queue<c_peer_map_zone> map_zones;
    int32_t tile_x = 0; // the tile that he is in, or was until he left it far enough
    int32_t tile_z = 0;
    bool recompute_tile = true;
    bool waiting_to_spawn = false; // wants to be told when his surroundings are there
    bool sleeping = false;
    bool map_open = false;
};
