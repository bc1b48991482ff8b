// Warns players about vehicles that are likely to slow their machines down.
#pragma once

#include <cstdint>
#include <string>

class c_scene;
class mm_network_api;
class mm_string;
struct c_vehicle_record;

// Returns for instance " of Ada" or " of the addon "data/missions/bots"", or nothing for a vehicle without an owner.
std::string describe_owner(const c_vehicle_record& record, const mm_network_api& network);
// The same for anything that a player (whose account may be 0) or an addon has put into the world.
std::string describe_owner(uint64_t account, const mm_string& addon_path, const mm_network_api& network);

// Returns the vehicle's id, its owner's name or its addon, and its name, for messages to administrators.
std::string describe_vehicle(const c_vehicle_record& record, const mm_network_api& network);
// Returns for instance `your vehicle ("Tug")` or `the vehicle of Ada ("Tug")`, for a notification to this account.
mm_string describe_vehicle_to(uint64_t reader, const c_vehicle_record& record, const mm_network_api& network);

// Shows all players a notice about a loaded vehicle, and logs whose it is. Vehicles can be loaded again and again, so
// each text appears at most once in ten minutes per owner. The owner also gets it whenever the vehicle is new.
void send_vehicle_notice(mm_network_api& network, const c_vehicle_record& record, const mm_string& message,
                         uint32_t kind);

// Call once the vehicle is in the world. Ignores static vehicles.
void warn_about_loaded_vehicle(mm_network_api& network, const c_vehicle_record& record);

// Logs the vehicles whose parts send more events than the players' lines should carry (see c_part_event_limit).
void report_busy_parts(const c_scene& scene, const mm_network_api& network);
