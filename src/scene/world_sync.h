// Decides which objects are loaded around the players, and tells the players what they need to know of it.
//
// Objects that touch each other are loaded and unloaded together, as a batch, and together with the vehicles that
// they lie on. Once loaded, an object stays until its players are further away than they were.
#pragma once

#include <cfloat>
#include <memory>

#include "foundation/geometry.h"
#include "foundation/ring_queue.h"

class c_pseudo_object;
class c_scene;
class mm_file_system;
class mm_network_api;
struct c_vehicle_record;

struct c_stream_batch
{
    static constexpr double margin = 1; // around the box of each member

    void add_object(const c_pseudo_object& object);
    void add_vehicle_record(const c_vehicle_record& vehicle);

    mm_ring_queue<uint32_t> objects;  // ids, as the next
    mm_ring_queue<uint32_t> vehicles; // their own streaming loads and unloads them
    mm_aabb bounds = {{DBL_MAX, DBL_MAX, DBL_MAX}, {-DBL_MAX, -DBL_MAX, -DBL_MAX}};
};

class c_world_sync
{
public:
    static constexpr float load_radius = 1900; // metres
    static constexpr float keep_radius = 2100;
    static constexpr float far_radius = 2500; // beyond it everything is unloaded

    // After each tick, on the server only.
    void update(c_scene& scene, mm_file_system& files, mm_network_api& network);
    // Those that the vehicle holds go with the next update.
    void discard_drill_rods(c_scene& scene, uint32_t vehicle_id);
    void hurry_state_sync() { state_sync_countdown = 0; } // after something has jumped

private:
    using batch_list = mm_ring_queue<std::unique_ptr<c_stream_batch>>;

    void scan(c_scene& scene, mm_file_system& files, mm_network_api& network);
    void find_stream_candidates(c_scene& scene, const mm_network_api& network, batch_list& loads, batch_list& unloads);
    void grow_stream_batches(c_scene& scene, mm_file_system& files, const mm_network_api& network, batch_list& loads,
                             batch_list& unloads);
    void keep_returned_objects(c_scene& scene, const mm_network_api& network, c_stream_batch& batch);

    void complete_load_batches(c_scene& scene, mm_network_api& network);
    void complete_unload_batches(c_scene& scene, mm_network_api& network);
    void sync_map_zones(c_scene& scene, mm_network_api& network);
    void sync_map_vehicles(c_scene& scene, mm_file_system& files, mm_network_api& network);
    void purge_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, uint32_t index);
    void sync_map_vehicle(const c_vehicle_record& vehicle, mm_network_api& network);
    void remove_marked_objects(c_scene& scene, mm_network_api& network);
    void sync_next_state(c_scene& scene, mm_network_api& network); // state_sync.cpp

    batch_list pending_loads;
    batch_list pending_unloads;
    uint32_t scan_countdown = 0;       // updates until the next search
    uint32_t state_sync_countdown = 0; // updates until the next state is sent
    uint32_t map_sync_counter = 0;
    bool is_map_sync = false;  // in every 60th update the players' maps are brought up to date
    bool purge_pending = true; // objects that are not live may be marked for removal: after a load, too
};

void merge_stream_batches(mm_ring_queue<std::unique_ptr<c_stream_batch>>& batches);

// To the players and the vehicles that never sleep. The largest float when there are none.
float get_nearest_loader_distance_sq(const c_scene& scene, const mm_network_api& network, const mm_vec3d& position);
