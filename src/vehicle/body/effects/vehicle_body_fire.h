// The fire on a vehicle body. It burns on the faces of the hull, creeps across their edges, and goes out under water.
//
// The outer region holds every burning face; that of a room holds those of its walls once more, so that they burn on
// below the sea. Logic thread only, once the vehicle is loaded.
#pragma once

#include <memory>
#include <vector>

#include "environment/particles/particle_effects.h"
#include "foundation/containers/cell_tree.h"

class c_particle_manager;
class c_scene_vehicle_component_base;
class c_vehicle_hull;
class mm_archive;
struct c_vehicle_body_fire_cell;
struct mm_physics_scene_object;

struct c_vehicle_body_fire_face
{
    void serialize(mm_archive& archive);

    uint32_t kind = 0;  // see voxel_face_table.h
    uint32_t timer = 0; // ticks that it has burnt while active
    c_vehicle_body_fire_cell* cell = nullptr;
    bool active = false; // it has yet to spread
};

struct c_vehicle_body_fire_cell
{
    bool has_face(uint32_t kind) const;
    c_vehicle_body_fire_face& add_face(const c_vehicle_body_fire_face& face);

    std::vector<std::unique_ptr<c_vehicle_body_fire_face>> faces;
    mm_vec3i voxel;
};

/// The burning voxels of the outer hull or of one room.
class c_vehicle_body_fire_region : public mm_octree<c_vehicle_body_fire_cell, 1024>
{
public:
    c_vehicle_body_fire_cell& find_or_add(const mm_vec3i& voxel);
    /// Those that lie no further from the voxel than this, on each axis.
    std::vector<c_vehicle_body_fire_cell*> find_around(const mm_vec3i& voxel, int32_t reach) const;
    /// Those whose centre is_wet(world position). No water stands higher than the given level.
    template <class predicate>
    std::vector<c_vehicle_body_fire_cell*> find_submerged(const mm_mat4d& to_world, float highest_level,
                                                          predicate is_wet) const;

    /// One flame a tick for 60 cells; where they lie close together, fewer and larger ones.
    void emit_fire_particles(c_particle_manager& particles, const mm_physics_scene_object& object,
                             const mm_vec3& centre_of_mass);
    void serialize(mm_archive& archive);

private:
    std::unique_ptr<c_particle_effect_fire_object> flames; // from the first one on
    int32_t particle_accumulator = 0;
    mm_vec3 fire_centre; // from the centre of mass, in metres; it follows the flames slowly
};

class c_vehicle_body_fire
{
public:
    static constexpr uint32_t spread_ticks = 300; // a face burns this long before its neighbours catch

    // ---- Lighting it ----

    /// False when that face is burning already.
    bool ignite(const c_vehicle_hull& hull, const mm_vec3i& voxel, uint32_t kind);
    /// Both sides of all its watertight surfaces.
    void ignite_component(const c_vehicle_hull& hull, const c_scene_vehicle_component_base& component);

    // ---- The tick ----

    /// Appends the voxels that the fire has spread from. True when it has gone out since the last call.
    [[nodiscard]] bool update(const c_vehicle_hull& hull, std::vector<mm_vec3i>& reached);
    void emit_fire_particles(c_particle_manager& particles, const mm_physics_scene_object& object,
                             const mm_vec3& centre_of_mass);
    /// By the sea outside, and by the water in each room, as the hull saw them in this tick.
    void extinguish_submerged(const c_vehicle_hull& hull);

    // ---- Putting it out. What burns at the rim of the gap spreads into it again ----

    void extinguish_around(const mm_vec3i& voxel); // where a jet of water hits: 2 m to each side
    void clear();

    // ---- Queries ----

    /// A voxel counts once for each region that it burns in.
    uint32_t count_cells() const;
    bool has_fire_at(const mm_vec3i& voxel) const; // or next to it
    /// Sets near_fire within 2.5 m of a cell, and lowers the exposure by 0.1 for each within 1.25 m.
    void check_fire_near(const mm_vec3i& voxel, float& exposure, bool& near_fire) const;

    // ---- Files. A vehicle's file is read before its hull is built; fit_to comes after both ----

    void serialize(mm_archive& archive);
    void fit_to(const c_vehicle_hull& hull);

    c_vehicle_body_fire_region outer_region;
    std::vector<c_vehicle_body_fire_region> compartment_regions; // in the order of the hull's rooms
    mm_ring_queue<c_vehicle_body_fire_face*> active_faces;

private:
    using cell_list = std::vector<c_vehicle_body_fire_cell*>;

    bool light(c_vehicle_body_fire_region& region, const mm_vec3i& voxel, uint32_t kind);
    void spread(const c_vehicle_hull& hull, c_vehicle_body_fire_face& face);
    void activate(c_vehicle_body_fire_face& face);
    void rekindle(const cell_list& cells);
    void remove_cells(c_vehicle_body_fire_region& region, const cell_list& cells);
    void drown_cells(c_vehicle_body_fire_region& region, const cell_list& cells);
    void extinguish_around(c_vehicle_body_fire_region& region, const mm_vec3i& voxel);
    void collect_active_faces();
    template <class fire_type, class function> static void for_each_region(fire_type& fire, function visit);

    uint32_t last_cell_count = 0;
};
