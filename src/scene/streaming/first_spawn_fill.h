// Fuel for a vehicle's first spawn, and the refund of what is left of it.
#pragma once

#include <cstdint>

class c_scene;
class c_scene_vehicle;
class c_vehicle_record_list;
class mm_network_api;
struct c_vehicle_record;
struct mm_vec2i;

// The edit_grid_id of addon vehicles. It names no workbench, so their fuel is free.
inline constexpr const char* addon_vehicle_grid_id = "any_workbench";

// Fills the hoppers, fuel rods, fuel tanks and lockers of a built vehicle, after it got its cargo back. A vehicle from
// a workbench takes the fuel from that tile's stock, and the players are warned about what is missing.
void apply_first_spawn_fill(c_scene& scene, mm_network_api& network, c_vehicle_record& record);

// Empties a loaded vehicle. Credits its price and its ammunition, and adds the fuel and materials to the tile's stock.
void refund_vehicle(c_scene& scene, c_scene_vehicle& vehicle, const mm_vec2i& tile, int64_t price);

// Keeps what the hoppers of a loaded vehicle hold, and what players have put into its lockers, for the vehicles that
// the account spawns next. Returns whether there was anything. Call after the refund.
bool keep_cargo(c_vehicle_record_list& vehicles, c_vehicle_record& record, uint64_t account);

// Refunds what a vehicle has left before it starts as new again, which fills it again, unless that is free. It keeps
// the ore and ingots in its hoppers, and what players have put into its lockers.
void refund_first_spawn_fill(c_scene& scene, c_vehicle_record& record);
