// Creates objects on a player's behalf, within their account's budget.
#pragma once

#include <vector>

#include "world_objects/pseudo_objects/pseudo_object.h"

class c_scene;
class mm_network_api;
struct mm_network_peer;

// Adds an object like c_pseudo_object_table::add_object. Returns null if the player creates objects too quickly; the
// caller then changes nothing. Beyond c_account_budget::max_loose_objects, the account's oldest one is removed. In a
// world that is full of objects, the oldest one of whoever has the most is.
c_pseudo_object* add_player_object(c_scene& scene, mm_network_api& network, const mm_network_peer& player,
                                   const mm_mat4d& transform, e_dynamic_object_type type);

// Returns the oldest object of whoever has the most of the given ones, as rank_owners tells. `objects` must not be
// empty.
c_pseudo_object* find_excess_object(const std::vector<c_pseudo_object*>& objects);

// Removes what players have dropped on others' vehicles beyond a share of the vehicle's weight, which could sink a
// boat. Call once per tick, without a physics step in flight.
void limit_loads_on_vehicles(c_scene& scene, mm_network_api& network);

// Removes the oldest drill rods that lie around beyond c_account_budget::max_loose_objects per account, and beyond a
// number in the loaded world, where heaps of them never come to rest. Call once per tick.
void limit_loose_drill_rods(c_scene& scene, mm_network_api& network);

// Puts out the lights that a kicked or banned player and their vehicles have left, because they can dazzle others for
// minutes. If the world is full of objects, removes everything else that they have left lying around, too.
void clean_up_after_player(const c_scene& scene, mm_network_api& network, const mm_network_peer& leaving);
