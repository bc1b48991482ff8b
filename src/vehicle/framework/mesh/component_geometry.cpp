#include "vehicle/framework/mesh/component_geometry.h"

#include "foundation/math/values.h"
#include "logic/blocks/logic_gate_list.h"

#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/plants/oil_rig.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/component_definition.h"

namespace
{
constexpr c_component_colors same_colors(const mm_color8& color)
{
    return {color, color, color};
}
constexpr c_component_colors signal_red = same_colors({0xFF, 0x20, 0x20, 0xFF});
constexpr c_component_colors glowing_orange = same_colors({0xFF, 0x81, 0x2D, 0xFF});

mm_mat4d move_by(const mm_vec3& offset)
{
    mm_mat4d matrix;
    mat4d_get_translation(matrix) = vec3d_init_from_vec3(offset);
    return matrix;
}

mm_mat4d turn(const mm_vec3& axis, double angle)
{
    mm_mat4d matrix;
    mat4d_set_rotation_axis_angle(matrix, vec3d_init_from_vec3(axis), angle);
    return matrix;
}

mm_mat4d get_mirror(const c_vehicle_component_definition& definition)
{
    return mat4d_init_from_mat4(definition.mirror_matrix());
}

void add_mesh(const c_vehicle_component_definition& definition, const c_component_mesh& mesh,
              const c_component_drawing& drawing, const mm_mat4d& local = {})
{
    const mm_mat4d mirror = get_mirror(definition);
    mesh.add_all_pieces_to_render_list(drawing.list, drawing.world_transform * mirror * local,
                                       drawing.second_transform * mirror * local, definition.mirror_flips_winding(),
                                       drawing.colors, drawing.flag_1, drawing.option);
}

void add_pieces(const c_vehicle_component_definition& definition, const c_component_mesh& mesh,
                const c_component_drawing& drawing, uint32_t layer, float value, const mm_mat4d& local = {})
{
    const mm_mat4d mirror = get_mirror(definition);
    mesh.add_pieces_to_render_list(drawing.list, layer, drawing.world_transform * mirror * local,
                                   drawing.second_transform * mirror * local, definition.mirror_flips_winding(),
                                   drawing.colors, false, value, drawing.option);
}

// Adds the item with which a locker is stocked.
void add_stock(const c_vehicle_component_definition& definition, const c_component_drawing& drawing)
{
    const auto item = static_cast<size_t>(definition.settings->inventory_default_item);
    if (!definition.family_meshes || item >= std::size(definition.family_meshes->item_meshes))
        return;
    if (const c_component_mesh* const mesh = definition.family_meshes->item_meshes[item])
        add_mesh(definition, *mesh, drawing);
}

// The rest transforms of mesh_0, mesh_1 and mesh_2.
struct rest_pose
{
    mm_mat4d local[3];
    bool is_shown[3] = {true, true, true};
};

void add_wheel(const c_vehicle_component_definition& definition, const c_component_drawing& drawing)
{
    if (!definition.family_meshes)
        return;
    const c_component_family_meshes& meshes = *definition.family_meshes;
    const auto add = [&](const c_component_mesh* mesh, const mm_mat4d& local)
    {
        c_component_drawing part = drawing;
        part.world_transform = part.second_transform = drawing.world_transform * get_mirror(definition) * local;
        add_mesh_resource_to_render_list(mesh, part, definition.mirror_flips_winding());
    };
    add(meshes.wheel_lod_meshes[0], move_by(definition.get_variant(0).constraint_pos_parent));
    if (definition.flags & component_flag_no_suspension)
        return;

    const float length = definition.settings->wheel_wishbone_length;
    const float height = definition.settings->wheel_suspension_height;
    const float margin = definition.settings->wheel_wishbone_margin;
    const float base = definition.settings->wheel_suspension_offset;
    const float offset = definition.settings->wheel_wishbone_offset;
    const float inner_length = length - 2 * margin;
    const mm_mat4d tilt = turn({1, 0, 0}, std::atan((height - 2 * margin) / (inner_length - base)));
    mm_mat4d side;
    side(1, 1) = inner_length < 0 ? -1 : 1;
    constexpr float half = voxel_size / 2;
    add(meshes.wheel_plate_mesh, {});
    add(meshes.wheel_wishbone_mesh, move_by({0, margin - half, offset - margin + half}) * side);
    add(meshes.wheel_sus_base_mesh, move_by({0, base - half, offset + margin + half - height}) * tilt);
    add(meshes.wheel_sus_spring_mesh, move_by({0, length - margin - half, offset - margin + half}) * tilt);
}

// Adds meshes that are repeated or specially colored, and returns the rest pose of the others.
rest_pose pose_family(const c_vehicle_component_definition& definition, const c_component_drawing& drawing)
{
    constexpr double quarter_turn = pi_f64 / 2;
    const c_vehicle_component_definition& original = definition.get_variant(0);
    const mm_vec3 signs = vec3i_to_vec3(definition.get_mirror_signs());
    const mm_vec3 moving_part = voxel_to_position(definition.dynamic_body_position);
    rest_pose pose;
    const auto add_at_once = [&](const c_component_colors& colors)
    {
        c_component_drawing colored = drawing;
        colored.colors = colors;
        add_mesh(definition, *definition.mesh_0, colored, pose.local[0]);
        pose.is_shown[0] = false;
    };

    using enum e_component_type;
    switch (static_cast<e_component_type>(definition.type))
    {
    case c_scene_vehicle_component_seat:
        if (definition.settings->seat_pose == c_scene_vehicle_component_seat::pose_harness)
            pose.local[0] = move_by({0, 0.375f * signs.y, 0});
        else
            pose.is_shown[0] = pose.is_shown[1] = pose.is_shown[2] = false;
        break;
    case c_scene_vehicle_component_force_emitter:
        for (int blade = 0; blade < 4; ++blade)
            add_mesh(definition, *definition.mesh_1, drawing,
                     move_by({0, original.force_emitter_blade_height, 0}) * turn({0, 1, 0}, blade * quarter_turn));
        pose.is_shown[1] = false;
        pose.local[0] = move_by(moving_part);
        break;
    case c_scene_vehicle_component_wheel:
        pose.local[0] = move_by(definition.constraint_pos_parent * signs);
        break;
    case c_scene_vehicle_component_button:
        pose.local[0] =
            move_by(definition.settings->button_type == uint32_t(e_button_type::rocker) ? mm_vec3{0.125f, -0.085f, 0}
                                                                                        : moving_part * signs);
        break;
    case c_scene_vehicle_component_weapon:
        pose.is_shown[0] = definition.settings->weapon_type != uint32_t(e_weapon_kind::belt);
        pose.is_shown[1] = false;
        [[fallthrough]];
    case c_scene_vehicle_component_engine:
    case c_scene_vehicle_component_transmission_line:
    case c_scene_vehicle_component_multibody:
    case c_scene_vehicle_component_light:
    case c_scene_vehicle_component_basic_dynamic:
    case c_scene_vehicle_component_rudder:
    case c_scene_vehicle_component_winch:
    case c_scene_vehicle_component_electric:
    case c_scene_vehicle_component_jet_engine:
    case c_scene_vehicle_component_ski:
        pose.local[0] = move_by(moving_part * signs);
        break;
    case c_scene_vehicle_component_light_dynamic:
        pose.local[0] =
            turn(definition.settings->dynamic_rotation_axes,
                 (definition.settings->dynamic_min_rotation + definition.settings->dynamic_max_rotation) / 2) *
            move_by(moving_part);
        break;
    case c_scene_vehicle_component_door:
        pose.local[0] = move_by({0, 0, -voxel_size * definition.door_lower_limit});
        break;
    case c_scene_vehicle_component_logic_gate:
        if (const auto gate = static_cast<e_logic_gate_type>(definition.settings->logic_gate_type);
            gate == e_logic_gate_type::logic_gate_wind_sensor)
            pose.local[1] = move_by({0, 0.312f, 0});
        else if (gate == e_logic_gate_type::logic_gate_pressure_sensor)
            pose.local[0] = move_by({0, 0.25f, 0});
        else if (gate == e_logic_gate_type::logic_gate_laser_distance_sensor)
            pose.local[0] = move_by(original.constraint_pos_parent);
        break;
    case c_scene_vehicle_component_indicator:
        pose.local[0] = move_by(moving_part * signs);
        if (definition.settings->indicator_type == indicator_warning_light)
            add_at_once(signal_red);
        break;
    case c_scene_vehicle_component_fire:
        pose.local[0] = move_by(moving_part);
        pose.local[1] = move_by(moving_part + mm_vec3{0, 0.5f, 0});
        break;
    case c_scene_vehicle_component_parachute:
        pose.is_shown[1] = false;
        break;
    case c_scene_vehicle_component_train:
    {
        constexpr float axle_distances[] = {0, 1.05f, 2.122f}; // from the center, indexed by axle count - 1
        const float height = definition.settings->wheel_suspension_height;
        if (definition.settings->door_side_dist - 1 < std::size(axle_distances))
        {
            const float distance = axle_distances[definition.settings->door_side_dist - 1];
            add_mesh(definition, *definition.mesh_0, drawing, move_by({-distance, height, 0}));
            if (distance != 0)
                add_mesh(definition, *definition.mesh_0, drawing, move_by({distance, height, 0}));
        }
        pose.is_shown[0] = pose.is_shown[1] = false;
        break;
    }
    case c_scene_vehicle_component_heater:
        add_at_once(glowing_orange);
        break;
    case c_scene_vehicle_component_wheel_advanced:
        add_wheel(definition, drawing);
        break;
    case c_scene_vehicle_component_camera:
        pose.local[1] = move_by(definition.constraint_pos_child * signs);
        break;
    case c_scene_vehicle_component_rx:
        pose.local[0] = move_by(original.constraint_pos_parent + mm_vec3{0, 0.5f * definition.settings->rx_length, 0});
        break;
    case c_scene_vehicle_component_solid_rocket:
        for (const int quarters : {1, 3, 2, 4})
            add_pieces(definition, *definition.mesh_0, drawing, 0, 1, turn({0, 1, 0}, quarters * quarter_turn));
        pose.is_shown[0] = pose.is_shown[1] = false;
        break;
    case c_scene_vehicle_component_steam:
        if (definition.settings->steam_component_type == uint32_t(e_steam_kind::piston))
        {
            pose.local[1] = move_by({0, 0.075f, 0});
            pose.local[2] = move_by({0, 0.515f, 0});
        }
        pose.is_shown[0] = pose.is_shown[1] =
            definition.settings->steam_component_type != uint32_t(e_steam_kind::drill);
        break;
    case c_scene_vehicle_component_oil_rig:
        pose.is_shown[0] = definition.settings->oil_component_type != uint32_t(e_oil_rig_kind::drill);
        break;
    case c_scene_vehicle_component_inventory:
        add_stock(definition, drawing);
        break;
    // Their meshes are stored in place. Without a default, the compiler names a type that is missing here.
    case c_scene_vehicle_component_block:
    case c_scene_vehicle_component_buoyancy:
    case c_scene_vehicle_component_basic:
    case c_scene_vehicle_component_ladder:
    case c_scene_vehicle_component_no_sleep:
    case c_scene_vehicle_component_microprocessor:
    case c_scene_vehicle_component_gyro:
    case c_scene_vehicle_component_connector:
    case c_scene_vehicle_component_handle:
    case c_scene_vehicle_component_magall:
    case c_scene_vehicle_component_door_dock:
    case c_scene_vehicle_component_door_custom:
    case c_scene_vehicle_component_rope_hook:
    case c_scene_vehicle_component_door_manual:
    case c_scene_vehicle_component_door_manual_sliding:
    case c_scene_vehicle_component_friction_block:
    case c_scene_vehicle_component_water:
    case c_scene_vehicle_component_pump:
    case c_scene_vehicle_component_sign:
    case c_scene_vehicle_component_torque:
    case c_scene_vehicle_component_flare_launcher:
    case c_scene_vehicle_component_modular_engine:
    case c_scene_vehicle_component_nuclear:
    case c_scene_vehicle_component_tool:
    case c_scene_vehicle_component_composite:
    case c_scene_vehicle_component_monitor:
    case c_scene_vehicle_component_radar:
    case c_scene_vehicle_component_sonar:
        break;
    }
    return pose;
}
} // namespace

void build_component_geometry(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                              const mm_mat4d& world_transform, bool use_outlined, const c_component_colors& colors)
{
    c_component_drawing drawing = {list, world_transform, world_transform, colors};
    add_mesh(definition, *definition.mesh_data, drawing);
    drawing.flag_1 = true;
    const rest_pose pose = pose_family(definition, drawing);
    const c_component_mesh* const meshes[] = {definition.mesh_0, definition.mesh_1, definition.mesh_2};
    for (size_t i = 0; i < std::size(meshes); ++i)
        if (pose.is_shown[i])
            add_mesh(definition, *meshes[i], drawing, pose.local[i]);
    render_surfaces(definition, list, world_transform, use_outlined, colors, false);
}

void render_surfaces(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                     const mm_mat4d& world_transform, bool use_outlined, const c_component_colors& colors,
                     bool buoyancy_surfaces)
{
    const c_vehicle_component_definition& original = definition.get_variant(0);
    const mm_mat4d mirrored = world_transform * get_mirror(definition);
    for (const c_vehicle_component_surface& surface :
         buoyancy_surfaces ? original.buoyancy_surfaces : original.surfaces)
    {
        if (surface.shape == 0 || surface.shape > 66)
            continue;
        c_mesh_render_instance& instance = list.emplace_back();
        instance.surface_shape = surface.shape;
        instance.world_transform = mirrored * mat4d_init_from_mat4(surface.get_transform());
        instance.colors = colors;
        instance.is_colored = true;
        instance.flag_1 = true;
        instance.cull_front = definition.mirror_flips_winding();
        instance.is_double_sided = buoyancy_surfaces;
        instance.is_outlined = use_outlined && !buoyancy_surfaces;
    }
}

void add_to_static_mesh(const c_vehicle_component_definition& definition, c_vehicle_mesh_part& mesh,
                        const mm_mat4& transform, const c_component_colors& colors)
{
    for (uint32_t layer = 0; layer < c_component_mesh::layer_count; ++layer)
        definition.mesh_data->append_pieces_to_build_data(layer, transform * definition.mirror_matrix(),
                                                          definition.mirror_flips_winding(), colors,
                                                          mesh.streams[layer]);
}

void render_mesh_0(const c_vehicle_component_definition& definition, const c_component_drawing& drawing)
{
    add_mesh(definition, *definition.mesh_0, drawing);
}

void render_mesh_1(const c_vehicle_component_definition& definition, const c_component_drawing& drawing)
{
    add_mesh(definition, *definition.mesh_1, drawing);
}

void render_mesh_0_pieces(const c_vehicle_component_definition& definition, const c_component_drawing& drawing,
                          uint32_t layer, float value)
{
    add_pieces(definition, *definition.mesh_0, drawing, layer, value);
}

void render_mesh_1_pieces(const c_vehicle_component_definition& definition, const c_component_drawing& drawing,
                          uint32_t layer, float value)
{
    add_pieces(definition, *definition.mesh_1, drawing, layer, value);
}

// Returns whether mirroring leaves the direction in which a component looks as it is. The editor's arrow shows it.
static bool has_unmirrored_front(const c_vehicle_component_definition& definition)
{
    using enum e_logic_gate_type;
    if (definition.type == static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_logic_gate))
        switch (static_cast<e_logic_gate_type>(definition.settings->logic_gate_type))
        {
        case logic_gate_wind_sensor:
        case logic_gate_laser_point_sensor:
        case logic_gate_radar_sensor:
            return true;
        default:
            return false;
        }
    return definition.type == static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_camera);
}

void render_editor_mesh(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                        const mm_mat4d& world_transform)
{
    mm_mat4d local = get_mirror(definition);
    bool cull_front = definition.mirror_flips_winding();
    if (has_unmirrored_front(definition))
    {
        cull_front = definition.mirror_bits & 2;
        local = {};
        local(1, 1) = cull_front ? -1 : 1;
    }
    else if (definition.type == static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_wheel_advanced) &&
             definition.settings->wheel_type != 0)
        local = local * move_by(definition.get_variant(0).constraint_pos_parent);
    const mm_mat4d transform = world_transform * local;
    definition.mesh_editor_only->add_all_pieces_to_render_list(list, transform, transform, cull_front,
                                                               c_mesh_render_instance().colors, false, false);
}

void add_mesh_resource_to_render_list(const c_component_mesh* mesh, const c_component_drawing& drawing, bool cull_front)
{
    for (uint32_t layer = 0; mesh && layer < c_component_mesh::layer_count; ++layer)
        mesh->add_pieces_to_render_list(drawing.list, layer, drawing.world_transform, drawing.second_transform,
                                        cull_front, drawing.colors, drawing.flag_1, 1, drawing.option);
}
