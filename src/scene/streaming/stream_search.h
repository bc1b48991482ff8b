// Finds the objects and vehicles to load around the players, and those to unload.
//
// Objects and vehicles that touch are loaded and unloaded together as a batch, so a crate never falls through a deck
// that isn't loaded yet. The unload distance is greater than the load distance.
#pragma once

#include <cfloat>
#include <memory>
#include <unordered_map>
#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"

class c_pseudo_object;
class c_scene;
class c_scene_ropes;
class mm_file_system;
class mm_network_api;
struct c_vehicle_record;

struct c_stream_batch
{
    static constexpr double margin = 1; // added around each member's bounds

    void add_object(const c_pseudo_object& object);
    void add_vehicle_record(const c_vehicle_record& record, const c_scene_ropes& ropes);
    uint32_t size() const { return objects.size() + vehicles.size(); }

    mm_ring_queue<uint32_t> objects, vehicles; // ids
    mm_aabb bounds = {{DBL_MAX, DBL_MAX, DBL_MAX}, {-DBL_MAX, -DBL_MAX, -DBL_MAX}};
};

using c_stream_batch_list = mm_ring_queue<std::unique_ptr<c_stream_batch>>;

// Merges batches whose bounds overlap.
void merge_stream_batches(c_stream_batch_list& batches);

// One streaming search. It also starts the loads: objects leave their lists, and vehicle files start being read.
class c_stream_search
{
public:
    static constexpr float load_radius = 1900; // meters
    static constexpr float keep_radius = 2100;
    static constexpr float far_radius = 2500; // everything beyond this is unloaded

    // What a heap of objects may cost: bodies that touch each other cost time with the square of their number. The
    // others stay dormant until there is space.
    static constexpr uint32_t max_live_objects = 4096;
    static constexpr uint32_t max_live_objects_per_cubic_meter = 64;

    // Characters of players who have left stay in the world up to these limits. Any number of accounts may join and
    // leave, so the others are dormant until their player returns.
    static constexpr uint32_t max_live_departed = 64;
    static constexpr uint32_t max_departed_nearby = 4; // on land, within 50 m of another one

    c_stream_search(c_scene& world, mm_file_system& file_system, const mm_network_api& network);

    void find_stream_candidates(); // creates one batch per candidate
    void grow_stream_batches();    // adds whatever touches a batch
    void unload_departed();        // those above these limits, and short visitors; what touches them stays

    c_stream_batch_list loads, unloads;

private:
    // A place that keeps its surroundings loaded.
    struct loader
    {
        // Scaled as if the reach were load_radius.
        double get_distance_sq(const mm_vec3d& place) const;

        mm_vec3d position;
        float reach = 0; // meters
    };

    void keep_cargo(c_vehicle_record& record);
    float get_nearest_loader_distance_sq(const mm_vec3d& position) const; // FLT_MAX without loaders
    float get_nearest_loader_distance_sq(const c_vehicle_record& record) const;
    static bool is_left_behind(float distance_sq, float load_distance_sq);
    void find_loads();
    void find_unloads();
    void load(c_pseudo_object& object, c_stream_batch& batch);
    void load(c_vehicle_record& record, c_stream_batch& batch);
    void unload(c_pseudo_object& object, c_stream_batch& batch);
    void unload(c_vehicle_record& record, c_stream_batch& batch);
    void load_touching(c_stream_batch& batch);
    void unload_touching(c_stream_batch& batch);
    void keep_what_is_near(c_stream_batch& batch);

    void count_live_object(const c_pseudo_object& object);
    bool is_in_the_way(const c_pseudo_object& departed) const;
    // Returns false if too many objects are live, in the world or at this place.
    bool take_object_allowance(const c_pseudo_object& object);
    // Returns false if the vehicle's buyer would have too many bodies loaded.
    bool take_body_allowance(const c_vehicle_record& record);

    c_scene& scene;
    mm_file_system& files;
    const mm_network_api& network;
    std::unordered_map<uint64_t, uint32_t> loaded_bodies;   // of the vehicles that each account has bought
    std::unordered_map<uint64_t, uint32_t> objects_by_cell; // live objects per cubic meter
    uint32_t live_object_count = 0;
    std::vector<const c_pseudo_object*> live_departed; // characters of players who have left
    mm_ring_queue<loader> loaders;                     // the players, and vehicles that stay loaded
    mm_ring_queue<mm_aabb> zones;                      // areas around the loaders' tiles, which limit batch growth
    mm_ring_queue<c_vehicle_record*> loaded_vehicles;  // vehicles that may unload and aren't in a batch yet
};
