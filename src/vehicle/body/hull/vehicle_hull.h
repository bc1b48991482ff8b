// The watertight shape of a vehicle body: its outer hull, the rooms inside, and what water and air do to them.
//
// Built on the thread that loads the vehicle: clear(), what the components bring, then build(). A tick goes
//
//     hull.set_tick_inputs(...);   // logic thread
//     hull.sample_water();         // any thread, one body each; nobody else touches the hull's forces meanwhile
//     hull.finish_tick(...);       // logic thread, after the task has ended: water flows through open doors
//     hull.post_forces(...);
//
// Compartments belong to the logic thread all the time.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "foundation/containers/cell_tree.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "vehicle/body/hull/hull_tree.h"
#include "vehicle/body/hull/ocean_sample_grid.h"
#include "vehicle/body/hull/vehicle_compartment.h"

class c_scene_emitter_registry;
class c_scene_oil_spill;
class c_scene_weather;
class c_vehicle_body_physics_cells;
class mm_physics_scene;
struct c_spray_sources;
struct c_vehicle_door_opening;
struct c_vehicle_opening_end;
struct mm_physics_scene_object;

/// What a body's hull needs to know of the tick.
struct c_vehicle_hull_inputs
{
    mm_mat4d world_transform; // of the body's frame
    mm_vec3 center_of_mass;   // in the body's frame: where the physics object's origin lies
    mm_vec3 wind;             // m/s
    bool is_hosted = false;   // inside another vehicle, on still water of this level
    float host_water_level = 0;
    bool is_static = false;
    bool is_burning = false; // then the sea is looked at even where it moves nothing
};

/// What the world gives to and takes from the water that flows through doors.
struct c_vehicle_hull_surroundings
{
    const c_scene_ocean& ocean;
    const c_scene_weather& weather;
    c_scene_oil_spill& oil_spill;
    c_scene_emitter_registry& emitters;
    int32_t vehicle_id = -1;
    uint32_t tick = 0;
};

class c_vehicle_hull
{
public:
    static constexpr uint32_t no_compartment = 0xFFFFFFFF;

    c_vehicle_hull();
    c_vehicle_hull& operator=(c_vehicle_hull&&) noexcept;
    ~c_vehicle_hull();

    // ---- building ----

    void clear();
    /// A voxel that a component takes up. Each bit of buoy_pipes is a side (voxel_direction) on which a pipe leads into
    /// it; the component's rotation turns them.
    void add_voxel(const mm_vec3i& voxel, uint32_t buoy_pipes, const mm_mat3i& rotation);
    /// A watertight surface of a component: shape, matrix and normal as surface_shape_to_face_kinds takes them.
    void add_surface(const mm_vec3i& voxel, const mm_mat3i& matrix, uint32_t shape, const mm_vec3i& normal);
    /// A component that needs a room on the side that it looks to, even where no other wall would show one.
    void add_room_seed(const mm_vec3i& voxel, const mm_vec3i& direction);
    /// The room at this voxel is filled up.
    void add_solid_room(const mm_vec3i& voxel) { materials.solid_rooms.push_back(voxel); }
    /// Finds the hull, its rooms and their doors. Solid rooms become part of the body's physics cells.
    void build(const mm_ring_queue<std::unique_ptr<c_vehicle_door_opening>>& openings,
               const mm_ring_queue<std::unique_ptr<c_vehicle_opening_end>>& ends,
               c_vehicle_body_physics_cells& physics_cells);

    // ---- the tick ----

    void set_tick_inputs(const c_vehicle_hull_inputs& inputs, const c_scene_ocean& ocean,
                         const mm_physics_scene_object& object);
    /// Where the hull cuts the surface is added to the sources, if there are any.
    void sample_water(c_spray_sources* spray_sources = nullptr);
    void finish_tick(const c_vehicle_hull_surroundings& surroundings);
    void post_forces(mm_physics_scene& physics, mm_physics_scene_object& object);

    // ---- queries ----

    /// The index of the room that a voxel lies in, or no_compartment.
    uint32_t find_compartment(const mm_vec3i& voxel) const;
    /// False for a point in none of the body's rooms. In an empty one the level is far below the floor.
    bool get_water_level_at(const mm_vec3d& point, float& level, uint32_t& compartment) const;
    /// Of the body at a point in the world, and so of the water in its rooms.
    mm_vec3 get_velocity_at(const mm_vec3d& point) const;
    float get_outer_area() const { return outer_area; }        // square metres
    float get_interior_volume() const { return total_volume; } // cubic metres, of all that the hull encloses
    const c_ocean_sample_grid& get_ocean_grid() const { return ocean_grid; }
    const mm_mat4d& get_world_transform() const { return inputs.world_transform; } // of the body's frame, in this tick
    const mm_vec3& get_velocity() const { return linear_velocity; }                // m/s, in this tick
    bool has_face(const mm_vec3i& voxel, uint32_t kind) const;
    bool has_door_face(const mm_vec3i& voxel, uint32_t kind) const;
    /// Of the door that this face belongs to.
    bool is_door_shut(const mm_vec3i& voxel, uint32_t kind) const;

    // What covers a voxel: bit k is set for a face of kind k (voxel_face_table.h). Of all faces, and of those of doors.
    struct element
    {
        uint64_t present = 0;
        uint64_t walked = 0; // those that belong to the hull or to a room
    };
    mm_octree<element, 1024> elements;
    mm_octree<uint64_t, 1024> door_elements;

    // All that the outer hull encloses, and its faces.
    c_hull_tree volume_tree;
    c_hull_tree face_tree;

    mm_ring_queue<std::unique_ptr<c_vehicle_compartment>> compartments;
    mm_ring_queue<std::unique_ptr<c_vehicle_door_link>> door_links;

    // What the water and the air did in the last tick, on the physics object's origin. The time step isn't in them.
    mm_vec3 force;
    mm_vec3 torque;

private:
    struct compartment_run : c_voxel_run
    {
        uint32_t compartment = 0;
    };

    // A room's seed is the face that its wall has there, at the voxel in front of it.
    static c_voxel_face wall_of(const c_voxel_face& seed);

    void add_face(const mm_vec3i& voxel, uint32_t kind, bool is_door);
    void add_door(const c_vehicle_door_opening& opening);
    bool is_obstructed(const c_vehicle_door_opening& opening) const;
    bool is_covered(const c_vehicle_opening_end& end) const;
    void split_faces();
    bool can_walk(const c_voxel_face& face) const;
    void find_outer_hull();
    std::vector<c_voxel_face> walk_surface(const c_voxel_face& first);
    void follow_pipes(const c_voxel_face& face, std::vector<c_voxel_face>& surface, std::set<c_voxel_face>& visited);
    void walk_to(const c_voxel_face& face, std::vector<c_voxel_face>& surface);
    void find_rooms();
    c_vehicle_compartment& add_compartment(const c_voxel_face& first);
    void link_door(c_vehicle_door_opening& opening);
    c_vehicle_compartment* room_in_front_of(c_voxel_face face);
    void index_compartments();

    float water_divisor() const;
    void move_water(const c_vehicle_door_link& link, uint32_t index, const c_vehicle_hull_surroundings& surroundings);

    // What the build works with, and drops afterwards.
    struct
    {
        mm_octree<uint32_t, 1024> voxels;      // of the components, with their buoy pipes in the body's frame
        std::vector<c_voxel_face> split_edges; // `kind` is the edge's id
        std::vector<c_voxel_face> extra_seeds;
        std::vector<mm_vec3i> solid_rooms;
        std::map<c_voxel_face, c_vehicle_compartment*> rooms_behind_doors; // by the doors' faces
        std::vector<c_voxel_run> interior;
        bool has_seed = false;
        mm_vec3i seed_voxel; // in the column where the outer hull is looked for
    } materials;

    // From the build.
    std::vector<compartment_run> compartment_runs;
    mm_aabb bounds; // metres, in the body
    float outer_area = 0;
    float reference_area = 1; // of a compact body with as many voxels
    float total_volume = 0;

    // Of the tick.
    c_ocean_sample_grid ocean_grid;
    c_vehicle_hull_inputs inputs;
    bool has_been_sampled = false;
    bool is_active = false;
    mm_mat4d inverse_transform; // of the body's frame, where there are rooms
    mm_vec3d physics_position;
    mm_vec3 linear_velocity;
    mm_vec3 angular_velocity;
    float mass = 0;
    float gravity = 10;
    float linear_damping = 0;
    float angular_damping = 0;
    float speed_damping = 0;
    mm_shared_ptr<mm_vec3> impulse_memory;
};
