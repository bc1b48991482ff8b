// Fuel for a vehicle's first spawn.
#pragma once

class c_scene;
class mm_network_api;
struct c_vehicle_record;

// Fills the hoppers, fuel rods and fuel tanks of a built vehicle. A vehicle from a workbench takes the fuel from that
// tile's stock, and the players are warned about what is missing.
void apply_first_spawn_fill(c_scene& scene, mm_network_api& network, const c_vehicle_record& record);
