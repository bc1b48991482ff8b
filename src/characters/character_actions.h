// The operations that attach characters to seats, ladders, handles and each other.
//
// Each changes the live links and the record's attach_state together. Undoing a link that doesn't exist does nothing.
// None of them sends events or calls scripts: game/characters/attachments.h does.
#pragma once

#include <optional>
#include <vector>

#include "characters/character.h"

class c_scene_object_movable;
class c_scene_vehicle_component_base;
struct mm_ray;
struct mm_raycast_hit;

// Finds the nearest solid hit that isn't the character itself.
bool cast_character_ray(mm_physics_scene& physics, const c_scene_object_character& character, const mm_ray& ray,
                        mm_raycast_hit& hit);
// Finds what is solid along the ray, except for people, through whom a climber passes.
bool raycast_past_people(mm_physics_scene& physics, const mm_ray& ray, mm_raycast_hit& hit);

// Finds the edge that a swimmer can haul themselves over at this level offset, at most `max_height` above the water.
bool find_low_edge(mm_physics_scene& physics, const c_scene_object_character& character, const mm_vec3& offset,
                   float max_height, mm_raycast_hit& edge);
constexpr float max_haul_height = 0.75f; // of an edge above the water, in meters

// Returns the places on a floor where a character can stand, or at least crouch, at this horizontal distance and with a
// free way there. The floor is at most `max_drop` below the position.
std::vector<mm_vec3d> find_floors_around(mm_physics_scene& physics, const c_scene_object_character& character,
                                         const mm_vec3d& position, double distance, double max_drop,
                                         bool is_crouching = false);

// Returns the link that names a component of a built vehicle.
c_attachment_vehicle make_vehicle_link(const c_scene_vehicle_component_base& component);

// ---- Seats ----

mm_mat4d get_seat_frame(const c_scene_vehicle_component_seat& seat); // the occupant's frame in the world
// Returns a free place on the ground beside the rider's seat, if the vehicle stands still there.
std::optional<mm_vec3d> find_ground_exit(mm_physics_scene& physics, const c_scene_vehicle_component_seat& seat,
                                         const c_physics_user_record& rider);

// Returns false if the seat is taken, also by the character itself.
bool attach_character_to_seat(mm_physics_scene& physics, c_scene_object_character& character,
                              c_scene_vehicle_component_seat& seat);
// Places the character next to the seat, crouching where there is no room to stand. Returns whether it was seated.
bool detach_character_from_seat(mm_physics_scene& physics, c_scene_object_character& character);

// ---- Ladders. The action state is kept, so that a character can carry another up a ladder ----

// Returns the place nearest to a position that a climber of the ladder can take. The segment must have an object.
mm_vec3d find_place_on_ladder(const c_scene_ladder_segment& segment, const mm_vec3d& position);
void attach_character_to_ladder(mm_physics_scene& physics, c_scene_object_character& character,
                                const c_ladder_link& ladder);
// Returns the places where a climber whose head is at a ceiling can crouch, such as in a low loft.
std::vector<mm_vec3d> find_landings_below_ceiling(mm_physics_scene& physics, const c_scene_object_character& character);
// An exit velocity of 400 pushes the character off at 6.7 m/s.
void detach_character_from_ladder(mm_physics_scene& physics, c_scene_object_character& character,
                                  const mm_vec3& exit_velocity);
// Returns the vehicle of the character's ladder, or UINT32_MAX for a ladder of the world.
uint32_t get_ladder_vehicle_id(const c_scene_object_character& character);
// Returns the world direction in which the slider's value grows. The character must be on a ladder.
mm_vec3d get_ladder_axis(const c_scene_object_character& character);

// ---- Handles: 1 is the right hand, 2 the left ----

void attach_character_to_handle_1(mm_physics_scene& physics, c_scene_object_character& character,
                                  c_scene_vehicle_component_handle& handle);
void attach_character_to_handle_2(mm_physics_scene& physics, c_scene_object_character& character,
                                  c_scene_vehicle_component_handle& handle);

// ---- Carrying. Picking up fails if the carrier's hands aren't free or the other is held already ----

// Returns whether the character is free, or hangs in a harness with nobody in their arms.
bool can_carry_someone(const c_scene_object_character& character);
bool can_pickup_character(const c_scene_object_character& carrier, const c_scene_object_character& carried);
bool pickup_character(mm_physics_scene& physics, c_scene_object_character& carrier, c_scene_object_character& carried);
// `grab_point` is in the object's frame.
bool pickup_movable(mm_physics_scene& physics, c_scene_object_character& character, c_scene_object_movable& movable,
                    const mm_vec3& grab_point);
// With `place`, a carried character is put on the ground in front of the carrier.
void drop_carried_object(mm_physics_scene& physics, c_scene_object_character& character, bool place);
// Moves a carried character along with its carrier. Call it once per tick.
void place_carried_object(mm_physics_scene& physics, c_scene_object_character& character);
// Drops a carried movable and pushes it along the look direction. The speed is in m/s.
void throw_carried_object(mm_physics_scene& physics, c_scene_object_character& character, float speed);
// Makes whoever carries the character drop it.
void release_from_carrier(mm_physics_scene& physics, c_scene_object_character& character);

// ---- Following ----

// Puts a free character directly behind the leader, in front of any other followers.
void start_following(mm_physics_scene& physics, c_scene_object_character& follower, c_scene_object_character& leader);
// Takes the character out of its chain, which closes behind it.
void stop_following(mm_physics_scene& physics, c_scene_object_character& character);
void dismiss_followers(mm_physics_scene& physics, c_scene_object_character& leader);
// Returns the player at the head of the follower's chain, or null.
const c_scene_object_character* find_chain_head(const c_scene_object_character& follower);
// Appends a waypoint to the path of the character's follower, if it has one.
void pass_waypoint_to_follower(c_scene_object_character& character, const c_follow_waypoint& waypoint);

// ---- Everything ----

// Releases ladder, seat, carrier, what the character carries and its leader, but neither handles nor the rope.
void detach_character_from_place(mm_physics_scene& physics, c_scene_object_character& character);
// Releases the same, the handles and the rope.
void detach_character_from_all(c_scene& scene, c_scene_object_character& character);
// Releases the seat, ladder and handles that belong to one vehicle.
void detach_character_from_vehicle(mm_physics_scene& physics, c_scene_object_character& character, uint32_t vehicle_id);

// Applies a change of the record's char_type, peer id or local flag to its live character, if it has one.
void update_character_controller(c_scene& scene, c_pseudo_object& record);
// Returns whether the character belongs to a player who isn't in the session.
bool has_player_left(const c_pseudo_object& record);
// Players without rights who have played for less have only looked in.
inline constexpr uint32_t short_visit_ticks = 5 * 3750; // five minutes
// Turns the character of a player who has left into a non-player character that stands free.
void release_player_character(c_scene& scene, c_pseudo_object& record);
