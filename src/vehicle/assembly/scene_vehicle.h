// A vehicle: one or more bodies held together by joints, and the links and networks between their components.
//
// load fills it, on any thread, before other threads can see it. build adds it to the world. Each tick then runs these
// steps on the logic thread:
//
//     vehicle.begin_body_ticks(services, tasks); // for "vehicle_tick", which computes buoyancy and drag
//     vehicle.begin_scripts();
//     vehicle.update_logic(services);            // gates and microcontrollers, on "vehicle_logic" during the next step
//     vehicle.update_components(services);       // solves the networks
//     vehicle.post_task_update(services);        // the components' update
//     vehicle.update(services);                  // their post_update, leaks, fire and logic links
//     vehicle.finish_tick(services);             // posts the forces; the physics step follows
//     vehicle.read_back(physics);                // reads the bodies' new transforms and applies impacts
#pragma once

#include "foundation/string.h"
#include "logic/links/logic_wires.h"
#include "vehicle/assembly/network_solvers.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/framework/component_tick.h"

#include <map>
#include <optional>
#include <tuple>

class c_component_printer;
class c_vehicle_component_definition_library;
class c_vehicle_logic_slot;
class mm_file_system;
enum class e_archive_format : uint32_t;
enum class mm_file_root : uint8_t;
struct c_vehicle_coal_island;
struct c_vehicle_engine_island;
struct c_vehicle_manifold_island;
struct c_vehicle_rocket_fuel;
struct c_vehicle_plain_text;
struct c_vehicle_serialize_context;
struct c_vehicle_steam_piston_island;

struct c_vehicle_author
{
    void serialize(mm_archive& archive);

    uint64_t steam_id = 0;
    mm_string username;
};

// A change of a component's damage level, for the addon scripts.
struct c_vehicle_damage
{
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    mm_vec3i voxel;     // of the component
    int32_t amount = 0; // negative for a repair
};

template <class component_type> struct c_vehicle_component_registry_entry
{
    uint32_t body_index = 0;
    component_type* component = nullptr;
};

// The components that scripts look up by name or position, in body order. Filled by the vehicle's build.
struct c_vehicle_component_registries
{
    template <class component_type> using list = mm_ring_queue<c_vehicle_component_registry_entry<component_type>>;

    list<c_scene_vehicle_component_seat> seats;
    list<c_scene_vehicle_component_button> buttons;
    list<c_scene_vehicle_component_sign> signs;
    list<c_scene_vehicle_component_indicator> indicators;
    list<c_scene_vehicle_component_water> water_components;
    list<c_scene_vehicle_component_electric> batteries;
    list<c_scene_vehicle_component_steam> steam_components;
    list<c_scene_vehicle_component_nuclear> nuclear_components;
    list<c_scene_vehicle_component_weapon> weapons;
    list<c_scene_vehicle_component_rope_hook> rope_hooks;

    // The first component at each position in each list, on the server.
    std::map<std::tuple<const void*, int32_t, int32_t, int32_t>, c_scene_vehicle_component_dynamic_base*> by_voxel;
};

struct c_vehicle_voxel_hit
{
    mm_vec3i voxel;
    mm_vec3i adjacent; // the voxel in front of the face that was hit
    c_scene_vehicle_body* body = nullptr;
    c_scene_vehicle_component_base* component = nullptr;
    float t = 0;   // along the segment, 0 at its start
    mm_vec3 point; // in the body, in voxels
};

// What c_scene_vehicle::remove_component removed along with the component.
struct c_vehicle_component_removal
{
    c_scene_vehicle_body* counterpart_body = nullptr; // held the other half of a joint; null if it became empty
    bool body_removed = false;                        // the component's own body became empty
    mm_ring_queue<c_vehicle_logic_node_link> links;
};

class c_scene_vehicle
{
public:
    explicit c_scene_vehicle(const mm_mat4d& initial_transform);
    ~c_scene_vehicle();
    c_scene_vehicle(const c_scene_vehicle&) = delete;
    c_scene_vehicle& operator=(const c_scene_vehicle&) = delete;

    // ---- Loading (vehicle_load.cpp) ----

    // Reads a vehicle file and prepares everything that needs no physics world. Returns false, and sets load_failed,
    // if the file is unreadable or has no components.
    [[nodiscard]] bool load(const c_vehicle_serialize_context& context, const mm_buffer& source,
                            e_archive_format format);
    // Replaces the contents with a file, for the editor. Dropped components are added to `rejected`. Returns false if
    // the file is unreadable.
    [[nodiscard]] bool load_from_file(mm_file_system& files, const mm_string& path, mm_file_root root,
                                      c_vehicle_component_definition_library& library,
                                      c_component_count_list& rejected);
    // Replaces the contents with XML text, for the editor. A vehicle without components gets a single block.
    void load_for_editing(c_resource_manager_deferred* resources, c_vehicle_component_definition_library& library,
                          const mm_buffer& text);
    // Drops what load would drop from a vehicle that was only read.
    void drop_invalid_parts();
    // Removes all bodies, links and authors of a vehicle that isn't built.
    void clear();
    void compute_body_groups();
    void pair_body_connectors();
    void link_multibody_anchors();
    void balance_body_masses(); // after compute_body_groups

    // ---- Files (vehicle_file.cpp). The context's flags select the contents ----

    // Only parses a vehicle file, which is enough to tell what the vehicle is made of.
    [[nodiscard]] bool read(const c_vehicle_serialize_context& context, const mm_buffer& source,
                            e_archive_format format);
    mm_string write_text(uint32_t flags);
    // Reads or writes the "vehicle" element: the design.
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);
    // Reads or writes the "vehicle_state" element. The vehicle must have been built from the same design.
    void serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context);
    // Reads or writes the document of the state file. Reading also moves the bodies.
    void serialize_state_file(mm_archive& archive, mm_physics_scene& physics, c_component_printer* printer = nullptr);
    // The state in binary form, for the network.
    mm_buffer write_state(const c_vehicle_serialize_context& context);
    void read_state(const c_vehicle_serialize_context& context, const mm_buffer& state);
    // Shows the damage of a state that was just read. Does nothing where nothing is drawn.
    void rebuild_damage_meshes();
    // Returns false if the vehicle's files hold more than was loaded; they must not be overwritten then.
    bool can_be_stored() const { return !is_incomplete; }

    // ---- Entering and leaving the world (vehicle_build.cpp) ----

    // With `reset`, the components take their initial state; otherwise the caller applies a saved state afterwards.
    void build(const c_vehicle_build_services& services, bool reset);
    // Removes the vehicle from the world and empties it.
    void release();

    // ---- The tick (vehicle_tick.cpp) ----

    void begin_body_ticks(const c_vehicle_tick_services& services, std::vector<mm_thread_task*>& tasks);
    void begin_scripts(); // gives them their time for the tick
    void update_logic(const c_vehicle_tick_services& services);
    void update_components(const c_vehicle_tick_services& services);
    void post_task_update(const c_vehicle_tick_services& services);
    void update(const c_vehicle_tick_services& services);
    void update_trains(const c_vehicle_tick_services& services); // keeps them on their tracks; server only
    // Returns the direction of the track on which wheel sets hold the body against wind and water, or 0.
    mm_vec3 get_held_axis(const c_scene_vehicle_body& body) const;
    void finish_tick(const c_vehicle_tick_services& services);
    void read_back(mm_physics_scene& physics);
    // Returns whether the vehicle needs no tick. One that is switched off still needs one after it is built or moved,
    // to place its hull.
    bool is_resting() const { return is_switched_off && update_count > 0; }

    // ---- Editing a vehicle that isn't built (vehicle_editing.cpp) ----

    c_scene_vehicle_body& add_body(uint32_t body_id);
    // Adds a placed component to its `body`. A joint also gets its second half, in a new body, painted like
    // `color_source`. If a voxel is taken, returns false and changes nothing; the caller keeps the component.
    bool add_component(c_vehicle_component_definition_library& library,
                       std::unique_ptr<c_scene_vehicle_component_base>& component,
                       const c_scene_vehicle_component_base* color_source = nullptr,
                       c_scene_vehicle_component_base** out_attached_part = nullptr);
    // Destroys the component, the other half of its joint, their links and the bodies that become empty.
    bool remove_component(c_resource_manager_deferred* resources, c_scene_vehicle_component_base* component,
                          c_vehicle_component_removal& removal);
    // Moves all components of `source` to `target` and deletes empty bodies. Changes nothing if a voxel is taken.
    bool merge_bodies(c_scene_vehicle_body& target, c_scene_vehicle_body& source);
    // Finds out again which fluid and torque slots touch each other, directly or through pipes and shafts, and which
    // couplings and jet engine modules meet.
    void rebuild_slot_networks();
    // Rebuilds and uploads the render meshes of all bodies.
    void rebuild_geometry(c_resource_manager_deferred& resources, bool editor_variant);
    // Returns true if the bodies have faces that can join and no joint connects them.
    static bool are_bodies_touching(const c_scene_vehicle_body& a, const c_scene_vehicle_body& b);
    // Returns true if the component is a connector that faces one of the body's, with which it would couple.
    static bool faces_partner(const c_scene_vehicle_component_base& component, const c_scene_vehicle_body& body);

    // ---- Queries and whole-vehicle effects (scene_vehicle.cpp) ----

    // All bodies share one voxel grid; the first body that has the voxel answers. These return null without a match.
    c_scene_vehicle_body* find_body_by_id(uint32_t body_id) const;
    c_scene_vehicle_body* find_body_at_voxel(const mm_vec3i& voxel) const;
    c_scene_vehicle_component_base* find_component_at_voxel(const mm_vec3i& voxel) const;
    // Finds the logic, electric or rope slot whose node is at the voxel.
    c_vehicle_slot_base* find_slot_at(const mm_vec3i& voxel, e_logic_node_type type) const;
    bool find_body_index(const c_scene_vehicle_body* body, uint32_t& out_index) const;

    // Appends the voxels along a world segment and sorts the list by distance. Returns true if it isn't empty.
    bool raycast_voxels(const mm_ray& segment, std::vector<c_vehicle_voxel_hit>& hits, bool include_flagged) const;
    mm_vec3d get_centre_of_mass(); // in the world; also rebalances the masses
    // These two return false, and leave the output alone, for a vehicle without bodies.
    bool get_bounds(mm_aabb& bounds) const;       // in the vehicle's frame, meters
    bool get_voxel_bounds(mm_aabb& bounds) const; // in voxels
    void update_body_bounds();
    // Returns whose share of a tick the vehicle uses: the player who bought it, or else the vehicle itself.
    uint64_t get_owner_key() const;
    // Returns true if a character sits in a seat or is on a ladder.
    bool has_occupant() const;
    bool is_burning() const;
    // Returns whether the map offers to take the vehicle back to its workbench.
    bool can_be_returned() const;
    // Returns the physics objects of components whose motion is sent after that of the bodies.
    std::vector<c_component_motion_part> collect_motion_parts() const;

    void stop(mm_physics_scene& physics); // sets the velocities of all its physics objects to 0
    // Moves all bodies. Returns the transform that was applied to them.
    mm_mat4d set_transform(mm_physics_scene& physics, const mm_mat4d& new_transform);
    // Disables the electrics for `ticks` within the inner radius, fading to nothing at the outer radius.
    void apply_emp(const mm_vec3d& center, uint32_t ticks, float outer_radius, float inner_radius);

    template <class function> void for_each_dynamic_component(function visit) const
    {
        for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
            for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
                visit(*component);
    }

    mm_ring_queue<std::unique_ptr<c_scene_vehicle_body>> bodies;
    std::vector<uint32_t> body_group_index; // per body; bodies connected by joints share a group
    std::vector<float> body_group_mass;     // per body: the mass of its group
    uint32_t body_group_count = 0;
    mm_ring_queue<c_vehicle_logic_node_link> logic_node_links;
    c_logic_wires logic_wires; // of logic_node_links; set by build
    // Their nodes are missing from the definitions. They stay in the file, in case the definitions change back.
    mm_ring_queue<c_vehicle_logic_node_link> unmatched_links;
    c_fluid_network_list fluid_islands;
    c_torque_network_list torque_islands;
    c_electric_network_list electric_islands;
    c_rope_network_list rope_islands;
    mm_ring_queue<std::unique_ptr<c_vehicle_engine_island>> engine_islands;
    mm_ring_queue<std::unique_ptr<c_vehicle_manifold_island>> manifold_islands;
    mm_ring_queue<std::unique_ptr<c_vehicle_coal_island>> coal_islands;
    mm_ring_queue<std::unique_ptr<c_vehicle_steam_piston_island>> steam_piston_islands;
    mm_ring_queue<std::unique_ptr<c_vehicle_rocket_fuel>> rocket_fuel;
    mm_ring_queue<c_scene_vehicle_component_train*> train_components;
    uint32_t ammo_feed_counts[8] = {}; // per ammunition type; the weapons count into it, and each tick clears it

    c_vehicle_component_registries registries;
    mm_ring_queue<c_vehicle_damage> damages;                // not yet reported; the container collects them
    std::shared_ptr<const c_vehicle_plain_text> plain_text; // on the server; makes snapshots cheap
    std::optional<c_vehicle_build_services> services;       // set from build to release
    std::shared_ptr<c_script_account> script_account;       // created by the first tick

    // Set by the creator before load.
    uint32_t vehicle_id = 0;
    // Of the player who bought it, or 0. Clients receive it in the design, since they don't know the accounts.
    uint32_t owner_number = 0;
    bool force_static = false;     // overrides the file's is_static
    bool fills_on_spawn = false;   // the first spawn: rockets get fuel and weapons get ammunition
    bool charges_on_spawn = false; // a player spawned it, so that ammunition is paid for
    bool is_new_design = false;    // not yet saved by this world: parts that don't fit may be dropped
    bool is_drawn = false;         // load also builds the render meshes
    bool is_invulnerable = false;
    bool is_editable = false;  // a player's own, and not of an island or a mission
    bool has_workbench = true; // see c_vehicle_record::has_workbench
    bool is_no_sleep = false;  // stays loaded without players nearby
    // It cost too much (scene/vehicle_overload.h): its components don't run, and its bodies rest. A client reads this
    // from the design.
    bool is_switched_off = false;

    uint32_t next_body_id = 0; // the last id handed out
    uint32_t update_count = 0; // ticks since the build
    uint64_t tick_time = 0;    // nanoseconds of CPU time, since the overload guard cleared it
    mm_mat4d transform;
    mm_mat4d last_set_transform;
    float total_mass = 0; // as the editor shows it; 0 for a static body
    float heaviest_body_mass = 0;
    uint32_t heaviest_body_index = 0;
    bool is_static = false;
    bool has_no_sleep_component = false;
    bool load_failed = false;
    bool is_incomplete = false; // components were dropped that the file must keep, so no saved state fits
    uint32_t data_version = 3;
    uint32_t source_size = 0; // of the file last given to load, in bytes
    mm_ring_queue<c_vehicle_author> authors;
    mm_string description; // how to use an example vehicle; empty for players' own designs
    mm_vec3 editor_placement_offset;
    mm_vec3i voxel_min, voxel_max; // of all bodies

private:
    void remove_duplicate_authors();
    void make_body_ids_unique();
    void validate_after_load(c_component_count_list& rejected);
    void link_multibody_parts();
    void remove_empty_bodies();
    void index_bodies();
    void rebuild_link_islands();
    void register_components();
    void add_engine_noises(c_scene_emitter_registry& emitters) const;
    void update_engine_islands(const c_vehicle_tick_services& services);
    void collect_linked_components();
    void connect_logic_links();
    void release_linked_components();
    c_component_tick make_context(const c_vehicle_tick_services& services, uint32_t body_index) const;
};
