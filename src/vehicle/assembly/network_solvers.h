// The networks of a vehicle: how component slots are joined into networks, and the per-tick solvers.
//
// The logic thread solves the networks after the components have written their demands and before they read the
// results:
//
//     solve_fluid_networks(...); solve_torque_networks(...); pool_charge(...);
//     ...                        // the components draw from the pools and charge them
//     return_charge(...);        // at the end of the tick
#pragma once

#include <memory>

#include "foundation/containers/ring_queue.h"
#include "vehicle/body/slots/vehicle_slots.h"

class c_scene_vehicle_body;

using c_fluid_network_list = mm_ring_queue<std::unique_ptr<c_vehicle_fluid_network>>;
using c_torque_network_list = mm_ring_queue<std::unique_ptr<c_vehicle_torque_network>>;
using c_electric_network_list = mm_ring_queue<std::unique_ptr<c_vehicle_electric_network>>;
using c_rope_network_list = mm_ring_queue<std::unique_ptr<c_vehicle_rope_network>>;

// ---- Building the networks ----

// Appends the networks of slots that touch each other, directly or through pipes and shafts.
void build_slot_networks(const c_scene_vehicle_body& body, c_fluid_network_list& fluids, c_torque_network_list& shafts);
// Joins the two ends of an electric or rope link.
void join_slots(c_electric_network_list& networks, c_vehicle_electric_slot& a, c_vehicle_electric_slot& b);
void join_slots(c_rope_network_list& networks, c_vehicle_rope_slot& a, c_vehicle_rope_slot& b);

// ---- The tick ----

// Grants flows, so that no network gives more than it holds or takes more than it has room for.
void solve_fluid_networks(const c_fluid_network_list& networks);
// Computes each network's speed from its own slots and from the networks linked to it by gearboxes and clutches.
void solve_torque_networks(const c_torque_network_list& networks);
// Moves the batteries' charge into one pool per group of networks joined by closed switches.
void pool_charge(const c_electric_network_list& networks);
// Returns the remaining charge to the batteries.
void return_charge(const c_electric_network_list& networks);
