// The microcontroller programs that the local player has spawned since the program started. Only these may send HTTP
// requests from the player's computer, which also runs the vehicles of others. Servers don't tell clients who owns a
// vehicle. Thread-safe.
#pragma once

class c_microprocessor_component_group;
class c_scene_vehicle;

void remember_own_programs(const c_scene_vehicle& vehicle); // of a vehicle that the player spawns

// Returns whether the scripts and the properties that they read are those of a program that the player has spawned.
bool is_own_program(const c_microprocessor_component_group& program);
