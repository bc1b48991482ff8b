// Logs who harms players and vehicles with weapons or in collisions, and whose vehicles steer others' by radio, press
// their buttons or couple with them. Only the server knows the attackers.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

class c_pseudo_object;
class c_scene;
class mm_network_api;
struct c_radio_control;
struct c_vehicle_record;

struct c_attacker
{
    bool operator==(const c_attacker&) const = default;
    bool is_manned() const { return !crew.empty() || remote_pilot != 0; }

    uint64_t account = 0;       // of the player, or of the vehicle's owner; 0 if there is none
    uint32_t vehicle_id = 0;    // whose weapon or ammunition it is; 0 for what players carry
    std::vector<uint64_t> crew; // the accounts of the players in the vehicle's seats
    uint64_t remote_pilot = 0;  // the account of another player than the owner whose remote control steers the vehicle
};

// Returns a vehicle's owner and crew at this moment. The vehicle may be gone when its projectile hits.
c_attacker find_attacker(const c_scene& scene, const mm_network_api& network, uint32_t vehicle_id);

// Returns who steers vehicles from seats with controls or by remote control, by vehicle id. A remote pilot may also be
// the vehicle's owner.
std::map<uint32_t, c_attacker> find_drivers(const c_scene& scene, const mm_network_api& network);

// Returns a sentence's start such as `The player of account 77 (Bob)`, or nothing if it was no player or vehicle, or if
// only the victim was involved.
std::string describe_attacker(const c_scene& scene, const mm_network_api& network, const c_attacker& attacker,
                              uint64_t victim_account);
// Returns the names for the victim, such as "Bob and Eve", or nothing like describe_attacker.
std::string name_attackers(const mm_network_api& network, const c_attacker& attacker, uint64_t victim_account);

// Logs who sets trees on fire, once in ten minutes.
void log_forest_fire(const c_scene& scene, mm_network_api& network, const c_attacker& attacker,
                     const mm_vec3d& position);

// Log each attacker and victim once in ten minutes.
void log_attack(const c_scene& scene, mm_network_api& network, const c_attacker& attacker,
                const c_vehicle_record& victim);
void log_attack(const c_scene& scene, mm_network_api& network, const c_attacker& attacker,
                const c_pseudo_object& victim); // ignores those who are no players

// Log what a vehicle does to another owner's vehicle, such as "pressed a button", once in ten minutes. They ignore
// vehicles without an owner.
void log_machine_use(const c_scene& scene, mm_network_api& network, uint32_t user_id, const char* action,
                     uint32_t used_id);
void log_coupling(const c_scene& scene, mm_network_api& network, uint32_t first_id, uint32_t second_id);

// Returns who is to blame for a collision of the vehicle `victim_id`: the owner and crew of the vehicle that ran into
// it, or those at its own controls.
c_attacker find_collision_causer(const c_scene& scene, const mm_network_api& network, uint32_t causer_id,
                                 uint32_t victim_id);
// Logs who did that to another player's vehicle in a collision, once in ten minutes whatever the effect, such as
// "overturned".
void log_collision(const c_scene& scene, mm_network_api& network, const c_attacker& causer,
                   const c_vehicle_record& victim, const char* effect);

// Logs whose signals another player's vehicle receives while it moves, at most once in ten minutes. Vehicles with a
// player at the controls also receive data from others, so for them only remote controls and handheld radios count.
void log_radio_control(const c_scene& scene, mm_network_api& network, const c_radio_control& control);
