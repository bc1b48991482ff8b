// A vehicle: one or more bodies that joints hold together, and the links and networks between their components.
//
// load fills it, on any thread, before another one sees it. build puts it into the physics world. Then a tick goes, all
// on the logic thread:
//
//     vehicle.queue_body_tick_tasks(services, thread); // the water's forces are computed on the thread
//     vehicle.update_components(services);             // the networks give the components what they asked for
//     vehicle.post_task_update(services);              // what the components do with it, and what they want next
//     vehicle.update(services, reports);               // their signals, and the fire
//     vehicle.finish_tick(services);                   // the forces go to the physics world, which then steps
//     vehicle.read_back(physics);                      // where the bodies are now
#pragma once

#include "vehicle/assembly/network_solvers.h"
#include "vehicle/body/scene_vehicle_body.h"

class c_scene_oil_spill;
class c_script_account;
class c_world_clock;
class mm_file_system;
class mm_network_api;
class mm_platform;
enum class e_archive_format : uint32_t;
struct c_vehicle_serialize_context;

struct c_vehicle_author
{
    void serialize(mm_archive& archive);

    uint64_t steam_id = 0;
    mm_string username;
};

/// What a vehicle needs of the world to come into it.
struct c_vehicle_build_services
{
    mm_physics_scene& physics;
    c_sound_bank& sounds;
    c_resource_manager_deferred* resources = nullptr; // null where nothing is drawn; it outlives the vehicle
};

/// What a vehicle's tick needs of the world.
struct c_vehicle_tick_services
{
    mm_physics_scene& physics;
    const c_scene_ocean& ocean;
    const c_scene_weather& weather;
    c_scene_oil_spill& oil_spill;
    const c_world_clock& clock;
    c_scene_emitter_registry& emitters;
    mm_network_api& network;
    mm_platform& platform;
    uint32_t tick = 0;
};

struct c_vehicle_damage
{
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    mm_vec3i voxel; // of the component
    int32_t amount = 0;
};

/// What the vehicles' fires have done in a tick, for whoever ticks them all to carry out.
struct c_vehicle_fire_reports
{
    mm_ring_queue<c_scene_vehicle_component_base*> ignition_requests; // the far halves of burning joints
    mm_ring_queue<c_vehicle_damage> damages;
};

class c_scene_vehicle
{
public:
    explicit c_scene_vehicle(const mm_mat4d& initial_transform) : transform(initial_transform) {}

    // ---- Files. The context's flags choose what they hold ----

    /// From the content of a vehicle file. False when it can't be read; the vehicle is then no good.
    [[nodiscard]] bool load(const c_vehicle_serialize_context& context, const mm_buffer& source,
                            e_archive_format format);
    /// Its first step, which is enough to tell what the vehicle is made of.
    [[nodiscard]] bool read(const c_vehicle_serialize_context& context, const mm_buffer& source,
                            e_archive_format format);
    mm_string write_text(uint32_t flags); // of a vehicle file
    /// The element "vehicle": what it was built from.
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);
    /// The element "vehicle_state": how it is doing. For a vehicle that was built from the same file.
    void serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context);
    /// The same in the binary form, for the wire.
    mm_buffer write_state(const c_vehicle_serialize_context& context);
    void read_state(const c_vehicle_serialize_context& context, const mm_buffer& state);
    /// Not if the files that it came from hold more than it knows: they stay as they are.
    bool can_be_stored() const { return !is_incomplete && !is_simplified; }
    /// Below the user data folder. False, too, for one that can't be stored.
    [[nodiscard]] bool save_to_file(mm_file_system& files, const mm_string& path, bool packed);

    // ---- Its life in the world ----

    /// At its first spawn the components take the state that they were built with; later the state file tells it.
    void build(const c_vehicle_build_services& services, bool is_first_spawn);
    void release(mm_physics_scene& physics);

    void queue_body_tick_tasks(const c_vehicle_tick_services& services, mm_task_thread& thread);
    void update_components(const c_vehicle_tick_services& services);
    void post_task_update(const c_vehicle_tick_services& services);
    void update(const c_vehicle_tick_services& services, c_vehicle_fire_reports& reports);
    void finish_tick(const c_vehicle_tick_services& services);
    void read_back(mm_physics_scene& physics);
    /// Moves it with all its bodies.
    void set_transform(mm_physics_scene& physics, const mm_mat4d& new_transform);
    /// A pulse that upsets its electrics: for all of the ticks within the inner radius, and for none beyond the outer.
    void apply_emp(const mm_vec3d& centre, uint32_t ticks, float outer_radius, float inner_radius);

    // ---- Its parts. All bodies share the grid that the vehicle was built on; the first that has the voxel counts ----

    c_scene_vehicle_body& add_body(uint32_t body_id);
    c_scene_vehicle_body* find_body_by_id(uint32_t body_id) const; // null when there is none, as below
    c_scene_vehicle_body* find_body_at_voxel(const mm_vec3i& voxel) const;
    c_scene_vehicle_component_base* find_component_at_voxel(const mm_vec3i& voxel) const;
    /// The end of a signal's link, a cable or a rope.
    c_vehicle_slot_base* find_slot_at(const mm_vec3i& voxel, e_logic_node_type type) const;
    /// In its own frame. False, and nothing is written, for a vehicle without bodies.
    bool get_bounds(mm_aabb& bounds) const;

    mm_ring_queue<std::unique_ptr<c_scene_vehicle_body>> bodies;
    std::vector<uint32_t> body_group_index; // for each body: those that joints hold together share a group
    std::vector<float> body_group_mass;     // for each body: that of its group
    mm_ring_queue<c_vehicle_logic_node_link> logic_node_links;
    c_fluid_network_list fluid_islands;
    c_torque_network_list torque_islands;
    c_electric_network_list electric_islands;
    c_rope_network_list rope_islands;

    std::shared_ptr<c_script_account> script_account; // made by the first tick
    uint32_t vehicle_id = 0;
    uint32_t next_body_id = 0; // the last one handed out
    uint32_t update_count = 0; // since the build
    mm_mat4d transform;
    float total_mass = 0;
    bool is_static = false;
    bool force_static = false; // whatever the file says
    bool is_invulnerable = false;
    bool has_no_sleep_component = false;
    bool load_failed = false;
    bool is_incomplete = false; // it lost components that have no definition here: no state fits it
    bool is_simplified = false; // it has components that have no class yet
    uint32_t data_version = 3;
    mm_ring_queue<c_vehicle_author> authors;
    mm_vec3 editor_placement_offset;
    mm_vec3i voxel_min, voxel_max; // of all bodies

private:
    void remove_duplicate_authors();
    void validate_after_load();
    void remove_overlapping_components(uint32_t body_index);
    bool repair_link(c_vehicle_logic_node_link& link) const;
    std::vector<uint32_t> find_joined_bodies(bool with_winches) const;
    void balance_body_masses();
    void balance_masses_of(const std::vector<c_scene_vehicle_body*>& joined);
    void rebuild_link_islands();
    bool is_within_group(const c_vehicle_logic_node_link& link) const;
    c_scene_vehicle_component_base* find_other_half(c_scene_vehicle_component_base& component) const;
    void scorch(c_scene_vehicle_component_base& component, c_vehicle_fire_reports& reports) const;
    void update_fire(const c_component_tick& context, c_scene_vehicle_body& body,
                     c_vehicle_fire_reports& reports) const;
    void start_components(c_sound_bank& sounds, bool is_first_spawn);
    template <class function> void for_each_dynamic_component(function visit) const;
    c_component_tick make_context(const c_vehicle_tick_services& services, uint32_t body_index) const;

    c_resource_manager_deferred* resources = nullptr; // from build to release, where it is drawn
};
