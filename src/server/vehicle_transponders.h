// Transponders outlive the loading of their vehicles: what a locator finds is also written into the vehicle's record.
#pragma once

class c_scene;

// Once an update. The record of a loaded vehicle lists those that its parts still hold; the others end, as do those
// that nothing holds and whose vehicle is gone. Those of a vehicle that isn't loaded stay as they are.
void keep_vehicle_transponders(c_scene& scene);
