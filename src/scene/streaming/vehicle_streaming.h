// Loading vehicles from their files into the world, and unloading them again.
#pragma once

#include <cstdint>
#include <memory>

class c_scene;
class c_scene_vehicle;
class c_vehicle_snapshot;
class mm_file_system;
class mm_network_api;
class mm_string;
enum class mm_file_root : uint8_t;
struct mm_mat4d;
struct c_vehicle_build_services;
struct c_vehicle_record;

// Adds a record for a vehicle file, which the streaming thread then copies into the working folder. Returns null if
// there is no such file. If it turns out to be no vehicle, the players read why, and the record is despawned.
c_vehicle_record* load_vehicle_file(c_scene& scene, mm_file_system& files, const mm_string& path,
                                    const mm_mat4d& transform, mm_file_root store);
// Lets the streaming thread delete a vehicle's files.
void delete_vehicle_files_later(const c_scene& scene, mm_file_system& files, uint32_t vehicle_id);
// Has the vehicle load again as it was built. What it holds is refunded: if it isn't loaded, as soon as it is.
void start_as_new(c_scene& scene, mm_file_system& files, c_vehicle_record& record);

// Queues the vehicle for parsing on a worker thread. Returns false if it has no file.
[[nodiscard]] bool start_vehicle_load(c_scene& scene, mm_file_system& files, c_vehicle_record& record);
// Adds a vehicle whose load task has finished to the world, or drops it if it is unreadable or no longer wanted.
void complete_vehicle_load(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record);
// Removes the vehicle from the world and has the streaming thread write its files. If that fails, its snapshot stays in
// memory for the next load or save.
void unload_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network, c_vehicle_record& record);
// Removes or unloads the vehicles that are marked for it, regardless of player positions. Call after each tick.
void serve_vehicle_requests(c_scene& scene, mm_file_system& files, mm_network_api& network);

c_vehicle_build_services get_vehicle_build_services(const c_scene& scene, mm_network_api& network);

// The serialization flags of the world's vehicle files: the design and the running state, which includes fire.
inline constexpr uint32_t world_vehicle_file_flags = 5;
// Takes both files of a vehicle that can be stored.
std::shared_ptr<const c_vehicle_snapshot> take_vehicle_snapshot(const c_scene& scene, c_scene_vehicle& vehicle);
// Marks the vehicle for deletion and tells the scripts. Does nothing if it is already marked.
void despawn_vehicle(c_scene& scene, c_vehicle_record& record, uint16_t peer_id);
// Refunds the price of a vehicle that isn't loaded, and despawns it, once the streaming thread has read its design.
void dismantle_unloaded_vehicle(c_scene& scene, mm_file_system& files, mm_network_api& network,
                                const c_vehicle_record& record, uint16_t peer_id);
