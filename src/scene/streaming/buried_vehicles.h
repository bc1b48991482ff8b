// Vehicles, characters and loose objects of a saved world that are inside the ground: an update of the game has moved
// it, or they were pressed into it.
#pragma once

class c_scene;
class mm_network_api;
struct c_stream_batch;

// Puts the buried vehicles of a batch that is about to appear onto the ground above them, with what is on board. Checks
// each vehicle once after a save was loaded, and once after setVehiclePosSafe has moved it. Call when the batch's tiles
// have their collision.
void raise_buried_vehicles(const c_scene& scene, const c_stream_batch& batch);

// The same for characters, creatures and loose objects. Call it after the vehicles are in place. Players who have just
// returned are told, because their clients already have the old position.
void raise_buried_objects(const c_scene& scene, const c_stream_batch& batch, mm_network_api& network);
