#include "vehicle/framework/property_rows.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"

c_property_row& c_property_rows::add(e_property_row kind, const mm_string& label, decltype(c_property_row::value) value)
{
    c_property_row& row = rows.emplace_back();
    row.kind = kind;
    row.label = label;
    row.value = value;
    return row;
}

const c_property_row* c_property_rows::find(const mm_string& label) const
{
    const auto found = std::ranges::find(rows, label, &c_property_row::label);
    return found != rows.end() ? &*found : nullptr;
}

// ---- Structure ----

c_property_row& c_property_rows::add_heading(const mm_string& text)
{
    return add(e_property_row::heading, text);
}

c_property_row& c_property_rows::add_title(const mm_string& text)
{
    return add(e_property_row::title, text);
}

c_property_row& c_property_rows::add_divider()
{
    return add(e_property_row::divider, "");
}

c_property_row& c_property_rows::add_text_label(const mm_string& text, const mm_string& description)
{
    c_property_row& row = add(e_property_row::text_label, text);
    row.text = description;
    return row;
}

c_property_row& c_property_rows::add_text_icon_button(const mm_string& text, const mm_string& icon, uint32_t action_id)
{
    c_property_row& row = add(e_property_row::text_icon_button, text);
    row.text = icon;
    row.number = action_id;
    return row;
}

c_property_row& c_property_rows::begin_collapsible_section(const mm_string& title)
{
    return add(e_property_row::begin_section, title);
}

void c_property_rows::end_collapsible_section()
{
    add(e_property_row::end_section, "");
}

// ---- Choices ----

c_property_row& c_property_rows::add_checkbox(const mm_string& label, bool* value)
{
    return add(e_property_row::checkbox, label, value);
}

c_property_row& c_property_rows::add_flag(const mm_string& label, uint32_t* flags, uint32_t bit)
{
    mm_assert(bit < 32);
    c_property_row& row = add(e_property_row::flag, label, flags);
    row.number = bit;
    row.options = {{false, get_localized_text(e_text::off)}, {true, get_localized_text(e_text::on)}};
    row.get_choice = [=] { return static_cast<int32_t>(*flags >> bit & 1); };
    row.set_choice = [=](int32_t is_on) { *flags = is_on ? *flags | 1u << bit : *flags & ~(1u << bit); };
    return row;
}

// The choices are indices into `options`; a string that matches none gives the option count.
c_property_row& c_property_rows::add_text_selector(const mm_string& label, mm_string* value,
                                                   const std::vector<c_property_text_option>& options)
{
    c_property_row& row = add(e_property_row::selector, label, value);
    for (const c_property_text_option& option : options)
        row.options.emplace_back(row.options.size(), option.label);
    row.get_choice = [=] {
        return static_cast<int32_t>(std::ranges::find(options, *value, &c_property_text_option::value) -
                                    options.begin());
    };
    row.set_choice = [=](int32_t index) { *value = options[static_cast<size_t>(index)].value; };
    return row;
}

c_property_row& c_property_rows::add_item_editor(const mm_string& label,
                                                 c_microprocessor_component_property_selector* dropdown)
{
    return add(e_property_row::item_editor, label, dropdown);
}

// ---- Numbers ----

c_property_row& c_property_rows::add_slider(const mm_string& label, const mm_string& format, float min, float max,
                                            float step, float* value, float scale)
{
    c_property_row& row = add(e_property_row::slider, label, value);
    row.range = {min, max, step, scale, format};
    return row;
}

c_property_row& c_property_rows::add_slider_display_f32(const mm_string& label, const mm_string& format, float min,
                                                        float max, float step, c_float_text* value, float scale)
{
    c_property_row& row = add(e_property_row::slider_display_f32, label, value);
    row.range = {min, max, step, scale, format};
    return row;
}

c_property_row& c_property_rows::add_slider_hue(const mm_string& label, float saturation, float brightness, float* hue)
{
    c_property_row& row = add(e_property_row::slider_hue, label, hue);
    row.range = {0, 100, 1, 0.01f, "%.f%%"};
    row.constants[0] = saturation;
    row.constants[1] = brightness;
    return row;
}

c_property_row& c_property_rows::add_slider_radar(float* fov_x, float* fov_y, float base_range)
{
    c_property_row& row = add(e_property_row::slider_radar, "FOV X", fov_x);
    row.range = {0.01f, 0.25f, 0.01f, 1, "%1.2f"};
    row.more_values[0] = fov_y;
    row.constants[0] = base_range;
    return row;
}

c_property_row& c_property_rows::add_text_float(const mm_string& label, c_float_text* value)
{
    return add(e_property_row::text_float, label, value);
}

// ---- Strings ----

c_property_row& c_property_rows::add_text_string(const mm_string& label, mm_string* value)
{
    return add(e_property_row::text_string, label, value);
}

c_property_row& c_property_rows::add_text_string_multiline(const mm_string& label, mm_string* value)
{
    return add(e_property_row::text_string_multiline, label, value);
}

c_property_row& c_property_rows::add_text_infix_expression(const mm_string& label, mm_string* expression)
{
    return add(e_property_row::text_infix_expression, label, expression);
}

c_property_row& c_property_rows::add_text_infix_expression_bool(const mm_string& label, mm_string* expression)
{
    return add(e_property_row::text_infix_expression_bool, label, expression);
}

// Returns "f(x)" to "f(x,y,z,w,a,b,c,d)", or an empty string for another input count.
static mm_string get_formula_label(uint32_t input_count)
{
    constexpr std::string_view inputs = "x,y,z,w,a,b,c,d";
    if (input_count < 1 || input_count > 8)
        return {};
    return mm_string("f(") + inputs.substr(0, 2 * input_count - 1) + ")";
}

c_property_row& c_property_rows::add_number_function_help(uint32_t input_count, mm_string* expression)
{
    c_property_row& row = add(e_property_row::number_function_help, get_formula_label(input_count), expression);
    row.number = input_count;
    return row;
}

c_property_row& c_property_rows::add_bool_function_help(uint32_t input_count, mm_string* expression)
{
    const bool has_formula = input_count == 4 || input_count == 8;
    c_property_row& row =
        add(e_property_row::bool_function_help, get_formula_label(has_formula ? input_count : 0), expression);
    row.number = input_count;
    return row;
}

// ---- Rows that change no value ----

c_property_row& c_property_rows::add_audio_play_once(const mm_string& label, mm_string* sound_path, float* volume,
                                                     float* pitch)
{
    c_property_row& row = add(e_property_row::audio_play_once, label, sound_path);
    row.more_values[0] = volume;
    row.more_values[1] = pitch;
    return row;
}

c_property_row& c_property_rows::add_vec3_display(const mm_string& icon, mm_color8 icon_color, const mm_vec3* value)
{
    c_property_row& row = add(e_property_row::vec3_display, "", value);
    row.text = icon;
    row.icon_color = icon_color;
    return row;
}

c_property_row& c_property_rows::add_rotation_display(const mm_string& icon, mm_color8 icon_color, const mm_mat4* value)
{
    c_property_row& row = add(e_property_row::rotation_display, "", value);
    row.text = icon;
    row.icon_color = icon_color;
    return row;
}
