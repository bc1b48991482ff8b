// Workbenches: the edit grids of tiles, where players spawn vehicles and take them back.
#pragma once

#include <cstdint>

#include "foundation/math/vector.h"

class c_pseudo_object;
class c_scene;
class c_scene_object_edit_grid;
class c_scene_object_interactable;
class c_scene_tile_definition;
class mm_network_api;
class mm_string;
struct c_session;
struct c_vehicle_record;
struct mm_network_peer;
struct mm_oriented_box;

struct c_workbench
{
    explicit operator bool() const { return grid != nullptr; }

    const c_scene_tile_definition* tile = nullptr; // null unless the tile is loaded
    const c_scene_object_edit_grid* grid = nullptr;
};

// Returns what opens the workbench's editor, or null for the areas of an island's own vehicles, such as fuel stations.
const c_scene_object_interactable* find_workbench_terminal(const c_workbench& workbench);

mm_oriented_box get_area(const c_scene_object_edit_grid& grid);
c_workbench find_workbench(const c_scene& scene, const mm_vec3d& position, const mm_string& grid_id);
// Finds the workbench that the vehicle was spawned on.
c_workbench find_workbench(const c_scene& scene, const c_vehicle_record& record);
// Returns whether the vehicle fits into the workbench and lies in it or up to half its size beside it. The editor
// spawns vehicles inside; the rest is for players whose version of the game data has the workbench elsewhere on the
// island.
bool lies_at_workbench(const mm_oriented_box& vehicle, const mm_oriented_box& workbench);
// Returns whether the player is close enough to a workbench at this position, and may use it there: its island may have
// to be bought first.
bool may_use_workbench_at(const c_scene& scene, const mm_network_peer& sender, const mm_vec3d& position,
                          const c_workbench& workbench);
// Returns how many of the account's vehicles keep others from using the workbench, or are about to appear there.
uint32_t count_blocking_vehicles(const c_scene& scene, const c_workbench& workbench, uint64_t account);
// Returns whether a vehicle in this space keeps players away from the workbench's terminal.
bool covers_terminal(const mm_oriented_box& vehicle, const c_workbench& workbench);
// Returns whether the player may use the vehicle's seats and ladders. If not, they read the reason. Others than its
// owner have to wait after it was returned from under somebody, because whoever boards it keeps it out of the
// workbench.
bool may_board(const c_session& session, mm_network_peer& sender, uint32_t vehicle_id);
// Says where players find the design that they had in the editor. It is saved whenever they leave.
mm_string get_autosave_hint();
// How the notification of a refused spawn starts, by which the vehicle editor recognizes it. The reason follows.
inline constexpr const char* spawn_refusal_start = "The vehicle can't be spawned: ";
void send_workbench_inventory(const c_scene& scene, mm_network_api& network, const c_workbench& workbench);
// Puts the characters in the area beside the workbench. A boat that appears around a swimmer would shut them in its
// hull.
void move_characters_out(c_scene& scene, mm_network_api& network, const mm_oriented_box& area,
                         const c_vehicle_record& record, const c_pseudo_object* traveler = nullptr);
