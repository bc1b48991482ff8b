// The state that coupled machinery parts share: modular engines, coal stores, steam pistons, rockets and trains.
//
// A vehicle builds the groups when it loads. The parts feed them in their update, and the vehicle then advances them.
#pragma once

#include <algorithm>
#include <array>

#include "audio/audio_loop_emitter.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/blend_value.h"
#include "vehicle/body/slots/fluid_contents.h"

class c_scene_vehicle_body;
class c_scene_vehicle_component_modular_engine;
class c_scene_vehicle_component_steam;
class c_scene_vehicle_component_train;

// Cylinders and their fittings, joined by "manifold" couplings.
struct c_vehicle_manifold_island
{
    using part_list = mm_ring_queue<c_scene_vehicle_component_modular_engine*>;

    part_list air_intakes, fuel_intakes, exhausts, coolant_ports;
    uint32_t member_count = 0;
    uint32_t cylinder_count = 0;
    mm_vec3d centre; // in the body's voxel grid, meters
    c_scene_vehicle_body* body = nullptr;
    float tick_sum_a = 0, tick_sum_a_previous = 0; // air supplied in this tick and the last
    float tick_sum_b = 0, tick_sum_b_previous = 0; // fuel supplied in this tick and the last
    c_vehicle_fluid_contents coolant;
    float degradation = 0; // scale left by sea water, 0 to 1
    float temperature = 20;
    float capacity = 1; // heat capacity
    float rps = 0;      // of the engine that it feeds
    c_math_blend_value<float> ambient{16, 20};
};

// The parts that turn with one crankshaft.
struct c_vehicle_engine_island
{
    float get_inertia() const { return force_sum / 100; }

    mm_ring_queue<c_vehicle_manifold_island*> manifolds;
    uint32_t member_count = 0;
    uint32_t cylinder_count = 0;
    mm_vec3d centre; // in the body's voxel grid, meters
    c_scene_vehicle_body* body = nullptr;
    c_audio_loop_emitter running_sound, starter_sound;
    float sound_pitch = 0;
    float sound_gain = 0;
    bool starter_request = false; // a starter ran in this tick
    float rps = 0;
    float force_sum = 1;
    float friction_sum = 0;
    float temperature = 0;   // of the hottest manifold
    uint32_t fire_count = 0; // cylinder firings so far
};

// The store shared by hoppers, ducts, fireboxes and furnaces that are joined by "coal" couplings.
struct c_vehicle_coal_island
{
    enum e_material : uint32_t
    {
        coal = 0,
        first_ingot = 6,
        uranium_ingot = 11,
        material_count = 12
    };

    int64_t get_total() const;
    int64_t get_room() const { return std::max(capacity - get_total(), int64_t{0}); }
    bool has_room() const { return get_room() > 0; }
    void serialize(mm_archive& archive);

    uint32_t capacity = 0;
    bool has_hopper = false;
    std::array<int32_t, material_count> amount = {};
};

// Returns whether the hoppers and ducts that are joined to the part leave no room when the vehicle spawns. Works in an
// editor, too, where they have no store yet.
bool starts_full_of_coal(const c_scene_vehicle_component_steam& part);

struct c_vehicle_steam_piston_island
{
    float cam_rotation = 0; // turns, 0 to 1
    float rotations_per_second = 0;
    float force = 0; // added by the pistons in this tick
};

struct c_vehicle_rocket_fuel
{
    // A rocket's whole push is the same however short it burns. Within a few ticks, it would throw away everything that
    // the vehicle hits. This allows four times the thrust.
    static constexpr float min_fuel_factor = 0.25f;
    // Worlds that were saved earlier may have lower factors. Their rockets keep their whole push, too.
    void limit_thrust();

    float fuel_factor = 0;
    uint32_t fuel_capacity = 0; // ticks of burn
    uint32_t fuel_burned = 0;
};

// The wheel sets of one body that are joined by "train" couplings.
struct c_vehicle_train_group
{
    uint32_t member_count = 0;
    float previous_drive = 0;
    float drive = 0;       // added by the parts in this tick
    float wheel_phase = 0; // turns, 0 to 1
    float wheel_turn_rate = 0;
    c_scene_vehicle_component_train* starter = nullptr; // the first member
};
