// Loads and unloads the world around the players and keeps their clients up to date with it.
#pragma once

#include <vector>

#include "scene/streaming/stream_search.h"

class c_pseudo_object;
class c_scene;
class mm_file_system;
class mm_network_api;
struct c_server_to_client_event_load_env_state;
struct c_vehicle_record;
struct mm_aabb;
struct mm_buffer;
struct mm_network_peer;

// Returns the event that replaces a client's ropes with those of the world.
c_server_to_client_event_load_env_state make_ropes_event(const c_scene& scene);

class c_world_sync
{
public:
    // Call after each tick, on the server only.
    void update(c_scene& scene, mm_file_system& files, mm_network_api& network);
    // Marks the drill rods that the vehicle holds for removal in the next update.
    void discard_drill_rods(c_scene& scene, uint32_t vehicle_id);
    void request_purge() { purge_pending = true; } // call after marking an object that may be dormant
    // Lets the player spawn once what was stored around their character is loaded, such as the deck below it.
    void await_surroundings(uint16_t peer_id);
    void hurry_state_sync() { state_sync_countdown = 0; } // call after a teleport

private:
    void search(c_scene& scene, mm_file_system& files, const mm_network_api& network);
    void complete_load_batches(c_scene& scene, mm_file_system& files, mm_network_api& network);
    void admit_arrivals(mm_network_api& network);
    void complete_unload_batches(c_scene& scene, mm_file_system& files, mm_network_api& network);
    void sync_map_zones(c_scene& scene, mm_network_api& network);
    void sync_map_vehicles(c_scene& scene, mm_file_system& files, mm_network_api& network);
    void purge_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, uint32_t index);
    void sync_map_vehicle(const c_vehicle_record& vehicle, uint32_t index, mm_network_api& network);
    void age_stored_objects(const c_scene& scene, const mm_network_api& network);
    void remove_marked_objects(c_scene& scene, mm_network_api& network);
    void sync_next_state(c_scene& scene, mm_network_api& network); // these two are in state_sync.cpp
    void sync_object_states(const c_scene& scene, mm_network_api& network);

    c_stream_batch_list pending_loads;
    c_stream_batch_list pending_unloads;
    std::vector<uint16_t> arrivals;    // peers that wait for their surroundings
    uint32_t scan_countdown = 0;       // updates until the next search
    bool is_preparing_memory = false;  // one at a time, or saves would wait behind them on a slow machine
    uint32_t state_sync_countdown = 0; // updates until the next vehicle's state is sent
    float debt_payment = 0;            // bytes per update, see c_vehicle_local_container_entry::state_debt
    float state_budget = 0;            // bytes of objects' states that may be sent
    static constexpr uint32_t updates_per_map_sync = 60; // in which the players' maps are refreshed
    uint32_t map_sync_counter = 0;
    bool purge_pending = true; // dormant objects may be marked for removal; starts true for a loaded world
};

// Sends the states of the objects within the bounds to a player who has just loaded what they lie on.
void send_object_states(const c_scene& scene, const mm_aabb& bounds, mm_network_peer& peer);

// Applies the state of a tile's loose box on a client that simulates the tile.
void apply_tile_box_state(const c_scene& scene, const mm_buffer& state);

// Sends the record to the clients again, after a change that has no event of its own.
void resend_object(mm_network_api& network, c_pseudo_object& object);
