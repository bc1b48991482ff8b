// The vehicles that are loaded: it reads their files, ticks them and answers questions about them.
//
// An entry goes from requested to loading with queue_load, and from there to ready with make_ready, once is_loaded says
// so. Until then its vehicle belongs to the "vehicle_save" thread. All else happens on the logic thread.
#pragma once

#include <memory>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/string.h"

class c_particle_water_trail_list;
class c_pseudo_object_table;
class c_scene_vehicle;
class c_vehicle_component_definition_library;
class c_vehicle_hull;
class mm_physics_scene;
class mm_task_thread;
class mm_thread_task_set_priority;
struct c_scene_fire_source;
struct c_client_to_server_request;
struct c_network_message_server_to_client_set_vehicle_data;
struct c_server_to_client_event_add_vehicle;
struct c_server_to_client_event_set_vehicle_body_motion_state;
struct c_vehicle_build_services;
struct c_vehicle_damage;
struct c_vehicle_tick_services;
template <class element> class locked_queue;

enum class e_vehicle_entry_state : uint32_t
{
    unloaded = 0,
    requested = 1,
    loading = 2, // on "vehicle_save"
    unloading = 3,
    waiting_for_state = 4, // on a client: the server's picture of it is on its way
    ready = 5,
    file_loaded = 6 // waits for the rest of its batch
};

enum class e_vehicle_map_mode : uint32_t
{
    hidden = 0,
    shown = 1,
    mission = 2
};

struct c_vehicle_local_container_entry
{
    c_vehicle_local_container_entry(uint32_t id, const mm_mat4d& transform);
    ~c_vehicle_local_container_entry();

    bool is_ready() const; // in the world, and with a body

    uint32_t vehicle_id;
    e_vehicle_entry_state state = e_vehicle_entry_state::requested;
    bool remove_requested = false; // the next world synchronisation unloads it
    bool is_no_sleep = false;      // it stays loaded without players near it

    // As its record on the server says.
    mm_string edit_grid_id;
    mm_vec3d edit_grid_position;
    mm_string custom_tooltip;
    e_vehicle_map_mode map_mode = e_vehicle_map_mode::shown;
    bool is_render_vehicle = true;
    bool is_first_spawn = false;
    bool is_editable = false;

    uint32_t state_tick = 0; // on the server: when the players were last told how it is doing
    mm_buffer state_buffer;  // on a client: what he was told, which the next difference changes
    std::unique_ptr<c_scene_vehicle> vehicle;
    std::unique_ptr<class c_vehicle_local_thread_task_load> load_task; // while it loads
};

class c_vehicle_local_container
{
public:
    c_vehicle_local_container(); // starts its threads
    ~c_vehicle_local_container();

    // ---- Coming and going ----

    c_vehicle_local_container_entry& add_entry(uint32_t vehicle_id, const mm_mat4d& transform);
    /// Reads the text of a vehicle file on "vehicle_save". Nothing for an entry that isn't just requested.
    void queue_load(c_vehicle_local_container_entry& entry, mm_buffer vehicle_file,
                    c_vehicle_component_definition_library& definitions);
    /// Whether the file has been read; vehicle->load_failed tells how that went.
    bool is_loaded(c_vehicle_local_container_entry& entry) const;
    /// Puts it into the world, where it is ticked from now on.
    void make_ready(c_vehicle_local_container_entry& entry, const c_vehicle_build_services& services,
                    bool is_first_spawn);
    /// Waits for its file, if that is being read. Whoever holds the vehicle lets go first, until it returns.
    void remove_entry(uint32_t vehicle_id, c_pseudo_object_table& holders, mm_physics_scene& physics);

    // ---- The tick. The water's forces on the bodies are computed between the two, on "vehicle_tick" ----

    void queue_body_tick_tasks(const c_vehicle_tick_services& services);
    /// Returns what their fires have damaged.
    mm_ring_queue<c_vehicle_damage> update(const c_vehicle_tick_services& services);
    /// After the physics step.
    void read_back(mm_physics_scene& physics);

    // ---- Fire and water. What concerns a vehicle or a body that isn't there is dropped ----

    /// Puts out the hulls' fires where these jets have hit them in their last update.
    void extinguish_at_hits(const c_particle_water_trail_list& water) const;
    /// The jets of all bodies weaken a fire of the world. True when that puts it out.
    bool douse_world_fire(c_scene_fire_source& fire) const;
    void clear_fire(uint32_t vehicle_id, uint32_t body_id) const;

    // ---- On a client, what the server tells: vehicle_copies.cpp. What doesn't fit the entry's state is ignored ----

    void add_vehicle(const c_server_to_client_event_add_vehicle& event);
    void set_vehicle_data(c_network_message_server_to_client_set_vehicle_data& message,
                          c_vehicle_component_definition_library& definitions);
    /// Once a tick: asks for the state of each whose file has been read.
    void request_vehicle_states(locked_queue<c_client_to_server_request>& requests);
    void apply_initial_state(uint32_t vehicle_id, const mm_buffer& delta, const c_vehicle_build_services& services,
                             c_vehicle_component_definition_library& definitions);
    void apply_state_delta(uint32_t vehicle_id, const mm_buffer& delta, mm_physics_scene& physics,
                           c_vehicle_component_definition_library& definitions);
    void sync_vehicle_physics(uint32_t vehicle_id, const mm_buffer& compressed_state, mm_physics_scene& physics,
                              c_vehicle_component_definition_library& definitions, uint32_t tick);
    void set_body_motion(const c_server_to_client_event_set_vehicle_body_motion_state& event);
    /// Before each physics step.
    void push_vehicle_body_transforms(mm_physics_scene& physics, uint32_t tick);

    // ---- Queries. False, or null, for a vehicle that isn't there or isn't ready ----

    c_vehicle_local_container_entry* find_entry(uint32_t vehicle_id) const; // in any state
    c_scene_vehicle* find_vehicle(uint32_t vehicle_id) const;
    bool get_body_transform(uint32_t vehicle_id, uint32_t body_index, mm_mat4d& out) const;
    bool get_vehicle_transform(uint32_t vehicle_id, mm_mat4d& out) const;
    bool get_vehicle_bounds(uint32_t vehicle_id, mm_aabb& out) const; // in the world

    mm_ring_queue<std::unique_ptr<c_vehicle_local_container_entry>> entries;
    bool is_being_saved = false; // none is unloaded then: the save would put an older state in place of the new one
    mm_ring_queue<const c_vehicle_hull*> hulls; // of all bodies of the vehicles that are ready

private:
    template <class function> void for_each_ready(function visit) const;
    template <class function> void for_each_body(function visit) const; // of those that are ready
    void find_hosts() const;
    void collect_hulls();

    std::unique_ptr<mm_task_thread> save_thread;
    std::unique_ptr<mm_thread_task_set_priority> priority_task;
    std::unique_ptr<mm_task_thread> tick_thread;
};
