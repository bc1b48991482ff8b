// Stores vehicle transponders in the vehicles' records, so that locators also find unloaded vehicles.
#pragma once

class c_scene;

// Call once per update. Copies each loaded vehicle's live transponders into its record and removes those that no
// component holds any more. Leaves the transponders of unloaded vehicles unchanged.
void keep_vehicle_transponders(c_scene& scene);
