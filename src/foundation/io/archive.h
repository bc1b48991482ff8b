// The front end through which every record is saved, loaded and sent: XML or binary, writing or reading.
//
// A record is a struct with its fields and one serialize function, which handles all four cases:
//
//     struct c_marker
//     {
//         uint32_t id = 0;
//         mm_string label;
//         mm_vec3d position;
//         e_marker_type type = e_marker_type::none; // any enumeration: its number
//         c_item_data item;                         // any record
//         std::vector<c_route_point> route;         // or mm_ring_queue
//
//         void serialize(mm_archive& archive)
//         {
//             archive.serialize("id", id, 7);            // the default is the zero of the type when none is given
//             archive.serialize("label", label);
//             archive.serialize("pos", position);
//             archive.serialize("type", type);
//             archive.serialize("item", item);
//             archive.serialize_list("route", "point", route); // <route><point .../><point .../></route>
//         }
//     };
//
//     mm_archive archive(e_archive_format::xml, true);     mm_archive archive(e_archive_format::xml, false);
//     archive.serialize("marker", marker);                 if (archive.load_text(text))
//     archive.get_output_text(text, false);                    archive.serialize("marker", marker);
//
// In XML a value equal to its default is left out, and a missing one reads as its default; in binary every value is
// there, in the order of the calls. A nested record whose element is missing keeps what it held.
#pragma once

#include "foundation/io/byte_stream.h"
#include "foundation/io/xml_document.h"

#include <vector>

enum class e_archive_format : uint32_t
{
    xml = 0,
    binary = 1
};

// A type that is serialized through its own serialize function rather than as a value.
template <class value_type>
concept mm_archive_record = std::is_class_v<value_type> && !mm_is_plain_value<value_type> &&
                            !mm_is_any_of<value_type, mm_string, mm_buffer, mm_aabb>;

class mm_archive
{
public:
    mm_archive(e_archive_format format, bool writing);
    ~mm_archive();
    mm_archive(const mm_archive&) = delete;
    mm_archive& operator=(const mm_archive&) = delete;

    // Sets the input for reading. On failure every value reads as its default.
    [[nodiscard]] bool load_text(const mm_string& text); // XML only
    bool load_buffer(const mm_buffer& bytes);            // false only for XML that doesn't parse

    // Gets the output after writing. XML text is appended to `out`; all other output replaces it.
    void get_output_text(mm_string& out, bool indent) const;
    void get_output_buffer(mm_buffer& out) const;

    bool is_writing() const { return writing; }
    bool is_binary() const { return format == e_archive_format::binary; }
    mm_xml_document* get_xml_document() const { return xml.get(); } // null for a binary archive
    mm_byte_stream* get_stream() const { return stream.get(); }     // null for an XML archive

    // ---- Fields of a record, in the current element ----

    // A number, text, vector, matrix, color, box or enumeration.
    template <class value_type>
    requires(!mm_archive_record<value_type>) void serialize(const char* name, value_type& value,
                                                            const std::type_identity_t<value_type>& default_value = {})
    {
        serialize_value(current, name, value, default_value);
    }
    void serialize(const char* name, mm_string& value, const char* default_value = "")
    {
        serialize_string(current, name, value, default_value);
    }

    // Serializes a nested record as a child element, which is omitted if empty. Extra arguments are passed to its
    // serialize.
    template <mm_archive_record record_type, class... context_types>
    void serialize(const char* name, record_type& record, context_types&&... context)
    {
        serialize_object(current, name, record, context...);
    }

    // Serializes a list (mm_ring_queue, std::vector) of records or values; a value is stored in its item's "value"
    // attribute. Reading XML appends to the list; reading binary replaces it.
    template <class list_type, class... context_types>
    void serialize_list(const char* container_name, const char* item_name, list_type& list, context_types&&... context)
    {
        serialize_list(current, container_name, item_name, list, context...);
    }

    // Serializes a list whose items the caller creates. Calls item(i) inside the element of item i: `count` times when
    // writing, and once per stored item when reading. Returns the number of items.
    template <class item_function>
    uint32_t serialize_items(const char* container_name, const char* item_name, uint32_t count, item_function&& item);

    // Fields serialized between these two calls are stored in a child element. begin_object returns false if the
    // element is missing when reading; don't call end_object then.
    [[nodiscard]] bool begin_object(const char* name);
    void end_object(bool drop_empty = true);

    mm_xml_node* node() const { return current; } // the current element; meaningless in a binary archive

    // ---- Typed operations on a given element ----

    void serialize_string(mm_xml_node* node, const char* name, mm_string& value, const char* default_value = "",
                          bool skip = true);
    void serialize_bool(mm_xml_node* node, const char* name, bool& value, bool default_value = false, bool skip = true);
    void serialize_u8(mm_xml_node* node, const char* name, uint8_t& value, uint8_t default_value = 0);
    void serialize_u16(mm_xml_node* node, const char* name, uint16_t& value, uint16_t default_value = 0);
    void serialize_u32(mm_xml_node* node, const char* name, uint32_t& value, uint32_t default_value = 0);
    void serialize_u64(mm_xml_node* node, const char* name, uint64_t& value, uint64_t default_value = 0);
    void serialize_i32(mm_xml_node* node, const char* name, int32_t& value, int32_t default_value = 0);
    void serialize_i64(mm_xml_node* node, const char* name, int64_t& value, int64_t default_value = 0);
    // All floating-point operations replace non-finite numbers with the default, when writing and when reading.
    void serialize_f32(mm_xml_node* node, const char* name, float& value, float default_value = 0);
    void serialize_f64(mm_xml_node* node, const char* name, double& value, double default_value = 0);
    void serialize_vec2f(mm_xml_node* node, const char* name, mm_vec2& value, const mm_vec2& default_value = {});
    void serialize_vec2i(mm_xml_node* node, const char* name, mm_vec2i& value, const mm_vec2i& default_value = {});
    void serialize_vec3f(mm_xml_node* node, const char* name, mm_vec3& value, const mm_vec3& default_value = {});
    void serialize_vec3i(mm_xml_node* node, const char* name, mm_vec3i& value, const mm_vec3i& default_value = {});
    void serialize_vec3d(mm_xml_node* node, const char* name, mm_vec3d& value, const mm_vec3d& default_value = {});
    void serialize_vec4f(mm_xml_node* node, const char* name, mm_vec4& value, const mm_vec4& default_value = {});
    void serialize_color(mm_xml_node* node, const char* name, mm_color8& value, const mm_color8& default_value = {});
    void serialize_mat4f(mm_xml_node* node, const char* name, mm_mat4& value, const mm_mat4& default_value = {});
    void serialize_mat4d(mm_xml_node* node, const char* name, mm_mat4d& value, const mm_mat4d& default_value = {});
    void serialize_aabb3d(mm_xml_node* node, const char* name, mm_aabb& value, const mm_aabb& default_value);

    // In binary an enumeration takes four bytes, whatever its underlying type, and reads as 0 if they are missing.
    template <class enum_type>
    void serialize_enum(mm_xml_node* node, const char* name, enum_type& value, enum_type default_value = {});

    template <mm_archive_record record_type, class... context_types>
    void serialize_object(mm_xml_node* node, const char* name, record_type& record, context_types&&... context);
    // Serializes a record's fields directly in an element that the caller has found.
    template <mm_archive_record record_type, class... context_types>
    void serialize_in(mm_xml_node* element, record_type& record, context_types&&... context)
    {
        mm_xml_node* const outer = std::exchange(current, element);
        record.serialize(*this, context...);
        current = outer;
    }
    template <class list_type, class... context_types>
    void serialize_list(mm_xml_node* node, const char* container_name, const char* item_name, list_type& list,
                        context_types&&... context);

    // Creates a child element when writing. When reading, returns the first child of that name, or null, from which
    // every value reads as its default. A binary archive returns the parent.
    mm_xml_node* child_node(mm_xml_node* parent, const char* name);

private:
    template <class value_type>
    void serialize_value(mm_xml_node* node, const char* name, value_type& value, const value_type& default_value);
    void serialize_enum_number(mm_xml_node* node, const char* name, int32_t& number, int32_t default_value);
    template <class component_type, class value_type, class xml_function>
    void serialize_plain(value_type& value, const value_type& default_value, xml_function serialize_xml);
    uint32_t serialize_list_count(uint32_t count);

    mm_buffer binary_data;
    std::unique_ptr<mm_byte_stream> stream;
    std::unique_ptr<mm_xml_document> xml;
    mm_xml_node* current = nullptr;
    e_archive_format format;
    bool writing;
};

template <class value_type>
void mm_archive::serialize_value(mm_xml_node* node, const char* name, value_type& value,
                                 const value_type& default_value)
{
    if constexpr (std::is_enum_v<value_type>)
        serialize_enum(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, bool>)
        serialize_bool(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_string>)
        serialize_string(node, name, value, default_value.c_str());
    else if constexpr (std::is_same_v<value_type, uint8_t>)
        serialize_u8(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, uint16_t>)
        serialize_u16(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, uint32_t>)
        serialize_u32(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, uint64_t>)
        serialize_u64(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, int32_t>)
        serialize_i32(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, int64_t>)
        serialize_i64(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, float>)
        serialize_f32(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, double>)
        serialize_f64(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_vec2>)
        serialize_vec2f(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_vec2i>)
        serialize_vec2i(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_vec3>)
        serialize_vec3f(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_vec3i>)
        serialize_vec3i(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_vec3d>)
        serialize_vec3d(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_vec4>)
        serialize_vec4f(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_color8>)
        serialize_color(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_mat4>)
        serialize_mat4f(node, name, value, default_value);
    else if constexpr (std::is_same_v<value_type, mm_mat4d>)
        serialize_mat4d(node, name, value, default_value);
    else
    {
        static_assert(std::is_same_v<value_type, mm_aabb>, "an archive has no form for this type");
        serialize_aabb3d(node, name, value, default_value);
    }
}

template <class enum_type>
void mm_archive::serialize_enum(mm_xml_node* node, const char* name, enum_type& value, enum_type default_value)
{
    int32_t number = static_cast<int32_t>(value);
    serialize_enum_number(node, name, number, static_cast<int32_t>(default_value));
    value = static_cast<enum_type>(number);
}

template <mm_archive_record record_type, class... context_types>
void mm_archive::serialize_object(mm_xml_node* node, const char* name, record_type& record, context_types&&... context)
{
    mm_xml_node* const outer = std::exchange(current, node);
    if (begin_object(name))
    {
        record.serialize(*this, context...);
        end_object();
    }
    current = outer;
}

template <class list_type, class... context_types>
void mm_archive::serialize_list(mm_xml_node* node, const char* container_name, const char* item_name, list_type& list,
                                context_types&&... context)
{
    mm_xml_node* const outer = std::exchange(current, node);
    if (!writing && is_binary())
        list.clear();
    const auto count_before = list.size();
    const uint32_t count = serialize_items(container_name, item_name, static_cast<uint32_t>(list.size()),
                                           [&](uint32_t i)
                                           {
                                               auto& item = writing ? list[i] : list.emplace_back();
                                               if constexpr (mm_archive_record<typename list_type::value_type>)
                                                   item.serialize(*this, context...);
                                               else
                                                   serialize_value(current, "value", item, {});
                                           });
    while (!writing && list.size() > count_before + count)
        list.pop_back();
    current = outer;
}

template <class item_function>
uint32_t mm_archive::serialize_items(const char* container_name, const char* item_name, uint32_t count,
                                     item_function&& item)
{
    uint32_t i = 0;
    if (stream)
    {
        // The count is untrusted: stop at the first item that consumes no bytes.
        for (count = serialize_list_count(count); i < count; ++i)
        {
            const uint8_t* const start = stream->cursor;
            item(i);
            if (!writing && stream->cursor == start)
                break;
        }
    }
    else if (xml && begin_object(container_name))
    {
        mm_xml_node* const container = current;
        if (writing)
            for (; i < count; ++i)
            {
                current = xml->append_child(container, item_name);
                item(i);
            }
        else
            for (current = xml->first_child(container, item_name); current;
                 current = xml->next_sibling(current, item_name))
                item(i++);
        current = container;
        end_object(false);
    }
    return i;
}

// Returns what `write` puts into a binary archive.
template <class function> mm_buffer write_binary(function write)
{
    mm_archive archive(e_archive_format::binary, true);
    write(archive);
    mm_buffer bytes;
    archive.get_output_buffer(bytes);
    return bytes;
}
