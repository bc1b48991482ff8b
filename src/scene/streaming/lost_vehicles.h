// Reports vehicles that are removed without their owners.
#pragma once

#include <cstdint>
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

// Notifies the owners, at the latest when they return. Returns one text for the log per owner, such as
// `vehicle 3 "Tug" of account 77`.
std::vector<std::string> report_lost_vehicles(c_vehicle_record_list& vehicles, mm_network_api& network,
                                              const c_vehicle_loss& loss,
                                              const std::vector<const c_vehicle_record*>& lost);
