// Warns players about vehicles that are likely to slow their machines down.
#pragma once

class mm_network_api;
struct c_vehicle_record;

// Call once the vehicle is in the world. Ignores static vehicles.
void warn_about_loaded_vehicle(mm_network_api& network, const c_vehicle_record& record);
