// Where characters appear after they join, respawn or travel, and what they look at.
#pragma once

#include <optional>

class c_pseudo_object;
class c_scene;
struct mm_vec3d;

// Returns the free position nearest to `target` where a character can stand, with its soles about as high as those of
// one at `target`. `newcomer`, which may be null, doesn't stand in its own way, and has the place reserved for some
// seconds. If vehicles stand at `target` or around it, or radiation, fire or a rotor harms players there, the place is
// outside them where possible. Returns `target` if there is none, for example in the air. Server only.
mm_vec3d find_standing_place(c_scene& scene, const mm_vec3d& target, c_pseudo_object* newcomer);

// Returns a place outside for a character at `position` who still stands where they arrived, if vehicles that have
// loaded since then surround them, and for one who stands on land where something harms them. Server only.
std::optional<mm_vec3d> find_way_out(c_scene& scene, const mm_vec3d& position, c_pseudo_object& newcomer);

// Returns the yaw towards the nearest workbench of the tile, or nothing if none is near.
std::optional<float> find_arrival_yaw(const c_scene& scene, const mm_vec3d& position);
