// Loads and unloads the world around the players, and tells them what they need to know of it.
#pragma once

#include "scene/streaming/stream_search.h"

class c_scene;
class mm_file_system;
class mm_network_api;
struct c_vehicle_record;

class c_world_sync
{
public:
    // After each tick, on the server only.
    void update(c_scene& scene, mm_file_system& files, mm_network_api& network);
    // Those that the vehicle holds go with the next update.
    void discard_drill_rods(c_scene& scene, uint32_t vehicle_id);
    void hurry_state_sync() { state_sync_countdown = 0; } // after something has jumped

private:
    void search(c_scene& scene, mm_file_system& files, const mm_network_api& network);
    void complete_load_batches(c_scene& scene, mm_file_system& files, mm_network_api& network);
    void complete_unload_batches(c_scene& scene, mm_file_system& files, mm_network_api& network);
    void sync_map_zones(c_scene& scene, mm_network_api& network);
    void sync_map_vehicles(c_scene& scene, mm_file_system& files, mm_network_api& network);
    void purge_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, uint32_t index);
    void sync_map_vehicle(const c_vehicle_record& vehicle, mm_network_api& network);
    void remove_marked_objects(c_scene& scene, mm_network_api& network);
    void sync_next_state(c_scene& scene, mm_network_api& network); // state_sync.cpp

    c_stream_batch_list pending_loads;
    c_stream_batch_list pending_unloads;
    uint32_t scan_countdown = 0;       // updates until the next search
    uint32_t state_sync_countdown = 0; // updates until the next state is sent
    uint32_t map_sync_counter = 0;
    bool is_map_sync = false;  // in every 60th update the players' maps are brought up to date
    bool purge_pending = true; // objects that are not live may be marked for removal: after a load, too
};
