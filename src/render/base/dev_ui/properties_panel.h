// The editable values of a scene object or a tile definition, as rows of the developer interface.
//
//     panel.add_f32_element("range", &range, [this](float value) { range = value; });
//
// A row reads its value through a pointer and changes it only through its setter. The host calls `refresh` regularly
// and `apply` once after each user action. The panel must be cleared before the edited object or the container is
// deleted.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "foundation/math/matrix.h"
#include "foundation/string.h"

class c_resource_manager_deferred;
class mm_dev_ui_composite;
class mm_dev_ui_element;
class mm_dev_ui_item_button_press;
class mm_dev_ui_item_text;
class mm_file_system;

struct c_properties_clipboard
{
    mm_string text;
    mm_vec3 vector;
    mm_vec3d vector_f64;
};

struct c_properties_context
{
    mm_file_system& files;
    c_resource_manager_deferred& resources;
    c_properties_clipboard& clipboard;
};

// A function of the new value. To reload what the value names, it may take (mm_file_system&,
// c_resource_manager_deferred&) after it.
template <class... value> class c_properties_setter
{
public:
    template <class function>
    requires(!std::is_same_v<function, c_properties_setter>) c_properties_setter(function setter)
    {
        call = [setter](const c_properties_context& context, const value&... values)
        {
            if constexpr (std::is_invocable_v<function, const value&...>)
                setter(values...);
            else
                setter(values..., context.files, context.resources);
        };
    }

    void operator()(const c_properties_context& context, const value&... values) const { call(context, values...); }

private:
    std::function<void(const c_properties_context&, const value&...)> call;
};

class c_properties_element
{
public:
    explicit c_properties_element(mm_dev_ui_composite& container) : container(container) {}
    c_properties_element(const c_properties_element&) = delete;
    c_properties_element& operator=(const c_properties_element&) = delete;
    virtual ~c_properties_element(); // Removes the row's items from the container.

    virtual void refresh() {}                                  // Copies the value into the items.
    virtual void apply(const c_properties_context& context) {} // Turns the user's input into setter calls.

protected:
    template <class item, class... argument> item& add_item(const argument&... arguments);

private:
    mm_dev_ui_composite& container;
    std::vector<const mm_dev_ui_element*> items;
};

// Steps through a list of named values with "prev" and "next".
class c_properties_element_mode final : public c_properties_element
{
public:
    c_properties_element_mode(mm_dev_ui_composite& container, const mm_string& label, std::function<int32_t()> getter,
                              c_properties_setter<int32_t> setter);

    c_properties_element_mode& add_mode(int32_t value, const mm_string& mode_label);

    void refresh() override;
    void apply(const c_properties_context& context) override;

private:
    struct mode
    {
        int32_t value;
        mm_string label;
    };

    size_t find_current() const; // The number of modes if the value matches none.

    const mm_string label;
    const std::function<int32_t()> getter;
    const c_properties_setter<int32_t> setter;
    std::vector<mode> modes;
    mm_dev_ui_item_text* text;
    mm_dev_ui_item_button_press *previous, *next;
};

// Value pointers may be null, except for the file row.
class c_properties_panel
{
public:
    explicit c_properties_panel(mm_dev_ui_composite& container);

    void add_string_element(const mm_string& label, const mm_string* value, c_properties_setter<mm_string> setter);
    void add_f32_element(const mm_string& label, const float* value, c_properties_setter<float> setter);
    void add_u32_element(const mm_string& label, const uint32_t* value, c_properties_setter<uint32_t> setter);
    // The row flips the bit itself, then calls the setter with the bit's number and new value.
    void add_flag_element(const mm_string& label, uint32_t* flags, uint32_t bit,
                          c_properties_setter<uint32_t, bool> setter);
    void add_bool_element(const mm_string& label, const bool* value, c_properties_setter<bool> setter);
    void add_bool_element(const mm_string& label, std::function<bool()> getter, c_properties_setter<bool> setter);
    void add_xyz_element(const mm_string& label, const mm_vec3* value, c_properties_setter<mm_vec3> setter);
    void add_xyz_f64_element(const mm_string& label, const mm_vec3d* value, c_properties_setter<mm_vec3d> setter);
    // The fields take increments in degrees about the world axes.
    void add_rotation_f64_element(const mm_string& label, const mm_mat4d* transform,
                                  c_properties_setter<mm_mat3> setter);
    // Red, green and blue are `xyz`, and alpha is `w`.
    void add_rgba_element(const mm_string& label, const mm_vec4* value, c_properties_setter<mm_vec4> setter);
    c_properties_element_mode& add_mode_element(const mm_string& label, std::function<int32_t()> getter,
                                                c_properties_setter<int32_t> setter);
    // The setter receives a path relative to rom/.
    void add_file_element(const mm_string& label, const mm_string* value, c_properties_setter<mm_string> setter);

    void refresh();
    void apply(const c_properties_context& context);
    void clear() { rows.clear(); }

    // Shows the open-file dialog for the file rows that are added afterwards.
    std::function<bool(const mm_string& initial_folder, mm_string& out_path)> choose_file;
    std::vector<std::unique_ptr<c_properties_element>> rows;

private:
    template <class row, class... argument> row& add_row(argument&&... arguments);

    mm_dev_ui_composite& container;
};
