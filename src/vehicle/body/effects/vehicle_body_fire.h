// The fire on a vehicle body. It burns on hull faces, spreads across their edges, and goes out under water.
//
// The outer region holds every burning face. A compartment's region holds the faces of its walls again, so that they
// keep burning below sea level. Logic thread only, once the vehicle is loaded.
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
    uint32_t timer = 0; // ticks burned while active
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

// The burning voxels of the outer hull or of one compartment.
class c_vehicle_body_fire_region : public mm_octree<c_vehicle_body_fire_cell, 1024>
{
public:
    c_vehicle_body_fire_cell& find_or_add(const mm_vec3i& voxel);
    // Returns the cells within `reach` of the voxel on every axis.
    std::vector<c_vehicle_body_fire_cell*> find_around(const mm_vec3i& voxel, int32_t reach) const;
    // Returns the cells whose world position satisfies is_wet. There is no water above highest_level.
    template <class predicate>
    std::vector<c_vehicle_body_fire_cell*> find_submerged(const mm_mat4d& to_world, float highest_level,
                                                          predicate is_wet) const;

    // Emits one flame per tick for every 60 cells; dense areas get fewer and larger flames.
    void emit_fire_particles(c_particle_manager& particles, const mm_physics_scene_object& object,
                             const mm_vec3& centre_of_mass);
    // Null without flames. Its position is the middle of the fire.
    const c_particle_effect_fire* get_flames() const { return flames ? flames->get_effect() : nullptr; }
    void serialize(mm_archive& archive);

private:
    std::unique_ptr<c_particle_effect_fire_object> flames; // created with the first flame
    int32_t particle_accumulator = 0;
    mm_vec3 fire_centre; // relative to the center of mass, meters; follows the flames slowly
};

class c_vehicle_body_fire
{
public:
    static constexpr uint32_t spread_ticks = 300; // how long a face burns before it ignites its neighbors

    // ---- Igniting ----

    // Returns false if the face is already burning.
    bool ignite(const c_vehicle_hull& hull, const mm_vec3i& voxel, uint32_t kind);
    // Ignites both sides of all the component's watertight surfaces.
    void ignite_component(const c_vehicle_hull& hull, const c_scene_vehicle_component_base& component);

    // ---- The tick ----

    // Appends the voxels that the fire has spread from. Returns true if the fire has gone out since the last call.
    [[nodiscard]] bool update(const c_vehicle_hull& hull, std::vector<mm_vec3i>& reached);
    void emit_fire_particles(c_particle_manager& particles, const mm_physics_scene_object& object,
                             const mm_vec3& centre_of_mass);
    // Removes the cells under the sea or under a compartment's water, using the hull's samples of this tick.
    void extinguish_submerged(const c_vehicle_hull& hull);

    // ---- Extinguishing. Cells next to the removed ones spread again ----

    void extinguish_around(const mm_vec3i& voxel); // removes the cells within 2 m on every axis
    void clear();

    // ---- Queries ----

    // A voxel counts once for each region that it burns in.
    uint32_t count_cells() const;
    bool has_fire_at(const mm_vec3i& voxel) const; // includes adjacent voxels
    // Sets near_fire within 2.5 m of a cell, and lowers the exposure by 0.1 for each within 1.25 m.
    void check_fire_near(const mm_vec3i& voxel, float& exposure, bool& near_fire) const;

    // ---- Files. The fire is read before the hull is built; call fit_to after both ----

    void serialize(mm_archive& archive);
    void fit_to(const c_vehicle_hull& hull);

    c_vehicle_body_fire_region outer_region;
    std::vector<c_vehicle_body_fire_region> compartment_regions; // in the order of the hull's compartments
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
