// AI pilots: characters that steer, fly or aim from a vehicle seat by writing its inputs, as a player would.
//
// The seat's ai_type selects the role. Scripts set the state and the target in the record's c_character_ai.
#pragma once

#include "foundation/math/matrix.h"

class c_scene;
class c_scene_object_character;
class mm_network_api;

inline constexpr uint32_t debug_flag_characters = 0x200; // fills the character's debug_lines

// Runs one tick and sends changes of the buttons and the trigger to the clients. Server only.
void update_ai_seat_pilot(c_scene& scene, mm_network_api& network, c_scene_object_character& character,
                          uint32_t debug_flags);

// Returns the angle from the forward axis to the target in radians, positive if it is on the right, like a seat's
// axes.
float get_ai_heading_error(const mm_vec3d& target, const mm_mat4d& transform);

// Leads a moving target. Returns whether it is within the range of the projectile type. The speed is in m/s.
bool predict_weapon_aim_point(const mm_vec3d& shooter, const mm_vec3d& target, const mm_vec3d& target_velocity,
                              int32_t projectile_type, float speed, mm_vec3d& aim_point);
