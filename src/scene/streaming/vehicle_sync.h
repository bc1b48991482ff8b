// What the server tells the other machines of its loaded vehicles. Its own player needs none of it.
//
//     server                                   client
//     add_vehicle                         ->   asks with get_vehicle_data
//     message set_vehicle_data            ->   reads the file, then asks with get_vehicle_state
//     set_initial_vehicle_state, physics  ->   puts it into its world
//     motion samples, state differences   ->   follows it
//     remove_vehicle                      ->   takes it out
#pragma once

#include <cstdint>

class c_scene;
class mm_file_system;
class mm_network_api;
struct c_vehicle_local_container_entry;
struct mm_network_peer;

/// Of one that is ready. Nothing for a peer who hasn't joined.
void announce_vehicle(const c_vehicle_local_container_entry& entry, mm_network_peer& peer);
void withdraw_vehicle(uint32_t vehicle_id, mm_network_api& network);

/// The answers to a client's two questions. None for a vehicle that wasn't announced to him.
void send_vehicle_data(const c_scene& scene, mm_file_system& files, uint32_t vehicle_id, mm_network_peer& peer);
void send_vehicle_state(const c_scene& scene, uint32_t vehicle_id, mm_network_peer& peer);

/// The vehicle whose state is the most overdue, the nearer to a player the sooner; null when none beats the priority,
/// which then becomes its own.
c_vehicle_local_container_entry* find_stalest_vehicle(const c_scene& scene, const mm_network_api& network,
                                                      uint32_t& priority);
/// Tells those near it what has changed. Returns the size of one such difference, in bytes.
uint32_t send_vehicle_state_delta(const c_scene& scene, c_vehicle_local_container_entry& entry,
                                  mm_network_api& network);
