#include "vehicle/framework/component_definition.h"

#include <algorithm>

#include "audio/sfx_definition.h"
#include "foundation/archive.h"
#include "foundation/values.h"
#include "platform/input_action.h"
#include "platform/localization.h"
#include "vehicle/body/voxel_grid.h"

const c_component_mesh no_component_mesh;

void c_vehicle_component_voxel::serialize(mm_archive& archive)
{
    archive.serialize("position", position);
    archive.serialize("flags", flags);
    archive.serialize("physics_shape", physics_shape);
    archive.get_xml_document()->serialize_mat3i(archive.node(), "physics_shape_rotation", physics_shape_rotation, {});
    archive.serialize("buoy_pipes", buoy_pipes);
}

void c_jet_engine_connection::serialize(mm_archive& archive)
{
    archive.serialize("pos", pos);
    archive.serialize("normal", normal);
}

// ---- Texts ----

mm_string c_vehicle_component_definition::get_display_name() const
{
    return translate_text("def_" + mm_string(name) + "_name");
}

mm_string c_vehicle_component_definition::get_short_description() const
{
    return expand_action_placeholders(translate_text("def_" + mm_string(name) + "_s_desc"));
}

mm_string c_vehicle_component_definition::get_description() const
{
    return get_short_description() + " " +
           expand_action_placeholders(translate_text("def_" + mm_string(name) + "_desc"));
}

mm_string component_category_name(uint32_t category)
{
    constexpr const char* names[] = {
        "Blocks",   "Vehicle Control", "Mechanics", "Propulsion", "Specialist Equipment", "Logic",   "Displays",
        "Sensors",  "Decorative",      "Fluid",     "Electric",   "Jet Engines",          "Weapons", "Modular Engines",
        "Industry", "Windows"};
    return category < std::size(names) ? names[category] : "Uncategorised";
}

// ---- Lookups ----

const c_logic_node_definition* c_vehicle_component_definition::find_logic_node(uint32_t skip, e_logic_node_mode mode,
                                                                               e_logic_node_type type,
                                                                               bool check_direction,
                                                                               uint32_t direction) const
{
    const bool is_network = type == e_logic_node_type::power || type == e_logic_node_type::fluid;
    const bool check_mode = !is_network && type != e_logic_node_type::electric;
    check_direction &= is_network;
    const mm_vec3i signs = get_mirror_signs();
    for (const c_logic_node_definition& node : logic_nodes)
        if (node.type == type && (!check_mode || node.mode == mode) &&
            (!check_direction || vector_to_voxel_direction(node.get_direction() * signs) == direction) && skip-- == 0)
            return &node;
    return nullptr;
}

const c_logic_node_definition* c_vehicle_component_definition::find_logic_node_facing(e_logic_node_mode mode,
                                                                                      e_logic_node_type type,
                                                                                      uint32_t direction) const
{
    return find_logic_node(0, mode, type, true, direction);
}

void c_vehicle_component_definition::collect_logic_nodes(mm_ring_queue<c_logic_node_definition>& out,
                                                         e_logic_node_mode mode) const
{
    for (const c_logic_node_definition& node : logic_nodes)
        switch (node.type)
        {
        case e_logic_node_type::on_off:
        case e_logic_node_type::number:
        case e_logic_node_type::composite:
        case e_logic_node_type::video:
        case e_logic_node_type::audio:
            if (node.mode == mode)
                out.push_back(node);
            break;
        default:
            break;
        }
}

const c_vehicle_component_coupling* c_vehicle_component_definition::find_coupling(std::string_view coupling_type,
                                                                                  std::string_view coupling_name,
                                                                                  uint32_t coupling_gender) const
{
    for (const c_vehicle_component_coupling& coupling : couplings)
        if (coupling.coupling_type == coupling_type && coupling.coupling_name == coupling_name &&
            coupling.coupling_gender == coupling_gender)
            return &coupling;
    return nullptr;
}

const c_sfx_definition* c_vehicle_component_definition::find_sfx_definition(std::string_view sfx_name) const
{
    if (sfx_definitions)
        for (const c_sfx_definition& sound : *sfx_definitions)
            if (sound.sfx_name == sfx_name)
                return &sound;
    return nullptr;
}

bool c_vehicle_component_definition::has_secondary_flags() const
{
    return flags & (component_flag_has_second_half | component_flag_is_second_half);
}

// ---- Mirroring ----

mm_vec3i mirror_signs_from_flags(uint8_t mirror_bits)
{
    return {mirror_bits & 1 ? -1 : 1, mirror_bits & 2 ? -1 : 1, mirror_bits & 4 ? -1 : 1};
}

mm_vec3i c_vehicle_component_definition::get_mirror_signs() const
{
    return mirror_signs_from_flags(mirror_bits);
}

mm_mat4 c_vehicle_component_definition::get_mirror_matrix() const
{
    const mm_vec3 signs = vec3i_to_vec3(get_mirror_signs());
    mm_mat4 matrix;
    mat4_set_scale(matrix, signs.x, signs.y, signs.z);
    return matrix;
}

bool c_vehicle_component_definition::mirror_flips_winding() const
{
    return std::popcount(mirror_bits) % 2 != 0;
}

namespace
{
// Which way the quarter turns of a surface run when it is mirrored depends on the symmetry of its shape.
enum class e_shape_symmetry
{
    flat,
    slope,
    corner
};

e_shape_symmetry get_symmetry(uint32_t shape)
{
    if (shape == 6 || (shape >= 21 && shape <= 26))
        return e_shape_symmetry::slope;
    return shape == 7 || shape == 8 || (shape >= 27 && shape <= 66) ? e_shape_symmetry::corner : e_shape_symmetry::flat;
}

uint32_t mirror_surface_rotation(uint32_t rotation, uint32_t new_orientation, uint32_t shape, uint32_t axis)
{
    // Around the z axis a turn looks the same from both sides of the mirror; so it does for what looks along z.
    const bool along = axis == 2 || (axis == 1 && new_orientation >= 4);
    switch (get_symmetry(shape))
    {
    case e_shape_symmetry::flat:
        return along ? rotation ^ 1 : 3 - rotation;
    case e_shape_symmetry::slope:
        return (along ? 2 : 4) - rotation;
    default:
        return along ? 3 - rotation : rotation ^ 1;
    }
}

struct shape_twin
{
    uint32_t first, count; // shapes
    uint32_t to_twin;      // added to the first half of them, taken from the second
    uint32_t turns;
};
constexpr shape_twin shape_twins[] = {{9, 4, 2, 1},  {13, 8, 4, 1}, {33, 2, 0, 2}, {35, 8, 4, 3},
                                      {43, 4, 0, 2}, {53, 2, 0, 2}, {55, 8, 4, 3}, {63, 4, 0, 2}};

void grow(mm_vec3i& low, mm_vec3i& high, const mm_vec3i& voxel)
{
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        low[axis] = min(low[axis], voxel[axis]);
        high[axis] = max(high[axis], voxel[axis]);
    }
}
} // namespace

void mirror_surface(c_vehicle_component_surface& surface, uint32_t axis, const mm_vec3i& signs)
{
    surface.position = surface.position * signs;
    const uint32_t orientation = vector_to_voxel_direction(voxel_direction_to_vector(surface.orientation) * signs);
    uint32_t rotation = mirror_surface_rotation(surface.rotation, orientation, surface.shape, axis);
    uint32_t shape = surface.shape;
    for (const shape_twin& twin : shape_twins)
        if (shape - twin.first < twin.count)
        {
            const bool is_first_half = shape - twin.first < twin.count / 2;
            shape = is_first_half ? shape + twin.to_twin : shape - twin.to_twin;
            rotation += twin.turns;
            break;
        }
    surface.orientation = static_cast<uint8_t>(orientation);
    surface.rotation = rotation % 4;
    surface.shape = static_cast<uint8_t>(shape);
}

void c_vehicle_component_definition::compute_voxel_bounds(const mm_vec3i& start_min, const mm_vec3i& start_max)
{
    voxel_min = voxel_physics_min = start_min;
    voxel_max = voxel_physics_max = start_max;
    for (const c_vehicle_component_voxel& voxel : voxels)
    {
        grow(voxel_min, voxel_max, voxel.position);
        if (voxel.flags & 1)
            grow(voxel_physics_min, voxel_physics_max, voxel.position);
    }
}

void c_vehicle_component_definition::mirror(uint32_t axis)
{
    mirror_bits ^= static_cast<uint8_t>(1 << axis);
    const mm_vec3i signs = mirror_signs_from_flags(static_cast<uint8_t>(1 << axis));

    for (c_vehicle_component_voxel& voxel : voxels)
    {
        voxel.position = voxel.position * signs;
        // The two sides change places.
        const uint32_t low = voxel.buoy_pipes >> axis & 1;
        const uint32_t high = voxel.buoy_pipes >> (axis + 3) & 1;
        if (low != high)
            voxel.buoy_pipes ^= 9u << axis;
    }
    compute_voxel_bounds({256, 256, 256}, {-256, -256, -256});

    for (c_logic_node_definition& node : logic_nodes)
    {
        node.position = node.position * signs;
        if (node.type == e_logic_node_type::power || node.type == e_logic_node_type::fluid)
            node.orientation = vector_to_voxel_direction(node.get_direction() * signs);
    }
    for (std::vector<c_vehicle_component_surface>* list : {&surfaces, &buoyancy_surfaces})
        for (c_vehicle_component_surface& surface : *list)
            mirror_surface(surface, axis, signs);
    for (std::vector<c_jet_engine_connection>* list : {&jet_engine_connections_prev, &jet_engine_connections_next})
        for (c_jet_engine_connection& connection : *list)
        {
            connection.pos = connection.pos * signs;
            connection.normal = connection.normal * signs;
        }

    for (mm_vec3i* vector : {&voxel_location_child, &light_position, &light_forward, &dynamic_body_position,
                             &ladder_offset, &ladder_direction})
        *vector = *vector * signs;
    for (mm_vec3* vector : {&constraint_pos_parent, &constraint_pos_child, &magnet_offset, &connector_axis,
                            &connector_up, &dynamic_side_axis, &seat_offset, &seat_front, &seat_up, &force_dir})
        (*vector)[axis] = -(*vector)[axis];
    const float bb_min = bb_physics_min[axis];
    bb_physics_min[axis] = min(-bb_min, -bb_physics_max[axis]);
    bb_physics_max[axis] = max(-bb_min, -bb_physics_max[axis]);
    if (axis == 1)
        force_emitter_blade_height = -force_emitter_blade_height;
    if (axis == 2)
    {
        door_lower_limit = -door_lower_limit;
        door_upper_limit = -door_upper_limit;
        if (door_lower_limit > door_upper_limit)
            std::swap(door_lower_limit, door_upper_limit);
        door_flipped = true;
    }
}
