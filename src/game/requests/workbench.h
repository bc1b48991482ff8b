// Workbenches: the edit grids of tiles, where players spawn vehicles and take them back.
#pragma once

#include <cstdint>

class c_scene;
class c_scene_object_edit_grid;
class c_scene_tile_definition;
class mm_network_api;
struct c_vehicle_record;

struct c_workbench
{
    explicit operator bool() const { return grid != nullptr; }

    const c_scene_tile_definition* tile = nullptr; // null unless the tile is loaded
    const c_scene_object_edit_grid* grid = nullptr;
};

// Finds the workbench that the vehicle was spawned on.
c_workbench find_workbench(const c_scene& scene, const c_vehicle_record& record);
void send_workbench_inventory(const c_scene& scene, mm_network_api& network, const c_workbench& workbench);
