// Serialization of components for vehicle files, state files and undo records.
//
// Version 3 stores a color as six hexadecimal digits without leading zeros, so black is the empty string. Versions 1
// and 2 use eight digits with alpha last. Version 0 uses one XML element per value.
#include "foundation/io/archive.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"

#include <charconv>

namespace
{
constexpr uint32_t max_surface_colors = mm_byte_stream::max_list_count;
constexpr mm_color8 white = {255, 255, 255, 255};

// Parses the number at the start of a string. Returns 0 if there is none.
template <class number> number parse_number(std::string_view text, int base)
{
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    if (text.starts_with('+'))
        text.remove_prefix(1);
    number result = 0;
    std::from_chars(text.data(), text.data() + text.size(), result, base);
    return result;
}

// Removes the first item of a comma-separated list. Returns false if it was the last one.
bool skip_list_item(std::string_view& list)
{
    const size_t comma = list.find(',');
    const bool has_next = comma != std::string_view::npos;
    list.remove_prefix(has_next ? comma + 1 : list.size());
    return has_next;
}

mm_string write_color(const mm_color8& color)
{
    const uint32_t value = uint32_t{color.r} << 16 | uint32_t{color.g} << 8 | color.b;
    mm_string text;
    for (int shift = 20; shift >= 0; shift -= 4)
        if (value >> shift) // omits leading zeros
            text.append_char("0123456789ABCDEF"[value >> shift & 15]);
    return text;
}

mm_color8 parse_color(std::string_view text, uint32_t data_version)
{
    constexpr size_t digit_count = 8;
    char digits[digit_count + 2] = {};
    if (data_version == 3) // add the alpha
    {
        const size_t length = text.copy(digits, digit_count);
        digits[length] = digits[length + 1] = 'F';
        text = std::string_view(digits, std::min(length + 2, digit_count));
    }
    const uint32_t value = parse_number<uint32_t>(text, 16);
    return {static_cast<uint8_t>(value >> 24), static_cast<uint8_t>(value >> 16), static_cast<uint8_t>(value >> 8),
            static_cast<uint8_t>(value)};
}

mm_string write_rotation(const mm_mat3i& rotation)
{
    char text[9 * 12] = {}; // a number has up to 11 characters
    char* end = text;
    for (uint32_t i = 0; i < 9; ++i)
    {
        if (i)
            *end++ = ',';
        end = std::to_chars(end, std::end(text), rotation[i]).ptr;
    }
    return std::string_view(text, end);
}

// Missing numbers are 0.
mm_mat3i parse_rotation(std::string_view text)
{
    mm_mat3i rotation;
    for (uint32_t i = 0; i < 9; ++i)
    {
        rotation[i] = parse_number<int32_t>(text, 10);
        skip_list_item(text);
    }
    return rotation;
}

// Writes "3" for three surfaces in the base color, otherwise a list such as "3,x,FF0000,x", where x is white.
mm_string write_surface_colors(const std::vector<mm_color8>& colors, const mm_color8& color_base)
{
    mm_string text = mm_string::from_int(static_cast<int32_t>(colors.size()), "%u");
    if (std::all_of(colors.begin(), colors.end(), [&](const mm_color8& color) { return color == color_base; }))
        return text;
    for (const mm_color8& color : colors)
        text += "," + (color == white ? mm_string("x") : write_color(color));
    return text;
}

std::vector<mm_color8> parse_surface_colors(std::string_view text, const mm_color8& color_base, uint32_t data_version)
{
    const uint32_t count = parse_number<uint32_t>(text, 10);
    std::vector<mm_color8> colors(count <= max_surface_colors ? count : 0, color_base);
    for (uint32_t i = 0; i < colors.size() && skip_list_item(text); ++i)
    {
        const std::string_view item = text.substr(0, text.find(','));
        const bool is_white = data_version == 3 && item == "x";
        colors[i] = is_white ? white : parse_color(item, data_version);
    }
    return colors;
}

void serialize_design(c_scene_vehicle_component_base& component, mm_archive& archive)
{
    mm_string turn, base, base_2, base_3, additive, surfaces;
    if (archive.is_writing())
    {
        turn = write_rotation(component.rotation);
        base = write_color(component.color_base);
        base_2 = write_color(component.color_base_2);
        base_3 = write_color(component.color_base_3);
        additive = write_color(component.color_additive);
        surfaces = write_surface_colors(component.surface_colors, component.color_base);
    }

    const uint32_t version = archive.is_writing() ? component.written_data_version : component.data_version;
    const char* const default_color = version == 3 ? "FFFFFF" : "FFFFFFFF";
    archive.serialize("vp", component.voxel_position);
    archive.serialize("r", turn, "0,0,1,-1,0,0,0,-1,0");
    archive.serialize("bc", base, default_color);
    archive.serialize("bc2", base_2, base.c_str());
    archive.serialize("bc3", base_3, base.c_str());
    archive.serialize("ac", additive, default_color);
    archive.serialize_string(archive.node(), "sc", surfaces, "", false);
    if (archive.is_writing())
        return;
    component.rotation = parse_rotation(turn);
    component.color_base = parse_color(base, version);
    component.color_base_2 = parse_color(base_2, version);
    component.color_base_3 = parse_color(base_3, version);
    component.color_additive = parse_color(additive, version);
    component.surface_colors = parse_surface_colors(surfaces, component.color_base, version);
}

void read_design_of_version_0(c_scene_vehicle_component_base& component, mm_archive& archive)
{
    if (archive.is_binary())
        archive.get_stream()->serialize_value(component.rotation);
    else
        archive.get_xml_document()->serialize_mat3i(archive.node(), "rotation", component.rotation, {});
    archive.serialize("voxel_position", component.voxel_position);
    archive.serialize("color_base", component.color_base, white);
    archive.serialize("color_base_2", component.color_base_2, component.color_base);
    archive.serialize("color_base_3", component.color_base_3, component.color_base);
    archive.serialize("color_additive", component.color_additive, white);
    component.surface_colors.clear();
    archive.serialize_items("surface_colors", "color", 0,
                            [&](uint32_t)
                            { archive.serialize("value", component.surface_colors.emplace_back(white), white); });
    if (!archive.is_binary() && archive.begin_object("surface_colors"))
    {
        uint32_t size = 0;
        archive.serialize("size", size);
        archive.end_object();
        component.surface_colors.resize(size <= max_surface_colors ? size : 0, component.color_base);
    }
}
} // namespace

void c_scene_vehicle_component_base::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    if (context.has_flag(context.design))
    {
        if (archive.is_writing() || data_version != 0)
            serialize_design(*this, archive);
        else
            read_design_of_version_0(*this, archive);
    }
    if (context.has_flag(context.running))
        archive.serialize("damage", damage);
}

void c_scene_vehicle_component_dynamic_base::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_base::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("custom_name", custom_name);
}

void c_scene_vehicle_component_extended_base::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_dynamic_base::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    if (!archive.is_writing())
    {
        register_slots();
        register_coupling_slots();
    }
    if (mm_byte_stream* stream = archive.get_stream()) // this list has a 32-bit count, unlike other binary lists
    {
        uint32_t count = logic_slots.size();
        stream->serialize_value(count);
        for (uint32_t i = 0; i < std::min(count, logic_slots.size()); ++i)
            logic_slots[i]->serialize(archive);
        return;
    }
    archive.serialize_items("logic_slots", "slot", logic_slots.size(),
                            [&](uint32_t i)
                            {
                                if (i < logic_slots.size())
                                    logic_slots[i]->serialize(archive);
                            });
}
