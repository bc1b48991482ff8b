// Keeps live characters in step with the attach_state of their records, and calls the scripts when they sit down or get
// up. A ladder counts as a seat without a name.
#pragma once

#include "foundation/string.h"
#include "game/characters/character_context.h"
#include "serialisation/characters/character_attach_state.h"
#include "serialisation/world/component_address.h"

class c_pseudo_object;
class c_scene_vehicle_component_base;
class c_scene_vehicle_component_seat;
struct c_seat_controls;

// These return null unless the vehicle is ready and has a component there.
c_scene_vehicle_component_base* find_linked_component(const c_scene& scene, const c_component_address& address);
c_scene_vehicle_component_base* find_linked_component(const c_scene& scene, const c_attachment_vehicle& link);

// Releases what the record no longer names, and attaches what it names. A link whose target isn't loaded is kept and
// tried again by the next call.
void apply_character_attachment_state(const c_character_context& context, c_scene_object_character& character);

c_component_address make_component_address(const c_attachment_vehicle& link);

// Releases what would tear somebody away from a distant seat, and moves the bombs that stick to them. Does nothing if
// the seat is taken.
void prepare_for_seat(c_scene& scene, const c_pseudo_object& object, const c_scene_vehicle_component_seat& seat);
// Returns false if the seat is taken. The local player also gets the seat's hints and its hat.
bool seat_character(const c_character_context& context, c_scene_object_character& character,
                    c_scene_vehicle_component_seat& seat);
void unseat_character(const c_character_context& context, c_scene_object_character& character);
// Takes the character off its seat or ladder.
void get_up(const c_character_context& context, c_scene_object_character& character);
// Takes the character off its seat or ladder, then releases everything else.
void free_character(const c_character_context& context, c_scene_object_character& character);
// Frees the characters from a vehicle that is about to be removed or edited.
void detach_characters_from_vehicle(const c_character_context& context, uint32_t vehicle_id);

// Returns whether a player may lift the object: a non-player character or an incapacitated player.
bool can_be_carried(const c_pseudo_object& object);

// Returns the controls of the character's seat or active remote control, or null.
c_seat_controls* find_operated_controls(const c_scene_object_character& character);

// Composes one line per control that has a hint, which says if a toggle is on and where an incremental axis is.
// Returns whether there is any.
bool compose_seat_hints(const c_scene_vehicle_component_seat& seat, bool use_control_names, mm_string& seat_name,
                        mm_string& lines);
// Lists the parts that keep the vehicle of a seat with controls from moving, with the faults that their own prompts
// name. A fire, a torn hull, open doors that let the sea in and a flooded hull come first.
mm_string compose_driver_alerts(const c_scene_vehicle_component_seat& seat);
// Says where water comes in, for everybody aboard. Returns an empty string if none does.
mm_string compose_leak_warning(const c_scene_vehicle& vehicle);
// Lists the lines that a driver may have forgotten to detach: moorings, and hoses and cables to something else. A rope
// to another vehicle tows it.
mm_string compose_line_alerts(const c_scene& scene, const c_scene_vehicle_component_seat& seat);
// Sends the hints and alerts of the local character's seat to the interface, or clears them. With `shows_new_switches`
// the interface keeps its panel as it is and only replaces the lines.
void post_seat_hints(const c_character_context& context, const c_scene_object_character& character,
                     bool shows_new_switches = false);
