// Finds what is to be loaded around the players, and what they have left behind.
//
// Objects and vehicles that touch each other come and go together, as a batch: a crate never falls through the deck of
// a ship that isn't there yet. Once loaded, a thing stays until its players are further away than they were.
#pragma once

#include <cfloat>
#include <memory>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"

class c_pseudo_object;
class c_scene;
class mm_file_system;
class mm_network_api;
struct c_vehicle_record;

struct c_stream_batch
{
    static constexpr double margin = 1; // around the box of each member

    void add_object(const c_pseudo_object& object);
    void add_vehicle_record(const c_vehicle_record& record);
    uint32_t size() const { return objects.size() + vehicles.size(); }

    mm_ring_queue<uint32_t> objects, vehicles; // ids
    mm_aabb bounds = {{DBL_MAX, DBL_MAX, DBL_MAX}, {-DBL_MAX, -DBL_MAX, -DBL_MAX}};
};

using c_stream_batch_list = mm_ring_queue<std::unique_ptr<c_stream_batch>>;

// Makes one of all that touch.
void merge_stream_batches(c_stream_batch_list& batches);

// One search. What it finds is on its way: objects have left their lists, and the files of vehicles are being read.
class c_stream_search
{
public:
    static constexpr float load_radius = 1900; // metres
    static constexpr float keep_radius = 2100;
    static constexpr float far_radius = 2500; // beyond it everything is unloaded

    c_stream_search(c_scene& world, mm_file_system& file_system, const mm_network_api& network);

    void find_stream_candidates(); // a batch each
    void grow_stream_batches();    // by what they touch

    c_stream_batch_list loads, unloads;

private:
    float get_nearest_loader_distance_sq(const mm_vec3d& position) const; // the largest float without any
    bool is_left_behind(const mm_vec3d& position, float load_distance_sq) const;
    void find_loads();
    void find_unloads();
    void load(c_pseudo_object& object, c_stream_batch& batch);
    void load(c_vehicle_record& record, c_stream_batch& batch);
    void unload(c_pseudo_object& object, c_stream_batch& batch);
    void unload(c_vehicle_record& record, c_stream_batch& batch);
    void load_touching(c_stream_batch& batch);
    void unload_touching(c_stream_batch& batch);
    void keep_what_is_near(c_stream_batch& batch);

    c_scene& scene;
    mm_file_system& files;
    mm_ring_queue<mm_vec3d> loaders;                  // the players, and the vehicles that stay loaded without them
    mm_ring_queue<mm_aabb> zones;                     // around their tiles: batches grow no further
    mm_ring_queue<c_vehicle_record*> loaded_vehicles; // that could be unloaded, and are in no batch yet
};
