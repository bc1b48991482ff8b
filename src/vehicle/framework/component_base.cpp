#include "vehicle/framework/component_base.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "physics/physics_scene_object.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_geometry.h"

#include <cstdlib>
#include <lua.h>

namespace
{
mm_mat3i inverse_turn(const mm_mat3i& turn)
{
    mm_mat3i result;
    for (uint32_t row = 0; row < 3; ++row)
        for (uint32_t column = 0; column < 3; ++column)
            result(row, column) = turn(column, row);
    return result;
}

// Returns the first face-aligned surface on a body-space side of the voxel, or null.
const c_vehicle_component_surface* find_surface(std::span<const c_vehicle_component_surface> surfaces,
                                                const mm_mat3i& rotation, const mm_vec3i& voxel, uint32_t body_side)
{
    const uint32_t side = vector_to_voxel_direction(inverse_turn(rotation) * voxel_direction_to_vector(body_side));
    for (const c_vehicle_component_surface& surface : surfaces)
        if (surface.position == voxel && surface.orientation == side && surface.is_face_aligned())
            return &surface;
    return nullptr;
}
} // namespace

// ---- Creation ----

void c_scene_vehicle_component_base::set_color(const mm_color8& color)
{
    color_base = color_base_2 = color_base_3 = color_additive = color;
    surface_colors.assign(get_surface_count(), color);
}

void c_scene_vehicle_component_base::set_damage(uint32_t value)
{
    damage = min(value, max_damage);
}

void c_scene_vehicle_component_base::resize_surface_colors()
{
    surface_colors.resize(get_surface_count(), color_base);
    surface_colors.shrink_to_fit(); // a file may claim far more colors than there are surfaces
}

void c_scene_vehicle_component_base::copy_state_from(c_scene_vehicle_component_base& source,
                                                     const c_vehicle_serialize_context& context)
{
    const mm_buffer state = write_binary([&](mm_archive& archive) { source.serialize(archive, context); });
    const mm_vec3i place = voxel_position;
    mm_archive reader(e_archive_format::binary, false);
    reader.load_buffer(state);
    data_version = written_data_version; // the buffer was just written in the current version
    serialize(reader, context);
    voxel_position = place;
}

// ---- Placement and shape ----

bool c_scene_vehicle_component_base::has_valid_rotation() const
{
    const auto size = [this](uint32_t row, uint32_t column) { return std::abs(int64_t{rotation(row, column)}); };
    for (uint32_t i = 0; i < 3; ++i)
        if (size(i, 0) + size(i, 1) + size(i, 2) != 1 || size(0, i) + size(1, i) + size(2, i) != 1)
            return false;
    return true;
}

mm_vec3i c_scene_vehicle_component_base::to_body_voxel(const mm_vec3i& definition_voxel) const
{
    return rotation * definition_voxel + voxel_position;
}

mm_vec3i c_scene_vehicle_component_base::to_definition_voxel(const mm_vec3i& body_voxel) const
{
    return inverse_turn(rotation) * (body_voxel - voxel_position);
}

bool c_scene_vehicle_component_base::is_in_world() const
{
    return body && body->physics_object;
}

mm_mat4 c_scene_vehicle_component_base::get_local_transform() const
{
    mm_mat4 transform;
    mat4_set_rotation(transform, mat3i_to_mat3(rotation));
    mat4_get_translation(transform) = voxel_to_position(voxel_position);
    return transform;
}

mm_vec3 c_scene_vehicle_component_base::get_body_position(const mm_vec3& offset) const
{
    return voxel_to_position(voxel_position, body->centre_of_mass) + mat3i_to_mat3(rotation) * offset;
}

mm_mat4d c_scene_vehicle_component_base::get_world_transform() const
{
    mm_mat4 transform = get_local_transform();
    mat4_get_translation(transform) -= body->centre_of_mass;
    return body->physics_object->transform * mat4d_init_from_mat4(transform);
}

mm_vec3d c_scene_vehicle_component_base::get_world_position(const mm_vec3& offset) const
{
    return body->physics_object->transform * vec3d_init_from_vec3(get_body_position(offset));
}

mm_vec3 c_scene_vehicle_component_base::get_world_direction(const mm_vec3& direction) const
{
    return mat4d_get_rotation(body->physics_object->transform) * (mat3i_to_mat3(rotation) * direction);
}

void c_scene_vehicle_component_base::notify_link_changed(const mm_vec3i& body_voxel, e_logic_node_type type,
                                                         bool connected)
{
    on_connections_changed(to_definition_voxel(body_voxel), type, connected);
}

std::span<const c_vehicle_component_voxel> c_scene_vehicle_component_base::get_voxels() const
{
    return definition->voxels;
}

std::span<const c_vehicle_component_surface> c_scene_vehicle_component_base::get_surfaces() const
{
    return definition->surfaces;
}

std::span<const c_vehicle_component_surface> c_scene_vehicle_component_base::get_buoyancy_surfaces() const
{
    return definition->buoyancy_surfaces;
}

std::span<const c_logic_node_definition> c_scene_vehicle_component_base::get_logic_nodes() const
{
    return definition->logic_nodes;
}

const c_logic_node_definition* c_scene_vehicle_component_base::find_logic_node_at(const mm_vec3i& voxel) const
{
    for (const c_logic_node_definition& node : get_logic_nodes())
        if (node.position == voxel)
            return &node;
    return nullptr;
}

const c_logic_node_definition* c_scene_vehicle_component_base::find_logic_node(uint32_t skip, e_logic_node_mode mode,
                                                                               e_logic_node_type type) const
{
    return definition->find_logic_node(skip, mode, type);
}

const c_vehicle_component_surface* c_scene_vehicle_component_base::find_surface_at(const mm_vec3i& voxel,
                                                                                   uint32_t direction) const
{
    return find_surface(get_surfaces(), rotation, voxel, direction);
}

bool c_scene_vehicle_component_base::find_surface_index_at(const mm_vec3i& voxel, uint32_t direction,
                                                           uint32_t& out_index) const
{
    const c_vehicle_component_surface* surface = find_surface_at(voxel, direction);
    if (surface)
        out_index = static_cast<uint32_t>(surface - get_surfaces().data());
    return surface;
}

uint32_t c_scene_vehicle_component_base::get_surface_count() const
{
    return static_cast<uint32_t>(get_surfaces().size());
}

mm_vec3i c_scene_vehicle_component_base::get_voxel_min() const
{
    return definition->voxel_min;
}

mm_vec3i c_scene_vehicle_component_base::get_voxel_max() const
{
    return definition->voxel_max;
}

float c_scene_vehicle_component_base::get_mass() const
{
    return definition->mass;
}

mm_string c_scene_vehicle_component_base::get_name() const
{
    return definition->get_display_name();
}

// ---- Static meshes ----

static bool is_in_static_mesh(const c_vehicle_component_definition& definition, bool variant)
{
    return !variant || definition.type != static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_block);
}

uint32_t c_scene_vehicle_component_base::get_static_mesh_vertex_count(bool variant) const
{
    return is_in_static_mesh(*definition, variant) ? definition->mesh_data->get_build_vertex_count() : 0;
}

void c_scene_vehicle_component_base::add_to_static_mesh(c_vehicle_mesh_part& mesh, const mm_mat4& transform,
                                                        bool variant) const
{
    if (is_in_static_mesh(*definition, variant))
        ::add_to_static_mesh(*definition, mesh, transform, {color_base, color_base_2, color_base_3});
}

void c_scene_vehicle_component_base::build_static_geometry(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                           bool use_outlined, const c_component_colors& colors) const
{
    build_component_geometry(*definition, list, world_transform, use_outlined, colors);
}

// ---- Dynamic components ----

mm_string c_scene_vehicle_component_dynamic_base::get_name() const
{
    return uses_custom_name() ? custom_name : c_scene_vehicle_component_base::get_name();
}

bool c_scene_vehicle_component_dynamic_base::uses_custom_name() const
{
    return definition->flags & component_flag_can_rename && !custom_name.empty();
}

bool c_scene_vehicle_component_dynamic_base::can_rename() const
{
    return definition->flags & component_flag_can_rename;
}

void c_scene_vehicle_component_dynamic_base::build_property_panel(c_property_rows& rows)
{
    rows.add_title(definition->get_display_name());
    if (definition->flags & component_flag_can_rename)
        rows.add_text_string(get_localized_text(e_text::display_name), &custom_name);
}

bool c_scene_vehicle_component_dynamic_base::is_joint_half() const
{
    const auto type = static_cast<e_component_type>(get_type());
    return type == e_component_type::c_scene_vehicle_component_multibody ||
           type == e_component_type::c_scene_vehicle_component_winch;
}

void c_scene_vehicle_component_dynamic_base::pair_with_secondary(c_scene_vehicle_component_dynamic_base& secondary)
{
    other_half = &secondary;
    secondary.other_half = this;
    link_secondary_torque();
}

c_scene_vehicle_component_dynamic_base* c_scene_vehicle_component_dynamic_base::get_secondary_component() const
{
    return definition->flags & component_flag_has_second_half ? other_half : nullptr;
}

mm_string c_scene_vehicle_component_dynamic_base::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    return detail > 1 ? get_tooltip_name(point) + get_slot_values_text() : get_tooltip_name(point);
}

void c_scene_vehicle_component_dynamic_base::render_extra(c_mesh_render_list& list,
                                                          const mm_mat4d& world_transform) const
{
    render_editor_mesh(*definition, list, world_transform);
}

int c_scene_vehicle_component_dynamic_base::push_lua_data(lua_State* lua) const
{
    lua_newtable(lua);
    const int table = lua_gettop(lua);
    const mm_string name = get_name();
    lua_pushlstring(lua, name.c_str(), name.length());
    lua_setfield(lua, table, "name");
    lua_newtable(lua);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        constexpr const char* names[] = {"x", "y", "z"};
        lua_pushinteger(lua, voxel_position[axis]);
        lua_setfield(lua, -2, names[axis]);
    }
    lua_setfield(lua, table, "pos");
    return table;
}
