// The settings of a component, logic block or addon part as a plain list of rows. c_ui_properties_panel turns the list
// into widgets.
//
//     rows.add_slider("Throttle", "%.0f%%", 0, 100, 1, &throttle, 0.01f);
//     rows.add_selector("Mode", &mode, {{e_mode::sticky, "Sticky"}, {e_mode::reset, "Reset"}}).on_change = ...;
//
// Rows point to the edited values, so the panel must be cleared before their owner is deleted.
#pragma once

#include <functional>
#include <variant>
#include <vector>

#include "foundation/math/vector.h"
#include "foundation/string.h"

class c_microprocessor_component_property_selector;
struct c_float_text;
struct mm_mat4;

enum class e_property_row : uint8_t
{
    heading,
    title,
    begin_section,
    end_section,
    divider,
    text_label,
    text_icon_button,
    checkbox,
    flag,
    audio_play_once,
    slider,
    slider_display_f32,
    slider_radar,
    slider_hue,
    text_string,
    text_string_multiline,
    text_float,
    text_infix_expression,
    text_infix_expression_bool,
    number_function_help,
    bool_function_help,
    vec3_display,
    rotation_display,
    selector,
    dropdown_list,
    item_editor
};

// One choice of a selector or dropdown. The value may be an integer, a bool or an enumerator.
struct c_property_option
{
    template <class type>
    c_property_option(type value, const mm_string& label) : value(static_cast<int32_t>(value)), label(label)
    {
    }

    int32_t value;
    mm_string label;
};

struct c_property_text_option
{
    mm_string value;
    mm_string label;
};

// A slider's range in display units. The stored value is the displayed one times `scale`.
struct c_property_range
{
    float min = 0;
    float max = 1;
    float step = 0;
    float scale = 1;
    mm_string format = {};
};

struct c_property_row
{
    e_property_row kind;
    mm_string label;
    std::variant<std::monostate, mm_string*, c_float_text*, float*, bool*, uint32_t*, const mm_vec3*, const mm_mat4*,
                 c_microprocessor_component_property_selector*>
        value = {};

    // Selectors and dropdowns access their value through these.
    std::vector<c_property_option> options = {};
    std::function<int32_t()> get_choice = {};
    std::function<void(int32_t)> set_choice = {};

    c_property_range range = {};
    mm_string text = {};        // A text label's description, or an icon name.
    uint32_t number = 0;        // A flag's bit, a button's action id or a formula's input count.
    float* more_values[2] = {}; // A radar's vertical field of view, or a sound preview's volume and pitch.
    float constants[2] = {};    // A radar's base range, or a hue swatch's saturation and brightness.
    mm_color8 icon_color = {};

    std::function<void()> on_change = {}; // Runs after the player changed the value, or pressed a sound preview.
    std::function<bool()> is_shown = {};  // If set, the row is only shown while this returns true.
};

// Each add function returns the new row, which stays valid until the next one is added.
class c_property_rows
{
public:
    // ---- Structure ----

    c_property_row& add_heading(const mm_string& text);
    c_property_row& add_title(const mm_string& text); // A highlighted heading, for the object's name.
    c_property_row& add_divider();
    c_property_row& add_text_label(const mm_string& text, const mm_string& description);
    c_property_row& add_text_icon_button(const mm_string& text, const mm_string& icon, uint32_t action_id);
    // The rows between these two go into a section that starts closed. Sections don't nest.
    c_property_row& begin_collapsible_section(const mm_string& title);
    void end_collapsible_section();

    // ---- Choices ----

    c_property_row& add_checkbox(const mm_string& label, bool* value);
    c_property_row& add_flag(const mm_string& label, uint32_t* flags, uint32_t bit); // With the options Off and On.
    template <class type>
    c_property_row& add_selector(const mm_string& label, type* value, std::vector<c_property_option> options)
    {
        return bind_choice(add(e_property_row::selector, label), value, std::move(options));
    }
    c_property_row& add_text_selector(const mm_string& label, mm_string* value,
                                      const std::vector<c_property_text_option>& options);
    template <class type>
    c_property_row& add_dropdown(const mm_string& label, type* value, std::vector<c_property_option> options)
    {
        return bind_choice(add(e_property_row::dropdown_list, label), value, std::move(options));
    }
    c_property_row& add_item_editor(const mm_string& label, c_microprocessor_component_property_selector* dropdown);

    // ---- Numbers. `format` is a printf format for the displayed value ----

    c_property_row& add_slider(const mm_string& label, const mm_string& format, float min, float max, float step,
                               float* value, float scale = 1);
    c_property_row& add_slider_display_f32(const mm_string& label, const mm_string& format, float min, float max,
                                           float step, c_float_text* value, float scale = 1);
    c_property_row& add_slider_hue(const mm_string& label, float saturation, float brightness, float* hue);
    c_property_row& add_slider_radar(float* fov_x, float* fov_y, float base_range);
    c_property_row& add_text_float(const mm_string& label, c_float_text* value);

    // ---- Strings ----

    c_property_row& add_text_string(const mm_string& label, mm_string* value);
    c_property_row& add_text_string_multiline(const mm_string& label, mm_string* value);
    c_property_row& add_text_infix_expression(const mm_string& label, mm_string* expression);
    c_property_row& add_text_infix_expression_bool(const mm_string& label, mm_string* expression);
    // Add a formula row labeled "f(x,...)", followed by the reference sections of its language.
    c_property_row& add_number_function_help(uint32_t input_count, mm_string* expression);
    c_property_row& add_bool_function_help(uint32_t input_count, mm_string* expression);

    // ---- Rows that change no value ----

    c_property_row& add_audio_play_once(const mm_string& label, mm_string* sound_path, float* volume, float* pitch);
    c_property_row& add_vec3_display(const mm_string& icon, mm_color8 icon_color, const mm_vec3* value);
    c_property_row& add_rotation_display(const mm_string& icon, mm_color8 icon_color, const mm_mat4* value);

    size_t size() const { return rows.size(); }
    bool empty() const { return rows.empty(); }
    const c_property_row& operator[](size_t index) const { return rows[index]; }
    const c_property_row& back() const { return rows.back(); }
    auto begin() const { return rows.begin(); }
    auto end() const { return rows.end(); }
    const c_property_row* find(const mm_string& label) const; // The first row with that label, or null.

private:
    c_property_row& add(e_property_row kind, const mm_string& label, decltype(c_property_row::value) value = {});

    template <class type>
    static c_property_row& bind_choice(c_property_row& row, type* value, std::vector<c_property_option> options)
    {
        row.options = std::move(options);
        row.get_choice = [value] { return static_cast<int32_t>(*value); };
        row.set_choice = [value](int32_t choice) { *value = static_cast<type>(choice); };
        return row;
    }

    std::vector<c_property_row> rows;
};
