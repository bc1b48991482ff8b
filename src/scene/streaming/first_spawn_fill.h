// Fuel for a vehicle's first spawn, and the refund of what is left of it.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

class c_scene;
class c_scene_vehicle;
class mm_network_api;
struct c_stored_item;
struct c_vehicle_record;
struct mm_vec2i;

// The edit_grid_id of addon vehicles. It names no workbench, so their fuel is free.
inline constexpr const char* addon_vehicle_grid_id = "any_workbench";

// Fills the hoppers, fuel rods, fuel tanks and lockers of a built vehicle. A vehicle from a workbench takes the fuel
// from that tile's stock, and the players are warned about what is missing.
void apply_first_spawn_fill(c_scene& scene, mm_network_api& network, c_vehicle_record& record);

// Empties a loaded vehicle. Credits its price and its ammunition, and adds the fuel and materials to the tile's stock.
void refund_vehicle(c_scene& scene, c_scene_vehicle& vehicle, const mm_vec2i& tile, int64_t price);

// Empties the hoppers, and adds what was in them to `cargo`: the amounts by c_vehicle_coal_island::e_material.
void take_cargo(c_scene_vehicle& vehicle, std::vector<int32_t>& cargo);

// Takes what players have put into the lockers out of them, and adds it to `items`.
void take_stored_items(c_scene_vehicle& vehicle, std::vector<c_stored_item>& items);

// Moves the first item for a locker of this kind out of `items`. Returns an empty one if there is none.
c_stored_item take_item_for_locker(std::vector<c_stored_item>& items, std::string_view locker);

// Refunds what a vehicle has left before it starts as new again, which fills it again, unless that is free. It keeps
// the ore and ingots in its hoppers, and what players have put into its lockers.
void refund_first_spawn_fill(c_scene& scene, c_vehicle_record& record);
