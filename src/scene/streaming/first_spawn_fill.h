// Fuel for a vehicle's first spawn.
#pragma once

class c_scene;
class mm_network_api;
struct c_vehicle_local_container_entry;
struct c_vehicle_record;

// The edit_grid_id of addon vehicles. It names no workbench, so their fuel is free.
inline constexpr const char* addon_vehicle_grid_id = "any_workbench";

// Returns whether the vehicle takes its fuel from the stock of its workbench.
bool is_fuel_charged(const c_vehicle_local_container_entry& entry);

// Fills the hoppers, fuel rods, fuel tanks and lockers of a built vehicle. A vehicle from a workbench takes the fuel
// from that tile's stock, and the players are warned about what is missing.
void apply_first_spawn_fill(c_scene& scene, mm_network_api& network, const c_vehicle_record& record);
