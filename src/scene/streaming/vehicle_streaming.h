// Loading vehicles from their files into the world, and unloading them again.
#pragma once

class c_scene;
class c_scene_vehicle;
class mm_file_system;
class mm_network_api;
class mm_string;
struct c_vehicle_build_services;
struct c_vehicle_record;

// Queues the vehicle for parsing on a worker thread. Returns false if its file can't be read.
[[nodiscard]] bool start_vehicle_load(c_scene& scene, mm_file_system& files, c_vehicle_record& record);
// Adds a vehicle whose load task has finished to the world, or drops it if it is unreadable or no longer wanted.
void complete_vehicle_load(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record);
// Writes the vehicle's files and removes it from the world. It stays loaded if writing fails. Don't call during a save.
void unload_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record);
// Removes or unloads the vehicles that are marked for it, regardless of player positions. Call after each tick.
void serve_vehicle_requests(c_scene& scene, mm_file_system& files, mm_network_api& network);

c_vehicle_build_services get_vehicle_build_services(const c_scene& scene, mm_network_api& network);
void read_vehicle_state(const c_scene& scene, c_scene_vehicle& vehicle, const mm_string& text);
// Return the XML of the vehicle's two files: its design, including fire, and its state.
mm_string write_vehicle_file(c_scene_vehicle& vehicle);
mm_string write_vehicle_state(const c_scene& scene, c_scene_vehicle& vehicle);
