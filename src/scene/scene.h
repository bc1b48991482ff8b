// The world of a session: all simulated systems, in construction order.
//
// The logic thread owns everything. The "physics" thread steps the physics world between the tick that queues the step
// and the tick that joins it. The "streaming" thread only works on data handed to its tasks.
#pragma once

#include <memory>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

class btDynamicsWorld;
class c_addon_manager;
class c_application_data;
class c_audio_environment_manager;
class c_audio_positional_manager;
class c_collision_log;
class c_component_resources;
class c_contact_log;
class c_environment_resources;
class c_map_data;
class c_microprocessor_definition_store;
class c_mineral_manager;
class c_particle_ambient_field;
class c_particle_group_list;
class c_particle_manager;
class c_particle_water_trail_list;
class c_playlist_script_host;
class c_pseudo_object;
class c_scene_object_character;
class c_pseudo_object_table;
class c_resource_manager_deferred;
class c_scene_clouds;
class c_scene_emitter_registry;
class c_scene_explosions;
class c_scene_flares_and_lights;
class c_scene_ladder_list;
class c_scene_lightning;
class c_scene_ocean;
class c_scene_oil_spill;
class c_scene_projectiles;
class c_scene_ropes;
class c_scene_sky;
class c_scene_track_graph;
class c_scene_weather;
class c_scene_weather_particles;
class c_skeleton_library;
class c_sky_state;
class c_sound_bank;
class c_tile_streaming_manager;
class c_tow_log;
class c_tree_manager;
class c_vehicle_component_definition_library;
class c_vehicle_local_container;
class c_vehicle_overload_guard;
class c_vehicle_record_list;
class c_volcano_manager;
class c_wildlife_manager;
class c_world_clock;
class c_world_sync;
class mm_archive;
class mm_file_system;
class mm_network_api;
class mm_physics_scene;
class mm_platform;
class mm_task_thread;
enum class mm_file_root : uint8_t;
struct c_addon_spawned_component;
struct c_game_data;
struct c_machinery_registry;
struct c_movable_resources;
struct c_music_state;
struct c_vehicle_record;
struct mm_buffer;
struct mm_network_peer_info;
struct mm_vec3d;

class c_scene
{
public:
    static constexpr uint32_t saved_version = 4; // other versions are rejected

    c_scene(); // starts the worker threads; start_session creates the physics world
    ~c_scene();
    c_scene(const c_scene&) = delete;
    c_scene& operator=(const c_scene&) = delete;

    // ---- Session lifetime: start_session, then load or create the world, and finally clear_session ----
    // No tick runs during these calls.

    void start_session(mm_file_system& files, const c_application_data& session);

    // Seeds waves, stars and clouds again if the loaded or joined world has another seed than the session started with.
    void set_world_seed(uint32_t seed);
    void clear_session();
    // Creates the graphics resources, after start_session. Not used on a dedicated server. `resources` must outlive the
    // scene.
    void create_resources(mm_file_system& files, c_resource_manager_deferred& resources);

    // Loads the world from the working folder. Returns false, leaving the world unchanged, if there is no world of this
    // version.
    [[nodiscard]] bool load_scene_file(mm_file_system& files);
    bool load_tree_state(mm_file_system& files);
    bool load_oil_spill_state(mm_file_system& files);
    // Registers the record's transponders, so that locators find the vehicle even while it is unloaded.
    void register_vehicle_transponders(const c_vehicle_record& vehicle);

    // Sets up the tiles, after load_scene_file or in place of it.
    void set_up_tile_world(const c_application_data& session, bool is_new_world);

    // ---- Creating a new world: game progress and, on a server, addons with their scripts and locations ----

    void reset_missions(mm_file_system& files, const c_application_data& session);
    void create_addon_scripts(const c_application_data& session);
    void spawn_addon_environments(mm_file_system& files, const c_application_data& session);
    void spawn_addon_location(mm_file_system& files, uint32_t addon_index); // the addon must exist

    // Spawns one location of the addon in `folder` for its author to test. Returns false if the location or a tile for
    // it is missing.
    bool spawn_test_location(mm_file_system& files, const mm_string& folder, mm_file_root store, uint32_t location_id);

    void serialize(mm_archive& archive); // the fields of the element "scene"

    // Runs one logic tick, except for the physics step, which the game logic queues afterwards.
    void update(mm_platform& platform, mm_network_api& network, uint32_t previous_network_tick);

    // Moves a client's objects to the positions received from the server. Call before the physics step is queued.
    void pre_physics_sync(uint32_t network_tick);
    // Call after joining the physics step and before applying the commands posted during it.
    void apply_contacts();
    // Call after the physics objects' cached transforms have been refreshed.
    void post_physics_sync();

    float sea_floor_height_at(const mm_vec3d& position) const; // 0 unless the tile there is simulating

    // ---- Player characters. A character's record persists after its player leaves ----

    c_scene_object_character* get_local_character() const; // null without a local player, or before it has a body

    // Gives a joining player the character that their account played before, or a new one near `spawn_position`.
    c_pseudo_object& assign_player_character(mm_network_peer_info& player, uint64_t steam_id,
                                             const mm_vec3d& spawn_position);
    // Links a player to the character received from the server (client only). Returns null for an unknown player.
    c_pseudo_object* attach_player_object(mm_network_api& network, uint16_t peer_id, uint32_t object_id,
                                          const mm_buffer& object_data);
    // Makes a newly added record live and announces it to the players (server only).
    void add_live_object(mm_network_api& network, c_pseudo_object& object);
    // Removes the object from the world and clears all references to it.
    void remove_pseudo_object(mm_network_api& network, const c_pseudo_object& object);

    // ---- The world ----

    mm_file_system* files = nullptr;                  // set by start_session
    c_resource_manager_deferred* resources = nullptr; // set by create_resources; null where nothing is drawn
    uint32_t version = saved_version;
    std::unique_ptr<c_vehicle_record_list> vehicles; // every vehicle of the world, loaded or not
    std::unique_ptr<c_world_sync> range_table;       // decides what is loaded around the players
    std::unique_ptr<c_playlist_script_host> scripts;
    uint32_t script_ui_id_counter = 0;
    struct
    {
        mm_ring_queue<uint32_t> vehicles, objects, zones; // ids
    } test_location;                                      // spawned by test locations
    std::unique_ptr<c_scene_sky> sky;
    std::unique_ptr<c_scene_weather_particles> weather_particles;
    std::unique_ptr<c_scene_clouds> clouds;
    std::unique_ptr<c_scene_lightning> lightning;
    std::unique_ptr<c_particle_group_list> particle_groups;
    std::unique_ptr<c_particle_ambient_field> ambient_field;
    std::unique_ptr<c_wildlife_manager> wildlife;
    std::unique_ptr<c_audio_positional_manager> positional_audio;
    std::unique_ptr<c_audio_environment_manager> environment_audio;
    std::unique_ptr<c_sound_bank> sound_bank;
    c_music_state& music_state; // shared by the whole process
    std::unique_ptr<c_sky_state> sky_state;
    std::unique_ptr<c_machinery_registry> machinery;
    std::unique_ptr<c_vehicle_local_container> local_vehicles; // the loaded vehicles
    std::unique_ptr<c_particle_manager> particles;
    std::unique_ptr<c_map_data> map_data;
    std::unique_ptr<c_particle_water_trail_list> water_trails; // from sprayers that are not on a vehicle
    std::unique_ptr<c_scene_projectiles> projectiles;
    std::unique_ptr<c_scene_explosions> explosions;
    std::unique_ptr<c_scene_ropes> ropes;
    std::unique_ptr<c_skeleton_library> skeletons;
    std::unique_ptr<c_pseudo_object_table> dynamics; // characters, animals and props
    std::unique_ptr<c_scene_ladder_list> ladders;
    std::unique_ptr<c_scene_track_graph> track_graph;
    std::unique_ptr<c_tile_streaming_manager> tiles;
    std::unique_ptr<c_vehicle_overload_guard> overload_guard;
    std::unique_ptr<c_tow_log> tow_log;
    std::unique_ptr<c_collision_log> collision_log;
    std::unique_ptr<c_contact_log> contacts; // recorded by the physics step
    std::unique_ptr<mm_physics_scene> physics;
    class update_thread_task; // steps the physics world, see physics_step_task.h
    std::unique_ptr<update_thread_task> physics_task;
    std::unique_ptr<mm_task_thread> physics_thread;
    std::unique_ptr<c_scene_ocean> ocean;
    std::unique_ptr<c_tree_manager> trees;
    std::unique_ptr<c_scene_weather> weather;
    std::unique_ptr<c_world_clock> clock;
    std::unique_ptr<c_scene_emitter_registry> env_data;
    std::unique_ptr<c_scene_flares_and_lights> flares_and_lights;
    std::unique_ptr<c_volcano_manager> volcano_manager;
    std::unique_ptr<c_mineral_manager> mineral_manager;
    std::unique_ptr<c_scene_oil_spill> oil_spill;
    std::unique_ptr<c_addon_manager> missions_global;
    mm_ring_queue<std::unique_ptr<c_addon_spawned_component>> cargo;    // zones and other things spawned by addons
    std::unique_ptr<c_microprocessor_definition_store> microprocessors; // saved on this machine
    std::unique_ptr<c_vehicle_component_definition_library> tech_tree;  // definitions and research
    std::unique_ptr<mm_task_thread> streaming_thread;                   // tile files and saves
    c_pseudo_object* local_player = nullptr; // the local player's character; null on a dedicated server
    bool is_local_appearance_ready = false;  // the local player has chosen an appearance
    std::unique_ptr<c_game_data> game_data;
    uint32_t logic_step_count = 0;
    std::unique_ptr<c_environment_resources> environment_resources; // these three are null on a dedicated server
    std::unique_ptr<c_component_resources> component_resources;
    std::unique_ptr<c_movable_resources> movable_resources;

    // Requests from operator commands for the next save. start_save consumes them.
    bool is_script_reload_requested = false;
    bool is_named_save_requested = false;
    mm_string requested_save_name;

    uint32_t dlc = 0; // the content packs enabled in this world: bit 0 weapons, bit 1 arid

private:
    void build_world(); // recreates every member that holds session state
    void restore_clock();
    void serialize_test_location(mm_archive& archive);

    static void on_physics_substep(btDynamicsWorld* world, double time_step);
};
