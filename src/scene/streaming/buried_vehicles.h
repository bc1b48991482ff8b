// Vehicles of a saved world that are inside the ground, because an update of the game has moved it.
#pragma once

class c_scene;
struct c_stream_batch;

// Puts the buried vehicles of a batch that is about to appear onto the ground above them, with what is on board. Checks
// each vehicle once after a save was loaded. Call when the batch's tiles have their collision.
void raise_buried_vehicles(const c_scene& scene, const c_stream_batch& batch);
