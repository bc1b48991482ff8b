// Buys the vehicles that players send. Logic thread only.
//
// A spawn takes three steps, so that no tick waits for it: "vehicle_save" parses the text, the streaming thread writes
// the file, and then the logic thread charges the price and adds the record. Each player's spawns run one at a time.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "foundation/math/geometry.h"

class c_scene;
class c_scene_vehicle;
class mm_file_system;
class mm_network_api;
struct c_network_message_client_to_server_request_spawn_vehicle;
struct mm_network_peer;

class c_vehicle_spawner
{
public:
    static constexpr uint32_t max_waiting_spawns = 4; // per account
    static constexpr uint32_t max_body_count = 1024;  // per vehicle
    // Of one account. Two already block it, and others can remove them only one by one.
    static constexpr uint32_t max_vehicles_at_workbench = 5;
    // Of one account: those that it has spawned in the last ten minutes, and that still exist. Whoever edits a vehicle
    // and spawns it again takes the old one back, so only those who litter the world reach this.
    static constexpr uint32_t max_new_vehicles = 30, new_vehicle_ticks = 37500;
    // Of one account, so that nobody can use up what the others may owe. All the vehicles that an account may have in
    // the world, as expensive as the example plane, cost less.
    static constexpr int64_t max_debt = 5'000'000;
    // The parser needs about 100 bytes for each element and 60 for each attribute.
    static constexpr uint32_t max_xml_elements = 1000000;
    static constexpr uint32_t max_xml_attributes = 3000000;

    explicit c_vehicle_spawner(c_scene& scene) : scene(scene) {}

    void request(mm_file_system& files, mm_network_api& network, mm_network_peer& sender,
                 c_network_message_client_to_server_request_spawn_vehicle&& message);

    struct placement
    {
        mm_oriented_box area;
        uint32_t vehicle_id = 0;
        uint64_t account = 0; // of the player who spawned or returned it
        bool is_return = false;
        uint32_t network_tick = 0;
    };
    // Returns whether a vehicle may be put there, and then keeps the place for it. Players don't see for some seconds
    // what another one has put on a workbench, so their editor and map can't warn them. If a client hangs, that takes
    // longer: `unseen_vehicles` are those that it hadn't loaded when it sent the request. An account's own spawns may
    // overlap. Who does this again and again keeps another player away only with the first four vehicles of each
    // minute.
    bool take_place(const placement& wanted, uint32_t request_tick, const std::vector<uint32_t>& unseen_vehicles = {});
    // Who could return a vehicle again at once would keep it unloaded, so that nobody could take it.
    bool has_just_returned(uint32_t vehicle_id, uint32_t network_tick) const;

private:
    static constexpr uint32_t load_ticks = 300; // most players see the vehicle by then

    struct order;
    using order_ptr = std::shared_ptr<order>;

    void start_reading(const order_ptr& spawn);
    void start_writing(const order_ptr& spawn);
    void complete(const order_ptr& spawn);
    const char* find_objection(const order& spawn) const;
    uint32_t count_new_vehicles(uint64_t account, uint32_t network_tick) const;
    void end(const order& spawn, const char* refusal);

    c_scene& scene;
    std::map<uint64_t, std::deque<order_ptr>> orders; // by account; the first one is in progress
    std::vector<placement> placements;                // the latest ones
    std::map<uint32_t, uint32_t> spawn_ticks;         // by the ids of the vehicles that count as new
    // The network ticks when an account was first refused because another one had put a vehicle there at some tick.
    std::map<std::tuple<uint64_t, uint64_t, uint32_t>, uint32_t> refusals;
};

// Returns the box of the vehicle's voxels if its voxel (0, 0, 0) is at the transform.
mm_oriented_box get_vehicle_area(const c_scene_vehicle& vehicle, const mm_mat4d& transform);
// Reports in the log and to the player.
void report_refused_vehicle(mm_network_peer& sender,
                            const c_network_message_client_to_server_request_spawn_vehicle& message,
                            const char* reason);
