// The session's game logic: loads or creates the world, advances it tick by tick and saves it.
//
// Everything runs on the logic thread. Other threads request changes with game-to-logic events.
#pragma once

#include <atomic>
#include <map>
#include <memory>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "game/requests/held_buttons.h"
#include "game/requests/vehicle_spawner.h"
#include "game/save/game_saver.h"
#include "platform/settings/graphics_settings.h"
#include "scene/events/logic_event_queues.h"
#include "scripting/operators/script_operators.h"

class c_application_data;
class c_character_system;
class c_pseudo_object;
class c_scene;
class c_scene_object_edit_grid;
class c_scene_vehicle;
class mm_file_system;
class mm_network_api;
class mm_platform;
struct c_character_health;
struct c_character_recovery;
struct c_client_to_server_request_collect_dynamic_item;
struct c_interaction_state;
struct c_item_data;
struct c_local_player;
struct c_session;
struct c_tile_edit_grid_info;
struct mm_mat4d;
struct mm_network_peer;

struct c_water_sample
{
    bool underwater = false;       // below the compartment's water level if the point is in one, else the sea's
    bool in_vehicle_water = false; // the point is inside a vehicle compartment, flooded or not
    bool below_ocean_surface = false;
    uint32_t compartment = 0; // index of that compartment in its body
    float depth = 0;          // meters below the sea surface, also inside a compartment
    float water_level = 0;    // the height that `underwater` compares against
};

class c_game_logic
{
public:
    explicit c_game_logic(c_scene& world);
    ~c_game_logic();

    // Loads the world named in the application data, or creates and saves a new one. Does neither if that could
    // overwrite an existing world: see c_game_saver::is_save_inaccessible.
    void initialise(mm_platform& platform, c_application_data& application_data);
    // The settings that the world keeps a copy of. Call under the world lock.
    void apply_graphics_settings(const c_persistent_data_graphics::data& graphics);

    // Advances the session by one tick and returns the network tick reached.
    uint32_t tick(mm_platform& platform, mm_network_api& network, c_logic_to_game_queue& logic_to_game,
                  const c_application_data& application_data);

    void handle_game_to_logic_event(const c_session& session, const c_event_game_to_logic& event);

    // Reveals the whole map the first time that the game rules ask for it.
    void reveal_map_once();

    // Snapshots the world and writes it on the streaming thread. If a save is running, the new one starts after it. An
    // empty name selects the default save.
    void start_save(mm_file_system& files, const mm_string& save_name) { saver.start_save(files, save_name); }

    // Blocks until no save is running; for ending the session. Returns false if the save failed.
    bool wait_for_save() { return saver.wait_for_save(); }

    // Samples the water at a point. If compartments of several vehicles contain it, the first vehicle wins.
    c_water_sample sample_water_at(const mm_vec3d& point) const;

    void set_photo_mode(bool is_on, c_logic_to_game_queue& logic_to_game);
    void unlock_all_components(); // unlocks every component that research could unlock

    // ---- Character requests (server only); results are sent to all players ----

    // Respawns the player in place. An incapacitated player drops their inventory first.
    void on_request_respawn_player(const c_session& session, mm_network_peer& sender);
    void on_request_notify_dead(mm_network_api& network, const c_pseudo_object& character);
    void on_request_recover_character(mm_network_api& network, const c_character_recovery& recovery);
    void on_request_sync_character_health(mm_network_api& network, const c_character_health& health);
    // Moves a dropped item into an empty slot, or merges it into a slot that holds the same kind.
    void on_request_collect_dynamic_item(const c_session& session, c_pseudo_object& character,
                                         const c_client_to_server_request_collect_dynamic_item& request);
    // Drops the slot's item into the world with the given velocity.
    void on_request_discard_inventory_item(const c_session& session, const mm_network_peer& sender,
                                           c_pseudo_object& character, uint32_t slot, const mm_mat4d& transform,
                                           const mm_vec3& velocity);

    // ---- Player vehicles (server only) ----

    // Credits the vehicle's price, and adds its fuel and materials to the stock of the workbench's tile.
    void refund_vehicle_to_workbench(c_scene_vehicle& vehicle, const c_scene_object_edit_grid& grid);
    void sync_vehicle_body_motion(mm_network_api& network); // call after each physics step
    void sync_dynamic_motion(mm_network_api& network);      // the same for objects
    void sync_wildlife_motion(mm_network_api& network);     // and for fish
    // Returns whether the movement is worth sending to a peer that is updated every `interval` ticks.
    static bool has_moved(const mm_mat4d& last, const mm_mat4d& current, uint32_t interval);

    c_scene& scene;
    c_game_saver saver{scene};
    c_vehicle_spawner vehicle_spawner{scene};
    c_held_buttons held_buttons;
    // Whether a player wants to take somebody else's vehicle, which their next request confirms.
    struct taking_question
    {
        uint32_t vehicle_id = 0;
        uint32_t network_tick = 0;
    };
    std::map<uint64_t, taking_question> taking_questions; // by account
    // When a player who sat in a vehicle at a workbench was first asked to leave, by account and workbench.
    std::map<std::pair<uint64_t, const c_tile_edit_grid_info*>, uint32_t> workbench_notices;
    // When vehicles that blocked a workbench were last returned from under the players aboard, by vehicle.
    std::map<uint32_t, uint32_t> evictions;
    // Who has returned a vehicle from under others, and when.
    struct reclaim
    {
        uint64_t account = 0;
        uint32_t network_tick = 0;
    };
    std::map<uint32_t, reclaim> reclaims; // by vehicle
    // When players first returned or took a vehicle of another player, by their account and the vehicle.
    std::map<std::pair<uint64_t, uint32_t>, uint32_t> uses_by_others;
    c_script_operators script_operators{scene};
    const std::unique_ptr<c_character_system> characters;
    const std::unique_ptr<c_local_player> local_player;
    const std::unique_ptr<c_interaction_state> interaction;
    uint32_t previous_network_tick = 0; // the network tick at the end of the last tick
    bool is_photo_mode = false;
    bool is_photo_mode_paused = false;
    bool is_simulation_paused = false;         // set by the pause menu
    bool is_scene_paused = false;              // set by the developer panel
    bool is_scene_step_requested = false;      // runs a single tick of the paused scene
    std::atomic<bool> is_map_minimised = true; // also read by the main thread
    bool scripts_started = false;
    mm_vec3d camera_position;
    float camera_shake = 0;
    uint32_t streaming_distance = 8000; // meters; set by apply_graphics_settings
    static constexpr uint32_t max_physics_wait_samples = 120;
    static constexpr float min_physics_rate = 60;
    mm_ring_queue<uint64_t> physics_wait_samples; // nanoseconds; the latest ones
    float physics_rate = 180;                     // steps per second, unless the settings fix the rate
    uint32_t physics_rate_countdown = 1800;       // ticks until the rate is next adjusted

private:
    void give_starting_bonus();
    void start_addons(mm_platform& platform, c_application_data& application_data, bool is_new_world);
    void stream_surroundings(mm_network_api& network);
    void post_research_progress(uint32_t network_tick, c_logic_to_game_queue& logic_to_game) const;
    void join_physics_step(mm_network_api& network);
    void start_physics_step(mm_network_api& network, float fixed_rate);
    void drop_excessive_physics_rate();
    void adapt_physics_rate();
    void update_explosion_feedback(c_logic_to_game_queue& logic_to_game);
    void update_dropped_equipment(c_pseudo_object& object);

    bool clear_fow_applied = false;
};
