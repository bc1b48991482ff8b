// The per-tick matching of free couplings: connectors, docking doors and reactor parts.
//
// Nearby free couplings get each other as attraction targets. The server also joins pairs that are close and aligned,
// parts pairs that were switched off, and sends both to the clients.
#pragma once

#include "foundation/math/vector.h"

#include <functional>
#include <span>
#include <vector>

class c_scene_vehicle_component_dynamic_base;
class c_search_turns;
class c_vehicle_local_container;
class mm_network_api;
class mm_physics_scene;
struct c_magnetic_pull;

struct c_matched_coupling
{
    c_scene_vehicle_component_dynamic_base* component;
    c_magnetic_pull* pull;
    bool is_enabled;
};

// How one pair attracts and joins. Distances are squared, in square meters.
struct c_coupling_rule
{
    float attraction_distance = 0; // between the magnet points
    float corner_attraction_distance = 0;
    float join_distance = 0;
    float corner_join_distance = 0;        // from each corner to one of the partner's
    std::span<const mm_vec3> corners = {}; // offsets from the magnet point, in voxels
    bool mirrors_corners = false;
    float power = 1; // the same for both, since a stronger pull on one of them would drive the pair along
};

class c_coupling_matcher
{
public:
    c_coupling_matcher(c_vehicle_local_container& vehicles, mm_physics_scene& physics, mm_network_api& network,
                       c_search_turns& turns)
        : vehicles(vehicles), physics(physics), network(network), turns(turns)
    {
    }

    // Runs the matching over all of the container's lists.
    void match_connectors();

private:
    using component = c_scene_vehicle_component_dynamic_base;
    // Returns false if the two don't fit together.
    using rule_function = std::function<bool(component& own, component& other, c_coupling_rule& out_rule)>;

    // Parts the joined couplings that are switched off. Returns those that are enabled and free.
    std::vector<c_matched_coupling> collect_free(const std::vector<c_matched_coupling>& couplings);
    void match_pairs(const std::vector<c_matched_coupling>& free_couplings, const rule_function& get_rule);
    void match_pair(const c_matched_coupling& own, const c_matched_coupling& other, const c_coupling_rule& rule);
    void match_grippers(const std::vector<c_matched_coupling>& grippers);
    void join(component& a, component& b);

    c_vehicle_local_container& vehicles;
    mm_physics_scene& physics;
    mm_network_api& network;
    c_search_turns& turns;
};
