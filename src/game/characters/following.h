// Non-player characters that follow a player along the path that the player has taken.
#pragma once

#include "game/characters/character_context.h"

struct c_follow_waypoint;

// Returns the distance between two points in meters, ignoring their heights.
double get_level_distance(const mm_vec3d& a, const mm_vec3d& b);
// Recomputes the world position. It is left unchanged if the waypoint's vehicle or ladder is gone.
void update_waypoint_position(const c_scene& scene, c_follow_waypoint& waypoint);
// Adds a waypoint for the player's first follower once the player has moved 0.25 m.
void record_path(const c_scene& scene, c_scene_object_character& leader);
// Has the follower stop on all machines.
void send_stop_following(mm_network_api& network, const c_scene_object_character& follower);
// Has a character go on following a player who has returned, or whose world has been restarted. Server only.
void rejoin_leader(const c_character_context& context, c_scene_object_character& character);
// Steers a follower for one tick. Does nothing for a character that isn't following.
void follow_waypoints(const c_character_context& context, c_scene_object_character& character);
