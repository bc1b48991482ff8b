// The networks of a vehicle: how the slots of its components find together, and what each tick gives them.
//
// The logic thread solves the networks after the components have said what they want, and before they get it:
//
//     solve_fluid_networks(...); solve_torque_networks(...); pool_charge(...);
//     ...                        // the components draw from the pools and fill them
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

// ---- Finding them ----

/// Appends the networks of slots that touch each other, directly or through pipes and shafts.
void build_slot_networks(const c_scene_vehicle_body& body, c_fluid_network_list& fluids, c_torque_network_list& shafts);
/// For a cable or a rope that a player has drawn.
void join_slots(c_electric_network_list& networks, c_vehicle_electric_slot& a, c_vehicle_electric_slot& b);
void join_slots(c_rope_network_list& networks, c_vehicle_rope_slot& a, c_vehicle_rope_slot& b);

// ---- The tick ----

/// Grants flows, so that no network gives more than it holds or takes more than it has room for.
void solve_fluid_networks(const c_fluid_network_list& networks);
/// Brings each network to the speed that its slots and those behind gearboxes and clutches drive it to.
void solve_torque_networks(const c_torque_network_list& networks);
/// Puts the batteries' charge in one pool for all networks that closed switches join.
void pool_charge(const c_electric_network_list& networks);
/// Gives the batteries back what is left of it.
void return_charge(const c_electric_network_list& networks);
