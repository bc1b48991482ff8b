// The pipes, shafts, cables and ropes of a vehicle: the slots of its components and the networks that join them.
//
// A tick goes: every component moves fluid through its slots and writes what it wants into them; then the vehicle
// solves its networks, which writes back what each slot gets. All on the thread that ticks the vehicle.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "logic/links/vehicle_logic_slot.h"
#include "vehicle/body/slots/fluid_contents.h"

class c_scene_vehicle_component_base;
class mm_archive;
struct c_vehicle_component_coupling;

// ---- Fluids. Positive flows leave the network, negative ones enter it. A full network holds 1 unit, 10 litres ----

struct c_vehicle_fluid_network
{
    /// Nothing for a member.
    void add_slot(c_vehicle_fluid_slot* slot);

    c_vehicle_fluid_contents contents;
    mm_vec3d centre; // of the slots, in the world; from the last tick
    mm_ring_queue<c_vehicle_fluid_slot*> slots;
};

class c_vehicle_fluid_slot final : public c_vehicle_slot_base
{
public:
    /// What else limits a flow between the network and a component's own tank.
    struct reservoir_flow
    {
        float max_drain = 0; // room in the reservoir
        float reservoir_pressure = 0;
        float opening = 1; // 0 to 1
        bool intake_only = false;
        bool outlet_only = false;
        uint32_t kind_mask = ~0u; // a bit for each e_fluid_type that can pass
    };

    c_vehicle_fluid_slot* as_fluid_slot() override { return this; }
    bool is_connected() const { return network != nullptr; }
    float get_pressure_at(const mm_vec3d& position) const;

    /// Once a tick, each. `moved` has to be empty; afterwards it holds what left the network, negative if it came in.
    void exchange_with_reservoir(const mm_vec3d& position, const reservoir_flow& flow,
                                 c_vehicle_fluid_contents& reservoir, c_vehicle_fluid_contents& moved);
    /// Between two networks. `head` is the pressure that pushes from this one to the other.
    void exchange_with_slot(c_vehicle_fluid_slot& other, const mm_vec3d& position, const mm_vec3d& other_position,
                            float head, float opening, bool one_way, uint32_t kind_mask,
                            c_vehicle_fluid_contents& moved);
    /// Nothing without a network.
    void set_demand_and_flow(float new_demand, float new_flow, float& out_last_flow);
    void serialize(mm_archive& archive);

    c_scene_vehicle_component_base* owner = nullptr;
    c_vehicle_fluid_network* network = nullptr;
    float demand = 0;    // wanted by the last exchange
    float flow = 0;      // granted for the next one
    float last_flow = 0; // granted last
    float moved = 0;     // by the last exchange
};

// ---- Torque ----

struct c_vehicle_torque_network
{
    void add_slot(c_vehicle_torque_slot* slot);

    float rps = 0;        // rotations a second
    float mass = 1;       // 1 and the masses of the slots
    float total_mass = 1; // with what is linked to it
    mm_ring_queue<c_vehicle_torque_slot*> slots;
    float coupled_torque = 0; // from linked networks; only the vehicle's solver adds to the two
    float coupled_mass = 0;
};

class c_vehicle_torque_slot final : public c_vehicle_slot_base
{
public:
    c_vehicle_torque_slot* as_torque_slot() override { return this; }
    void serialize(mm_archive& archive);

    c_scene_vehicle_component_base* owner = nullptr;
    c_vehicle_torque_network* network = nullptr;
    float mass = 0;                        // that the component puts on the shaft
    float demand = 0;                      // the speed that it drives towards
    float flow = 0;                        // the network's speed
    float inertia = 0;                     // the network's total mass
    c_vehicle_torque_slot* link = nullptr; // a gearbox's, clutch's or hinge's other side
    float factor = 1;                      // of the torque that passes the link
    float ratio = 1;                       // of the speeds on its two sides
};

// ---- Electricity ----

struct c_vehicle_electric_network
{
    /// The charge that networks joined by closed switches share during a tick.
    struct charge_pool
    {
        float capacity = 0;
        float charge = 0;
    };

    void add_slot(c_vehicle_electric_slot* slot);

    mm_ring_queue<c_vehicle_electric_slot*> slots;
    charge_pool own_pool;
    charge_pool* pool = nullptr; // its own or that of the first network of its group; null between ticks
};

class c_vehicle_electric_slot final : public c_vehicle_slot_base
{
public:
    c_vehicle_electric_slot* as_electric_slot() override { return this; }
    /// The share of its power that a consumer gets. An EMP counter of 300 switches it off.
    float get_power_factor(bool ignore_supply = false) const;
    /// Takes what a consumer wants for this tick out of the pool and returns the share that it gets.
    float draw_power(float wanted, bool ignore_supply = false);
    void serialize(mm_archive& archive);

    c_scene_vehicle_component_base* owner = nullptr;
    c_vehicle_electric_network* network = nullptr;
    uint32_t emp = 0;                               // ticks
    c_vehicle_electric_slot* linked_slot = nullptr; // the other side of a closed switch
    bool stores_charge = false;
    float supply = 0;     // how full the pool is
    float p_charge = 0;   // of a battery: how full it is
    float p_capacity = 0; // of a battery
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

    c_vehicle_rope_network* network = nullptr;
    uint32_t attachment = 0; // not 0 while a rope is attached
};

class c_vehicle_sail_slot final : public c_vehicle_slot_base
{
public:
    c_vehicle_sail_slot* as_sail_slot() override { return this; }
};

// ---- Parts that work with their neighbours ----

struct c_vehicle_coupling_slot
{
    const c_vehicle_component_coupling* coupling = nullptr;
    const c_vehicle_component_coupling* partner_coupling = nullptr; // null while free
    c_scene_vehicle_component_base* partner = nullptr;
};

// ---- Links that players draw between the nodes of components ----

struct c_vehicle_logic_node_link
{
    void serialize(mm_archive& archive);

    mm_vec3i voxel_pos_0, voxel_pos_1; // in the vehicle
    c_vehicle_slot_base* slot_0 = nullptr;
    c_vehicle_slot_base* slot_1 = nullptr;
    e_logic_node_type type = {};
};
