// Reports vehicles that are removed without their owners.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "foundation/string.h"

class c_vehicle_record_list;
class mm_network_api;
struct c_vehicle_record;

// Returns where players find the designs of vehicles that are gone, with a space in front.
mm_string get_design_hint(size_t vehicle_count);

struct c_vehicle_loss
{
    mm_string cause;                 // such as "Bob removed"
    uint64_t account = 0;            // of the player who did it and needs no notification; 0 if it was no player
    bool is_for_absent_only = false; // owners in the session get no notification
};

// Vehicles for the log, by their owners.
class c_lost_vehicle_names
{
public:
    void add(const c_vehicle_record& vehicle);
    // Empties the list. Returns texts such as `vehicle 3 of account 77 (Bob) ("Tug")` or
    // `vehicles of account 77 (Bob): 3 "Tug", 5 "Cart"`, each with a limited number of vehicles.
    std::vector<std::string> take_texts(const mm_network_api& network);

private:
    struct vehicle
    {
        uint32_t id = 0;
        std::string name; // in quotes, or empty
    };
    std::map<uint64_t, std::vector<vehicle>> owners; // by account
};

// Notifies the owners, at the latest when they return.
void notify_owners(c_vehicle_record_list& vehicles, mm_network_api& network, const c_vehicle_loss& loss,
                   const std::vector<const c_vehicle_record*>& lost);
// Notifies the owners, and returns texts for the log.
std::vector<std::string> report_lost_vehicles(c_vehicle_record_list& vehicles, mm_network_api& network,
                                              const c_vehicle_loss& loss,
                                              const std::vector<const c_vehicle_record*>& lost);
