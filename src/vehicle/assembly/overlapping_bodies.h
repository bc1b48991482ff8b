// Bodies that are created inside each other. Each contact of two bodies costs time in every physics step, so a thousand
// bodies in one place would stop the server. Overlapping bodies get one overlap group, whose members pass through each
// other until they have parted. Server only.
#pragma once

#include <cstdint>

class c_scene_vehicle;
class c_vehicle_local_container;
class mm_physics_scene;

// Sets the overlap group of each body of a vehicle that is about to get its physics objects.
void group_overlapping_bodies(c_vehicle_local_container& vehicles, mm_physics_scene& physics, c_scene_vehicle& added);
// Checks one grouped body per call, and takes it out of its group if it doesn't overlap with another member.
void release_parted_body(c_vehicle_local_container& vehicles, mm_physics_scene& physics);

// Bodies that were spawned in one place one after the other meet again where they land, each one with all others.
// Beyond a number that no parked or wrecked vehicles reach, such bodies no longer collide either, until they have
// parted.
void group_crowded_bodies(c_vehicle_local_container& vehicles, mm_physics_scene& physics);
