// One rigid body of a vehicle: its components on a grid of voxels, and all that follows from them.
//
// The thread that loads the vehicle fills the body and calls build_after_load. From create_physics_object on, the logic
// thread ticks it: begin_tick has the water's forces computed on the "vehicle_tick" thread, finish_tick takes them
// over.
#pragma once

#include <memory>

#include "foundation/containers/cell_tree.h"
#include "foundation/math/geometry.h"
#include "foundation/math/matrix.h"
#include "physics/physics_user_record.h"
#include "vehicle/body/effects/vehicle_body_fire.h"
#include "vehicle/body/effects/vehicle_spray.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/vehicle_body_motion.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/component_count_list.h"

class c_vehicle_body_physics_cells;
class mm_task_thread;
struct c_component_tick;
struct c_vehicle_component_voxel;
struct mm_physics_scene_object_compound_shape;

struct c_vehicle_voxel_entry
{
    static constexpr uint32_t solid = 1; // things collide with it, and it has weight

    c_scene_vehicle_component_base* component = nullptr;
    uint32_t flags = 0; // the lowest three of the definition's voxel
};

class c_scene_vehicle_body
{
public:
    static constexpr int32_t voxel_range = 255; // of coordinates, to both sides

    explicit c_scene_vehicle_body(uint32_t id);
    ~c_scene_vehicle_body();
    c_scene_vehicle_body(const c_scene_vehicle_body&) = delete;
    c_scene_vehicle_body& operator=(const c_scene_vehicle_body&) = delete;

    // ---- Components ----

    /// Takes it over. False, and the caller keeps it, when one of its voxels is taken or out of range.
    bool add_component(std::unique_ptr<c_scene_vehicle_component_base>& component);
    /// Destroys it. False when it isn't one of this body's.
    bool remove_component(c_scene_vehicle_component_base* component);
    std::unique_ptr<c_scene_vehicle_component_base> detach_component_at(uint32_t index);
    /// Null for an empty voxel.
    c_scene_vehicle_component_base* find_component_at_voxel(const mm_vec3i& voxel) const;
    mm_vec3 compute_centre_of_mass(float& total_mass) const;
    /// In metres. False, and nothing is written, without components.
    bool compute_local_bounds(mm_aabb& bounds) const;

    // ---- Files ----

    /// Its part of the vehicle file. False when the vehicle can't be read: in the binary form, where one unknown
    /// component hides all that follows. In XML it is left out, and the body is incomplete.
    [[nodiscard]] bool serialize(mm_archive& archive, const c_vehicle_serialize_context& context,
                                 uint32_t data_version);
    /// How it is doing, for the state file. It has the components that it had when that was written.
    void serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context);

    // ---- Its life ----

    /// All that follows from its components: centre of mass, collision, hull and rooms.
    void build_after_load(uint32_t vehicle_id);
    /// Once, after the build.
    void create_physics_object(mm_physics_scene& physics, const mm_mat4d& vehicle_transform);
    void release_physics(mm_physics_scene& physics);

    // ---- The tick, for a body with a physics object ----

    void begin_tick(const c_scene_ocean& ocean, mm_task_thread& thread);
    void post_task_update(const c_component_tick& context);
    void update(const c_component_tick& context);
    /// Appends the components that the fire has spread from, and tells the server when it has gone out.
    void update_fire(const c_component_tick& context, std::vector<c_scene_vehicle_component_base*>& reached);
    void finish_tick(mm_physics_scene& physics, const c_vehicle_hull_surroundings& surroundings);
    /// After the physics step.
    void read_back(mm_physics_scene& physics, const mm_mat4d& inverse_vehicle_transform);

    // ---- Places in the world, for a body with a physics object ----

    /// For a point that is far away, one that is outside every body.
    mm_vec3i world_to_voxel(const mm_vec3d& point) const;

    mm_octree<c_vehicle_voxel_entry> voxel_map;
    mm_ring_queue<std::unique_ptr<c_scene_vehicle_component_base>> components;
    mm_ring_queue<c_scene_vehicle_component_dynamic_base*> dynamic_components; // those of them that do something
    c_component_update_lists update_lists;

    uint32_t unique_id;                 // in its vehicle
    c_physics_user_record physics_user; // the vehicle sets its index
    mm_mat4 initial_local_transform;    // in the vehicle, as it was built
    mm_mat4 local_transform;            // as it is
    mm_aabb local_bounds;               // metres
    mm_vec3 centre_of_mass;             // metres; the physics object's origin
    float physics_mass = 0;             // balanced with the other bodies of the vehicle
    float gravity = 10;                 // gives that mass the weight of the components
    bool is_static = false;
    bool is_incomplete = false; // it has lost components that have no definition here
    bool is_simplified = false; // some of its components have no class, and so lose what their files hold
    c_component_count_list rejected_components;

    mm_ring_queue<std::unique_ptr<c_vehicle_door_opening>> door_openings;
    mm_ring_queue<std::unique_ptr<c_vehicle_opening_end>> opening_ends;
    c_vehicle_hull simulation;
    c_vehicle_body_fire fire;
    c_vehicle_spray spray;
    mm_physics_scene_object_compound_shape* physics_object = nullptr;
    c_vehicle_body_motion motion;   // on a client
    mm_vec3 wind;                   // m/s
    bool is_hosted = false;         // it lies in a room of a larger body
    float host_water_level = -1000; // in that room

private:
    class threaded_tick_task;

    bool register_component_voxels(c_scene_vehicle_component_base& component);
    void unregister_component_voxels(const c_scene_vehicle_component_base& component, size_t count);
    void collect_voxel_shapes();
    void fill_hull();
    void configure_wake();
    void serialize_fire_state(mm_archive& archive);
    void serialize_components_xml(mm_archive& archive, const c_vehicle_serialize_context& context,
                                  uint32_t data_version);
    bool serialize_components_binary(mm_archive& archive, const c_vehicle_serialize_context& context,
                                     uint32_t data_version);
    std::unique_ptr<c_scene_vehicle_component_base> make_component(const c_vehicle_component_definition& definition,
                                                                   uint32_t data_version) const;
    void place_loaded_component(std::unique_ptr<c_scene_vehicle_component_base> component);

    std::unique_ptr<c_vehicle_body_physics_cells> physics_cells; // from the build to the physics object
    std::unique_ptr<threaded_tick_task> tick_task;               // last: it uses the hull and the spray
};
