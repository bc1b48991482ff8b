// Impacts on a vehicle body, and the holes that they leave in its hull.
#pragma once

#include "foundation/math/vector.h"
#include "vehicle/body/hull/vehicle_compartment.h"

#include <unordered_map>
#include <vector>

class c_scene_ocean;
class c_scene_oil_spill;
class c_scene_vehicle_body;
class c_scene_vehicle_component_base;

struct c_vehicle_body_impact
{
    static constexpr int32_t rotor_hit = 1; // every other kind is a structural impact

    int32_t kind = 0;
    mm_vec3 position;  // relative to the body's center of mass
    mm_vec3 local_hit; // of a rotor hit, in the rotor's frame
    float magnitude = 0;
    float radius = 0; // meters
    bool ignite = false;
};

// A damaged block that borders on one side of a breach.
struct c_vehicle_body_breach_face
{
    const c_scene_vehicle_component_base* block = nullptr;
    mm_vec3i voxel;
};

struct c_vehicle_body_breach_side
{
    static constexpr int32_t outside = -1;

    int32_t key = outside; // or the index of a compartment
    std::vector<c_vehicle_body_breach_face> faces;
};

struct c_vehicle_body_breach
{
    c_vehicle_body_breach_side& find_or_add_side(int32_t key);

    std::vector<c_vehicle_body_breach_side> sides;
    mm_vec3 position;              // of the impact, relative to the body's center of mass
    mm_vec3i voxel_min, voxel_max; // of the damaged voxels
    c_vehicle_leak_record leak;
};

class c_vehicle_body_breach_list
{
public:
    // Keeps the breach only if it connects two sides and has a face that no other breach has, so that repeated impacts
    // on a wreck don't grow the list.
    void add(c_vehicle_body_breach breach);
    // Drops what has been repaired, then moves one tick's fluid through each breach.
    void exchange_fluids(c_scene_vehicle_body& body, const c_scene_ocean& ocean, c_scene_oil_spill& oil_spill);

    const std::vector<c_vehicle_body_breach>& get() const { return breaches; }
    // Returns whether the sea comes in through any breach and stays.
    bool is_leaking() const;

private:
    void remove_repaired();
    void forget_face(int32_t key, const mm_vec3i& voxel);

    std::vector<c_vehicle_body_breach> breaches;
    std::unordered_map<uint64_t, uint32_t> face_counts; // by side key and voxel
};
