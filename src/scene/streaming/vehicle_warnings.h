// What the players are told of a vehicle that is likely to slow their machines down.
#pragma once

class mm_network_api;
struct c_vehicle_record;

// Once it is in the world. Nothing for one that stands still for good.
void warn_about_loaded_vehicle(mm_network_api& network, const c_vehicle_record& record);
