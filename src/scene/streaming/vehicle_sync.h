// Synchronizes loaded vehicles to remote peers. The server's local player needs none of it.
//
//     server                                   client
//     add_vehicle                         ->   requests get_vehicle_data
//     message set_vehicle_data            ->   reads the file, then requests get_vehicle_state
//     set_initial_vehicle_state, physics  ->   adds the vehicle to its world
//     motion samples, state deltas        ->   follows the vehicle
//     remove_vehicle                      ->   removes it
#pragma once

#include <cstdint>
#include <map>

class c_scene;
class c_vehicle_local_container;
class mm_file_system;
class mm_network_api;
struct c_vehicle_local_container_entry;
struct mm_network_peer;

// Announces a fully loaded vehicle to the peer. Does nothing if the peer hasn't joined.
void announce_vehicle(const c_vehicle_local_container_entry& entry, mm_network_peer& peer);
void withdraw_vehicle(const c_scene& scene, uint32_t vehicle_id, mm_network_api& network);
// Returns whether there are vehicles that the peer doesn't have completely yet.
bool is_loading_vehicles(const mm_network_peer& peer);

// Answers some of the waiting requests for designs and states (see c_peer_vehicle). Call once per update.
void answer_vehicle_requests(const c_scene& scene, mm_file_system& files, mm_network_api& network);

// Returns the bytes that the vehicles in debt owe together, by owner. See c_vehicle_local_container_entry::state_debt.
std::map<uint64_t, float> get_state_debts(const c_vehicle_local_container& vehicles);
// Returns the vehicle whose state is most overdue, weighted by its distance to the players, and stores its priority.
// Returns null if no vehicle exceeds `priority`. Leaves out those with a debt.
c_vehicle_local_container_entry* find_stalest_vehicle(const c_scene& scene, const mm_network_api& network,
                                                      uint32_t& priority);
// Sends the state delta to nearby peers. Returns the size of one delta in bytes.
uint32_t send_vehicle_state_delta(const c_scene& scene, c_vehicle_local_container_entry& entry,
                                  mm_network_api& network);
