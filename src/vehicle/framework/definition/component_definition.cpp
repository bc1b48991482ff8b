#include "vehicle/framework/definition/component_definition.h"

#include <algorithm>

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/input/input_action.h"
#include "platform/text/localization.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/definition_store.h"

const c_component_mesh no_component_mesh;

void c_jet_engine_connection::serialize(mm_archive& archive)
{
    archive.serialize("pos", pos);
    archive.serialize("normal", normal);
}

// ---- Localized texts ----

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
    const mm_string key = "def_" + mm_string(name);
    return expand_action_placeholders(translate_text(key + "_s_desc") + " " + translate_text(key + "_desc"));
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
    for (const c_sfx_definition& sound : sfx_definitions)
        if (sound.sfx_name == sfx_name)
            return &sound;
    return nullptr;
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

mm_mat4 c_vehicle_component_definition::mirror_matrix() const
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
struct voxel_box
{
    void grow(const mm_vec3i& voxel)
    {
        low = {min(low.x, voxel.x), min(low.y, voxel.y), min(low.z, voxel.z)};
        high = {max(high.x, voxel.x), max(high.y, voxel.y), max(high.z, voxel.z)};
    }

    mm_vec3i low, high;
};
} // namespace

void c_vehicle_component_definition::compute_voxel_bounds(const mm_vec3i& start_min, const mm_vec3i& start_max)
{
    voxel_box all = {start_min, start_max};
    voxel_box solid = all;
    for (const c_vehicle_component_voxel& voxel : voxels)
    {
        all.grow(voxel.position);
        if (voxel.flags & 1)
            solid.grow(voxel.position);
    }
    voxel_min = all.low;
    voxel_max = all.high;
    voxel_physics_min = solid.low;
    voxel_physics_max = solid.high;
}

void c_vehicle_component_definition::mirror(uint32_t axis, c_definition_store& store)
{
    mirror_bits ^= static_cast<uint8_t>(1 << axis);
    const mm_vec3i signs = mirror_signs_from_flags(static_cast<uint8_t>(1 << axis));

    const bool is_one_list = surfaces.data() == buoyancy_surfaces.data();
    mirror_surfaces(store.replace_by_copy(surfaces), axis);
    if (is_one_list)
        buoyancy_surfaces = surfaces;
    else
        mirror_surfaces(store.replace_by_copy(buoyancy_surfaces), axis);
    mirror_voxels(axis, signs, store);
    mirror_logic_nodes(axis, signs, store);
    for (auto* list : {&jet_engine_connections_prev, &jet_engine_connections_next})
        for (c_jet_engine_connection& connection : store.replace_by_copy(*list))
        {
            connection.pos = connection.pos * signs;
            connection.normal = connection.normal * signs;
        }
    mirror_places(axis, signs);
}

void c_vehicle_component_definition::mirror_voxels(uint32_t axis, const mm_vec3i& signs, c_definition_store& store)
{
    const auto mirror_pipes = [axis](uint32_t pipes) // swaps the bits of the two opposite sides
    { return (pipes >> axis ^ pipes >> (axis + 3)) & 1 ? pipes ^ 9u << axis : pipes; };
    const auto changes = [&](const c_vehicle_component_voxel& voxel)
    { return voxel.position[axis] != 0 || mirror_pipes(voxel.buoy_pipes) != voxel.buoy_pipes; };
    if (std::ranges::any_of(voxels, changes))
        for (c_vehicle_component_voxel& voxel : store.replace_by_copy(voxels))
        {
            voxel.position = voxel.position * signs;
            voxel.buoy_pipes = mirror_pipes(voxel.buoy_pipes);
        }
    compute_voxel_bounds({256, 256, 256}, {-256, -256, -256});
}

void c_vehicle_component_definition::mirror_logic_nodes(uint32_t axis, const mm_vec3i& signs, c_definition_store& store)
{
    const auto mirror_orientation = [&](const c_logic_node_definition& node)
    {
        const bool has_side = node.type == e_logic_node_type::power || node.type == e_logic_node_type::fluid;
        return has_side ? vector_to_voxel_direction(node.get_direction() * signs) : node.orientation;
    };
    const auto changes = [&](const c_logic_node_definition& node)
    { return node.position[axis] != 0 || mirror_orientation(node) != node.orientation; };
    if (std::ranges::any_of(logic_nodes, changes))
        for (c_logic_node_definition& node : store.replace_by_copy(logic_nodes))
        {
            node.position = node.position * signs;
            node.orientation = mirror_orientation(node);
        }
}

void c_vehicle_component_definition::mirror_places(uint32_t axis, const mm_vec3i& signs)
{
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
