#include "render/base/dev_ui/properties_panel.h"

#include <numbers>

#include "foundation/math/values.h"
#include "platform/machine/file_dialog.h"
#include "render/base/dev_ui/dev_ui.h"

template <class item, class... argument> item& c_properties_element::add_item(const argument&... arguments)
{
    item& added = container.add<item>(arguments...);
    items.push_back(&added);
    return added;
}

c_properties_element::~c_properties_element()
{
    for (const mm_dev_ui_element* const item : items)
        container.remove_child(*item);
}

namespace
{
constexpr int32_t label_row_gap = 40, field_row_gap = 10;

mm_dev_ui_item_button_press& add_row_button(mm_dev_ui_layout_row& row, const char* text)
{
    return row.add_column().add<mm_dev_ui_item_button_press>(text, 0u, 0u);
}

// Fills a label row, and returns the row for its buttons.
mm_dev_ui_layout_row& fill_label_row(mm_dev_ui_layout_row& row, const mm_string& label)
{
    row.add_column().add<mm_dev_ui_item_text>(label);
    return row.add_column().add<mm_dev_ui_layout_row>(field_row_gap);
}

// Adds one column with a caption and an edit box for each letter.
std::vector<mm_dev_ui_item_editbox*> fill_field_row(mm_dev_ui_layout_row& row, std::string_view letters)
{
    std::vector<mm_dev_ui_item_editbox*> fields;
    for (size_t i = 0; i < letters.size(); ++i)
    {
        mm_dev_ui_layout_column& column = row.add_column();
        column.add<mm_dev_ui_item_text>(letters.substr(i, 1));
        fields.push_back(&column.add<mm_dev_ui_item_editbox>("", 0u));
    }
    return fields;
}

// Leaves a box alone while the user types in it.
void show_in_field(mm_dev_ui_item_editbox& field, const mm_string& text)
{
    if (!field.has_focus())
        field.set_text(text);
}

mm_string format_field(double value)
{
    char text[400]; // Enough for the largest double.
    std::snprintf(text, sizeof(text), "%4.2f", value);
    return text;
}

mm_string format_field(uint32_t value)
{
    return std::to_string(value);
}

// "inf" and "nan" give 0, like any other text that doesn't start with a number.
template <class number> number parse_field(const mm_dev_ui_item_editbox& field)
{
    if constexpr (std::is_integral_v<number>)
        return static_cast<number>(std::strtoll(field.get_text().c_str(), nullptr, 10));
    else
    {
        const float value = std::strtof(field.get_text().c_str(), nullptr);
        return std::isfinite(value) ? value : 0;
    }
}

class c_properties_element_string final : public c_properties_element
{
public:
    c_properties_element_string(mm_dev_ui_composite& container, const mm_string& label, const mm_string* value,
                                c_properties_setter<mm_string> setter)
        : c_properties_element(container), value(value), setter(std::move(setter))
    {
        mm_dev_ui_layout_row& buttons = fill_label_row(add_item<mm_dev_ui_layout_row>(label_row_gap), label);
        copy = &add_row_button(buttons, "c");
        paste = &add_row_button(buttons, "p");
        field = &add_item<mm_dev_ui_item_editbox>("", 0u);
    }

    void refresh() override { show_in_field(*field, value ? *value : mm_string()); }

    void apply(const c_properties_context& context) override
    {
        if (field->has_focus())
            setter(context, field->get_text());
        if (copy->take_press())
            context.clipboard.text = field->get_text();
        if (paste->take_press())
        {
            field->set_text(context.clipboard.text);
            setter(context, field->get_text());
        }
    }

private:
    const mm_string* const value;
    const c_properties_setter<mm_string> setter;
    mm_dev_ui_item_button_press *copy, *paste;
    mm_dev_ui_item_editbox* field;
};

template <class number> class c_properties_element_number final : public c_properties_element
{
public:
    c_properties_element_number(mm_dev_ui_composite& container, const mm_string& label, const number* value,
                                c_properties_setter<number> setter)
        : c_properties_element(container), value(value), setter(std::move(setter))
    {
        add_item<mm_dev_ui_item_text>(label);
        field = &add_item<mm_dev_ui_item_editbox>("", 0u);
    }

    void refresh() override { show_in_field(*field, format_field(value ? *value : number())); }

    void apply(const c_properties_context& context) override
    {
        if (field->has_focus())
            setter(context, parse_field<number>(*field));
    }

private:
    const number* const value;
    const c_properties_setter<number> setter;
    mm_dev_ui_item_editbox* field;
};

using c_properties_element_f32 = c_properties_element_number<float>;
using c_properties_element_u32 = c_properties_element_number<uint32_t>;

class c_properties_element_flag final : public c_properties_element
{
public:
    c_properties_element_flag(mm_dev_ui_composite& container, const mm_string& label, uint32_t* flags, uint32_t bit,
                              c_properties_setter<uint32_t, bool> setter)
        : c_properties_element(container),
          flags(flags),
          bit(bit),
          setter(std::move(setter)),
          toggle(add_item<mm_dev_ui_item_button_toggle>(label, 0u, 0u))
    {
        mm_assert(bit < 32);
    }

    void refresh() override
    {
        if (flags)
            toggle.is_toggled = *flags >> bit & 1;
    }

    void apply(const c_properties_context& context) override
    {
        if (!toggle.take_press() || !flags)
            return;
        *flags ^= 1u << bit;
        setter(context, bit, *flags >> bit & 1);
    }

private:
    uint32_t* const flags;
    const uint32_t bit;
    const c_properties_setter<uint32_t, bool> setter;
    mm_dev_ui_item_button_toggle& toggle;
};

class c_properties_element_bool final : public c_properties_element
{
public:
    c_properties_element_bool(mm_dev_ui_composite& container, const mm_string& label, std::function<bool()> getter,
                              c_properties_setter<bool> setter)
        : c_properties_element(container),
          getter(std::move(getter)),
          setter(std::move(setter)),
          toggle(add_item<mm_dev_ui_item_button_toggle>(label, 0u, 0u))
    {
    }

    void refresh() override
    {
        if (getter)
            toggle.is_toggled = getter();
    }

    // A refresh between the press and this call resets the toggle, so the getter decides where there is one.
    void apply(const c_properties_context& context) override
    {
        if (toggle.take_press())
            setter(context, getter ? !getter() : toggle.is_toggled);
    }

private:
    const std::function<bool()> getter;
    const c_properties_setter<bool> setter;
    mm_dev_ui_item_button_toggle& toggle;
};

template <class vector, vector c_properties_clipboard::*copied>
class c_properties_element_vector final : public c_properties_element
{
public:
    c_properties_element_vector(mm_dev_ui_composite& container, const mm_string& label, const vector* value,
                                c_properties_setter<vector> setter)
        : c_properties_element(container), value(value), setter(std::move(setter))
    {
        mm_dev_ui_layout_row& buttons = fill_label_row(add_item<mm_dev_ui_layout_row>(label_row_gap), label);
        copy = &add_row_button(buttons, "c");
        paste = &add_row_button(buttons, "p");
        fields = fill_field_row(add_item<mm_dev_ui_layout_row>(field_row_gap), "xyz");
    }

    void refresh() override { show(value ? *value : vector()); }

    void apply(const c_properties_context& context) override
    {
        const vector current = value ? *value : vector();
        for (uint32_t i = 0; i < 3; ++i)
        {
            if (!fields[i]->has_focus())
                continue;
            vector changed = current;
            changed[i] = parse_field<float>(*fields[i]);
            setter(context, changed);
        }
        if (copy->take_press())
            context.clipboard.*copied = current;
        if (paste->take_press())
        {
            show(context.clipboard.*copied);
            setter(context, context.clipboard.*copied);
        }
    }

private:
    void show(const vector& shown)
    {
        for (uint32_t i = 0; i < 3; ++i)
            show_in_field(*fields[i], format_field(shown[i]));
    }

    const vector* const value;
    const c_properties_setter<vector> setter;
    mm_dev_ui_item_button_press *copy, *paste;
    std::vector<mm_dev_ui_item_editbox*> fields;
};

using c_properties_element_xyz = c_properties_element_vector<mm_vec3, &c_properties_clipboard::vector>;
using c_properties_element_xyz_f64 = c_properties_element_vector<mm_vec3d, &c_properties_clipboard::vector_f64>;

class c_properties_element_rotation_f64 final : public c_properties_element
{
public:
    c_properties_element_rotation_f64(mm_dev_ui_composite& container, const mm_string& label, const mm_mat4d* transform,
                                      c_properties_setter<mm_mat3> setter)
        : c_properties_element(container), transform(transform), setter(std::move(setter))
    {
        reset = &add_row_button(fill_label_row(add_item<mm_dev_ui_layout_row>(label_row_gap), label), "reset");
        fields = fill_field_row(add_item<mm_dev_ui_layout_row>(field_row_gap), "xyz");
    }

    void refresh() override
    {
        for (mm_dev_ui_item_editbox* const field : fields)
            show_in_field(*field, "");
    }

    void apply(const c_properties_context& context) override
    {
        constexpr void (*set_rotation[])(mm_mat3&, float) = {mat3_set_rotation_x, mat3_set_rotation_y,
                                                             mat3_set_rotation_z};
        for (uint32_t i = 0; i < 3; ++i)
        {
            if (!fields[i]->has_focus())
                continue;
            mm_mat3 turn;
            set_rotation[i](turn, parse_field<float>(*fields[i]) * pi / 180);
            setter(context, transform ? turn * mat4d_get_rotation(*transform) : turn);
        }
        if (reset->take_press())
            setter(context, mm_mat3());
    }

private:
    const mm_mat4d* const transform;
    const c_properties_setter<mm_mat3> setter;
    mm_dev_ui_item_button_press* reset;
    std::vector<mm_dev_ui_item_editbox*> fields;
};

class c_properties_element_rgba final : public c_properties_element
{
public:
    c_properties_element_rgba(mm_dev_ui_composite& container, const mm_string& label, const mm_vec4* value,
                              c_properties_setter<mm_vec4> setter)
        : c_properties_element(container), value(value), setter(std::move(setter))
    {
        add_item<mm_dev_ui_item_text>(label);
        fields = fill_field_row(add_item<mm_dev_ui_layout_row>(field_row_gap), "rgba");
    }

    void refresh() override
    {
        mm_vec4 color = get_color();
        for (uint32_t i = 0; i < 4; ++i)
            show_in_field(*fields[i], format_field(get_channel(color, i)));
    }

    void apply(const c_properties_context& context) override
    {
        for (uint32_t i = 0; i < 4; ++i)
        {
            if (!fields[i]->has_focus())
                continue;
            mm_vec4 color = get_color();
            get_channel(color, i) = parse_field<float>(*fields[i]);
            setter(context, color);
        }
    }

private:
    mm_vec4 get_color() const { return value ? *value : mm_vec4{{1, 1, 1}, 1}; }
    static float& get_channel(mm_vec4& color, uint32_t i) { return i < 3 ? color.xyz[i] : color.w; }

    const mm_vec4* const value;
    const c_properties_setter<mm_vec4> setter;
    std::vector<mm_dev_ui_item_editbox*> fields;
};

class c_properties_element_file final : public c_properties_element
{
public:
    c_properties_element_file(mm_dev_ui_composite& container, const mm_string& label, const mm_string& value,
                              c_properties_setter<mm_string> setter,
                              const decltype(c_properties_panel::choose_file)& choose_file)
        : c_properties_element(container), setter(std::move(setter)), choose_file(choose_file)
    {
        add_item<mm_dev_ui_item_text>(label);
        auto& row = add_item<mm_dev_ui_layout_row>(field_row_gap);
        path_text = &row.add_column().add<mm_dev_ui_item_text>(value);
        browse = &add_row_button(row, "...");
    }

    void apply(const c_properties_context& context) override
    {
        constexpr std::string_view rom_folder = "/rom/";
        mm_string chosen;
        if (!browse->take_press() || !choose_file("rom", chosen))
            return;
        chosen = "/" + chosen.replace_all("\\", "/");
        const size_t found = chosen.view().rfind(rom_folder);
        if (found == std::string_view::npos)
            return;
        path_text->set_text(chosen.view().substr(found + rom_folder.size()));
        setter(context, path_text->get_text());
    }

private:
    const c_properties_setter<mm_string> setter;
    const decltype(c_properties_panel::choose_file) choose_file;
    mm_dev_ui_item_text* path_text;
    mm_dev_ui_item_button_press* browse;
};
} // namespace

// ---- The mode row ----

c_properties_element_mode::c_properties_element_mode(mm_dev_ui_composite& container, const mm_string& label,
                                                     std::function<int32_t()> getter,
                                                     c_properties_setter<int32_t> setter)
    : c_properties_element(container), label(label), getter(std::move(getter)), setter(std::move(setter))
{
    text = &add_item<mm_dev_ui_item_text>(label);
    auto& buttons = add_item<mm_dev_ui_layout_row>(field_row_gap);
    previous = &add_row_button(buttons, "prev");
    next = &add_row_button(buttons, "next");
}

c_properties_element_mode& c_properties_element_mode::add_mode(int32_t value, const mm_string& mode_label)
{
    modes.push_back({value, mode_label});
    return *this;
}

size_t c_properties_element_mode::find_current() const
{
    return static_cast<size_t>(std::ranges::find(modes, getter(), &mode::value) - modes.begin());
}

void c_properties_element_mode::refresh()
{
    if (!modes.empty())
        text->set_text(label + ": " + modes[find_current() % modes.size()].label);
}

void c_properties_element_mode::apply(const c_properties_context& context)
{
    for (const auto& [button, step] : {std::pair(previous, modes.size() - 1), {next, 1}})
    {
        if (!button->take_press() || modes.empty())
            continue;
        const size_t current = find_current();
        setter(context, modes[current < modes.size() ? (current + step) % modes.size() : 0].value);
    }
}

// ---- The panel ----

c_properties_panel::c_properties_panel(mm_dev_ui_composite& container)
    : choose_file(choose_existing_file), container(container)
{
}

template <class row, class... argument> row& c_properties_panel::add_row(argument&&... arguments)
{
    rows.push_back(std::make_unique<row>(container, std::forward<argument>(arguments)...));
    return static_cast<row&>(*rows.back());
}

void c_properties_panel::add_string_element(const mm_string& label, const mm_string* value,
                                            c_properties_setter<mm_string> setter)
{
    add_row<c_properties_element_string>(label, value, std::move(setter));
}

void c_properties_panel::add_f32_element(const mm_string& label, const float* value, c_properties_setter<float> setter)
{
    add_row<c_properties_element_f32>(label, value, std::move(setter));
}

void c_properties_panel::add_u32_element(const mm_string& label, const uint32_t* value,
                                         c_properties_setter<uint32_t> setter)
{
    add_row<c_properties_element_u32>(label, value, std::move(setter));
}

void c_properties_panel::add_flag_element(const mm_string& label, uint32_t* flags, uint32_t bit,
                                          c_properties_setter<uint32_t, bool> setter)
{
    add_row<c_properties_element_flag>(label, flags, bit, std::move(setter));
}

void c_properties_panel::add_bool_element(const mm_string& label, const bool* value, c_properties_setter<bool> setter)
{
    std::function<bool()> getter;
    if (value)
        getter = [value] { return *value; };
    add_bool_element(label, std::move(getter), std::move(setter));
}

void c_properties_panel::add_bool_element(const mm_string& label, std::function<bool()> getter,
                                          c_properties_setter<bool> setter)
{
    add_row<c_properties_element_bool>(label, std::move(getter), std::move(setter));
}

void c_properties_panel::add_xyz_element(const mm_string& label, const mm_vec3* value,
                                         c_properties_setter<mm_vec3> setter)
{
    add_row<c_properties_element_xyz>(label, value, std::move(setter));
}

void c_properties_panel::add_xyz_f64_element(const mm_string& label, const mm_vec3d* value,
                                             c_properties_setter<mm_vec3d> setter)
{
    add_row<c_properties_element_xyz_f64>(label, value, std::move(setter));
}

void c_properties_panel::add_rotation_f64_element(const mm_string& label, const mm_mat4d* transform,
                                                  c_properties_setter<mm_mat3> setter)
{
    add_row<c_properties_element_rotation_f64>(label, transform, std::move(setter));
}

void c_properties_panel::add_rgba_element(const mm_string& label, const mm_vec4* value,
                                          c_properties_setter<mm_vec4> setter)
{
    add_row<c_properties_element_rgba>(label, value, std::move(setter));
}

c_properties_element_mode& c_properties_panel::add_mode_element(const mm_string& label, std::function<int32_t()> getter,
                                                                c_properties_setter<int32_t> setter)
{
    return add_row<c_properties_element_mode>(label, std::move(getter), std::move(setter));
}

void c_properties_panel::add_file_element(const mm_string& label, const mm_string* value,
                                          c_properties_setter<mm_string> setter)
{
    add_row<c_properties_element_file>(label, *value, std::move(setter), choose_file);
}

void c_properties_panel::refresh()
{
    for (const auto& row : rows)
        row->refresh();
}

void c_properties_panel::apply(const c_properties_context& context)
{
    for (const auto& row : rows)
        row->apply(context);
}
