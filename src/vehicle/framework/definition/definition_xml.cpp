#include "vehicle/framework/definition/definition_xml.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <unordered_map>
#include <variant>

#include "foundation/io/archive.h"
#include "foundation/io/xml_library.h"
#include "vehicle/framework/definition/definition_store.h"

namespace
{
using record = c_vehicle_component_definition;
using settings = c_component_settings;
template <class... value> using member_of_either = std::variant<value record::*..., value settings::*...>;
using field = member_of_either<uint32_t, int32_t, float, bool, mm_vec3, mm_vec3i, std::string_view>;

const std::unordered_map<std::string_view, field> fields_by_key = {
    {"name", &settings::name_attribute},
    {"category", &record::category},
    {"type", &record::type},
    {"mass", &record::mass},
    {"value", &record::value},
    {"flags", &record::flags},
    {"tags", &settings::tags_text},
    {"bb_physics_min", &record::bb_physics_min},
    {"bb_physics_max", &record::bb_physics_max},
    {"phys_collision_dampen", &settings::phys_collision_dampen},
    {"compartment_sample_pos", &settings::compartment_sample_pos},
    {"audio_filename_start", &settings::audio_filename_start},
    {"audio_filename_loop", &settings::audio_filename_loop},
    {"audio_filename_end", &settings::audio_filename_end},
    {"audio_filename_start_b", &settings::audio_filename_start_b},
    {"audio_filename_loop_b", &settings::audio_filename_loop_b},
    {"audio_filename_end_b", &settings::audio_filename_end_b},
    {"audio_gain", &settings::audio_gain},
    {"mesh_data_name", &settings::mesh_data_name},
    {"mesh_0_name", &settings::mesh_0_name},
    {"mesh_1_name", &settings::mesh_1_name},
    {"mesh_2_name", &settings::mesh_2_name},
    {"mesh_editor_only_name", &settings::mesh_editor_only_name},
    {"block_type", &settings::block_type},
    {"child_name", &settings::child_name},
    {"extender_name", &settings::extender_name},
    {"constraint_type", &settings::constraint_type},
    {"constraint_axis", &settings::constraint_axis},
    {"constraint_range_of_motion", &settings::constraint_range_of_motion},
    {"constraint_pos_parent", &record::constraint_pos_parent},
    {"constraint_pos_child", &record::constraint_pos_child},
    {"voxel_location_child", &record::voxel_location_child},
    {"max_motor_force", &settings::max_motor_force},
    {"max_motor_speed", &settings::max_motor_speed},
    {"cable_radius", &settings::cable_radius},
    {"cable_length", &settings::cable_length},
    {"seat_pose", &settings::seat_pose},
    {"seat_health_per_sec", &settings::seat_health_per_sec},
    {"seat_offset", &record::seat_offset},
    {"seat_front", &record::seat_front},
    {"seat_up", &record::seat_up},
    {"seat_camera", &settings::seat_camera},
    {"seat_render", &settings::seat_render},
    {"buoy_radius", &settings::buoy_radius},
    {"buoy_factor", &settings::buoy_factor},
    {"buoy_force", &settings::buoy_force},
    {"force_emitter_max_force", &settings::force_emitter_max_force},
    {"force_emitter_max_vector", &settings::force_emitter_max_vector},
    {"force_dir", &record::force_dir},
    {"force_emitter_default_pitch", &settings::force_emitter_default_pitch},
    {"force_emitter_blade_height", &record::force_emitter_blade_height},
    {"force_emitter_rotation_speed", &settings::force_emitter_rotation_speed},
    {"force_emitter_blade_physics_length", &settings::force_emitter_blade_physics_length},
    {"force_emitter_blade_efficiency", &settings::force_emitter_blade_efficiency},
    {"force_emitter_efficiency", &settings::force_emitter_efficiency},
    {"engine_max_force", &settings::engine_max_force},
    {"engine_frictionless_force", &settings::engine_frictionless_force},
    {"trans_conn_type", &settings::trans_conn_type},
    {"wheel_radius", &settings::wheel_radius},
    {"wheel_wishbone_length", &settings::wheel_wishbone_length},
    {"wheel_suspension_height", &settings::wheel_suspension_height},
    {"wheel_wishbone_margin", &settings::wheel_wishbone_margin},
    {"wheel_suspension_offset", &settings::wheel_suspension_offset},
    {"wheel_wishbone_offset", &settings::wheel_wishbone_offset},
    {"wheel_type", &settings::wheel_type},
    {"button_type", &settings::button_type},
    {"light_position", &record::light_position},
    {"light_color", &settings::light_color},
    {"light_intensity", &settings::light_intensity},
    {"light_range", &settings::light_range},
    {"light_ies_map", &settings::light_ies_map},
    {"light_fov", &settings::light_fov},
    {"light_type", &settings::light_type},
    {"light_forward", &record::light_forward},
    {"door_size", &settings::door_size},
    {"door_lower_limit", &record::door_lower_limit},
    {"door_upper_limit", &record::door_upper_limit},
    {"door_flipped", &record::door_flipped},
    {"custom_door_type", &settings::custom_door_type},
    {"door_normal", &settings::door_normal},
    {"door_side", &settings::door_side},
    {"door_up", &settings::door_up},
    {"door_side_dist", &settings::door_side_dist},
    {"door_up_dist", &settings::door_up_dist},
    {"door_base_pos", &settings::door_base_pos},
    {"dynamic_body_position", &record::dynamic_body_position},
    {"dynamic_rotation_axes", &settings::dynamic_rotation_axes},
    {"dynamic_side_axis", &record::dynamic_side_axis},
    {"dynamic_min_rotation", &settings::dynamic_min_rotation},
    {"dynamic_max_rotation", &settings::dynamic_max_rotation},
    {"logic_gate_type", &settings::logic_gate_type},
    {"logic_gate_subtype", &settings::logic_gate_subtype},
    {"indicator_type", &settings::indicator_type},
    {"connector_type", &settings::connector_type},
    {"magnet_offset", &record::magnet_offset},
    {"magnet_force", &settings::magnet_force},
    {"connector_axis", &record::connector_axis},
    {"connector_up", &record::connector_up},
    {"gyro_type", &settings::gyro_type},
    {"reward_tier", &record::reward_tier},
    {"revision", &settings::revision},
    {"rudder_surface_area", &settings::rudder_surface_area},
    {"pump_pressure", &settings::pump_pressure},
    {"water_component_type", &settings::water_component_type},
    {"torque_component_type", &settings::torque_component_type},
    {"jet_engine_component_type", &settings::jet_engine_component_type},
    {"particle_direction", &settings::particle_direction},
    {"particle_offset", &settings::particle_offset},
    {"particle_bounds", &settings::particle_bounds},
    {"particle_speed", &settings::particle_speed},
    {"inventory_class", &settings::inventory_class},
    {"inventory_default_item", &settings::inventory_default_item},
    {"electric_type", &settings::electric_type},
    {"electric_charge_capacity", &settings::electric_charge_capacity},
    {"electric_magnitude", &settings::electric_magnitude},
    {"composite_type", &settings::composite_type},
    {"camera_fov_min", &settings::camera_fov_min},
    {"camera_fov_max", &settings::camera_fov_max},
    {"monitor_border", &settings::monitor_border},
    {"monitor_inset", &settings::monitor_inset},
    {"weapon_type", &settings::weapon_type},
    {"weapon_class", &settings::weapon_class},
    {"weapon_belt_type", &settings::weapon_belt_type},
    {"weapon_ammo_capacity", &settings::weapon_ammo_capacity},
    {"weapon_ammo_feed", &settings::weapon_ammo_feed},
    {"weapon_barrel_length_voxels", &settings::weapon_barrel_length_voxels},
    {"weapon_breech_position", &settings::weapon_breech_position},
    {"weapon_breech_normal", &settings::weapon_breech_normal},
    {"weapon_cart_position", &settings::weapon_cart_position},
    {"weapon_cart_velocity", &settings::weapon_cart_velocity},
    {"rx_range", &settings::rx_range},
    {"rx_length", &settings::rx_length},
    {"rocket_type", &settings::rocket_type},
    {"radar_range", &settings::radar_range},
    {"radar_speed", &settings::radar_speed},
    {"rope_hook_offset", &settings::rope_hook_offset},
    {"engine_module_type", &settings::engine_module_type},
    {"steam_component_type", &settings::steam_component_type},
    {"nuclear_component_type", &settings::nuclear_component_type},
    {"radar_type", &settings::radar_type},
    {"tool_type", &settings::tool_type},
    {"oil_component_type", &settings::oil_component_type},
    {"piston_len", &settings::piston_len},
    {"piston_cam", &settings::piston_cam}};

// ---- Surfaces and voxels ----
//
// These make up most of a file. They follow the archive's rules but are read in one pass per element, because looking
// each key up through the archive takes as long as parsing the file.

inline bool has_name(const rapidxml::xml_base<char>& item, std::string_view name)
{
    return std::string_view(item.name(), item.name_size()) == name;
}

inline const mm_xml_node* find_child(const mm_xml_node& element, std::string_view name)
{
    const mm_xml_node* child = element.first_node();
    while (child && !has_name(*child, name))
        child = child->next_sibling();
    return child;
}

inline int32_t parse_number(const rapidxml::xml_base<char>& item)
{
    const bool is_negative = item.value()[0] == '-';
    const uint32_t digit = static_cast<uint32_t>(item.value()[is_negative] - '0');
    if (digit <= 9 && item.value_size() == 1u + is_negative)
        return static_cast<int32_t>(is_negative ? -digit : digit);
    return static_cast<int32_t>(std::strtoll(item.value(), nullptr, 10));
}

// Calls read(item) for every child and attribute. Among items with the same name, the one that takes effect is last.
template <class function> void for_each_value(const mm_xml_node& element, function read)
{
    if (element.first_node())
        for (const mm_xml_node* child = element.last_node(); child; child = child->previous_sibling())
            read(*child);
    if (element.first_attribute())
        for (const auto* attribute = element.last_attribute(); attribute; attribute = attribute->previous_attribute())
            read(*attribute);
}

mm_vec3i read_position(const mm_xml_node& element)
{
    mm_vec3i position;
    if (const mm_xml_node* const child = find_child(element, "position"))
        for_each_value(*child,
                       [&](const auto& item)
                       {
                           const uint32_t axis = static_cast<uint32_t>(item.name()[0] - 'x');
                           if (axis < 3 && item.name_size() == 1)
                               position[axis] = parse_number(item);
                       });
    return position;
}

// Values above 255 become 255, which is just as invalid.
uint8_t parse_byte(const rapidxml::xml_base<char>& item)
{
    return static_cast<uint8_t>(std::min<uint32_t>(static_cast<uint32_t>(parse_number(item)), UINT8_MAX));
}

// Returns false if the element is not a surface.
bool read_surface(const mm_xml_node& element, c_vehicle_component_surface& surface)
{
    if (!has_name(element, "surface"))
        return false;
    surface.position = read_position(element);
    for_each_value(element,
                   [&](const auto& item)
                   {
                       if (has_name(item, "shape"))
                           surface.shape = parse_byte(item);
                       else if (has_name(item, "orientation"))
                           surface.orientation = parse_byte(item);
                       else if (has_name(item, "rotation"))
                           surface.rotation = parse_byte(item);
                       else if (has_name(item, "trans_type"))
                           surface.trans_type = parse_byte(item);
                   });
    return true;
}

bool read_voxel(mm_xml_document& document, mm_xml_node& element, c_vehicle_component_voxel& voxel)
{
    if (!has_name(element, "voxel"))
        return false;
    voxel.position = read_position(element);
    for_each_value(element,
                   [&](const auto& item)
                   {
                       if (has_name(item, "flags"))
                           voxel.flags = static_cast<uint32_t>(parse_number(item));
                       else if (has_name(item, "physics_shape"))
                           voxel.physics_shape = static_cast<uint32_t>(parse_number(item));
                       else if (has_name(item, "buoy_pipes"))
                           voxel.buoy_pipes = static_cast<uint32_t>(parse_number(item));
                   });
    document.serialize_mat3i(&element, "physics_shape_rotation", voxel.physics_shape_rotation, {});
    return true;
}

size_t count_children(const mm_xml_node* element)
{
    size_t count = 0;
    for (const mm_xml_node* child = element ? element->first_node() : nullptr; child; child = child->next_sibling())
        ++count;
    return count;
}

// ---- The whole file ----

class definition_reader
{
public:
    definition_reader(mm_archive& source, record& target, c_definition_store& shared)
        : archive(source), definition(target), store(shared), shared_settings(shared.add<settings>(1).front())
    {
        definition.settings = &shared_settings;
    }

    // Iterates over the keys in the file, which has only a few of them. Absent keys keep their defaults.
    void read_settings()
    {
        const mm_xml_node* const node = archive.node();
        for (const auto* attribute = node->first_attribute(); attribute; attribute = attribute->next_attribute())
            read_setting({attribute->name(), attribute->name_size()});
        for (const mm_xml_node* child = node->first_node(); child; child = child->next_sibling())
            read_setting({child->name(), child->name_size()});
    }

    void read_tooltip_properties()
    {
        if (!archive.begin_object("tooltip_properties"))
            return;
        read("description", shared_settings.description);
        read("short_description", shared_settings.short_description);
        archive.end_object();
    }

    void read_lists()
    {
        definition.surfaces = read_elements<c_vehicle_component_surface>("surfaces", read_surface);
        definition.buoyancy_surfaces = read_elements<c_vehicle_component_surface>("buoyancy_surfaces", read_surface);
        if (std::ranges::equal(definition.surfaces, definition.buoyancy_surfaces)) // true for most closed shapes
            definition.buoyancy_surfaces = definition.surfaces;
        definition.voxels = read_elements<c_vehicle_component_voxel>(
            "voxels", std::bind_front(read_voxel, std::ref(*archive.get_xml_document())));
        read_document_list("logic_nodes", "logic_node", definition.logic_nodes);
        read_document_list("couplings", "coupling", definition.couplings);
        read_document_list("jet_engine_connections_prev", "j", definition.jet_engine_connections_prev);
        read_document_list("jet_engine_connections_next", "j", definition.jet_engine_connections_next);
        read_document_list("sfx_datas", "sfx_data", definition.sfx_definitions);
    }

private:
    void read_setting(std::string_view key)
    {
        const auto found = fields_by_key.find(key);
        if (found != fields_by_key.end())
            std::visit([&](auto member) { read(found->first.data(), get(member)); }, found->second);
    }

    template <class value> value& get(value record::*member) { return definition.*member; }
    template <class value> value& get(value settings::*member) { return shared_settings.*member; }

    template <class value> void read(const char* key, value& target)
    {
        const value initial = target;
        archive.serialize(key, target, initial);
    }

    void read(const char* key, std::string_view& target)
    {
        archive.serialize(key, last_text);
        target = store.keep_text(last_text);
    }

    template <class item, class function> std::span<const item> read_elements(const char* list_name, function read_item)
    {
        const mm_xml_node* const list = mm_xml_document::first_child(archive.node(), list_name);
        const std::span<item> items = store.add<item>(count_children(list));
        size_t count = 0;
        for (mm_xml_node* element = list ? list->first_node() : nullptr; element; element = element->next_sibling())
            count += read_item(*element, items[count]);
        return items.first(count);
    }

    template <class item>
    void read_document_list(const char* list_name, const char* item_name, std::span<const item>& list)
    {
        const std::span<item> items =
            store.add<item>(count_children(mm_xml_document::first_child(archive.node(), list_name)));
        if (!items.empty())
            list = items.first(
                archive.serialize_items(list_name, item_name, 0, [&](uint32_t i) { items[i].serialize(archive); }));
    }

    mm_archive& archive;
    record& definition;
    c_definition_store& store;
    settings& shared_settings;
    mm_string last_text; // reused buffer
};
} // namespace

void read_component_definition_xml(mm_archive& archive, c_vehicle_component_definition& definition,
                                   c_definition_store& store)
{
    definition_reader reader(archive, definition, store);
    reader.read_settings();
    reader.read_tooltip_properties();
    reader.read_lists();
}
