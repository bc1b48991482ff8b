#include "vehicle/framework/definition_loader.h"

#include <deque>
#include <variant>

#include <btBulletCollisionCommon.h>

#include "audio/sfx_definition.h"
#include "foundation/archive.h"
#include "foundation/file_system.h"
#include "foundation/xml_library.h"
#include "physics/library_setup.h"
#include "vehicle/body/voxel_grid.h"
#include "vehicle/framework/component_definition.h"
#include "vehicle/framework/component_list.h"

// What only the loading needs of a file.
struct c_definition_loader::file_texts
{
    mm_string tags_text; // separated by commas
    mm_string mesh_data_name;
    mm_string mesh_0_name;
    mm_string mesh_1_name;
    mm_string mesh_2_name;
    mm_string mesh_editor_only_name;
};

struct c_definition_loader::shared_parts
{
    std::map<mm_string, c_component_mesh> meshes; // by path
    std::deque<mm_string> texts;
    std::deque<std::vector<c_sfx_definition>> sfx_definitions;
    std::deque<std::vector<mm_string>> tags;
    std::deque<c_component_family_meshes> family_meshes;
    std::vector<std::unique_ptr<btConvexShape>> physics_shapes;
};

c_definition_loader::c_definition_loader() : shared(std::make_unique<shared_parts>()) {}
c_definition_loader::~c_definition_loader() = default;

// ---- The file ----

void c_definition_loader::read(mm_archive& archive, c_vehicle_component_definition& definition, file_texts& texts)
{
    using record = c_vehicle_component_definition;
    using field =
        std::variant<uint32_t record::*, int32_t record::*, float record::*, bool record::*, mm_vec3 record::*,
                     mm_vec3i record::*, std::string_view record::*, mm_string file_texts::*>;
    static const std::unordered_map<std::string_view, field> fields = {
        {"category", &record::category},
        {"type", &record::type},
        {"mass", &record::mass},
        {"value", &record::value},
        {"flags", &record::flags},
        {"tags", &file_texts::tags_text},
        {"bb_physics_min", &record::bb_physics_min},
        {"bb_physics_max", &record::bb_physics_max},
        {"phys_collision_dampen", &record::phys_collision_dampen},
        {"compartment_sample_pos", &record::compartment_sample_pos},
        {"audio_filename_start", &record::audio_filename_start},
        {"audio_filename_loop", &record::audio_filename_loop},
        {"audio_filename_end", &record::audio_filename_end},
        {"audio_filename_start_b", &record::audio_filename_start_b},
        {"audio_filename_loop_b", &record::audio_filename_loop_b},
        {"audio_filename_end_b", &record::audio_filename_end_b},
        {"audio_gain", &record::audio_gain},
        {"mesh_data_name", &file_texts::mesh_data_name},
        {"mesh_0_name", &file_texts::mesh_0_name},
        {"mesh_1_name", &file_texts::mesh_1_name},
        {"mesh_2_name", &file_texts::mesh_2_name},
        {"mesh_editor_only_name", &file_texts::mesh_editor_only_name},
        {"block_type", &record::block_type},
        {"child_name", &record::child_name},
        {"extender_name", &record::extender_name},
        {"constraint_type", &record::constraint_type},
        {"constraint_axis", &record::constraint_axis},
        {"constraint_range_of_motion", &record::constraint_range_of_motion},
        {"constraint_pos_parent", &record::constraint_pos_parent},
        {"constraint_pos_child", &record::constraint_pos_child},
        {"voxel_location_child", &record::voxel_location_child},
        {"max_motor_force", &record::max_motor_force},
        {"max_motor_speed", &record::max_motor_speed},
        {"cable_radius", &record::cable_radius},
        {"cable_length", &record::cable_length},
        {"seat_pose", &record::seat_pose},
        {"seat_health_per_sec", &record::seat_health_per_sec},
        {"seat_offset", &record::seat_offset},
        {"seat_front", &record::seat_front},
        {"seat_up", &record::seat_up},
        {"seat_camera", &record::seat_camera},
        {"seat_render", &record::seat_render},
        {"buoy_radius", &record::buoy_radius},
        {"buoy_factor", &record::buoy_factor},
        {"buoy_force", &record::buoy_force},
        {"force_emitter_max_force", &record::force_emitter_max_force},
        {"force_emitter_max_vector", &record::force_emitter_max_vector},
        {"force_dir", &record::force_dir},
        {"force_emitter_default_pitch", &record::force_emitter_default_pitch},
        {"force_emitter_blade_height", &record::force_emitter_blade_height},
        {"force_emitter_rotation_speed", &record::force_emitter_rotation_speed},
        {"force_emitter_blade_physics_length", &record::force_emitter_blade_physics_length},
        {"force_emitter_blade_efficiency", &record::force_emitter_blade_efficiency},
        {"force_emitter_efficiency", &record::force_emitter_efficiency},
        {"engine_max_force", &record::engine_max_force},
        {"engine_frictionless_force", &record::engine_frictionless_force},
        {"trans_conn_type", &record::trans_conn_type},
        {"wheel_radius", &record::wheel_radius},
        {"wheel_wishbone_length", &record::wheel_wishbone_length},
        {"wheel_suspension_height", &record::wheel_suspension_height},
        {"wheel_wishbone_margin", &record::wheel_wishbone_margin},
        {"wheel_suspension_offset", &record::wheel_suspension_offset},
        {"wheel_wishbone_offset", &record::wheel_wishbone_offset},
        {"wheel_type", &record::wheel_type},
        {"button_type", &record::button_type},
        {"light_position", &record::light_position},
        {"light_color", &record::light_color},
        {"light_intensity", &record::light_intensity},
        {"light_range", &record::light_range},
        {"light_ies_map", &record::light_ies_map},
        {"light_fov", &record::light_fov},
        {"light_type", &record::light_type},
        {"light_forward", &record::light_forward},
        {"door_size", &record::door_size},
        {"door_lower_limit", &record::door_lower_limit},
        {"door_upper_limit", &record::door_upper_limit},
        {"door_flipped", &record::door_flipped},
        {"custom_door_type", &record::custom_door_type},
        {"door_normal", &record::door_normal},
        {"door_side", &record::door_side},
        {"door_up", &record::door_up},
        {"door_side_dist", &record::door_side_dist},
        {"door_up_dist", &record::door_up_dist},
        {"door_base_pos", &record::door_base_pos},
        {"dynamic_body_position", &record::dynamic_body_position},
        {"dynamic_rotation_axes", &record::dynamic_rotation_axes},
        {"dynamic_side_axis", &record::dynamic_side_axis},
        {"dynamic_min_rotation", &record::dynamic_min_rotation},
        {"dynamic_max_rotation", &record::dynamic_max_rotation},
        {"logic_gate_type", &record::logic_gate_type},
        {"logic_gate_subtype", &record::logic_gate_subtype},
        {"indicator_type", &record::indicator_type},
        {"connector_type", &record::connector_type},
        {"magnet_offset", &record::magnet_offset},
        {"magnet_force", &record::magnet_force},
        {"connector_axis", &record::connector_axis},
        {"connector_up", &record::connector_up},
        {"gyro_type", &record::gyro_type},
        {"reward_tier", &record::reward_tier},
        {"revision", &record::revision},
        {"rudder_surface_area", &record::rudder_surface_area},
        {"pump_pressure", &record::pump_pressure},
        {"water_component_type", &record::water_component_type},
        {"torque_component_type", &record::torque_component_type},
        {"jet_engine_component_type", &record::jet_engine_component_type},
        {"particle_direction", &record::particle_direction},
        {"particle_offset", &record::particle_offset},
        {"particle_bounds", &record::particle_bounds},
        {"particle_speed", &record::particle_speed},
        {"inventory_class", &record::inventory_class},
        {"inventory_default_item", &record::inventory_default_item},
        {"electric_type", &record::electric_type},
        {"electric_charge_capacity", &record::electric_charge_capacity},
        {"electric_magnitude", &record::electric_magnitude},
        {"composite_type", &record::composite_type},
        {"camera_fov_min", &record::camera_fov_min},
        {"camera_fov_max", &record::camera_fov_max},
        {"monitor_border", &record::monitor_border},
        {"monitor_inset", &record::monitor_inset},
        {"weapon_type", &record::weapon_type},
        {"weapon_class", &record::weapon_class},
        {"weapon_belt_type", &record::weapon_belt_type},
        {"weapon_ammo_capacity", &record::weapon_ammo_capacity},
        {"weapon_ammo_feed", &record::weapon_ammo_feed},
        {"weapon_barrel_length_voxels", &record::weapon_barrel_length_voxels},
        {"weapon_breech_position", &record::weapon_breech_position},
        {"weapon_breech_normal", &record::weapon_breech_normal},
        {"weapon_cart_position", &record::weapon_cart_position},
        {"weapon_cart_velocity", &record::weapon_cart_velocity},
        {"rx_range", &record::rx_range},
        {"rx_length", &record::rx_length},
        {"rocket_type", &record::rocket_type},
        {"radar_range", &record::radar_range},
        {"radar_speed", &record::radar_speed},
        {"rope_hook_offset", &record::rope_hook_offset},
        {"engine_module_type", &record::engine_module_type},
        {"steam_component_type", &record::steam_component_type},
        {"nuclear_component_type", &record::nuclear_component_type},
        {"radar_type", &record::radar_type},
        {"tool_type", &record::tool_type},
        {"oil_component_type", &record::oil_component_type},
        {"piston_len", &record::piston_len},
        {"piston_cam", &record::piston_cam}};

    // A file holds few of the keys, so it says which are read. What it leaves out keeps its initial value.
    mm_xml_document& document = *archive.get_xml_document();
    mm_xml_node* const node = archive.node();
    const auto read_field = [&](std::string_view key)
    {
        const auto found = fields.find(key);
        if (found == fields.end())
            return;
        const char* const name = found->first.data();
        const auto read_member = [&]<class value>(value record::*member)
        {
            value& target = definition.*member;
            const value initial = target;
            if constexpr (std::is_same_v<value, std::string_view>)
            {
                mm_string text;
                document.serialize_string(node, name, text);
                target = keep_text(text);
            }
            else if constexpr (std::is_same_v<value, bool>)
                document.serialize_bool(node, name, target, initial);
            else if constexpr (std::is_same_v<value, uint32_t>)
                document.serialize_u32(node, name, target, initial);
            else if constexpr (std::is_same_v<value, int32_t>)
                document.serialize_i32(node, name, target, initial);
            else if constexpr (std::is_same_v<value, float>)
                document.serialize_f32(node, name, target, initial);
            else if constexpr (std::is_same_v<value, mm_vec3>)
                document.serialize_vec3f(node, name, target, initial);
            else
                document.serialize_vec3i(node, name, target, initial);
        };
        if (const auto* text = std::get_if<mm_string file_texts::*>(&found->second))
            document.serialize_string(node, name, texts.**text);
        else
            std::visit(
                [&](auto member)
                {
                    if constexpr (!std::is_same_v<decltype(member), mm_string file_texts::*>)
                        read_member(member);
                },
                found->second);
    };
    for (const auto* attribute = node->first_attribute(); attribute; attribute = attribute->next_attribute())
        read_field({attribute->name(), attribute->name_size()});
    for (const mm_xml_node* child = node->first_node(); child; child = child->next_sibling())
        read_field({child->name(), child->name_size()});

    archive.serialize_list("surfaces", "surface", definition.surfaces);
    archive.serialize_list("buoyancy_surfaces", "surface", definition.buoyancy_surfaces);
    archive.serialize_list("logic_nodes", "logic_node", definition.logic_nodes);
    archive.serialize_list("couplings", "coupling", definition.couplings);
    archive.serialize_list("voxels", "voxel", definition.voxels);
    archive.serialize_list("jet_engine_connections_prev", "j", definition.jet_engine_connections_prev);
    archive.serialize_list("jet_engine_connections_next", "j", definition.jet_engine_connections_next);
    std::vector<c_sfx_definition> sounds;
    archive.serialize_list("sfx_datas", "sfx_data", sounds);
    if (!sounds.empty())
        definition.sfx_definitions = &shared->sfx_definitions.emplace_back(std::move(sounds));
}

std::string_view c_definition_loader::keep_text(const mm_string& text)
{
    return text.empty() ? std::string_view("") : shared->texts.emplace_back(text).view();
}

// ---- Meshes ----

const c_component_mesh* c_definition_loader::get_mesh(mm_file_system& files, const mm_string& path)
{
    const auto [found, is_new] = shared->meshes.try_emplace(path);
    if (is_new)
        found->second.load(files, path);
    return &found->second;
}

std::vector<const c_component_mesh*> c_definition_loader::get_meshes() const
{
    std::vector<const c_component_mesh*> meshes;
    for (const auto& [path, mesh] : shared->meshes)
        meshes.push_back(&mesh);
    return meshes;
}

void c_definition_loader::load_meshes(mm_file_system& files, c_vehicle_component_definition& definition,
                                      const file_texts& texts)
{
    // By type: D, 0, 1, 2 and E for the meshes that the file can name.
    constexpr const char* meshes_by_type[] = {
        "",     "D012E", "D01E", "",     "D0E",  "D0",    "DE",   "D01E", "D01E", "D",    "D0E",  "D0E",
        "D0E",  "D0E",   "D",    "",     "D01E", "D0",    "D0E",  "D0",   "D0E",  "D01",  "D",    "",
        "D01E", "D",     "",     "D0",   "E",    "D01E",  "D0E",  "D01E", "D0E",  "D01E", "D01E", "D01E",
        "D01E", "",      "D01",  "D0E",  "D01E", "DE",    "D01E", "D0E",  "D01E", "D0E",  "D0E",  "D0E",
        "D0E",  "D0E",   "D01E", "D01E", "D01E", "D012E", "D01E", "D0",   "D01E", "D01E", "D01E", "D01E"};
    const char* const wanted = definition.type < std::size(meshes_by_type) ? meshes_by_type[definition.type] : "";
    const auto load_named = [&](char letter, const mm_string& path, const c_component_mesh*& mesh)
    {
        if (std::strchr(wanted, letter) && !path.empty())
            mesh = get_mesh(files, path);
    };
    load_named('D', texts.mesh_data_name, definition.mesh_data);
    load_named('0', texts.mesh_0_name, definition.mesh_0);
    load_named('1', texts.mesh_1_name, definition.mesh_1);
    load_named('2', texts.mesh_2_name, definition.mesh_2);
    load_named('E', texts.mesh_editor_only_name, definition.mesh_editor_only);

    c_component_family_meshes family;
    const auto load_family = [&](const char* folder_and_prefix, auto&& names, const c_component_mesh** meshes)
    {
        for (const char* name : names)
            *meshes++ = get_mesh(files, folder_and_prefix + mm_string(name) + ".mesh");
    };
    switch (static_cast<e_component_type>(definition.type))
    {
    case e_component_type::c_scene_vehicle_component_microprocessor:
        load_family("meshes/component_microprocessor_", std::array{"corner", "edge", "top_edge", "top_corner", "top"},
                    family.microprocessor);
        break;
    case e_component_type::c_scene_vehicle_component_composite:
        load_family("meshes/component_instrument_display_",
                    std::array{"panel",
                               "dial",
                               "dial_dynamic",
                               "dial_backlight",
                               "indicator",
                               "indicator_dynamic",
                               "gauge",
                               "gauge_dynamic",
                               "gauge_backlight",
                               "button",
                               "button_dynamic",
                               "seven_segment",
                               "seven_segment_seg_1",
                               "seven_segment_seg_2",
                               "seven_segment_seg_3",
                               "seven_segment_seg_4",
                               "seven_segment_seg_5",
                               "seven_segment_seg_6",
                               "seven_segment_seg_7",
                               "arrow_up",
                               "arrow_up_dynamic",
                               "flip_button",
                               "flip_button_dynamic",
                               "radial",
                               "radial_dynamic",
                               "bar",
                               "bar_dynamic"},
                    family.instrument_display);
        break;
    case e_component_type::c_scene_vehicle_component_weapon:
        load_family("meshes/",
                    std::array{"component_shell_l_override", "component_shell_xl_override",
                               "component_shell_xxl_override", "component_cart_l_spent", "fx_muzzle_flash"},
                    family.weapon);
        break;
    case e_component_type::c_scene_vehicle_component_inventory:
    {
        constexpr struct
        {
            uint32_t item;
            const char* name;
        } items[] = {{1, "outfit_diving"},
                     {2, "outfit_firefighter"},
                     {3, "outfit_scuba"},
                     {4, "outfit_parachute"},
                     {5, "outfit_arctic"},
                     {6, "equipment_binoculars"},
                     {7, "equipment_cable"},
                     {8, "equipment_compass"},
                     {9, "equipment_defibrillator"},
                     {10, "equipment_fire_extinguisher"},
                     {11, "equipment_first_aid"},
                     {12, "equipment_flare"},
                     {13, "equipment_flaregun"},
                     {14, "equipment_flaregun_ammo"},
                     {15, "equipment_flashlight"},
                     {16, "equipment_hose"},
                     {17, "equipment_night_vision_binoculars"},
                     {18, "equipment_oxygen_mask"},
                     {19, "equipment_radio"},
                     {20, "equipment_radio_signal_locator"},
                     {21, "equipment_remote_control"},
                     {22, "equipment_rope"},
                     {23, "equipment_strobe"},
                     {24, "equipment_strobe"},
                     {25, "equipment_transponder"},
                     {26, "equipment_underwater_welding_torch"},
                     {27, "equipment_welding_torch"},
                     {28, "equipment_coal"},
                     {29, "outfit_hazmat"},
                     {30, "equipment_geiger_counter"},
                     {31, "equipment_c4"},
                     {32, "equipment_c4_detonator"},
                     {33, "equipment_speargun"},
                     {34, "equipment_speargun_ammo"},
                     {35, "equipment_pistol"},
                     {36, "equipment_pistol_ammo"},
                     {37, "equipment_smg"},
                     {38, "equipment_smg_ammo"},
                     {39, "equipment_rifle"},
                     {40, "equipment_rifle_ammo"},
                     {41, "equipment_grenade"},
                     {72, "equipment_glowstick"},
                     {73, "equipment_whistle"},
                     {74, "outfit_bomb_disposal"},
                     {75, "outfit_chest_rig"},
                     {76, "outfit_black_hawk_vest"},
                     {77, "outfit_plate_vest"},
                     {78, "outfit_armour_vest"}};
        for (const auto& [item, name] : items)
            load_family("meshes/component_inventory_", std::array{name}, &family.item[item]);
        load_family("meshes/component_inventory_", std::array{"equipment_speargun_unloaded"},
                    &family.speargun_unloaded);
        break;
    }
    case e_component_type::c_scene_vehicle_component_wheel_advanced:
    {
        const char* const stem = texts.mesh_0_name.c_str();
        if (!(definition.flags & component_flag_no_suspension))
        {
            load_family(stem, std::array{"_wishbone"}, &family.wheel_wishbone);
            load_family(stem, std::array{"_plate"}, &family.wheel_plate);
            load_family(stem, std::array{"_sus_base"}, &family.wheel_sus_base);
            load_family(stem, std::array{"_sus_spring"}, &family.wheel_sus_spring);
        }
        constexpr const char* tracks[] = {"", "_medium", "_large", "_small"};
        if (definition.wheel_type - 1 < std::size(tracks))
        {
            load_family("meshes/component_tank_track", std::array{tracks[definition.wheel_type - 1]},
                        &family.wheel_track);
            family.wheel_lod[0] = get_mesh(files, texts.mesh_0_name);
        }
        else
            load_family(stem, std::array{"_l", "_m", "_h"}, family.wheel_lod);
        break;
    }
    default:
        return;
    }
    definition.family_meshes = &shared->family_meshes.emplace_back(family);
}

// ---- Physics ----

namespace
{
// Blocks by their type: the box, then wedge, corner and inner corner, each 1, 2 and 4 voxels long.
std::unique_ptr<btConvexShape> make_block_shape(const c_vehicle_component_definition& definition)
{
    if (definition.block_type == 0)
        return std::make_unique<btBoxShape>(btVector3(voxel_size / 2, voxel_size / 2, voxel_size / 2));

    const mm_vec3 signs = vec3i_to_vec3(definition.get_mirror_signs());
    const mm_vec3 a = signs * (voxel_size / 2);
    const float voxels = static_cast<float>(1 << (definition.block_type - 1) / 3);
    const float far_end = (0.5f - voxels) * voxel_size * signs.z;
    // All blocks have the first corners; which others there are makes the shape.
    const btVector3 corners[] = {{-a.x, -a.y, a.z}, {a.x, -a.y, a.z},     {-a.x, a.y, a.z},    {-a.x, -a.y, far_end},
                                 {a.x, a.y, a.z},   {a.x, -a.y, far_end}, {-a.x, a.y, far_end}};
    constexpr int corner_counts[] = {6, 4, 7};
    return std::make_unique<btConvexHullShape>(corners[0].m_floats, corner_counts[(definition.block_type - 1) % 3],
                                               sizeof(btVector3));
}
} // namespace

void c_definition_loader::add_physics_shape(c_vehicle_component_definition& definition)
{
    prepare_physics_library();
    std::unique_ptr<btConvexShape> shape;
    if (definition.flags & component_flag_collision_box)
    {
        const mm_vec3 half_extents = (definition.bb_physics_max - definition.bb_physics_min) * 0.5f;
        shape = std::make_unique<btBoxShape>(btVector3(half_extents.x, half_extents.y, half_extents.z));
    }
    else if (definition.type == 0 && definition.block_type <= 9)
        shape = make_block_shape(definition);
    else
        return;
    definition.physics_shape = shape.get();
    shared->physics_shapes.push_back(std::move(shape));
}

static mm_vec3 get_physics_voxel_centre(const c_vehicle_component_definition& definition)
{
    mm_vec3 sum;
    uint32_t count = 0;
    for (const c_vehicle_component_voxel& voxel : definition.voxels)
        if (voxel.flags & 1)
        {
            sum += voxel_to_position(voxel.position);
            ++count;
        }
    return count != 0 ? sum / static_cast<float>(count) : mm_vec3();
}

// ---- All of it ----

std::unique_ptr<c_definition_variants> c_definition_loader::load(mm_file_system& files, const mm_string& path)
{
    const size_t start = path.view().rfind('/') + 1;
    const mm_string name = path.view().substr(start, path.view().rfind('.') - start);
    mm_archive archive(e_archive_format::xml, false);
    return archive.get_xml_document()->load_file(files, mm_file_root::plain, path) ? build(files, name, archive)
                                                                                   : nullptr;
}

std::unique_ptr<c_definition_variants> c_definition_loader::parse(mm_file_system& files, const mm_string& name,
                                                                  const mm_string& text)
{
    mm_archive archive(e_archive_format::xml, false);
    return archive.load_text(text) ? build(files, name, archive) : nullptr;
}

std::unique_ptr<c_definition_variants> c_definition_loader::build(mm_file_system& files, const mm_string& name,
                                                                  mm_archive& archive)
{
    if (!archive.begin_object("definition"))
        return nullptr;

    auto variants = std::make_unique<c_definition_variants>();
    c_vehicle_component_definition& original = variants->front();
    file_texts texts;
    read(archive, original, texts);
    original.name = keep_text(name);
    original.compute_voxel_bounds();
    load_meshes(files, original, texts);

    std::vector<mm_string> tags;
    mm_ring_queue<mm_string> words;
    if (!texts.tags_text.empty())
        texts.tags_text.split(",", words);
    for (mm_string& word : words)
        tags.push_back(std::move(word));
    uint32_t node_types = 0;
    for (const c_logic_node_definition& node : original.logic_nodes)
    {
        const uint32_t bit = 1u << (static_cast<uint32_t>(node.type) & 31);
        if (!(node_types & bit))
            tags.push_back(get_logic_node_type_name(node.type));
        node_types |= bit;
    }
    if (!tags.empty())
        original.tags = &shared->tags.emplace_back(std::move(tags));

    // Each is the mirror image of one that is there already.
    for (uint32_t bits = 1; bits < variants->size(); ++bits)
    {
        const uint32_t axis = static_cast<uint32_t>(std::bit_width(bits)) - 1;
        (*variants)[bits] = (*variants)[bits ^ 1u << axis];
        (*variants)[bits].mirror(axis);
    }
    for (c_vehicle_component_definition& variant : *variants)
    {
        variant.physics_voxel_centre = get_physics_voxel_centre(variant);
        add_physics_shape(variant);
        for (uint32_t bits = 0; bits < variants->size(); ++bits)
            variant.variants[bits] = &(*variants)[bits];
    }
    return variants;
}
