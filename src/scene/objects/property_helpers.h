// Adds property rows that write directly to a field.
#pragma once

#include "render/base/dev_ui/properties_panel.h"

// `on_change` runs after the field was written.
template <class type>
void add_field_row(c_properties_panel& panel, const mm_string& label, type& field, std::function<void()> on_change = {})
{
    const auto store = [&field, on_change](const type& value)
    {
        field = value;
        if (on_change)
            on_change();
    };
    if constexpr (std::is_same_v<type, mm_string>)
        panel.add_string_element(label, &field, store);
    else if constexpr (std::is_same_v<type, float>)
        panel.add_f32_element(label, &field, store);
    else if constexpr (std::is_same_v<type, uint32_t>)
        panel.add_u32_element(label, &field, store);
    else if constexpr (std::is_same_v<type, bool>)
        panel.add_bool_element(label, &field, store);
    else if constexpr (std::is_same_v<type, mm_vec3>)
        panel.add_xyz_element(label, &field, store);
    else if constexpr (std::is_same_v<type, mm_vec3d>)
        panel.add_xyz_f64_element(label, &field, store);
    else
        panel.add_rgba_element(label, &field, store);
}

// Object ids are stored in lower case.
inline void add_id_row(c_properties_panel& panel, const mm_string& label, mm_string& id)
{
    add_field_row(panel, label, id, [&id] { id = id.to_lower(); });
}

inline void add_file_row(c_properties_panel& panel, const mm_string& label, mm_string& path)
{
    panel.add_file_element(label, &path, [&path](const mm_string& value) { path = value; });
}

template <class type>
void add_mode_row(c_properties_panel& panel, const mm_string& label, type& field,
                  std::initializer_list<std::pair<int32_t, const char*>> modes, std::function<void()> on_change = {})
{
    const auto store = [&field, on_change](int32_t value)
    {
        field = static_cast<type>(value);
        if (on_change)
            on_change();
    };
    c_properties_element_mode& row = panel.add_mode_element(
        label, [&field] { return static_cast<int32_t>(field); }, store);
    for (const auto& [value, name] : modes)
        row.add_mode(value, name);
}
