// What harms characters who stay at a place.
#pragma once

class c_scene;
struct mm_vec3d;

// Returns the change of health per second that the fires of vehicles, islands and forests cause at a position.
float get_fire_rate(const c_scene& scene, const mm_vec3d& position);

// Returns whether radiation, fire or a spinning rotor harms players who stay in the open at a position.
bool is_harmful_place(const c_scene& scene, const mm_vec3d& position);
