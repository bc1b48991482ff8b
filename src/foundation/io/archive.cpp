#include "foundation/io/archive.h"

#include "foundation/log.h"
#include "foundation/math/geometry.h"

mm_archive::mm_archive(e_archive_format format, bool writing) : format(format), writing(writing)
{
    if (format == e_archive_format::xml)
    {
        xml = std::make_unique<mm_xml_document>(writing);
        current = xml->root();
    }
    else if (format == e_archive_format::binary)
    {
        if (writing)
            binary_data.resize(4096); // grows as it's written
        stream = std::make_unique<mm_byte_stream>(binary_data, writing);
        stream->grows = true;
    }
}

mm_archive::~mm_archive() = default;

bool mm_archive::load_text(const mm_string& text)
{
    return xml && xml->parse_text(text);
}

bool mm_archive::load_buffer(const mm_buffer& bytes)
{
    if (xml)
        return xml->parse_text(std::string_view(reinterpret_cast<const char*>(bytes.data), bytes.size));
    binary_data = bytes;
    if (stream)
    {
        *stream = mm_byte_stream(binary_data, writing);
        stream->grows = true;
    }
    return true;
}

void mm_archive::get_output_text(mm_string& out, bool indent) const
{
    if (xml)
        xml->print(out, indent);
    else if (stream)
        out.assign(std::string_view(reinterpret_cast<const char*>(binary_data.data), stream->bytes_used()));
}

void mm_archive::get_output_buffer(mm_buffer& out) const
{
    if (xml)
    {
        mm_string text;
        xml->print(text, true);
        out.assign(text.data(), text.length());
    }
    else if (stream)
        out.assign(binary_data.data, stream->bytes_used());
}

mm_xml_node* mm_archive::child_node(mm_xml_node* parent, const char* name)
{
    return xml ? xml->child_node(parent, name) : parent;
}

bool mm_archive::begin_object(const char* name)
{
    if (!xml)
        return stream != nullptr;
    mm_xml_node* const child = xml->child_node(current, name);
    if (child)
        current = child;
    return child;
}

void mm_archive::end_object(bool drop_empty)
{
    if (!xml)
        return;
    mm_assert(current != xml->root()); // each end_object needs a successful begin_object
    mm_xml_node* const child = current;
    current = mm_xml_document::get_parent(child);
    if (writing && drop_empty)
        mm_xml_document::remove_if_empty(child);
}

uint32_t mm_archive::serialize_list_count(uint32_t count)
{
    uint16_t written = static_cast<uint16_t>(std::min(count, mm_byte_stream::max_list_count));
    if (writing && written < count)
        log_line("A list of %u items was cut to %u", count, written);
    if (!writing)
        written = 0;
    stream->serialize_value(written);
    return written > mm_byte_stream::max_list_count ? 0 : written;
}

// ---- Values ----

template <class component_type, class value_type>
static void replace_non_finite(value_type& value, const value_type& default_value)
{
    component_type* const components = reinterpret_cast<component_type*>(&value);
    const component_type* const defaults = reinterpret_cast<const component_type*>(&default_value);
    for (size_t i = 0; i < sizeof(value_type) / sizeof(component_type); ++i)
        if (!std::isfinite(components[i]))
            components[i] = defaults[i];
}

// component_type is the scalar type of a floating-point value, and void for other values.
template <class component_type, class value_type, class xml_function>
void mm_archive::serialize_plain(value_type& value, const value_type& default_value, xml_function serialize_xml)
{
    if (stream)
    {
        if constexpr (std::is_void_v<component_type>)
            stream->serialize_value(value);
        else
        {
            value_type finite = value;
            if (writing)
                replace_non_finite<component_type>(finite, default_value);
            stream->serialize_value(finite);
            if (writing)
                return;
            replace_non_finite<component_type>(finite, default_value);
            value = finite;
        }
    }
    else if (xml && !(writing && value == default_value))
        serialize_xml();
}

void mm_archive::serialize_string(mm_xml_node* node, const char* name, mm_string& value, const char* default_value,
                                  bool skip)
{
    if (stream)
        stream->serialize_string(value);
    else if (xml)
        xml->serialize_string(node, name, value, default_value, skip);
}

void mm_archive::serialize_bool(mm_xml_node* node, const char* name, bool& value, bool default_value, bool skip)
{
    if (stream)
        stream->serialize_bool(value);
    else if (xml)
        xml->serialize_bool(node, name, value, default_value, skip);
}

void mm_archive::serialize_enum_number(mm_xml_node* node, const char* name, int32_t& number, int32_t default_value)
{
    if (stream)
        stream->serialize_value_or_zero(number);
    else if (xml)
        xml->serialize_i32(node, name, number, default_value);
}

void mm_archive::serialize_aabb3d(mm_xml_node* node, const char* name, mm_aabb& value, const mm_aabb& default_value)
{
    if (stream)
    {
        mm_aabb finite = value;
        if (writing)
            replace_non_finite<double>(finite, default_value);
        stream->serialize_aabb3f(finite);
        if (writing)
            return;
        replace_non_finite<double>(finite, default_value);
        value = finite;
    }
    else if (xml && !(writing && value == default_value))
        xml->serialize_aabb3d(node, name, value, default_value);
}

void mm_archive::serialize_u8(mm_xml_node* node, const char* name, uint8_t& value, uint8_t default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_u8(node, name, value, default_value); });
}

void mm_archive::serialize_u16(mm_xml_node* node, const char* name, uint16_t& value, uint16_t default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_u16(node, name, value, default_value); });
}

void mm_archive::serialize_u32(mm_xml_node* node, const char* name, uint32_t& value, uint32_t default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_u32(node, name, value, default_value); });
}

void mm_archive::serialize_u64(mm_xml_node* node, const char* name, uint64_t& value, uint64_t default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_u64(node, name, value, default_value); });
}

void mm_archive::serialize_i32(mm_xml_node* node, const char* name, int32_t& value, int32_t default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_i32(node, name, value, default_value); });
}

void mm_archive::serialize_i64(mm_xml_node* node, const char* name, int64_t& value, int64_t default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_i64(node, name, value, default_value); });
}

void mm_archive::serialize_f32(mm_xml_node* node, const char* name, float& value, float default_value)
{
    serialize_plain<float>(value, default_value, [&] { xml->serialize_f32(node, name, value, default_value); });
}

void mm_archive::serialize_f64(mm_xml_node* node, const char* name, double& value, double default_value)
{
    serialize_plain<double>(value, default_value, [&] { xml->serialize_f64(node, name, value, default_value); });
}

void mm_archive::serialize_vec2f(mm_xml_node* node, const char* name, mm_vec2& value, const mm_vec2& default_value)
{
    serialize_plain<float>(value, default_value, [&] { xml->serialize_vec2f(node, name, value, default_value); });
}

void mm_archive::serialize_vec2i(mm_xml_node* node, const char* name, mm_vec2i& value, const mm_vec2i& default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_vec2i(node, name, value, default_value); });
}

void mm_archive::serialize_vec3f(mm_xml_node* node, const char* name, mm_vec3& value, const mm_vec3& default_value)
{
    serialize_plain<float>(value, default_value, [&] { xml->serialize_vec3f(node, name, value, default_value); });
}

void mm_archive::serialize_vec3i(mm_xml_node* node, const char* name, mm_vec3i& value, const mm_vec3i& default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_vec3i(node, name, value, default_value); });
}

void mm_archive::serialize_vec3d(mm_xml_node* node, const char* name, mm_vec3d& value, const mm_vec3d& default_value)
{
    serialize_plain<double>(value, default_value, [&] { xml->serialize_vec3d(node, name, value, default_value); });
}

void mm_archive::serialize_vec4f(mm_xml_node* node, const char* name, mm_vec4& value, const mm_vec4& default_value)
{
    serialize_plain<float>(value, default_value, [&] { xml->serialize_vec4f(node, name, value, default_value); });
}

void mm_archive::serialize_color(mm_xml_node* node, const char* name, mm_color8& value, const mm_color8& default_value)
{
    serialize_plain<void>(value, default_value, [&] { xml->serialize_color(node, name, value, default_value); });
}

void mm_archive::serialize_mat4f(mm_xml_node* node, const char* name, mm_mat4& value, const mm_mat4& default_value)
{
    serialize_plain<float>(value, default_value, [&] { xml->serialize_mat4f(node, name, value, default_value); });
}

void mm_archive::serialize_mat4d(mm_xml_node* node, const char* name, mm_mat4d& value, const mm_mat4d& default_value)
{
    serialize_plain<double>(value, default_value, [&] { xml->serialize_mat4d(node, name, value, default_value); });
}
