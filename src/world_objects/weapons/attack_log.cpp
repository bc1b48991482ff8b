#include "world_objects/weapons/attack_log.h"

#include <algorithm>

#include "characters/character.h"
#include "foundation/log.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/components/machinery/rx.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{

constexpr uint32_t log_interval_ticks = 37'500; // ten minutes

bool is_only(const c_attacker& attacker, uint64_t account)
{
    return attacker.account == account && (attacker.remote_pilot == 0 || attacker.remote_pilot == account) &&
           std::ranges::all_of(attacker.crew, [&](uint64_t member) { return member == account; });
}

void log_attack(const c_scene& scene, mm_network_api& network, const c_attacker& attacker, uint64_t victim_account,
                const std::string& action)
{
    const std::string subject = describe_attacker(scene, network, attacker, victim_account);
    if (subject.empty())
        return;
    const std::string line = subject + " " + action + ".";
    if (network.take_text(attacker.account, line.c_str(), log_interval_ticks))
        log_line("%s", line.c_str());
}

// Returns whether both vehicles have owners, and not the same one.
bool have_different_owners(const c_vehicle_record* a, const c_vehicle_record* b)
{
    return a && b && a->spawner_account != 0 && b->spawner_account != 0 && a->spawner_account != b->spawner_account;
}

bool is_steered_by_player(const c_radio_relay_entry& radio)
{
    return radio.sender.account != 0 && radio.composite_target->value != c_vehicle_logic_data_composite();
}

uint64_t find_remote_pilot(const c_scene& scene, uint32_t vehicle_id, uint64_t owner)
{
    for (const c_radio_relay_entry* const radio : scene.machinery->radios)
    {
        if (radio->owner.vehicle_id == vehicle_id && radio->sender.account != owner && is_steered_by_player(*radio))
            return radio->sender.account;
    }
    return 0;
}

// Returns the id of the vehicle in whose seat the player is, or 0. Seats without controls may not count.
uint32_t find_vehicle_of(const mm_network_peer& peer, bool is_at_controls)
{
    const c_scene_object_character* const character = peer.character ? peer.character->get_character() : nullptr;
    return character && character->seat && (!is_at_controls || character->seat->has_linked_controls())
               ? character->seat_link.vehicle_id
               : 0;
}

// Returns the accounts of the players in the vehicle's seats, or only in those with controls.
std::vector<uint64_t> find_crew(const mm_network_api& network, uint32_t vehicle_id, bool is_at_controls)
{
    std::vector<uint64_t> crew;
    for (const mm_network_peer* const peer : network.joined_peers)
        if (find_vehicle_of(*peer, is_at_controls) == vehicle_id)
            crew.push_back(peer->steam_id);
    return crew;
}

} // namespace

c_attacker find_attacker(const c_scene& scene, const mm_network_api& network, uint32_t vehicle_id)
{
    c_attacker attacker = {.vehicle_id = vehicle_id, .crew = find_crew(network, vehicle_id, false)};
    if (const c_vehicle_record* const vehicle = scene.vehicles->find_record(vehicle_id))
        attacker.account = vehicle->spawner_account;
    attacker.remote_pilot = find_remote_pilot(scene, vehicle_id, attacker.account);
    return attacker;
}

std::map<uint32_t, c_attacker> find_drivers(const c_scene& scene, const mm_network_api& network)
{
    std::map<uint32_t, c_attacker> drivers;
    const auto get_driver = [&](uint32_t vehicle_id) -> c_attacker&
    {
        c_attacker& driver = drivers[vehicle_id];
        driver.vehicle_id = vehicle_id;
        if (const c_vehicle_record* const vehicle = scene.vehicles->find_record(vehicle_id))
            driver.account = vehicle->spawner_account;
        return driver;
    };
    for (const mm_network_peer* const peer : network.joined_peers)
        if (const uint32_t vehicle_id = find_vehicle_of(*peer, /*is_at_controls*/ true); vehicle_id != 0)
            get_driver(vehicle_id).crew.push_back(peer->steam_id);
    for (const c_radio_relay_entry* const radio : scene.machinery->radios)
        if (is_steered_by_player(*radio))
            get_driver(radio->owner.vehicle_id).remote_pilot = radio->sender.account;
    return drivers;
}

std::string describe_attacker(const c_scene& scene, const mm_network_api& network, const c_attacker& attacker,
                              uint64_t victim_account)
{
    if (is_only(attacker, victim_account) || (attacker.account == 0 && attacker.vehicle_id == 0))
        return "";
    if (attacker.vehicle_id == 0)
        return "The player of " + network.describe_account(attacker.account);
    const c_vehicle_record* const vehicle = scene.vehicles->find_record(attacker.vehicle_id);
    std::string text = vehicle ? vehicle->describe_for_log(network) : "vehicle " + std::to_string(attacker.vehicle_id);
    text[0] = 'V';
    if (!vehicle && attacker.account != 0)
        text += " of " + network.describe_account(attacker.account);
    for (const uint64_t& member : attacker.crew)
        text += (&member == &attacker.crew[0] ? ", with " : " and ") + network.describe_account(member);
    if (!attacker.crew.empty())
        text += " in its seats,";
    if (attacker.remote_pilot != 0)
        text += " steered by the remote control of " + network.describe_account(attacker.remote_pilot) + ",";
    return text;
}

std::string name_attackers(const mm_network_api& network, const c_attacker& attacker, uint64_t victim_account)
{
    if (is_only(attacker, victim_account))
        return "";
    std::vector<uint64_t> accounts = attacker.crew;
    if (attacker.remote_pilot != 0)
        accounts.push_back(attacker.remote_pilot);
    if (accounts.empty())
        accounts.push_back(attacker.account);
    std::string names;
    for (const uint64_t account : accounts)
        if (const auto player = network.find_account(account); account != 0 && player && !player->name.empty())
            names += (names.empty() ? "" : " and ") + std::string(player->name.view());
    return names;
}

void log_forest_fire(const c_scene& scene, mm_network_api& network, const c_attacker& attacker,
                     const mm_vec3d& position)
{
    const std::string subject = describe_attacker(scene, network, attacker, /*victim_account*/ 0);
    const std::string action = subject + " set trees on fire";
    if (!subject.empty() && network.take_text(attacker.account, action.c_str(), log_interval_ticks))
        log_line("%s at x %.0f m, z %.0f m.", action.c_str(), position.x, position.z);
}

void log_attack(const c_scene& scene, mm_network_api& network, const c_attacker& attacker,
                const c_vehicle_record& victim)
{
    log_attack(scene, network, attacker, victim.spawner_account, "damaged " + victim.describe_for_log(network));
}

void log_attack(const c_scene& scene, mm_network_api& network, const c_attacker& attacker,
                const c_pseudo_object& victim)
{
    if (victim.get_character() && victim.char_steam_id != UINT64_MAX)
        log_attack(scene, network, attacker, victim.char_steam_id,
                   "wounded the player of " + network.describe_account(victim.char_steam_id));
}

void log_machine_use(const c_scene& scene, mm_network_api& network, uint32_t user_id, const char* action,
                     uint32_t used_id)
{
    const c_vehicle_record* const used = scene.vehicles->find_record(used_id);
    if (have_different_owners(scene.vehicles->find_record(user_id), used))
        log_attack(scene, network, find_attacker(scene, network, user_id), used->spawner_account,
                   std::string(action) + " of " + used->describe_for_log(network));
}

void log_coupling(const c_scene& scene, mm_network_api& network, uint32_t first_id, uint32_t second_id)
{
    const c_vehicle_record* const first = scene.vehicles->find_record(first_id);
    if (!have_different_owners(first, scene.vehicles->find_record(second_id)))
        return;
    // A ferry docks again and again, each time with other passengers.
    const auto [low, high] = std::minmax(first_id, second_id);
    const std::string pair = "coupled " + std::to_string(low) + " and " + std::to_string(high);
    if (!network.take_text(first->spawner_account, pair.c_str(), log_interval_ticks))
        return;
    std::string other =
        describe_attacker(scene, network, find_attacker(scene, network, second_id), /*victim_account*/ 0);
    other[0] = 'v';
    log_attack(scene, network, find_attacker(scene, network, first_id), /*victim_account*/ 0,
               "and " + other + " coupled");
}

c_attacker find_collision_causer(const c_scene& scene, const mm_network_api& network, uint32_t causer_id,
                                 uint32_t victim_id)
{
    c_attacker causer = find_attacker(scene, network, causer_id);
    if (causer_id == victim_id)
        causer.crew = find_crew(network, victim_id, true); // passengers didn't cause it
    return causer;
}

void log_collision(const c_scene& scene, mm_network_api& network, const c_attacker& causer,
                   const c_vehicle_record& victim, const char* effect)
{
    const bool is_own = causer.vehicle_id == victim.id;
    const std::string subject = describe_attacker(scene, network, causer, victim.spawner_account);
    if (subject.empty() || (is_own && victim.spawner_account == 0))
        return;
    const std::string name = is_own ? "" : victim.describe_for_log(network);
    if (network.take_text(causer.account, (subject + " ran into " + name).c_str(), log_interval_ticks))
        log_line(is_own ? "%s was %s in a collision%s." : "%s ran into and %s %s.", subject.c_str(), effect,
                 name.c_str());
}

void log_radio_control(const c_scene& scene, mm_network_api& network, const c_radio_control& control)
{
    const c_vehicle_record* const victim = scene.vehicles->find_record(control.vehicle_id);
    if (!victim || (control.sender_id != 0 && !find_crew(network, control.vehicle_id, true).empty()))
        return;
    const c_attacker attacker = control.sender_id != 0 ? find_attacker(scene, network, control.sender_id)
                                                       : c_attacker{.account = control.sender_account};
    if (attacker.account != 0 || attacker.is_manned())
        log_attack(scene, network, attacker, victim->spawner_account,
                   "sent radio signals to moving " + victim->describe_for_log(network));
}
