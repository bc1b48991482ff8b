// Fluid, torque, electric and rope slots of vehicle components, and the networks that join them.
//
// Each tick, components exchange through their slots and write their demands; the vehicle then solves the networks and
// writes the results back into the slots. Everything runs on the logic thread.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "logic/links/vehicle_logic_slot.h"
#include "vehicle/body/slots/fluid_contents.h"

class c_scene_vehicle_body;
class c_scene_vehicle_component_base;
class mm_archive;
struct c_vehicle_component_coupling;

// ---- Fluids. Positive flows leave the network. A full network holds 1 unit (10 liters) ----

// What the fluid in a network can reach, as a mask.
enum e_fluid_users : uint32_t
{
    fluid_users_none = 0,
    fluid_users_stores = 1,  // tanks, compartments and other bodies, which take in whatever comes
    fluid_users_machines = 2 // engines, plants and the like, which draw what they need
};

struct c_vehicle_fluid_network
{
    // Does nothing if the slot is already a member.
    void add_slot(c_vehicle_fluid_slot* slot);

    c_vehicle_fluid_contents contents;
    uint32_t sources = 0; // a bit for each fluid that tanks, ports and the like may bring in
    uint32_t users = 0;   // e_fluid_users, also behind valves and pumps
    const c_scene_vehicle_body* body = nullptr;
    mm_vec3d centre_in_body; // mean position of the slots, relative to the body's center of mass
    mm_vec3d centre;         // the same point in the world, as of the last tick
    mm_ring_queue<c_vehicle_fluid_slot*> slots;
};

class c_vehicle_fluid_slot final : public c_vehicle_slot_base
{
public:
    // Limits of an exchange between the network and a component's own reservoir.
    struct reservoir_flow
    {
        float max_drain = 0;          // free volume in the reservoir
        float reservoir_pressure = 0; // relative to ambient_pressure
        float ambient_pressure = 0;   // acts on both sides
        float opening = 1;            // 0 to 1
        bool intake_only = false;
        bool outlet_only = false;
        uint32_t kind_mask = ~0u;    // a bit for each e_fluid_type that can pass
        uint32_t escaping_kinds = 0; // also leave the network, but don't enter the reservoir
    };

    c_vehicle_fluid_slot* as_fluid_slot() override { return this; }
    bool is_connected() const { return network != nullptr; }
    float get_pressure_at(const mm_vec3d& position) const;

    // Call each exchange at most once per tick. `moved` must be empty; it receives what left the network (negative for
    // what entered).
    void exchange_with_reservoir(const mm_vec3d& position, const reservoir_flow& flow,
                                 c_vehicle_fluid_contents& reservoir, c_vehicle_fluid_contents& moved);
    // Drains the network through a nozzle in the open and returns the volume of the water among what came out. Gases
    // always escape. Otherwise, air that the intake has swallowed would block the nozzle.
    float drain_through_nozzle(const mm_vec3d& position, reservoir_flow limits);
    // Exchanges between two networks. `head` is extra pressure that pushes from this one to the other.
    void exchange_with_slot(c_vehicle_fluid_slot& other, const mm_vec3d& position, const mm_vec3d& other_position,
                            float head, float opening, bool one_way, uint32_t kind_mask,
                            c_vehicle_fluid_contents& moved);
    void serialize(mm_archive& archive);

    c_scene_vehicle_component_base* owner = nullptr;
    c_vehicle_fluid_network* network = nullptr;
    float demand = 0;    // requested by the last exchange
    float flow = 0;      // granted for the next exchange
    float last_flow = 0; // granted for the last exchange
    float moved = 0;     // moved by the last exchange
};

// ---- Torque ----

struct c_vehicle_torque_network
{
    void add_slot(c_vehicle_torque_slot* slot);

    float rps = 0;        // revolutions per second
    float mass = 1;       // 1 + the sum of the slots' masses
    float total_mass = 1; // including linked networks
    mm_ring_queue<c_vehicle_torque_slot*> slots;
};

class c_vehicle_torque_slot final : public c_vehicle_slot_base
{
public:
    c_vehicle_torque_slot* as_torque_slot() override { return this; }
    void serialize(mm_archive& archive);

    c_scene_vehicle_component_base* owner = nullptr;
    c_vehicle_torque_network* network = nullptr;
    float mass = 0;                        // the load that the component puts on the shaft
    float demand = 0;                      // the speed that the component drives towards
    float flow = 0;                        // the network's speed
    float inertia = 0;                     // the network's total mass
    c_vehicle_torque_slot* link = nullptr; // the other side of a gearbox, clutch or hinge
    float factor = 1;                      // fraction of the torque that passes the link
    float ratio = 1;                       // speed ratio across the link
};

// ---- Electricity ----

// Charge is measured in kJ.
struct c_vehicle_electric_network
{
    // The charge shared during a tick by networks that are joined by closed switches.
    struct charge_pool
    {
        double capacity = 0;
        double charge = 0;
    };

    void add_slot(c_vehicle_electric_slot* slot);

    mm_ring_queue<c_vehicle_electric_slot*> slots;
    charge_pool own_pool;
    charge_pool* pool = nullptr; // own_pool of the first network in the group; null between ticks
};

class c_vehicle_electric_slot final : public c_vehicle_slot_base
{
public:
    c_vehicle_electric_slot* as_electric_slot() override { return this; }
    // Returns the fraction of full power available to a consumer. An EMP counter of 300 or more gives 0.
    float get_power_factor(bool ignore_supply = false) const;
    // Returns whether too little power is left for sensors and lamps. A battery never discharges completely.
    bool lacks_power() const { return get_power_factor() <= 0.01f; }
    // Draws charge for this tick from the pool and returns the fraction of `wanted` that was supplied.
    float draw_power(float wanted, bool ignore_supply = false);
    void serialize(mm_archive& archive);

    c_scene_vehicle_component_base* owner = nullptr;
    c_vehicle_electric_network* network = nullptr;
    uint32_t emp = 0;                               // ticks
    c_vehicle_electric_slot* linked_slot = nullptr; // the other side of a closed switch
    bool stores_charge = false;
    float supply = 0; // fill level of the pool, 0 to 1
    // Batteries only: the fill level, 0 to 1. What a lamp draws in a tick would vanish in a float.
    double p_charge = 0;
    float p_capacity = 0; // batteries only
};

// ---- Ropes and sails ----

struct c_vehicle_rope_network
{
    void add_slot(c_vehicle_rope_slot* slot);

    mm_ring_queue<c_vehicle_rope_slot*> slots;
};

class c_vehicle_rope_slot final : public c_vehicle_slot_base
{
public:
    c_vehicle_rope_slot* as_rope_slot() override { return this; }
    void serialize(mm_archive& archive);

    c_vehicle_rope_network* network = nullptr;
    uint32_t attachment = 0; // non-zero while a rope is attached
};

class c_vehicle_sail_slot final : public c_vehicle_slot_base
{
public:
    c_vehicle_sail_slot* as_sail_slot() override { return this; }
};

// ---- Couplings between adjacent components ----

struct c_vehicle_coupling_slot
{
    const c_vehicle_component_coupling* coupling = nullptr;
    const c_vehicle_component_coupling* partner_coupling = nullptr; // null while free
    c_scene_vehicle_component_base* partner = nullptr;
};

// ---- Player-made links between logic nodes ----

struct c_vehicle_logic_node_link
{
    void serialize(mm_archive& archive);

    mm_vec3i voxel_pos_0, voxel_pos_1; // vehicle voxels
    c_vehicle_slot_base* slot_0 = nullptr;
    c_vehicle_slot_base* slot_1 = nullptr;
    e_logic_node_type type = {};
};
