// The conditions that both the prompts and the keys test, so that a prompt offers what its key does.
#pragma once

#include <vector>

#include "foundation/string.h"
#include "game/characters/character_context.h"
#include "serialisation/characters/item_data.h"

class c_pseudo_data_tile;
class c_rope;
class c_scene;
class c_scene_object;
class c_scene_object_creature;
class c_scene_object_edit_grid;
class c_scene_object_interactable;
class c_scene_vehicle;
class c_scene_vehicle_component_base;
class c_scene_vehicle_component_inventory;
class c_scene_vehicle_component_seat;
struct c_vehicle_local_container_entry;
struct c_character_inventory;

// Where a picked-up item goes.
struct c_free_slot
{
    c_free_slot(const c_character_inventory& inventory, const c_item_data& item);
    explicit operator bool() const { return is_found; }

    uint32_t index = 0;
    bool is_restock = false; // it tops up a stack
    bool is_found = false;
};

bool is_local_player_authorized(const mm_network_api& network);
bool is_carrying_someone(const c_scene_object_character& character); // a character or a creature
bool is_in_harness(const c_scene_object_character& character);

bool is_interactive_at(c_scene_vehicle_component_base& component, const mm_vec3& point);
bool is_fixed_connector(c_scene_vehicle_component_base& component); // a gripper or a track, which can't be held
// Returns whether the component is a handle that the character can reach from where it is.
bool can_hold_handle(const c_scene_object_character& character, c_scene_vehicle_component_base& component);

// Returns whether the character belongs to a player who has left the session or whose connection is silent.
bool is_player_absent(mm_network_api& network, const c_pseudo_object& character);
// Returns whether players may take what `carrier` has in their hands: only people who are there keep it. Null is
// nobody.
bool can_take_from(mm_network_api& network, c_scene_object* carrier);
// Returns the seat of an absent player, if the player aims at it or at them. Others may take it, also from another
// seat: a passenger who got up in flight to replace the pilot could fall out.
const c_scene_vehicle_component_seat*
find_absent_players_seat(mm_network_api& network, c_scene_vehicle_component_base* target, c_scene_object* hovered);
// Returns the start of a sentence about at least one passenger, such as "Ada is aboard" or "Ada and 2 more are aboard".
mm_string describe_passengers(const std::vector<mm_string>& names);
// Returns whether somebody uses the vehicle's seats or ladders, which keeps it out of the workbench. Absent players
// don't count.
bool has_present_occupant(mm_network_api& network, const c_scene_vehicle& vehicle);

// Returns whether the workbench key operates the held item instead: both actions may have the same key.
bool is_workbench_key_taken(const c_item_data& held);

bool is_bulk_item(const c_item_data& item); // coal and ammunition boxes, which lockers don't take
bool can_store_in(const c_scene_vehicle_component_inventory& locker, const c_item_data& item);

// Returns whether the interact keys store, load or take an item at the component.
bool can_exchange_items(const c_scene& scene, const c_character_inventory& inventory,
                        c_scene_vehicle_component_base& component);

// Returns whether the component is a door that the character can reach for. It may be locked.
bool can_move_door(const c_scene_object_character& character, c_scene_vehicle_component_base& component);

// Returns whether the component is a ladder, or a seat that the character can take.
bool can_board(const c_scene_object_character& character, c_scene_vehicle_component_base& component);

// Returns whether what the character carries may be put into the seat, ignoring any occupant.
bool can_place_carried_in(const c_scene_object_character& character, const c_scene_vehicle_component_seat& seat);
bool can_be_petted(const c_scene_object_creature& creature);
bool can_be_led(const c_scene_object_character& character); // a survivor who stands by or follows somebody

// How the interact keys put down what the character carries, which depends on what the character aims at.
enum class e_put_down
{
    no, // they have another use there
    tap,
    hold
};
e_put_down get_put_down(const c_scene& scene, const c_scene_object_character& character,
                        c_scene_vehicle_component_base* target, const mm_vec3& target_point, c_scene_object* hovered);

c_item_data get_rope_item(const c_rope& rope);
// Returns the length in meters that a rope item is set to, or 0 for as long as needed.
float get_rope_item_length(const c_item_data& item);
bool is_short_enough_to_detach(const c_rope& rope);

// Returns whether the tile has to be bought before the interactable can be used.
bool needs_purchase(const c_pseudo_data_tile& tile, const c_scene_object_interactable& interactable);

// Horizontal distances of a vehicle from its workbench, in meters.
inline constexpr double workbench_reach = 250; // from where the workbench takes it back
inline constexpr double dock_radius = 30;

// Returns whether the vehicle comes from a workbench and is less than `max_distance` away from it.
bool is_near_its_workbench(const c_scene& scene, const c_vehicle_local_container_entry& entry, double max_distance);

// Returns the vehicles in the zone of a workbench. A boat that can't float leaves it within a second, so an empty zone
// has the newest of its vehicles that lie below it.
std::vector<c_vehicle_local_container_entry*> find_vehicles_at(mm_network_api& network, const c_scene& scene,
                                                               const c_scene_object_edit_grid& zone);

// Returns whether a workbench's zone takes back a design with this distance in voxels between its outermost ones. What
// counts are the design's own axes, however the vehicle lies.
bool fits_zone(const mm_vec3d& voxels, const mm_vec3d& zone_size);

// Returns why the zone's workbench can't take the vehicle, or null.
const char* find_editing_obstacle(mm_network_api& network, const c_scene_vehicle& vehicle,
                                  const c_scene_object_edit_grid& zone);
