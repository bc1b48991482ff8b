// Frees players whom a vehicle has enclosed in its solid parts, for example by running them over.
#pragma once

class c_scene;
class c_scene_object_character;

// Call it in each tick of a local player who is on foot or swims. Whoever stays deep inside solid parts is moved to the
// nearest free place. That never leads through the ground, a building or another vehicle, nor into a compartment or
// onto a deck that the player wasn't in or on before.
void release_from_vehicle_parts(c_scene& scene, c_scene_object_character& character);
