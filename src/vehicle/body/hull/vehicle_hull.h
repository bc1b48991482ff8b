// The watertight shape of a vehicle body: outer hull, compartments, buoyancy and drag.
//
// The loading thread builds it: clear(), the add_ functions for every component, then build(). Each tick calls, in
// order:
//
// set_tick_inputs on the logic thread;
// sample_water on a worker, which has exclusive access to the hull's forces and ocean samples;
// finish_tick (water flow through open doors) and post_forces on the logic thread, after the worker has finished.
//
// Only the logic thread touches the compartments.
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

// The per-tick inputs of a hull.
struct c_vehicle_hull_inputs
{
    mm_mat4d world_transform; // body space to world
    mm_vec3 center_of_mass;   // origin of the physics object, in body space
    mm_vec3 wind;             // m/s
    mm_vec3 held_axis;        // a slow train's wheels hold the body along it, against wind and water; or 0
    bool is_hosted = false;   // the body floats inside another vehicle, on flat water at host_water_level
    float host_water_level = 0;
    mm_vec3 host_water_velocity; // that water moves along with its vehicle
    bool is_static = false;
    bool is_manned = false;  // somebody sits in the vehicle
    bool is_burning = false; // a burning body needs ocean samples even if it is static
    bool is_drawn = false;   // a client samples the waterline of these bodies, for foam and spray
};

// The world services used by water that flows through doors.
struct c_vehicle_hull_surroundings
{
    const c_scene_ocean& ocean;
    const c_scene_weather& weather;
    c_scene_oil_spill& oil_spill;
    c_scene_emitter_registry& emitters;
    int32_t vehicle_id = -1;
    uint32_t tick = 0;
    uint64_t owner_key = 0; // of the vehicle, see c_search_turns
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
    // Adds a voxel occupied by a component. Each bit of buoy_pipes marks a side (voxel_direction, before the rotation)
    // with a pipe connection.
    void add_voxel(const mm_vec3i& voxel, uint32_t buoy_pipes, const mm_mat3i& rotation);
    // Adds a watertight surface of a component. See surface_shape_to_face_kinds for the arguments.
    void add_surface(const mm_vec3i& voxel, const mm_mat3i& matrix, uint32_t shape, const mm_vec3i& normal);
    // Requests a compartment on the given side of a voxel, even if the search wouldn't otherwise find one there.
    void add_room_seed(const mm_vec3i& voxel, const mm_vec3i& direction);
    // Marks the compartment at this voxel as solid.
    void add_solid_room(const mm_vec3i& voxel) { materials.solid_rooms.push_back(voxel); }
    // Finds the outer hull, the compartments and their doors. Solid compartments are added to `physics_cells`.
    void build(const mm_ring_queue<std::unique_ptr<c_vehicle_door_opening>>& openings,
               const mm_ring_queue<std::unique_ptr<c_vehicle_opening_end>>& ends,
               c_vehicle_body_physics_cells& physics_cells);

    // ---- the tick ----

    void set_tick_inputs(const c_vehicle_hull_inputs& inputs, const c_scene_ocean& ocean,
                         const mm_physics_scene_object& object);
    // Samples the ocean, and computes buoyancy and drag on the server. Points where the hull cuts the surface are added
    // to `spray_sources` unless it is null.
    void sample_water(c_spray_sources* spray_sources = nullptr);
    void finish_tick(const c_vehicle_hull_surroundings& surroundings);
    void post_forces(mm_physics_scene& physics, mm_physics_scene_object& object);

    // ---- queries ----

    // Returns the index of the compartment that contains the voxel, or no_compartment.
    uint32_t find_compartment(const mm_vec3i& voxel) const;
    // Returns false if the point is in none of the compartments. A dry compartment reports a level far below its floor.
    bool get_water_level_at(const mm_vec3d& point, float& level, uint32_t& compartment) const;
    // Returns the body's velocity at a world point, which is also that of the water in its compartments.
    mm_vec3 get_velocity_at(const mm_vec3d& point) const;
    float get_outer_area() const { return outer_area; }        // square meters
    float get_interior_volume() const { return total_volume; } // cubic meters enclosed by the outer hull
    const c_ocean_sample_grid& get_ocean_grid() const { return ocean_grid; }
    const mm_mat4d& get_world_transform() const { return inputs.world_transform; } // as of this tick
    const mm_vec3& get_velocity() const { return linear_velocity; }                // m/s, as of this tick
    bool has_face(const mm_vec3i& voxel, uint32_t kind) const;
    bool has_door_face(const mm_vec3i& voxel, uint32_t kind) const;
    // Returns whether the face belongs to a closed door.
    bool is_door_shut(const mm_vec3i& voxel, uint32_t kind) const;

    // The faces in each voxel, as bit masks of face kinds (voxel_face_table.h). `door_elements` has only door faces.
    struct element
    {
        uint64_t present = 0;
        uint64_t walked = 0; // faces already assigned to the outer hull or a compartment
    };
    mm_octree<element, 1024> elements;
    mm_octree<uint64_t, 1024> door_elements;

    // The volume enclosed by the outer hull, and its faces.
    c_hull_tree volume_tree;
    c_hull_tree face_tree;

    mm_ring_queue<std::unique_ptr<c_vehicle_compartment>> compartments;
    mm_ring_queue<std::unique_ptr<c_vehicle_door_link>> door_links;

    // Buoyancy and drag of the last tick, about the physics object's origin. Not scaled by the time step.
    mm_vec3 force;
    mm_vec3 torque;

private:
    struct compartment_run : c_voxel_run
    {
        uint32_t compartment = 0;
    };

    // Returns the wall face of a compartment seed. A seed is stored at the voxel in front of its wall.
    static c_voxel_face wall_of(const c_voxel_face& seed);

    void add_face(const mm_vec3i& voxel, uint32_t kind, bool is_door);
    void add_door(const c_vehicle_door_opening& opening);
    bool is_obstructed(const c_vehicle_door_opening& opening) const;
    bool is_covered(const c_vehicle_opening_end& end) const;
    void split_faces();
    bool can_walk(const c_voxel_face& face) const;
    void find_outer_hull();
    std::vector<c_voxel_face> walk_outer_surfaces();
    std::vector<c_voxel_face> walk_surface(const c_voxel_face& first);
    void follow_pipes(const c_voxel_face& face, std::vector<c_voxel_face>& surface, std::set<c_voxel_face>& visited);
    void walk_to(const c_voxel_face& face, std::vector<c_voxel_face>& surface);
    void find_rooms();
    c_vehicle_compartment& add_compartment(const c_voxel_face& first);
    void link_door(c_vehicle_door_opening& opening);
    c_vehicle_compartment* room_in_front_of(c_voxel_face face);
    void index_compartments();

    float water_divisor() const;
    mm_mat4d get_transform_after_tick() const;
    mm_vec2 update_rest_force();
    // Returns what comes in from the sea, in units of 10 liters.
    float move_water(const c_vehicle_door_link& link, uint32_t index, const c_vehicle_hull_surroundings& surroundings);

    // Scratch data, freed at the end of build().
    struct
    {
        mm_octree<uint32_t, 1024> voxels;      // component voxels and their buoy_pipes bits in body space
        std::vector<c_voxel_face> split_edges; // `kind` holds the edge id
        std::vector<c_voxel_face> extra_seeds;
        std::vector<mm_vec3i> solid_rooms;
        std::map<c_voxel_face, c_vehicle_compartment*> rooms_behind_doors; // keyed by door face
        std::vector<c_voxel_run> interior;
    } materials;

    // Results of build().
    std::vector<compartment_run> compartment_runs;
    mm_aabb bounds; // body space, meters
    float outer_area = 0;
    float reference_area = 1; // surface area of a cube with the same number of voxels
    float total_volume = 0;

    // Per-tick state.
    c_ocean_sample_grid ocean_grid;
    const c_scene_ocean* ocean_to_sample = nullptr; // by the next sample_water
    c_vehicle_hull_inputs inputs;
    // Points outside this sphere, in the world, are in no compartment. Most queries end there.
    mm_vec3d interior_center;
    double interior_radius_squared = -1; // negative before the first tick and without compartments
    bool has_forces = false;
    bool is_sampled = false;
    bool is_afloat = false;
    mm_mat4d inverse_transform; // world to body space; only updated if there are compartments
    mm_vec3d physics_position;
    mm_vec3 linear_velocity;
    mm_vec3 angular_velocity;
    mm_vec2 mean_push;     // N, of the waves over the last seconds
    mm_vec2 mean_velocity; // m/s, relative to the water around a hosted hull
    mm_vec2 drift;         // m, from where the hull came to rest
    float mass = 0;
    float gravity = 10;
    float linear_damping = 0;
    float angular_damping = 0;
    float speed_damping = 0;
    mm_shared_ptr<mm_vec3> impulse_memory;
};
