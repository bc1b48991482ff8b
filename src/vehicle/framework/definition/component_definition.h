// The definition of one kind of vehicle component: voxels, surfaces, nodes, meshes and settings.
//
// Each file in "rom/data/definitions/" yields eight records, one per mirror variant. After loading, only `unlocked`
// changes, so any thread may read the rest. The library owns the lists, meshes and settings that a record points to.
#pragma once

#include <span>
#include <string_view>

#include "audio/sfx_definition.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "logic/links/logic_node_definition.h"
#include "vehicle/framework/definition/component_settings.h"
#include "vehicle/framework/definition/component_surface.h"
#include "vehicle/framework/mesh/component_mesh.h"

class btConvexShape;
class c_definition_store;

inline constexpr uint32_t mirror_variant_count = 8;

// Bits of c_vehicle_component_definition::flags used by the framework. Component families define more.
inline constexpr uint32_t component_flag_has_second_half = 0x40; // has the secondary `child_name` in another body
inline constexpr uint32_t component_flag_is_second_half = 0x80;
inline constexpr uint32_t component_flag_collision_box = 0x400; // bb_physics_min to bb_physics_max
inline constexpr uint32_t component_flag_not_researched = 0x800;
inline constexpr uint32_t component_flag_can_rename = 0x2000;
inline constexpr uint32_t component_flag_no_suspension = 0x800000;
inline constexpr uint32_t component_flag_is_hidden = 0x20000000; // not listed in any editor category

struct c_vehicle_component_voxel
{
    mm_vec3i position;
    uint32_t flags = 0;         // bit 0: has collision
    uint32_t physics_shape = 0; // see c_vehicle_body_physics_cell
    mm_mat3i physics_shape_rotation;
    uint32_t buoy_pipes = 0; // a bit for each side (voxel_direction) with a pipe connection through the hull
};

struct c_jet_engine_connection
{
    void serialize(mm_archive& archive);

    mm_vec3i pos;
    mm_vec3i normal;
};

// Extra meshes of particular component families. A mesh whose file is missing is empty.
struct c_component_family_meshes
{
    const c_component_mesh* microprocessor_meshes[5] = {}; // corner, edge, top edge, top corner, top
    c_mesh_build_data microprocessor_face_mesh;            // one full voxel side
    c_mesh_build_data microprocessor_face_mesh_outlined;
    const c_component_mesh* instrument_display_meshes[27] = {};
    const c_component_mesh* weapon_meshes[5] = {}; // three shells, spent cartridge, muzzle flash
    const c_component_mesh* item_meshes[79] = {};  // inventory meshes by item type; null if the item has none
    const c_component_mesh* speargun_unloaded_mesh = nullptr;
    const c_component_mesh* wheel_lod_meshes[3] = {};
    const c_component_mesh* wheel_wishbone_mesh = nullptr;
    const c_component_mesh* wheel_plate_mesh = nullptr;
    const c_component_mesh* wheel_sus_base_mesh = nullptr;
    const c_component_mesh* wheel_sus_spring_mesh = nullptr;
    const c_component_mesh* wheel_track_mesh = nullptr;
};

// The empty mesh, used in place of missing ones.
extern const c_component_mesh no_component_mesh;

struct c_vehicle_component_definition
{
    // ---- Localized texts ----

    mm_string get_display_name() const;
    mm_string get_short_description() const;
    mm_string get_description() const;

    // ---- Lookups. They return null if nothing matches ----

    // Skips the first `skip` matches. The mode is ignored for power, fluid and electric nodes; the direction is only
    // checked for power and fluid nodes.
    const c_logic_node_definition* find_logic_node(uint32_t skip, e_logic_node_mode mode, e_logic_node_type type,
                                                   bool check_direction = false, uint32_t direction = 0) const;
    const c_logic_node_definition* find_logic_node_facing(e_logic_node_mode mode, e_logic_node_type type,
                                                          uint32_t direction) const;
    const c_vehicle_component_coupling* find_coupling(std::string_view coupling_type, std::string_view coupling_name,
                                                      uint32_t coupling_gender) const;
    const c_sfx_definition* find_sfx_definition(std::string_view sfx_name) const;
    bool is_microprocessor() const { return name == "microprocessor"; }

    // ---- Mirroring ----

    const c_vehicle_component_definition& get_variant(uint8_t bits) const { return *variants[bits & 7]; }
    // Returns -1 for each mirrored axis and 1 for the others.
    mm_vec3i get_mirror_signs() const;
    mm_mat4 mirror_matrix() const; // applied to the meshes when drawing
    bool mirror_flips_winding() const;
    // Mirrors along one axis while loading. Lists that change are copied within the store; the others stay shared.
    void mirror(uint32_t axis, c_definition_store& store);
    void compute_voxel_bounds(const mm_vec3i& start_min = {}, const mm_vec3i& start_max = {});

    std::string_view name; // file name without ".xml"; identifies the definition
    c_vehicle_component_definition* variants[mirror_variant_count] = {}; // indexed by mirror bits
    uint8_t mirror_bits = 0;                                             // 1 along x, 2 along y, 4 along z
    bool unlocked = true;                                                // available to players

    std::span<const c_vehicle_component_surface> surfaces;          // visible
    std::span<const c_vehicle_component_surface> buoyancy_surfaces; // watertight
    std::span<const c_logic_node_definition> logic_nodes;
    std::span<const c_vehicle_component_coupling> couplings; // not mirrored
    std::span<const c_vehicle_component_voxel> voxels;
    mm_vec3i voxel_min, voxel_max;                 // bounds of all voxels
    mm_vec3i voxel_physics_min, voxel_physics_max; // bounds of the voxels with collision
    mm_vec3 physics_voxel_centre;                  // mean of those voxels, meters
    std::span<const c_jet_engine_connection> jet_engine_connections_prev;
    std::span<const c_jet_engine_connection> jet_engine_connections_next;
    btConvexShape* physics_shape = nullptr; // blocks and collision boxes only; owned by the library

    // Shared by all variants. A mesh whose file is missing is empty.
    const c_component_mesh* mesh_data = &no_component_mesh;
    const c_component_mesh* mesh_0 = &no_component_mesh;
    const c_component_mesh* mesh_1 = &no_component_mesh;
    const c_component_mesh* mesh_2 = &no_component_mesh;
    const c_component_mesh* mesh_editor_only = &no_component_mesh;
    const c_component_family_meshes* family_meshes = nullptr;
    std::span<const c_sfx_definition> sfx_definitions;
    std::span<const std::string_view> tags; // for the editor's search

    // ---- General properties ----

    uint32_t category = 0; // editor category, 0 to 15; see component_category_name
    uint32_t type = 0;     // e_component_type
    float mass = 0;
    uint32_t value = 0;                             // price
    uint32_t flags = 0;                             // component_flag_...
    uint32_t reward_tier = 1;                       // depth in the research tree
    const c_component_settings* settings = nullptr; // unmirrored settings, shared by the variants

    // ---- Mirrored settings. Lengths are in meters ----

    // With component_flag_collision_box, this box replaces the voxels for collision.
    mm_vec3 bb_physics_min;
    mm_vec3 bb_physics_max;

    // Joints, winches and wheels.
    mm_vec3 constraint_pos_parent; // joint position relative to the primary
    mm_vec3 constraint_pos_child;  // joint position relative to the secondary
    mm_vec3i voxel_location_child; // voxel offset of the secondary

    // Seats.
    mm_vec3 seat_offset;
    mm_vec3 seat_front = {0, 0, 1};
    mm_vec3 seat_up = {0, 1, 0};

    // Propellers and rotors.
    mm_vec3 force_dir;
    float force_emitter_blade_height = 0;

    // Lights.
    mm_vec3i light_position;
    mm_vec3i light_forward = {0, 1, 0};

    // Doors.
    float door_lower_limit = 0;
    float door_upper_limit = 0;
    bool door_flipped = false;

    // Moving parts of rudders, rotating lights, fluid parts and engines.
    mm_vec3i dynamic_body_position;
    mm_vec3 dynamic_side_axis;

    // Connectors and magnets.
    mm_vec3 magnet_offset;
    mm_vec3 connector_axis = {0, 1, 0};
    mm_vec3 connector_up = {1, 0, 0};

    // Ladders.
    mm_vec3i ladder_offset = {0, 2, 0};
    mm_vec3i ladder_direction = {0, 0, 1};

private:
    void mirror_voxels(uint32_t axis, const mm_vec3i& signs, c_definition_store& store);
    void mirror_logic_nodes(uint32_t axis, const mm_vec3i& signs, c_definition_store& store);
    void mirror_places(uint32_t axis, const mm_vec3i& signs);
};

mm_vec3i mirror_signs_from_flags(uint8_t mirror_bits);
mm_string component_category_name(uint32_t category);
