#include "ui/widgets/properties/ui_properties_element.h"

#include "foundation/io/float_text.h"
#include "foundation/math/matrix.h"
#include "foundation/math/values.h"
#include "logic/microprocessor/expression.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/selection/ui_element_dropdown_list.h"
#include "ui/selection/ui_element_selector.h"
#include "ui/widgets/controls/ui_element_checkbox.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/display/ui_element_text_icon.h"
#include "ui/widgets/text/ui_element_editbox_adv.h"
#include "vehicle/framework/property_rows.h"

// Styles 1 to 3 color functions, values and operators in labels.
static void set_formula_styles(mm_text_geometry& geometry)
{
    geometry.styles[1] = {{244, 60, 160, 255}};
    geometry.styles[2] = {{60, 220, 244, 255}};
    geometry.styles[3] = {{145, 244, 60, 255}};
}

c_ui_element_text& c_ui_properties_element::add_label(mm_ui_draw_context& ui, const mm_string& label)
{
    auto text = std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2{label_width, size.y}, e_ui_anchor::left, label,
                                                    ui_look::wrapped(e_ui_anchor::left, label_color));
    set_formula_styles(text->geometry);
    c_ui_element_text& added = add_child(ui, std::move(text));
    size.y = std::max(size.y, added.size.y);
    return added;
}

mm_vec2 c_ui_properties_element::get_control_size() const
{
    return {size.x - control_position.x, ui_size::row};
}

bool set_from_typed_text(c_float_text& number, const mm_string& text)
{
    const float value = std::strtof(text.c_str(), nullptr);
    const bool is_valid =
        text.view().find_first_not_of("1234567890+-.") == std::string_view::npos && std::isfinite(value);
    number = c_float_text(is_valid ? value : 0);
    if (is_valid)
        number.text = text;
    return is_valid;
}

namespace
{
class c_ui_properties_bound_element : public c_ui_properties_element
{
public:
    explicit c_ui_properties_bound_element(const c_property_row& row) : row(row) { on_change = row.on_change; }

protected:
    template <class type> type& get_bound() const { return *std::get<type*>(row.value); }

    template <class control, class... argument> control& add_control(mm_ui_draw_context& ui, const argument&... more)
    {
        return add<control>(ui, control_position, get_control_size(), e_ui_anchor::left, more...);
    }

    const c_property_row row;
};

// ---- Rows without a value ----

class c_ui_properties_element_divider final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        add<c_ui_element_rectangle>(ui, {}, {size.x, ui_size::line}, e_ui_anchor::centre, ui_color::faint);
    }
};

class c_ui_properties_element_text_label final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        const float label_height = add_label(ui, row.label).size.y;
        size.y = std::max(label_height,
                          add_control<c_ui_element_text>(ui, row.text, ui_look::wrapped(e_ui_anchor::left)).size.y);
    }
};

class c_ui_properties_element_text_icon_button final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        size.y = ui_size::button;
        add<c_ui_element_text_icon_button>(ui, {}, size, e_ui_anchor::top_left, row.label, row.text, row.number);
    }
};

// Reports each press of its button as a change, on which the owner starts the preview.
class c_ui_properties_element_audio_play_once final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        add<c_ui_element_point_button>(ui, control_position, ui_size::row, e_ui_anchor::left, 0u, "resume").callback =
            [this](mm_ui_draw_context&) { pressed = true; };
    }

    bool apply_value(mm_ui_draw_context& ui) override { return std::exchange(pressed, false); }

private:
    bool pressed = false;
};

// Shows a position, or a rotation as Euler angles in radians.
class c_ui_properties_element_vec3_display final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        const float x = size.y + label_gap;
        add<c_ui_element_icon_rectangle>(ui, {}, size.y, e_ui_anchor::left, row.text, row.icon_color);
        text = &add<c_ui_element_text>(ui, {x, 0}, {size.x - x, size.y}, e_ui_anchor::left, "",
                                       ui_look::plain(e_ui_anchor::right, ui_color::muted));
    }

    bool apply_value(mm_ui_draw_context& ui) override
    {
        const mm_vec3 value = row.kind == e_property_row::rotation_display ? get_angles(get_bound<const mm_mat4>())
                                                                           : get_bound<const mm_vec3>();
        const auto format = [](float number) { return mm_string::from_float(number, "%.2f"); };
        text->set_text(ui, "[" + format(value.x) + ", " + format(value.y) + ", " + format(value.z) + "]");
        return false;
    }

private:
    static mm_vec3 get_angles(const mm_mat4& rotation)
    {
        mm_vec3 angles = {std::atan2(rotation(2, 1), rotation(2, 2)),
                          std::asin(std::clamp(-rotation(2, 0), -1.0f, 1.0f)),
                          std::atan2(rotation(1, 0), rotation(0, 0))};
        if (std::abs(angles.x) == pi / 2)
        {
            angles.y += angles.y > 0 ? -pi : pi;
            angles.z += angles.z > 0 ? -pi : pi;
        }
        return angles;
    }

    c_ui_element_text* text = nullptr;
};

// ---- Choices ----

class c_ui_properties_element_checkbox final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        applied = get_bound<bool>();
        checkbox = &add<c_ui_element_checkbox>(ui, control_position, ui_size::row, e_ui_anchor::left, applied);
    }

    bool apply_value(mm_ui_draw_context& ui) override
    {
        if (std::exchange(applied, checkbox->ticked) == checkbox->ticked)
            return false;
        get_bound<bool>() = applied;
        return true;
    }

private:
    c_ui_element_checkbox* checkbox = nullptr;
    bool applied = false;
};

// The base of the selector, flag and dropdown rows. A value that matches no option stays until the player picks one.
class c_ui_properties_element_choice : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    bool apply_value(mm_ui_draw_context& ui) override
    {
        const std::optional<int32_t> choice = std::exchange(picked, std::nullopt);
        if (!choice || row.options.empty() || *choice == row.get_choice())
            return false;
        row.set_choice(*choice);
        return true;
    }

protected:
    std::optional<int32_t> picked;
};

class c_ui_properties_element_selector final : public c_ui_properties_element_choice
{
public:
    using c_ui_properties_element_choice::c_ui_properties_element_choice;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        control = &add_control<c_ui_element_selector<int32_t>>(ui, 0u);
        for (const c_property_option& option : row.options)
            control->add_option(ui, option.value, option.label);
        control->set_value(row.get_choice());
    }

    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override
    {
        picked = control->get_value();
        c_ui_properties_element_choice::on_child_clicked(ui, child, flag);
    }

private:
    c_ui_element_selector<int32_t>* control = nullptr;
};

class c_ui_properties_element_dropdown_list final : public c_ui_properties_element_choice
{
public:
    using c_ui_properties_element_choice::c_ui_properties_element_choice;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        auto& control = add_control<c_ui_element_dropdown_list<int32_t>>(ui, 0u);
        for (const c_property_option& option : row.options)
            control.add_entry(ui, option.value, option.label);
        control.set_value(ui, row.get_choice());
        control.change_callback = [this, &control](mm_ui_draw_context&) { picked = control.get_value(); };
    }
};

// ---- Sliders ----

// A slider for a stored value, which is the displayed one times the range's scale.
class c_bound_slider
{
public:
    void create(mm_ui_draw_context& ui, c_ui_element_composite_ext& parent, mm_vec2 position, mm_vec2 size,
                e_ui_anchor anchor, const c_property_range& range, float value)
    {
        scale = range.scale;
        slider = &parent.add<c_ui_element_slider>(ui, position, size, anchor,
                                                  c_slider_range{range.min, range.max, range.step, range.format});
        slider->set_value(ui, value / scale, true);
        applied_position = slider->handle.get_position();
    }

    // Writes the value if the handle has moved since the last call.
    bool apply(float& value)
    {
        const float position = slider->handle.get_position();
        if (std::exchange(applied_position, position) == position)
            return false;
        value = scale * slider->get_value();
        return true;
    }

private:
    c_ui_element_slider* slider = nullptr;
    float scale = 1;
    float applied_position = 0;
};

class c_ui_properties_element_slider final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        slider.create(ui, *this, control_position, get_control_size(), e_ui_anchor::left, row.range,
                      get_bound<float>());
    }

    bool apply_value(mm_ui_draw_context& ui) override { return slider.apply(get_bound<float>()); }

private:
    c_bound_slider slider;
};

class c_ui_properties_element_slider_display_f32 final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        slider.create(ui, *this, control_position, get_control_size(), e_ui_anchor::left, row.range,
                      get_bound<c_float_text>().value);
    }

    bool apply_value(mm_ui_draw_context& ui) override
    {
        float value = 0;
        if (!slider.apply(value))
            return false;
        get_bound<c_float_text>() = c_float_text(value);
        return true;
    }

private:
    c_bound_slider slider;
};

class c_ui_properties_element_slider_hue final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        slider.create(ui, *this, control_position, get_control_size() - mm_vec2{label_gap + ui_size::row, 0},
                      e_ui_anchor::left, row.range, get_bound<float>());
        swatch = &add<c_ui_element_circle>(ui, {}, ui_size::row, e_ui_anchor::right, get_color());
        add<c_ui_element_circle>(ui, {}, ui_size::row, e_ui_anchor::right, ui_color::pure_white,
                                 e_circle_style::outline);
    }

    bool apply_value(mm_ui_draw_context& ui) override
    {
        const bool is_changed = slider.apply(get_bound<float>());
        swatch->color = get_color();
        return is_changed;
    }

private:
    mm_color8 get_color() const { return color8_from_hsv(get_bound<float>(), row.constants[0], row.constants[1]); }

    c_bound_slider slider;
    c_ui_element_circle* swatch = nullptr;
};

// Two sliders for a radar's fields of view, and the range that results from them.
class c_ui_properties_element_slider_radar final : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

    void init(mm_ui_draw_context& ui) override
    {
        constexpr e_ui_anchor corner = e_ui_anchor::top_left;
        float y = 0;
        // Adds a label, and returns the position of the control beside it.
        const auto add_line = [&](const char* label)
        {
            c_ui_element_text& text = add_label(ui, label);
            const float height = std::max(text.size.y, ui_size::row), middle = y - height / 2;
            text.anchor = corner;
            text.position.y = middle + text.size.y / 2;
            y -= height + label_gap;
            return mm_vec2{control_position.x, middle + ui_size::row / 2};
        };
        fov_x.create(ui, *this, add_line("FOV X"), get_control_size(), corner, row.range, get_bound<float>());
        fov_y.create(ui, *this, add_line("FOV Y"), get_control_size(), corner, row.range, *row.more_values[0]);
        range_text = &add<c_ui_element_text>(ui, add_line("Effective Range"), get_control_size(), corner,
                                             get_range_text(), ui_look::plain(e_ui_anchor::left));
        size.y = -y - label_gap;
    }

    bool apply_value(mm_ui_draw_context& ui) override
    {
        const bool is_x_changed = fov_x.apply(get_bound<float>()), is_y_changed = fov_y.apply(*row.more_values[0]);
        range_text->set_text(ui, get_range_text());
        return is_x_changed || is_y_changed;
    }

private:
    mm_string get_range_text() const
    {
        constexpr float base_fov = 0.02f; // The field of view at which the radar has its base range.
        const float area = std::max(get_bound<float>(), row.range.min) * std::max(*row.more_values[0], row.range.min);
        return mm_string::from_float(std::floor(row.constants[0] * base_fov * base_fov / area), "%.2fm");
    }

    c_bound_slider fov_x, fov_y;
    c_ui_element_text* range_text = nullptr;
};

// ---- Texts ----

// The base of the rows that have a text field.
class c_ui_properties_element_typed : public c_ui_properties_bound_element
{
public:
    using c_ui_properties_bound_element::c_ui_properties_bound_element;

protected:
    // True if the text differs from that of the last call.
    bool take_change(const mm_string& text)
    {
        if (text == applied)
            return false;
        applied = text;
        return true;
    }

    bool apply_string(const mm_string& text)
    {
        if (!take_change(text))
            return false;
        get_bound<mm_string>() = text;
        return true;
    }

    c_ui_element_editbox* editbox = nullptr;

private:
    mm_string applied;
};

class c_ui_properties_element_text_string final : public c_ui_properties_element_typed
{
public:
    using c_ui_properties_element_typed::c_ui_properties_element_typed;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        editbox = &add_control<c_ui_element_editbox>(ui, get_bound<mm_string>(), 0u);
        editbox->content->accepted_characters += ":!$%&^*()-+=/?|\\@#~'\"[].,";
        editbox->content->selects_all_on_click = true;
        take_change(editbox->get_text());
    }

    bool apply_value(mm_ui_draw_context& ui) override { return apply_string(editbox->get_text()); }
};

class c_ui_properties_element_text_string_multiline final : public c_ui_properties_element_typed
{
public:
    using c_ui_properties_element_typed::c_ui_properties_element_typed;

    void init(mm_ui_draw_context& ui) override
    {
        size.y = 0.42f;
        add_label(ui, row.label);
        editor = add<c_ui_element_editbox_adv>(ui, control_position, {get_control_size().x, size.y}, e_ui_anchor::left,
                                               false, false)
                     .editor;
        editor->max_length = std::max(editor->max_length, get_bound<mm_string>().length());
        editor->set_text(ui, get_bound<mm_string>());
        take_change(editor->get_text());
    }

    bool apply_value(mm_ui_draw_context& ui) override { return apply_string(editor->get_text()); }

private:
    c_ui_element_editbox_adv_text* editor = nullptr;
};

class c_ui_properties_element_text_float final : public c_ui_properties_element_typed
{
public:
    using c_ui_properties_element_typed::c_ui_properties_element_typed;

    void init(mm_ui_draw_context& ui) override
    {
        add_label(ui, row.label);
        editbox = &add_control<c_ui_element_editbox>(ui, get_bound<c_float_text>().text, 0u);
        editbox->content->accepted_characters = float_text_characters;
        editbox->content->selects_all_on_click = true;
        take_change(editbox->get_text());
    }

    bool apply_value(mm_ui_draw_context& ui) override
    {
        if (!take_change(editbox->get_text()))
            return false;
        const bool is_valid = set_from_typed_text(get_bound<c_float_text>(), editbox->get_text());
        editbox->set_text_color(ui, is_valid ? ui_color::light : ui_color::error);
        return true;
    }
};

// A numeric or an on/off formula, with a line that shows its errors.
class c_ui_properties_element_text_infix_expression final : public c_ui_properties_element_typed
{
public:
    using c_ui_properties_element_typed::c_ui_properties_element_typed;

    void init(mm_ui_draw_context& ui) override
    {
        constexpr e_ui_anchor corner = e_ui_anchor::top_left;
        const mm_vec2 line = {size.x, ui_size::row};
        float y =
            -add<c_ui_element_text>(ui, {}, line, corner, row.label, ui_look::wrapped(e_ui_anchor::left, label_color))
                 .size.y -
            label_gap;

        editbox = &add<c_ui_element_editbox>(ui, {0, y}, line, corner, get_bound<mm_string>(), 0u);
        editbox->content->accepted_characters = "0123456789+-*/^%,.abcdefghijklmnopqrstuvwxyz()&|! ";
        editbox->content->selects_all_on_click = true;
        editbox->content->numeric_expression_coloring = !is_bool();
        editbox->content->logic_expression_coloring = is_bool();
        set_formula_styles(editbox->content->geometry);
        editbox->set_text_color(ui, label_color);
        y -= line.y + label_gap;

        status = &add<c_ui_element_text>(ui, {0, y}, line, corner, get_localized_text(e_text::no_errors_detected),
                                         ui_look::plain(e_ui_anchor::top, ui_color::muted));
        size.y = line.y - y;
        take_change(editbox->get_text());
        check(ui);
    }

    bool apply_value(mm_ui_draw_context& ui) override
    {
        if (!apply_string(editbox->get_text()))
            return false;
        check(ui);
        return true;
    }

private:
    bool is_bool() const { return row.kind == e_property_row::text_infix_expression_bool; }

    void check(mm_ui_draw_context& ui)
    {
        const mm_string error = find_formula_error(editbox->get_text(), is_bool());
        status->set_text(ui, error.empty() ? get_localized_text(e_text::no_errors_detected) : error);
        status->set_color(ui, error.empty() ? ui_color::muted : ui_color::error);
    }

    c_ui_element_text* status = nullptr;
};
} // namespace

std::unique_ptr<c_ui_properties_element> create_properties_element(const c_property_row& row)
{
    switch (row.kind)
    {
    case e_property_row::divider:
        return std::make_unique<c_ui_properties_element_divider>(row);
    case e_property_row::text_label:
        return std::make_unique<c_ui_properties_element_text_label>(row);
    case e_property_row::text_icon_button:
        return std::make_unique<c_ui_properties_element_text_icon_button>(row);
    case e_property_row::checkbox:
        return std::make_unique<c_ui_properties_element_checkbox>(row);
    case e_property_row::audio_play_once:
        return std::make_unique<c_ui_properties_element_audio_play_once>(row);
    case e_property_row::slider:
        return std::make_unique<c_ui_properties_element_slider>(row);
    case e_property_row::slider_display_f32:
        return std::make_unique<c_ui_properties_element_slider_display_f32>(row);
    case e_property_row::slider_radar:
        return std::make_unique<c_ui_properties_element_slider_radar>(row);
    case e_property_row::slider_hue:
        return std::make_unique<c_ui_properties_element_slider_hue>(row);
    case e_property_row::text_string:
        return std::make_unique<c_ui_properties_element_text_string>(row);
    case e_property_row::text_string_multiline:
        return std::make_unique<c_ui_properties_element_text_string_multiline>(row);
    case e_property_row::text_float:
        return std::make_unique<c_ui_properties_element_text_float>(row);
    case e_property_row::text_infix_expression:
    case e_property_row::text_infix_expression_bool:
        return std::make_unique<c_ui_properties_element_text_infix_expression>(row);
    case e_property_row::vec3_display:
    case e_property_row::rotation_display:
        return std::make_unique<c_ui_properties_element_vec3_display>(row);
    case e_property_row::flag:
    case e_property_row::selector:
        return std::make_unique<c_ui_properties_element_selector>(row);
    case e_property_row::dropdown_list:
        return std::make_unique<c_ui_properties_element_dropdown_list>(row);
    case e_property_row::item_editor:
    {
        auto editor =
            create_item_editor(row.label, *std::get<c_microprocessor_component_property_selector*>(row.value));
        editor->on_change = row.on_change;
        return editor;
    }
    case e_property_row::heading:
    case e_property_row::title:
    case e_property_row::begin_section:
    case e_property_row::end_section:
    case e_property_row::number_function_help:
    case e_property_row::bool_function_help:
        break;
    }
    return nullptr;
}
