// Handheld equipment and outfits: using items, and the upkeep of active ones.
//
// The local player's client predicts the state of their items and reports it to the server, which relays it. Only that
// client sends requests, and only it and the server spend charge. The effects of an active item run in every process.
#pragma once

#include "foundation/math/vector.h"
#include "game/characters/character_context.h"
#include "serialisation/characters/item_data.h"

class c_pseudo_object;
class mm_physics_scene;
struct c_client_to_server_request_launch_flare;

// The speeds at which things leave the hand, in m/s.
inline constexpr float throwing_speed = 10, grenade_throwing_speed = 15, flare_gun_speed = 50;

// ---- The local player's actions ----

// Handles a press or release of the primary or secondary equipment key for the item in a slot.
void use_equipment(const c_character_context& context, c_scene_object_character& character, uint32_t slot, bool pressed,
                   bool primary, const mm_vec3& view_direction);
// Returns whether the character wears a packed parachute and falls fast enough to open it, or at another speed in m/s.
bool can_open_parachute(const c_scene_object_character& character, float min_fall_speed = 20);
// Returns whether the secondary equipment key does something with the item.
bool has_second_use(c_item_data::e_item item);
// Puts the held item away and switches to another slot. Ignores a slot that doesn't exist.
void select_item_slot(const c_character_context& context, c_pseudo_object& record, uint32_t slot);
// Asks the server to drop the item of a slot. The server also calls it for non-player characters.
void drop_item(const c_character_context& context, c_pseudo_object& record, uint32_t slot);
// Fires from a muzzle `muzzle_distance` ahead of the held item. The speed is in m/s and the spread in radians.
void fire_handheld_projectile(const c_character_context& context, c_scene_object_character& character,
                              float muzzle_distance, float speed, float spread, int32_t projectile_type);
// Returns the request for what a hand flare or a flare gun launches, without its position and velocity.
c_client_to_server_request_launch_flare make_handheld_flare(bool from_gun);
// Opens or closes the local player's parachute and tells the server.
void set_parachute_open(const c_character_context& context, c_pseudo_object& record, bool open);

// ---- Every process ----

// Returns where something leaves the hand: at the point, or in front of a wall that is nearer.
mm_vec3d get_release_point(mm_physics_scene& physics, const c_scene_object_character& character, const mm_vec3d& point);

// Stores an item and starts or ends the effects of its active state. Ignores a slot that doesn't exist.
void apply_item_state(const c_character_context& context, c_pseudo_object& record, uint32_t slot,
                      const c_item_data& item);
void set_character_active_item_slot(const c_character_context& context, c_pseudo_object& record, uint32_t slot);
void apply_parachute_state(c_pseudo_object& record, bool open);
// Plays or stops one of an item's cues at the character, where creatures can hear it.
void play_equipment_sound(const c_scene& scene, c_scene_object_character& character, c_item_data::e_item item,
                          std::string_view cue, bool start, float volume, float pitch);
// Sounds a pulse of the character's signal locator. The time between pulses gives the reading.
void receive_locator_pulse(const c_scene& scene, c_scene_object_character& character, uint32_t tick);
// Sends the inventory to the interface if the record is the local player's.
void show_inventory(const c_character_context& context, const c_pseudo_object& record);

void prepare_held_equipment(const c_character_context& context,
                            c_scene_object_character& character); // before the scene update
void update_held_equipment(const c_character_context& context, c_scene_object_character& character); // after it

bool are_weapons_allowed();
