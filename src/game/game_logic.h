// The logic of a session: it loads or makes the world, advances it tick by tick and saves it.
//
// Everything runs on the logic thread. Others ask for changes with game-to-logic events.
#pragma once

#include <atomic>
#include <memory>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "scene/events/logic_event_queues.h"
#include "scripting/operators/script_operators.h"

class c_application_data;
class c_game_save_thread_task;
class c_pseudo_object;
class c_scene;
class mm_file_system;
class mm_network_api;
class mm_platform;
struct c_character_health;
struct c_character_recovery;
struct c_client_to_server_request_begin_research;
struct c_client_to_server_request_collect_dynamic_item;
struct c_client_to_server_request_teleport_vehicle;
struct c_item_data;
struct c_network_message_client_to_server_request_spawn_vehicle;
struct mm_mat4d;
struct mm_network_peer;

struct c_water_sample
{
    bool underwater = false;       // of the room, for a point in one; otherwise of the sea
    bool in_vehicle_water = false; // it lies in a room of a vehicle, flooded or not
    bool below_ocean_surface = false;
    uint32_t compartment = 0; // that room's index in its body
    float depth = 0;          // metres below the sea's surface, in a room too
    float water_level = 0;    // the height that decides on `underwater`
};

class c_game_logic
{
public:
    explicit c_game_logic(c_scene& world);
    ~c_game_logic();

    // Loads the world that the application data name, or makes a new one and saves it. Neither where that would cost a
    // world: see is_save_inaccessible.
    void initialise(mm_platform& platform, c_application_data& application_data);

    // One step of the session. Returns the network tick that it reached.
    uint32_t tick(mm_platform& platform, mm_network_api& network, c_logic_to_game_queue& logic_to_game,
                  const c_application_data& application_data);

    void handle_game_to_logic_event(mm_platform& platform, const c_event_game_to_logic& event,
                                    c_logic_to_game_queue& logic_to_game);

    // Takes a picture of the world and has it written behind the ticks. While a save is running, the next one waits
    // for its end. An empty name stands for the usual one.
    void start_save(mm_file_system& files, const mm_string& save_name);

    // For those who end or leave the session: returns once no save is running any more. False when it failed.
    bool wait_for_save();

    // Of several rooms around the point the first vehicle's counts.
    c_water_sample sample_water_at(const mm_vec3d& point) const;

    void unlock_all_components(); // that research could unlock

    // ---- On the server: what becomes of characters. All players are told: character_requests.cpp ----

    // Where he is. One who can't go on drops what he carries first.
    void on_request_respawn_player(mm_network_api& network, const mm_network_peer& sender);
    void on_request_notify_dead(mm_network_api& network, const c_pseudo_object& character);
    void on_request_recover_character(mm_network_api& network, const c_character_recovery& recovery);
    void on_request_sync_character_health(mm_network_api& network, const c_character_health& health);
    // An item that lies in the world goes into an empty slot, or fills up one that holds its kind.
    void on_request_collect_dynamic_item(mm_network_api& network, c_pseudo_object& character,
                                         const c_client_to_server_request_collect_dynamic_item& request);
    // The item of a slot comes to lie in the world, and moves there with the velocity.
    void on_request_discard_inventory_item(mm_network_api& network, c_pseudo_object& character, uint32_t slot,
                                           const mm_mat4d& transform, const mm_vec3& velocity);
    void on_request_begin_research(mm_network_api& network, const c_client_to_server_request_begin_research& request);

    // ---- On the server: players' vehicles: vehicle_requests.cpp, vehicle_motion_sync.cpp ----

    // Buys it, at the price of what its text holds. The next search of the world synchronisation loads it.
    void on_message_spawn_vehicle(mm_file_system& files, mm_network_api& network, const mm_network_peer& sender,
                                  const c_network_message_client_to_server_request_spawn_vehicle& message);
    // One from a workbench is as new again, where it was spawned; or it goes for good.
    void on_request_teleport_vehicle(mm_file_system& files, const mm_network_peer& sender,
                                     const c_client_to_server_request_teleport_vehicle& request);
    void sync_vehicle_body_motion(mm_network_api& network); // after each physics step, as the next one
    void sync_dynamic_motion(mm_network_api& network);      // of objects: object_motion_sync.cpp
    // Enough to tell somebody who hears of it once in that many ticks.
    static bool has_moved(const mm_mat4d& last, const mm_mat4d& current, uint32_t interval);

    c_scene& scene;
    c_script_operators script_operators{scene};
    uint32_t previous_network_tick = 0; // as it stood at the end of the last tick
    bool is_photo_mode = false;
    bool is_photo_mode_paused = false;
    bool is_simulation_paused = false;    // from the menu
    bool is_scene_paused = false;         // from the developer panel, as the next one
    bool is_scene_step_requested = false; // a single tick of the paused scene
    std::unique_ptr<c_game_save_thread_task> save_task;
    bool save_requested = false; // waits for the end of the running one, and until all vehicles are loaded
    bool is_save_held = false;   // then no save starts while the counter is below 300
    uint32_t save_hold_counter = 0;
    std::atomic<bool> is_map_minimised = true; // the main thread asks, too
    bool is_physics_wait_timed = true;         // the physics step runs on beside the start of the next tick
    bool scripts_started = false;
    bool is_save_inaccessible = false; // the save could be neither loaded nor set aside: there is no world to tick
    mm_vec3d camera_position;
    uint32_t streaming_distance = 8000;           // metres
    mm_ring_queue<uint64_t> physics_wait_samples; // nanoseconds, the newest 120
    float physics_rate = 180;                     // steps a second, unless the settings fix it
    uint32_t physics_rate_countdown = 1800;       // ticks until the rate is looked at again

private:
    bool load_world(mm_file_system& files, c_application_data& application_data);
    void keep_unloaded_save(mm_file_system& files, const mm_string& name, bool is_copied);
    void give_starting_bonus();
    void start_addons(mm_platform& platform, c_application_data& application_data, bool is_new_world);
    bool complete_save(); // whether it succeeded
    void update_saves(mm_file_system& files, mm_network_api& network, c_logic_to_game_queue& logic_to_game);
    void set_photo_mode(bool is_on, c_logic_to_game_queue& logic_to_game);
    void post_research_progress(uint32_t network_tick, c_logic_to_game_queue& logic_to_game) const;
    void join_physics_step(mm_network_api& network);
    void start_physics_step(mm_network_api& network, float fixed_rate);
    void adapt_physics_rate();
    void update_dropped_equipment(c_pseudo_object& object);
    void report_dropped_event(const c_event_game_to_logic& event); // the first of each kind

    mm_ring_queue<int32_t> dropped_event_types;
    mm_string resumed_save;         // what a dedicated server was started with, and so writes with each save
    bool owns_default_save = false; // what lies there is this world's, or was set aside
};

void report_refused_vehicle(const mm_network_peer& sender, const char* reason); // to the operator; he gets no answer
