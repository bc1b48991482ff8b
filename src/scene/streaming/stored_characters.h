// Keeps the stored characters of absent players on the vehicles that they were on, which may move on without them.
#pragma once

class c_pseudo_object;
class c_scene;

// Call before the character of an absent player is unloaded.
void remember_vehicle(const c_scene& scene, c_pseudo_object& character);

// Moves a stored character to where its vehicle is now. Does nothing for others.
void follow_vehicle(const c_scene& scene, c_pseudo_object& object);
