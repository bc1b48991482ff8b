// One rigid body of a vehicle: its components on a voxel grid, and everything derived from them.
//
// The loading thread fills the body and calls build_after_load. From create_physics_object on, the logic thread ticks
// it: begin_tick prepares the buoyancy and drag computation for "vehicle_tick", and finish_tick collects the result.
#pragma once

#include <memory>

#include "foundation/containers/cell_tree.h"
#include "foundation/math/geometry.h"
#include "foundation/math/matrix.h"
#include "physics/physics_user_record.h"
#include "vehicle/body/effects/vehicle_body_breach.h"
#include "vehicle/body/effects/vehicle_body_fire.h"
#include "vehicle/body/effects/vehicle_spray.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/vehicle_body_motion.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/component_count_list.h"
#include <functional>

class c_scene_vehicle;
class c_scene_ladder_list;
class c_vehicle_body_physics_cells;
class c_vehicle_chunk_queue;
class mm_thread_task;
class c_particle_emitter;
struct c_component_tick;
struct c_vehicle_track;
struct c_game_data;
struct c_vehicle_body_meshes;
struct c_vehicle_train_group;
struct c_vehicle_component_voxel;
struct mm_physics_scene_object_compound_shape;

struct c_vehicle_voxel_entry
{
    static constexpr uint32_t solid = 1; // the voxel collides and has weight

    c_scene_vehicle_component_base* component = nullptr;
    uint32_t flags = 0; // the lowest three bits of the definition voxel's flags
};

class c_scene_vehicle_body
{
public:
    static constexpr int32_t voxel_range = 255; // coordinates run from -255 to 255

    static constexpr const char* plain_run_element = "plain_run"; // see vehicle_snapshot.h

    explicit c_scene_vehicle_body(uint32_t id);
    ~c_scene_vehicle_body();
    c_scene_vehicle_body(const c_scene_vehicle_body&) = delete;
    c_scene_vehicle_body& operator=(const c_scene_vehicle_body&) = delete;

    uint32_t get_index() const { return physics_user.index; } // in the vehicle's list

    // ---- Components ----

    static bool is_in_grid(const mm_vec3i& voxel);
    // Returns true if the component has voxels and all of them are free and inside the grid.
    bool has_room_for(const c_scene_vehicle_component_base& component) const;
    // Takes ownership. Returns false, and the caller keeps the component, if a voxel is taken or out of range.
    bool add_component(std::unique_ptr<c_scene_vehicle_component_base>& component);
    // Destroys the component. Returns false if it doesn't belong to this body.
    bool remove_component(c_scene_vehicle_component_base* component);
    void remove_components_if(const std::function<bool(c_scene_vehicle_component_base&)>& is_removed);
    std::unique_ptr<c_scene_vehicle_component_base> detach_component_at(uint32_t index);
    // Null for an empty voxel.
    c_scene_vehicle_component_base* find_component_at_voxel(const mm_vec3i& voxel) const;
    mm_vec3 compute_centre_of_mass(float& total_mass) const;
    // Computes the bounds in meters. Returns false, and leaves them alone, for an empty body.
    bool compute_local_bounds(mm_aabb& bounds) const;

    // ---- Files ----

    // Reads or writes the body's part of the vehicle file. An unknown component fails the binary form, since nothing
    // after it can be read; in XML it is skipped and the body is marked incomplete.
    [[nodiscard]] bool serialize(mm_archive& archive, const c_vehicle_serialize_context& context,
                                 uint32_t data_version);
    // Appends one component's element of the vehicle file.
    void write_component_xml(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t index) const;
    // Reads or writes the body's part of the state file. The components must be the same as when it was written.
    void serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context);

    // ---- Building and releasing ----

    // Derives the center of mass, collision shapes, hull and compartments from the components.
    void build_after_load(uint32_t vehicle_id);
    // Only derives the hull with its compartments.
    void build_hull(uint32_t vehicle_id);
    // Pairs the free couplings of neighboring components.
    void link_couplings();

    // Machinery (components/machinery). The groups follow the couplings and are added to the body's vehicle.
    void apply_spawn_fill();
    void build_engine_islands();
    void build_steam_islands();
    void build_rocket_fuel();
    void build_train_groups();
    void link_weapon_barrels();
    void load_spawn_ammunition(c_game_data& account); // charges the account for a player's first spawn
    void set_ambient_temperatures(const c_scene_ocean& ocean, const c_scene_weather& weather,
                                  const mm_mat4d& vehicle_transform);

    // These find what neighboring components form together; see the files in links/.
    void build_door_openings(uint32_t vehicle_id);
    void build_connector_rails();
    void set_slider_limits(mm_physics_scene& physics); // after the joints are created
    void build_tracks();
    void link_jet_engine_modules();
    // Called once, after build_after_load.
    void create_physics_object(mm_physics_scene& physics, const mm_mat4d& vehicle_transform);
    void load_sounds(c_sound_bank& sounds);
    void release_physics(mm_physics_scene& physics);
    // Adds a segment for each run of ladder pieces. The run's first piece removes it when the vehicle is released.
    void build_ladders(c_scene_ladder_list& ladders);

    // ---- The tick, for a body with a physics object ----

    // Returns the task that computes buoyancy and drag, for the caller to queue before finish_tick.
    mm_thread_task* begin_tick(const c_scene_ocean& ocean, bool is_manned);
    uint64_t take_task_time(); // nanoseconds of CPU time; after finish_tick
    void post_task_update(const c_component_tick& context);
    void update(const c_component_tick& context);
    void finish_tick(mm_physics_scene& physics, const c_vehicle_hull_surroundings& surroundings);
    // Reads the body's transform after the physics step and applies the queued impacts.
    void process_impacts(mm_physics_scene& physics, const mm_mat4d& inverse_vehicle_transform);

    // ---- Damage, for a built body (effects/vehicle_body_damage.cpp). Positions are relative to the center of mass
    // ----

    // The next process_impacts applies it.
    void queue_impact(float magnitude, int32_t kind, const mm_vec3& position, const mm_vec3& local_hit, bool ignite,
                      float radius);
    // Damages the components within the radius (at most 4 m) and breaches the hull there.
    void apply_impact_damage(const mm_vec3& position, float magnitude, float radius);
    static constexpr float repair_radius = 0.5f; // meters; of tools and torches
    void repair_area(const mm_vec3i& center, uint32_t amount, float radius);
    bool needs_repair_around(const mm_vec3i& center, float radius) const;

    // ---- Render meshes (mesh/vehicle_body_meshes.cpp) ----

    void build_chunk_meshes(bool editor_variant);
    void upload_chunk_meshes(c_resource_manager_deferred& resources); // those of build_chunk_meshes
    void queue_chunks_in_box(c_vehicle_chunk_queue& queue, const mm_vec3i& min, const mm_vec3i& max) const;
    void queue_component_chunks(const c_scene_vehicle_component_base& component, c_vehicle_chunk_queue& queue) const;
    void rebuild_main_chunk(c_resource_manager_deferred& resources, const mm_vec3i& origin, bool editor_variant);
    void rebuild_damage_chunk(c_resource_manager_deferred& resources, const mm_vec3i& origin);
    void rebuild_all_damage_chunks(c_resource_manager_deferred& resources);

    // ---- World positions, for a body with a physics object ----

    // Returns the rigid body of the door leaf, wheel or rotor at a voxel, or null.
    mm_physics_scene_object* find_component_object(const mm_vec3i& voxel) const;
    // A distant point yields a voxel outside the grid.
    mm_vec3i world_to_voxel(const mm_vec3d& point) const;

    mm_octree<c_vehicle_voxel_entry> voxel_map;
    mm_ring_queue<std::unique_ptr<c_scene_vehicle_component_base>> components;
    mm_ring_queue<c_scene_vehicle_component_dynamic_base*> dynamic_components; // the components that have behavior
    c_component_update_lists update_lists;

    c_scene_vehicle* vehicle = nullptr;
    uint32_t unique_id;                 // within its vehicle
    c_physics_user_record physics_user; // the vehicle sets its index
    mm_mat4 initial_local_transform;    // in the vehicle, as it was built
    mm_mat4 local_transform;            // in the vehicle, now
    mm_mat4 previous_local_transform;   // at the last drawn frame; kept by the renderer
    mm_aabb bounds_about_center;        // local_bounds relative to the center of mass
    mm_aabb local_bounds;               // meters
    mm_vec3 centre_of_mass;             // meters; the physics object's origin
    float physics_mass = 0;             // balanced with the other bodies of the vehicle
    float gravity = 10;                 // gives that mass the weight of the components
    float min_inertia = 0;              // kg m^2, for a body between others
    uint32_t crash_cooldown = 0;        // ticks until the next crash is reported
    int32_t overlap_group = 0;          // see assembly/overlapping_bodies.h
    bool is_static = false;
    bool is_incomplete = false; // components without a definition were dropped
    bool has_misfits = false;   // so were components that overlap others or leave the grid
    bool may_have_emp = true;   // set whenever a component may get EMP ticks; the tick clears it
    c_component_count_list rejected_components;
    c_component_count_list changed_components; // their definition is missing or has another type than when saved

    mm_ring_queue<std::unique_ptr<c_vehicle_door_opening>> door_openings;
    mm_ring_queue<std::unique_ptr<c_vehicle_opening_end>> opening_ends;
    mm_ring_queue<std::unique_ptr<c_vehicle_track>> tracks;
    mm_shared_ptr<c_particle_emitter> flow_effect; // water pouring through doors
    mm_ring_queue<std::unique_ptr<c_vehicle_train_group>> train_groups;
    c_vehicle_hull simulation;
    c_vehicle_body_fire fire;
    mm_ring_queue<c_vehicle_body_impact> impacts;
    c_vehicle_body_breach_list breaches;
    std::unique_ptr<c_vehicle_body_meshes> meshes; // null where nothing is drawn
    c_vehicle_spray spray;
    mm_physics_scene_object_compound_shape* physics_object = nullptr;
    c_vehicle_body_motion motion;   // on a client
    mm_vec3 wind;                   // m/s
    mm_vec3 held_axis;              // see c_vehicle_hull_inputs
    bool is_hosted = false;         // the body is inside a compartment of a larger body
    float host_water_level = -1000; // in that compartment
    mm_vec3 host_water_velocity;    // of that compartment, m/s

    mm_string door_open_sounds[2];
    mm_string crash_small_sounds[4];
    mm_string crash_large_sounds[4];

private:
    class threaded_tick_task;

    bool register_component_voxels(c_scene_vehicle_component_base& component);
    void unregister_component_voxels(const c_scene_vehicle_component_base& component);
    void collect_voxel_shapes();
    void fill_hull();
    void configure_wake();
    void update_train_groups();
    void update_door_openings(const c_component_tick& context);
    void release_door_openings(mm_physics_scene& physics);
    void emit_opening_flow_particles(const c_component_tick& context);
    void update_fire(const c_component_tick& context);
    void decay_emp();
    void update_compartment_heat(const c_component_tick& context);
    void apply_queued_impacts(mm_physics_scene& physics);
    void change_damage(c_scene_vehicle_component_base& component, uint32_t damage, int32_t reported);
    c_vehicle_body_meshes& get_meshes();
    void rebuild_damage_chunks(const c_vehicle_chunk_queue& queue);
    void build_debug_mesh();
    void scorch(c_scene_vehicle_component_base& component);
    void write_components_xml(mm_archive& archive, const c_vehicle_serialize_context& context) const;
    void write_component_state_xml(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t index);
    void read_component_states_xml(mm_archive& archive, const c_vehicle_serialize_context& context);
    void read_components_xml(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t data_version);
    bool serialize_components_binary(mm_archive& archive, const c_vehicle_serialize_context& context,
                                     uint32_t data_version);
    std::unique_ptr<c_scene_vehicle_component_base> make_component(const c_vehicle_component_definition& definition,
                                                                   uint32_t data_version) const;
    [[nodiscard]] bool place_loaded_component(std::unique_ptr<c_scene_vehicle_component_base> component);

    std::unique_ptr<c_vehicle_body_physics_cells> physics_cells; // kept from build_after_load to create_physics_object
    std::unique_ptr<threaded_tick_task> tick_task;               // declared last because it uses the hull and the spray
};
