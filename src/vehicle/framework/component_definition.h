// What one kind of vehicle component is: its voxels, surfaces, nodes, meshes and settings.
//
// Each file of "rom/data/definitions/" yields eight records, one for each way to mirror the component. Once the library
// has loaded them, only `unlocked` changes, so any thread may read the rest. A record holds the settings of every
// family of components; `type` says which of them count. Its texts end in a zero byte and live as long as the library.
#pragma once

#include <string_view>
#include <vector>

#include "foundation/matrix.h"
#include "foundation/ring_queue.h"
#include "logic/logic_node_definition.h"
#include "vehicle/framework/component_mesh.h"
#include "vehicle/framework/component_surface.h"

class btConvexShape;
struct c_sfx_definition;

// Bits of c_vehicle_component_definition::flags that the definitions themselves go by. Each family has more.
inline constexpr uint32_t component_flag_has_second_half = 0x40; // `child_name`, in a body of its own
inline constexpr uint32_t component_flag_is_second_half = 0x80;
inline constexpr uint32_t component_flag_collision_box = 0x400; // bb_physics_min to bb_physics_max
inline constexpr uint32_t component_flag_not_researched = 0x800;
inline constexpr uint32_t component_flag_can_rename = 0x2000;
inline constexpr uint32_t component_flag_no_suspension = 0x800000;
inline constexpr uint32_t component_flag_is_hidden = 0x20000000; // in no category

struct c_vehicle_component_voxel
{
    void serialize(mm_archive& archive);

    mm_vec3i position;
    uint32_t flags = 0;         // bit 0: things collide with it
    uint32_t physics_shape = 0; // see c_vehicle_body_physics_cell
    mm_mat3i physics_shape_rotation;
    uint32_t buoy_pipes = 0; // a bit for each side (voxel_direction) on which a pipe leads into the hull
};

struct c_jet_engine_connection
{
    void serialize(mm_archive& archive);

    mm_vec3i pos;
    mm_vec3i normal;
};

/// The meshes that only some families have. Those of files that aren't there are empty.
struct c_component_family_meshes
{
    const c_component_mesh* microprocessor[5] = {}; // corner, edge, top edge, top corner, top
    const c_component_mesh* instrument_display[27] = {};
    const c_component_mesh* weapon[5] = {}; // three shells, spent cartridge, muzzle flash
    const c_component_mesh* item[79] = {};  // of inventories, by item type; null for those without
    const c_component_mesh* speargun_unloaded = nullptr;
    const c_component_mesh* wheel_lod[3] = {};
    const c_component_mesh* wheel_wishbone = nullptr;
    const c_component_mesh* wheel_plate = nullptr;
    const c_component_mesh* wheel_sus_base = nullptr;
    const c_component_mesh* wheel_sus_spring = nullptr;
    const c_component_mesh* wheel_track = nullptr;
};

/// Stands for those that aren't there.
extern const c_component_mesh no_component_mesh;

struct c_vehicle_component_definition
{
    // ---- Texts ----

    mm_string get_display_name() const;
    mm_string get_short_description() const;
    mm_string get_description() const;

    // ---- Lookups. Null when there is none ----

    /// Passes over the first `skip` that match. The mode counts for nodes of values only, the direction, if it is to be
    /// checked, for power and fluid only.
    const c_logic_node_definition* find_logic_node(uint32_t skip, e_logic_node_mode mode, e_logic_node_type type,
                                                   bool check_direction = false, uint32_t direction = 0) const;
    const c_logic_node_definition* find_logic_node_facing(e_logic_node_mode mode, e_logic_node_type type,
                                                          uint32_t direction) const;
    /// Appends the nodes that carry values.
    void collect_logic_nodes(mm_ring_queue<c_logic_node_definition>& out, e_logic_node_mode mode) const;
    const c_vehicle_component_coupling* find_coupling(std::string_view coupling_type, std::string_view coupling_name,
                                                      uint32_t coupling_gender) const;
    const c_sfx_definition* find_sfx_definition(std::string_view sfx_name) const;
    bool has_secondary_flags() const;
    bool is_microprocessor() const { return name == "microprocessor"; }

    // ---- Mirroring ----

    const c_vehicle_component_definition& get_variant(uint8_t bits) const { return *variants[bits & 7]; }
    /// -1 for each axis that is mirrored, else 1.
    mm_vec3i get_mirror_signs() const;
    mm_mat4 get_mirror_matrix() const; // under which the meshes are drawn
    bool mirror_flips_winding() const;
    /// While it is loaded: on one axis.
    void mirror(uint32_t axis);
    void compute_voxel_bounds(const mm_vec3i& start_min = {}, const mm_vec3i& start_max = {});

    std::string_view name; // of the file, without ".xml": all others know the definition by it
    c_vehicle_component_definition* variants[8] = {}; // of this file, by their mirror bits
    uint8_t mirror_bits = 0;                          // 1 along x, 2 along y, 4 along z
    bool unlocked = true;                             // players have it

    std::vector<c_vehicle_component_surface> surfaces;          // that are seen
    std::vector<c_vehicle_component_surface> buoyancy_surfaces; // that keep water out
    std::vector<c_logic_node_definition> logic_nodes;
    std::vector<c_vehicle_component_coupling> couplings; // as in the file, whatever the mirror bits
    std::vector<c_vehicle_component_voxel> voxels;
    mm_vec3i voxel_min, voxel_max;                 // of all voxels
    mm_vec3i voxel_physics_min, voxel_physics_max; // of those that things collide with
    mm_vec3 physics_voxel_centre;                  // metres: the mean of these
    std::vector<c_jet_engine_connection> jet_engine_connections_prev;
    std::vector<c_jet_engine_connection> jet_engine_connections_next;
    btConvexShape* physics_shape = nullptr; // of blocks, and of what has a collision box; the library owns it

    // The same for all variants; those of missing files are empty.
    const c_component_mesh* mesh_data = &no_component_mesh;
    const c_component_mesh* mesh_0 = &no_component_mesh;
    const c_component_mesh* mesh_1 = &no_component_mesh;
    const c_component_mesh* mesh_2 = &no_component_mesh;
    const c_component_mesh* mesh_editor_only = &no_component_mesh;
    const c_component_family_meshes* family_meshes = nullptr;
    const std::vector<c_sfx_definition>* sfx_definitions = nullptr;
    const std::vector<mm_string>* tags = nullptr; // for the editor's search

    // ---- What else the file says. Lengths are metres ----

    uint32_t category = 0; // of the editor: 0 to 15, see component_category_name
    uint32_t type = 0;     // e_component_type
    float mass = 0;
    uint32_t value = 0; // price
    uint32_t flags = 0; // component_flag_...

    // The box that the component collides with in place of its voxels, with flag 0x400.
    mm_vec3 bb_physics_min;
    mm_vec3 bb_physics_max;
    float phys_collision_dampen = 0;

    // The voxel whose room the component is in.
    mm_vec3i compartment_sample_pos;

    // Two sets of looped sounds.
    std::string_view audio_filename_start;
    std::string_view audio_filename_loop;
    std::string_view audio_filename_end;
    std::string_view audio_filename_start_b;
    std::string_view audio_filename_loop_b;
    std::string_view audio_filename_end_b;
    float audio_gain = 0;

    // Blocks: 0 cube; wedges 1, 4, 7, corners 2, 5, 8 and inner corners 3, 6, 9 that are 1, 2 and 4 voxels long.
    uint32_t block_type = 0;

    // The second half, in a body of its own, with flag 0x40.
    std::string_view child_name;
    std::string_view extender_name; // a companion of hinges and the like

    // Joints, motors, winches and wheels.
    uint32_t constraint_type = 0;
    uint32_t constraint_axis = 0;
    float constraint_range_of_motion = 0;
    mm_vec3 constraint_pos_parent; // the joint, in the parent body
    mm_vec3 constraint_pos_child;  // the same, in the child body
    mm_vec3i voxel_location_child; // where the second half lies
    float max_motor_force = 0;
    float max_motor_speed = 5;
    float cable_radius = 0.02f;
    float cable_length = 0;

    // Seats.
    uint32_t seat_pose = 0;
    float seat_health_per_sec = 0;
    mm_vec3 seat_offset;
    mm_vec3 seat_front = {0, 0, 1};
    mm_vec3 seat_up = {0, 1, 0};
    mm_vec3 seat_camera;
    mm_vec3 seat_render;

    // Buoyancy.
    float buoy_radius = 0;
    float buoy_factor = 0;
    float buoy_force = 0;

    // Propellers and rotors.
    float force_emitter_max_force = 0;
    float force_emitter_max_vector = 0;
    mm_vec3 force_dir;
    int32_t force_emitter_default_pitch = 0;
    float force_emitter_blade_height = 0;
    float force_emitter_rotation_speed = 1;
    float force_emitter_blade_physics_length = 4;
    float force_emitter_blade_efficiency = 0.01f;
    float force_emitter_efficiency = 1;

    // Engines.
    float engine_max_force = 0;
    float engine_frictionless_force = 0;

    // Transmission lines.
    uint32_t trans_conn_type = 0;

    // Wheels, trains and skis.
    float wheel_radius = 0;
    float wheel_wishbone_length = 1.25f; // metres
    float wheel_suspension_height = 1;
    float wheel_wishbone_margin = 0.085f;
    float wheel_suspension_offset = 0.25f;
    float wheel_wishbone_offset = 0;
    uint32_t wheel_type = 0; // 1 to 4: of a track

    // Buttons, levers and keypads.
    uint32_t button_type = 0;

    // Lights.
    mm_vec3i light_position;
    mm_vec3 light_color;
    float light_intensity = 0;
    float light_range = 0;
    std::string_view light_ies_map; // texture of its profile
    float light_fov = 0;
    uint32_t light_type = 0;
    mm_vec3i light_forward = {0, 1, 0};

    // Doors, and the frames that custom doors are made of.
    mm_vec3 door_size;
    float door_lower_limit = 0;
    float door_upper_limit = 0;
    bool door_flipped = false;
    uint32_t custom_door_type = 0;
    mm_vec3i door_normal = {0, 0, 1};
    mm_vec3i door_side = {1, 0, 0};
    mm_vec3i door_up = {0, 1, 0};
    uint32_t door_side_dist = 1;
    uint32_t door_up_dist = 1;
    mm_vec3i door_base_pos;

    // Moving parts: of rudders, turning lights, fluid parts, engines.
    mm_vec3i dynamic_body_position;
    mm_vec3 dynamic_rotation_axes;
    mm_vec3 dynamic_side_axis;
    float dynamic_min_rotation = 0; // radians
    float dynamic_max_rotation = 0;

    // Logic blocks and indicators.
    uint32_t logic_gate_type = 0;
    uint32_t logic_gate_subtype = 0;
    uint32_t indicator_type = 0;

    // Connectors and magnets.
    uint32_t connector_type = 0;
    mm_vec3 magnet_offset;
    float magnet_force = 0;
    mm_vec3 connector_axis = {0, 1, 0};
    mm_vec3 connector_up = {1, 0, 0};

    uint32_t gyro_type = 0;

    uint32_t reward_tier = 1; // depth of its research
    uint32_t revision = 0;

    float rudder_surface_area = 1;

    // Fluid, torque and jet engine parts.
    float pump_pressure = 0;
    uint32_t water_component_type = 0;
    uint32_t torque_component_type = 0;
    uint32_t jet_engine_component_type = 0;

    // What propellers throw up.
    mm_vec3i particle_direction = {0, 1, 0};
    mm_vec3 particle_offset;
    mm_vec3 particle_bounds = {0.2f, 0.2f, 0.2f};
    float particle_speed = 0.05f;

    // Inventories.
    uint32_t inventory_class = 0;
    int32_t inventory_default_item = 0; // put in when placed

    // Electric parts.
    uint32_t electric_type = 0;
    float electric_charge_capacity = 0;
    float electric_magnitude = 0;

    // Instrument panels, cameras and monitors.
    uint32_t composite_type = 0;
    float camera_fov_min = 1.22f;
    float camera_fov_max = 0.5f;
    float monitor_border = 0;
    float monitor_inset = 0;

    // Weapons and their ammunition.
    uint32_t weapon_type = 0;
    uint32_t weapon_class = 1;
    uint32_t weapon_belt_type = 0;
    uint32_t weapon_ammo_capacity = 0;
    bool weapon_ammo_feed = false;
    uint32_t weapon_barrel_length_voxels = 8;
    mm_vec3i weapon_breech_position;
    mm_vec3i weapon_breech_normal = {0, 0, -1};
    mm_vec3 weapon_cart_position = {0.4f, 0, 0};
    mm_vec3 weapon_cart_velocity = {4, 0, 0};

    // Receivers, rockets, radars and sonars.
    float rx_range = 10;
    float rx_length = 1;
    uint32_t rocket_type = 1;
    float radar_range = 20000;
    float radar_speed = 0.05f;

    mm_vec3 rope_hook_offset;

    // Engine modules, steam, nuclear and oil parts, tools.
    uint32_t engine_module_type = 0;
    uint32_t steam_component_type = 0;
    uint32_t nuclear_component_type = 0;
    uint32_t radar_type = 0;
    uint32_t tool_type = 0;
    uint32_t oil_component_type = 0;
    float piston_len = 0.44f;
    float piston_cam = 0.075f;

    // Of ladders.
    mm_vec3i ladder_offset = {0, 2, 0};
    mm_vec3i ladder_direction = {0, 0, 1};
};

mm_vec3i mirror_signs_from_flags(uint8_t mirror_bits);
mm_string component_category_name(uint32_t category);
