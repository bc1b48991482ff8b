// The XML backend of mm_archive: each call writes one value to an element or reads it from there.
//
// A scalar is an attribute. A vector, color, matrix or box is a child element with one attribute per component. When
// reading, a child element is accepted in place of an attribute, and a missing value or a null element gives the
// default. Records use mm_archive; only XML-only code calls this class directly.
#pragma once

#include "foundation/string.h"

#include <memory>

namespace rapidxml
{
template <class char_type> class xml_node;
}
using mm_xml_node = rapidxml::xml_node<char>;

class mm_file_system;
enum class mm_file_root : uint8_t;
struct mm_aabb;
struct mm_color8;
struct mm_mat3i;
struct mm_mat4;
struct mm_mat4d;
struct mm_quat;
struct mm_vec2;
struct mm_vec2i;
struct mm_vec3;
struct mm_vec3d;
struct mm_vec3i;
struct mm_vec4;

class mm_xml_document
{
public:
    static constexpr uint32_t max_depth = 1024;         // levels of elements; the parser recurses for each
    static constexpr uint32_t max_string_length = 4096; // longer strings are truncated when read

    explicit mm_xml_document(bool writing);
    ~mm_xml_document();

    // On failure the document is empty, so every value reads as its default.
    [[nodiscard]] bool parse_text(const mm_string& text);
    [[nodiscard]] bool load_file(mm_file_system& file_system, mm_file_root root, const mm_string& path);

    bool is_writing() const { return writing; }
    void print(mm_string& out, bool indent) const; // appends

    // Tree access. These accept and return null for a missing element.
    mm_xml_node* root() const; // holds the top-level elements
    static mm_xml_node* first_child(const mm_xml_node* node, const char* name = nullptr);
    static mm_xml_node* next_sibling(const mm_xml_node* node, const char* name = nullptr);
    static mm_xml_node* get_parent(const mm_xml_node* node);
    static const char* get_name(const mm_xml_node* node);
    mm_xml_node* append_child(mm_xml_node* node, const char* name);
    static void remove_if_empty(mm_xml_node* child);              // one without attributes, children and text
    mm_xml_node* child_node(mm_xml_node* node, const char* name); // writing: a new one; reading: the first of that name

    // With `skip`, a value equal to its default isn't written. Functions without that argument always skip it.
    void serialize_string(mm_xml_node* node, const char* name, mm_string& value, const char* default_value = "",
                          bool skip = true, uint32_t max_length = max_string_length);
    void serialize_bool(mm_xml_node* node, const char* name, bool& value, bool default_value, bool skip = true);
    void serialize_u8(mm_xml_node* node, const char* name, uint8_t& value, uint8_t default_value);
    void serialize_u16(mm_xml_node* node, const char* name, uint16_t& value, uint16_t default_value);
    void serialize_u32(mm_xml_node* node, const char* name, uint32_t& value, uint32_t default_value, bool skip = true);
    void serialize_u64(mm_xml_node* node, const char* name, uint64_t& value, uint64_t default_value, bool skip = true);
    void serialize_i32(mm_xml_node* node, const char* name, int32_t& value, int32_t default_value);
    void serialize_i64(mm_xml_node* node, const char* name, int64_t& value, int64_t default_value);
    void serialize_f32(mm_xml_node* node, const char* name, float& value, float default_value, bool skip = true);
    void serialize_f64(mm_xml_node* node, const char* name, double& value, double default_value);
    template <class enum_type>
    void serialize_enum(mm_xml_node* node, const char* name, enum_type& value, enum_type default_value);

    void serialize_vec2f(mm_xml_node* node, const char* name, mm_vec2& value, const mm_vec2& default_value);
    void serialize_vec2i(mm_xml_node* node, const char* name, mm_vec2i& value, const mm_vec2i& default_value);
    void serialize_vec3f(mm_xml_node* node, const char* name, mm_vec3& value, const mm_vec3& default_value);
    void serialize_vec3d(mm_xml_node* node, const char* name, mm_vec3d& value, const mm_vec3d& default_value);
    void serialize_vec3i(mm_xml_node* node, const char* name, mm_vec3i& value, const mm_vec3i& default_value);
    void serialize_vec4f(mm_xml_node* node, const char* name, mm_vec4& value, const mm_vec4& default_value);
    void serialize_rotation(mm_xml_node* node, mm_quat& value, const mm_quat& default_value); // child element "rot"
    void serialize_color(mm_xml_node* node, const char* name, mm_color8& value, const mm_color8& default_value);
    void serialize_mat4f(mm_xml_node* node, const char* name, mm_mat4& value, const mm_mat4& default_value);
    void serialize_mat4d(mm_xml_node* node, const char* name, mm_mat4d& value, const mm_mat4d& default_value);
    void serialize_mat3i(mm_xml_node* node, const char* name, mm_mat3i& value, const mm_mat3i& default_value);
    void serialize_aabb3d(mm_xml_node* node, const char* name, mm_aabb& value, const mm_aabb& default_value);

    struct tree; // the rapidxml document with its memory pool

private:
    bool parse_source_text();
    void destroy_pool();
    const char* copy_text(std::string_view text);
    void append_attribute(mm_xml_node* node, std::string_view name, std::string_view text);
    template <class value_type>
    void serialize_number(mm_xml_node* node, const char* name, value_type& value, value_type default_value, bool skip);
    template <class component_type, class value_type>
    void serialize_components(mm_xml_node* node, const char* name, value_type& value, const value_type& default_value,
                              const char* const* names);

    std::unique_ptr<tree> document;
    mm_string source_text; // parsed in place: the tree's names and values point into it
    bool writing;
};

// Enumerations are stored as their number.
template <class enum_type>
void mm_xml_document::serialize_enum(mm_xml_node* node, const char* name, enum_type& value, enum_type default_value)
{
    int32_t number = static_cast<int32_t>(value);
    serialize_i32(node, name, number, static_cast<int32_t>(default_value));
    value = static_cast<enum_type>(number);
}
