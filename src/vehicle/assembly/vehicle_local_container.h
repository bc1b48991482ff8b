// The loaded vehicles: the container loads and ticks them and answers queries by vehicle id.
//
// queue_load takes an entry from requested to loading. Once is_loaded returns true, make_ready takes it to ready. While
// it is loading, its vehicle belongs to the "vehicle_save" thread. Everything else runs on the logic thread, except
// what each update hands to "vehicle_tick" and "vehicle_logic".
#pragma once

#include <cmath>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_buffer.h"
#include "foundation/math/geometry.h"
#include "foundation/string.h"
#include "foundation/threads/job_list.h"
#include "vehicle/assembly/part_event_limit.h"
#include "vehicle/framework/work_share.h"
#include <map>

class c_particle_water_trail_list;
class c_pseudo_object_table;
class c_scene_ropes_base;
class c_scene_vehicle;
class c_scene_vehicle_body;
class c_scene_vehicle_component_base;
class c_scene_vehicle_component_connector;
class c_scene_vehicle_component_door_dock;
class c_scene_vehicle_component_dynamic_base;
class c_scene_vehicle_component_nuclear;
class c_scene_vehicle_component_weapon;
class c_vehicle_component_definition_library;
class c_vehicle_hull;
class c_vehicle_snapshot;
class mm_archive;
class mm_physics_scene;
class mm_task_thread;
class mm_thread_task_set_priority;
struct c_component_address;
struct c_scene_fire_source;
struct c_client_to_server_request;
struct c_network_message_server_to_client_set_vehicle_data;
struct c_server_to_client_event_add_vehicle;
struct c_server_to_client_event_set_vehicle_body_motion_state;
struct c_vehicle_build_services;
struct c_vehicle_damage;
struct c_vehicle_tick_services;
struct c_vehicle_voxel_entry;
struct mm_physics_scene_object;
template <class element> class locked_queue;

// A vehicle has moved while one of its radios received signals that can steer it.
struct c_radio_control
{
    uint32_t vehicle_id = 0;
    uint32_t sender_id = 0;      // the transmitting vehicle, or 0
    uint64_t sender_account = 0; // the player whose remote control or handheld radio transmits, or 0
};

enum class e_vehicle_entry_state : uint32_t
{
    unloaded = 0,
    requested = 1,
    loading = 2, // on "vehicle_save"
    unloading = 3,
    waiting_for_state = 4, // on a client: the vehicle's state has been requested
    ready = 5,
    file_loaded = 6 // waits for the rest of its batch
};

enum class e_vehicle_map_mode : uint32_t
{
    hidden = 0,
    shown = 1,
    mission = 2
};

// The compressed design that the server sends to clients.
struct c_vehicle_sent_design
{
    mm_shared_buffer compressed; // empty until the first one is done
    uint32_t tick = 0;           // when its snapshot was taken
    bool was_burning = false;
    bool is_being_written = false;
    mm_shared_buffer baseline; // a recent state, sent along with the design
    uint32_t baseline_tick = 0;
};

struct c_vehicle_local_container_entry
{
    c_vehicle_local_container_entry(uint32_t id, const mm_mat4d& transform);
    ~c_vehicle_local_container_entry();

    bool is_ready() const;   // in the world, and with a body
    bool is_loading() const; // not in the world yet
    bool has_state_debt() const { return state_debt > 0 && is_ready(); }

    uint32_t vehicle_id;
    e_vehicle_entry_state state = e_vehicle_entry_state::requested;
    bool remove_requested = false; // the next world synchronization unloads it
    bool is_no_sleep = false;      // it stays loaded without players near it

    // Copied from the vehicle's record on the server.
    mm_string edit_grid_id;
    mm_vec3d edit_grid_position;
    mm_string custom_tooltip;
    e_vehicle_map_mode map_mode = e_vehicle_map_mode::shown;
    bool is_render_vehicle = true;
    bool is_first_spawn = false;
    bool is_reset = false;

    uint32_t state_tick = 0; // on the server: when its state was last sent
    float state_debt = 0;    // on the server: bytes of that state that the vehicle must wait for before the next one
    mm_buffer state_buffer;  // on a client: the last state received, which is the base of the next delta
    std::shared_ptr<c_vehicle_sent_design> sent_design = std::make_shared<c_vehicle_sent_design>();
    std::unique_ptr<mm_archive> saved_state; // parsed by the load task, if there is one, for the server to apply
    bool is_too_large = false;               // to be sent to players; then its load has failed
    bool is_state_damaged = false;           // then the load task found a state that it couldn't parse
    std::unique_ptr<c_scene_vehicle> vehicle;
    std::unique_ptr<class c_vehicle_local_thread_task_load> load_task; // while it loads
};

// The index of a list in c_component_update_lists::contacts.
enum class e_contact_effect : uint32_t
{
    blade = 0,   // the value is the rotor's speed
    exhaust = 1, // this and the next push the character or creature
    blast = 2,
    injury = 3
};

// An object that a spinning or moving part touched. Its owner record tells whether it is a character or a creature.
struct c_vehicle_contact_effect
{
    static constexpr float harmless_blade_speed = 2;
    bool is_harmful() const { return kind != e_contact_effect::blade || std::abs(value) > harmless_blade_speed; }

    e_contact_effect kind = e_contact_effect::blade;
    mm_physics_scene_object* object = nullptr;
    float value = 0;
    uint32_t vehicle_id = 0; // the part's
};

class c_vehicle_local_container
{
public:
    c_vehicle_local_container(); // starts its threads
    ~c_vehicle_local_container();

    // ---- Adding and removing vehicles ----

    c_vehicle_local_container_entry& add_entry(uint32_t vehicle_id, const mm_mat4d& transform);
    // Parses the text of a vehicle file on "vehicle_save". Does nothing unless the entry's state is requested.
    void queue_load(c_vehicle_local_container_entry& entry, mm_buffer vehicle_file,
                    c_vehicle_component_definition_library& definitions);
    // The same with a function that fetches the file and its state file, if any, on that thread, and returns success.
    using file_reader = std::function<bool(mm_buffer& vehicle_file, mm_string& state_file)>;
    void queue_load(c_vehicle_local_container_entry& entry, file_reader read,
                    c_vehicle_component_definition_library& definitions);
    // Returns true once the load task has ended; vehicle->load_failed has its result.
    bool is_loaded(c_vehicle_local_container_entry& entry) const;
    // On the server: returns the number that stands for a player's account in this session, see c_scene_vehicle.
    uint32_t get_owner_number(uint64_t account);
    // Builds the vehicle into the world; it is ticked from now on.
    void make_ready(c_vehicle_local_container_entry& entry, const c_vehicle_build_services& services,
                    bool is_first_spawn);
    // Detaches all objects from the vehicle until it returns, and deletes it. A load that is running ends by itself.
    void remove_entry(uint32_t vehicle_id, c_pseudo_object_table& holders, mm_physics_scene& physics);
    // Lists the bodies that are on fire, once per tick. Also called whenever a vehicle is added or removed, so that the
    // list never refers to a deleted body.
    void collect_burning_bodies();

    // ---- The tick. Between the first two calls, "vehicle_tick" computes buoyancy and drag ----

    void queue_body_tick_tasks(const c_vehicle_tick_services& services);
    void update(const c_vehicle_tick_services& services);
    // Runs after the physics step.
    void read_back(mm_physics_scene& physics);
    // Returns the damage and repairs since the last call.
    mm_ring_queue<c_vehicle_damage> take_damages();

    // ---- Couplings and impulses, on the server and on clients. Unknown vehicles and components are ignored ----

    // Joins two free components of the same type. Returns true if they are now joined.
    bool join_components(mm_physics_scene& physics, uint32_t vehicle_id_a, const mm_vec3i& voxel_a,
                         uint32_t vehicle_id_b, const mm_vec3i& voxel_b) const;
    void part_components(mm_physics_scene& physics, uint32_t vehicle_id, const mm_vec3i& voxel) const;
    // Pushes a body, as a character who pulls on a handle does. The position is relative to its center of mass.
    void apply_body_impulse(mm_physics_scene& physics, uint32_t vehicle_id, uint32_t body_index, const mm_vec3& impulse,
                            const mm_vec3& position) const;
    static bool join_components(mm_physics_scene& physics, c_scene_vehicle_component_dynamic_base& a,
                                c_scene_vehicle_component_dynamic_base& b);
    static void part_components(mm_physics_scene& physics, c_scene_vehicle_component_dynamic_base& component);

    // ---- Fire and water. Unknown vehicles and bodies are ignored ----

    // Puts out body fires where these water jets hit in their last update.
    void extinguish_at_hits(const c_particle_water_trail_list& water) const;
    // Weakens a world fire with the water jets of all bodies. Returns true if that puts it out.
    bool douse_world_fire(c_scene_fire_source& fire) const;
    void clear_fire(uint32_t vehicle_id, uint32_t body_id) const;

    // ---- The server's events on a client (vehicle_copies.cpp). Those that don't fit the entry's state are ignored
    // ----

    void add_vehicle(const c_server_to_client_event_add_vehicle& event);
    void set_vehicle_data(c_network_message_server_to_client_set_vehicle_data& message,
                          c_vehicle_component_definition_library& definitions);
    // Returns whether an announced vehicle may soon be at the position. Its size isn't known yet.
    bool is_loading_near(const mm_vec3d& position) const;
    // Requests the state of each vehicle whose file has been loaded. Called once per tick.
    void request_vehicle_states(locked_queue<c_client_to_server_request>& requests);
    void apply_initial_state(uint32_t vehicle_id, const mm_buffer& delta, const c_vehicle_build_services& services,
                             c_vehicle_component_definition_library& definitions);
    void apply_state_delta(uint32_t vehicle_id, const mm_buffer& delta, mm_physics_scene& physics,
                           c_vehicle_component_definition_library& definitions);
    void sync_vehicle_physics(uint32_t vehicle_id, const mm_buffer& compressed_state, mm_physics_scene& physics,
                              c_vehicle_component_definition_library& definitions, uint32_t tick);
    void set_body_motion(const c_server_to_client_event_set_vehicle_body_motion_state& event, uint32_t tick);
    // The copies of vehicles follow the server's with a delay. Returns the way from the object's place on the server to
    // its place on the copy of the vehicle that it moves with, or zero if there is none.
    mm_vec3d get_way_aboard(const mm_physics_scene_object& object) const;
    // Moves the bodies toward their targets before each physics step.
    void push_vehicle_body_transforms(mm_physics_scene& physics, uint32_t tick);

    // ---- Queries. They return false or null for a vehicle that is unknown or not ready ----

    c_vehicle_local_container_entry* find_entry(uint32_t vehicle_id) const; // in any state
    c_scene_vehicle* find_vehicle(uint32_t vehicle_id) const;
    c_scene_vehicle_body* find_body(uint32_t vehicle_id, uint32_t body_index) const;
    c_scene_vehicle_component_base* find_component(uint32_t vehicle_id, const mm_vec3i& voxel) const;
    c_scene_vehicle_component_base* find_component(const c_component_address& address) const;
    const c_vehicle_voxel_entry* find_voxel_entry(uint32_t vehicle_id, uint32_t body_id, const mm_vec3i& voxel) const;
    bool get_body_transform(uint32_t vehicle_id, uint32_t body_index, mm_mat4d& out) const;
    bool get_vehicle_transform(uint32_t vehicle_id, mm_mat4d& out) const;
    bool get_vehicle_bounds(uint32_t vehicle_id, mm_aabb& out) const; // in the world

    mm_ring_queue<std::unique_ptr<c_vehicle_local_container_entry>> entries;
    std::vector<std::unique_ptr<c_vehicle_local_container_entry>> abandoned_loads; // until "vehicle_save" is done
    bool is_drawn = false;                                                         // vehicles get render meshes
    c_scene_ropes_base* ropes = nullptr; // notified when a vehicle enters or leaves the world; set by the scene
    int32_t last_overlap_group = 0;      // see overlapping_bodies.h
    uint32_t checked_overlaps = 0;
    bool is_being_saved = false; // blocks unloading, since the save would overwrite the newer state with an older one
    mm_ring_queue<const c_vehicle_hull*> hulls;              // with compartments, of the vehicles that are ready
    std::vector<const c_scene_vehicle_body*> burning_bodies; // as of collect_burning_bodies

    // The components of all built vehicles that can link to another vehicle's.
    mm_ring_queue<c_scene_vehicle_component_connector*> connectors;
    mm_ring_queue<c_scene_vehicle_component_weapon*> belt_feed_weapons;
    mm_ring_queue<c_scene_vehicle_component_door_dock*> dock_doors;
    mm_ring_queue<c_scene_vehicle_component_nuclear*> nuclear_components;

    mm_ring_queue<c_scene_vehicle_component_base*> ignition_requests; // empty between ticks
    c_part_event_limit part_events;
    std::vector<c_radio_control> radio_controls; // on the server; the scene logs them in each tick, like the next one
    std::set<std::pair<uint32_t, uint32_t>> new_couplings; // the ids of vehicles that have coupled, the lower id first
    uint32_t monitor_quality = 2;                          // the graphics setting that monitors are built with
    mm_ring_queue<c_vehicle_contact_effect>
        contact_effects; // of the last update; valid until the next physics commands

    // The snapshots of unloaded vehicles whose files aren't written yet, by vehicle id. Loads and saves use them.
    std::map<uint32_t, std::shared_ptr<const c_vehicle_snapshot>> unwritten;
    mm_job_list jobs; // on the server; each world synchronization finishes those that are done
    std::unique_ptr<mm_task_thread> save_thread;

private:
    std::map<uint64_t, uint32_t> owner_numbers; // by account

    template <class function> void for_each_ready(function visit) const;
    template <class function> void for_each_body(function visit) const; // of the ready vehicles
    // Runs a step of the tick for each vehicle that isn't resting, and adds its CPU time to the vehicle's.
    template <class function> void run_step(function step) const;
    // The same on any thread. Returns the CPU time of each vehicle, or nothing while the vehicles need little.
    using vehicle_times = std::vector<std::pair<c_scene_vehicle*, uint64_t>>; // nanoseconds
    template <class function> vehicle_times time_step(function step) const;
    static void add_times(const vehicle_times& times);
    void find_hosts();
    void collect_hulls();
    void note_belt_couplings();
    void collect_contact_effects(const c_scene_vehicle_body& body);

    class logic_task;

    std::set<std::pair<uint32_t, uint32_t>> belt_couplings; // of the last update, like new_couplings
    c_search_turns host_turns, radio_turns, belt_turns, coupling_turns;
    std::unique_ptr<mm_thread_task_set_priority> priority_tasks[2];
    std::unique_ptr<mm_task_thread> tick_thread;
    std::unique_ptr<mm_task_thread> logic_thread;
    std::unique_ptr<logic_task> logic;
};
