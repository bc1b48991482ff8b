// Keeps the vehicles around the players loaded, and the state of all others in their files.
#pragma once

class c_scene;
class c_scene_vehicle;
class mm_file_system;
class mm_network_api;
class mm_string;
struct c_vehicle_build_services;
struct c_vehicle_record;

/// Starts to read one that is stored, however far the nearest player is.
void load_streamed_vehicle(c_scene& scene, mm_file_system& files, c_vehicle_record& record, float distance_squared);
/// Starts to read the vehicles in reach, and puts those away that were left behind. With each search of the world
/// synchronisation.
void find_streamed_vehicles(c_scene& scene, mm_file_system& files, mm_network_api& network);
/// Puts the vehicles into the world whose files have been read, and takes out those that are to be removed. After each
/// tick.
void complete_streamed_vehicles(c_scene& scene, mm_file_system& files, mm_network_api& network);

c_vehicle_build_services get_vehicle_build_services(const c_scene& scene);
/// The texts of its two files: what it is built from, with its fire, and the state that it is in.
mm_string write_vehicle_file(c_scene_vehicle& vehicle);
mm_string write_vehicle_state(const c_scene& scene, c_scene_vehicle& vehicle);
