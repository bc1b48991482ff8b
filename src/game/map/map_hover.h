// Finds what is under the pointer on the map. Logic thread only.
#pragma once

#include "scene/events/logic_to_game_events.h"

class c_scene;
struct c_event_game_to_logic_map_hover;
struct c_map_object;
class c_pseudo_object;

// The kinds of c_map_hover_data, and the fields that each fills besides the position.
enum e_map_hover_kind : int32_t
{
    map_hover_nothing = 0,
    map_hover_fast_travel = 1, // values[2] to values[5]: the tile's coal, uranium, diesel and jet fuel.
    map_hover_local_player = 4,
    map_hover_vehicle = 5, // title; text: its name; value_2: its id; flag_1: of a mission; flag_2: editable.
    map_hover_waypoint = 6,
    map_hover_for_sale = 10, // value: the cost; the tile's stock as for fast travel.
    map_hover_player = 11,   // title; values[0] and values[1]: the account, low word first.
    map_hover_fuel = 12,     // text
    map_hover_label = 13,    // title; text
    map_hover_object = 14    // title; text; value_2: its id; flag_1: it is a mission's goal, not only a place.
};

c_map_hover_data resolve_map_hover(c_scene& scene, const c_event_game_to_logic_map_hover& request);

// Returns true for a player's character unless the player is hidden.
bool is_player_on_map(const c_pseudo_object& object);

// Returns the position of the vehicle or object that the marker follows, or its own if there is none.
mm_vec3d get_map_object_position(const c_scene& scene, const c_map_object& object);
