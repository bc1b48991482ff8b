// What the game logic does for a creature: perception, following its record's links, and survival.
#pragma once

class c_scene;
class c_scene_object_creature;
class mm_network_api;

// Makes the dogs near the character obey the whistle command that it has just given, if any. Server only.
void obey_whistle(const c_scene& scene, const class c_scene_object_character& caller);

// Runs one tick, after the scene update. Only the server changes a creature's mode and health.
void update_creature(c_scene& scene, mm_network_api& network, c_scene_object_creature& creature);

// Looks around, and on the server decides whom to seek, flee from or hunt. update_creature calls it every 64 ticks.
void update_creature_perception(c_scene& scene, mm_network_api& network, c_scene_object_creature& creature);
// Applies one tick of damage and healing, and sends what has changed. Server only; update_creature calls it.
void update_creature_survival(c_scene& scene, mm_network_api& network, c_scene_object_creature& creature);

// Also calls the scripts. Returns false if the seat doesn't take the creature.
bool seat_creature(c_scene& scene, c_scene_object_creature& creature, class c_scene_vehicle_component_seat& seat);
