// The way of a vehicle from its files into the world, and back.
#pragma once

class c_scene;
class c_scene_vehicle;
class mm_file_system;
class mm_network_api;
class mm_string;
struct c_vehicle_build_services;
struct c_vehicle_record;

/// Has its file read on another thread. False when there is none to read.
[[nodiscard]] bool start_vehicle_load(c_scene& scene, mm_file_system& files, c_vehicle_record& record);
/// Once the container says that it is loaded: puts it into the world, or leaves it out if it's no good or not wanted.
void complete_vehicle_load(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record);
/// Out of the world and into its files. It stays when they can't be written. Not while a save is running.
void unload_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record);
/// Takes those out of the world that are to be removed or unloaded, wherever the players are. After each tick.
void serve_vehicle_requests(c_scene& scene, mm_file_system& files, mm_network_api& network);

c_vehicle_build_services get_vehicle_build_services(const c_scene& scene, mm_network_api& network);
void read_vehicle_state(const c_scene& scene, c_scene_vehicle& vehicle, const mm_string& text);
/// The texts of its two files: what it is built from, with its fire, and the state that it is in.
mm_string write_vehicle_file(c_scene_vehicle& vehicle);
mm_string write_vehicle_state(const c_scene& scene, c_scene_vehicle& vehicle);
