// Limits what players can act on to what is near them, and how they throw things to what a person can do.
#pragma once

#include "foundation/math/geometry.h"

class mm_physics_scene;
struct mm_network_peer;

// Returns whether the player is close enough to act on something at this point. The clients check the exact reach,
// which is about 3 m. The rest allows for movement while the request is under way.
inline constexpr double max_request_distance = 50;
bool is_near(const mm_network_peer& sender, const mm_vec3d& point, double max_distance = max_request_distance);

bool is_inside(const mm_aabb& box, const mm_vec3d& point);

// Clients say where their players are. One that could act at once wherever it claims to be would use others' vehicles
// from anywhere, unseen. So the requests of a player who has travelled far at once wait until the others have seen them
// there, for up to a quarter of a second.
bool is_arriving(const mm_network_peer& player);
// Call when a player reports a place or is teleported.
void travel_to(mm_network_peer& player, const mm_vec3d& place);
// Call once per tick.
void continue_arrival(mm_network_peer& player);

// A client shows vehicles where they were a moment ago, and sends positions as it shows them. Returns the position on
// the vehicle as it is on the server.
mm_vec3d to_server_position(const mm_network_peer& sender, const mm_vec3d& shown);

// Returns where something leaves the player's hand on the server, if the client shows it at `shown`. It starts at the
// player's head if the client names a place out of arm's reach, and never behind a wall, such as in another's hull.
mm_vec3d find_release_point(mm_physics_scene& physics, const mm_network_peer& sender, const mm_vec3d& shown);

// Returns the velocity of something that the player throws at up to `throw_speed`, or drops if that is 0. It is as sent
// unless that is more than a person can do.
mm_vec3 limit_thrown_velocity(const mm_network_peer& sender, const mm_vec3& sent, float throw_speed);
