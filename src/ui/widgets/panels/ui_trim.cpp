#include "ui/widgets/panels/ui_trim.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/ui_element_image.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

static constexpr mm_vec2 trim_pad_centres[] = {{-0.25f, -0.02f}, {0.15f, -0.02f}};
static constexpr float trim_dot_travel = 0.04f; // For a value of 1.
static constexpr uint32_t trim_highlight_updates = 10;

mm_string c_ui_trim::format_value(uint32_t index) const
{
    return mm_string::from_float(values[index], index % 2 == 0 ? "x: %.2f" : "y: %.2f");
}

void c_ui_trim::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor centre = e_ui_anchor::centre;
    add<c_ui_element_rounded_rectangle>(ui, {}, {0.9f, 0.3f}, centre, ui_color::backdrop);
    add<c_ui_element_text>(ui, {0, 0.1f}, {0.7f, 0.1f}, centre, get_localized_text(e_text::trim),
                           ui_look::wrapped(e_ui_anchor::left, ui_color::orange));
    for (uint32_t pad = 0; pad < 2; ++pad)
    {
        const mm_vec2 middle = trim_pad_centres[pad];
        add<c_ui_element_rectangle>(ui, middle, {0.09f, ui_size::line}, centre, ui_color::grey);
        add<c_ui_element_rectangle>(ui, middle, {ui_size::line, 0.09f}, centre, ui_color::grey);
        add<mm_ui_element_image>(ui, middle, 0.25f, centre, ui_color::pure_white, "checkbox_empty");
        dots[pad] = &add<c_ui_element_circle>(ui, middle, 0.025f, centre, ui_color::pure_white);
        for (const uint32_t i : {2 * pad, 2 * pad + 1})
            read_outs[i] = &add<c_ui_element_text>(ui, middle + mm_vec2{0.25f, i % 2 == 0 ? 0.03f : -0.03f}, {0.3f, 0},
                                                   centre, format_value(i), ui_look::small(e_ui_anchor::left));
    }
}

void c_ui_trim::set_values(const std::array<float, 4>& new_values)
{
    for (uint32_t i = 0; i < 4; ++i)
    {
        if (std::exchange(values[i], new_values[i]) != new_values[i])
            highlight_counters[i] = trim_highlight_updates;
    }
}

void c_ui_trim::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    for (uint32_t pad = 0; pad < 2; ++pad)
    {
        const bool is_changed = highlight_counters[2 * pad] != 0 || highlight_counters[2 * pad + 1] != 0;
        dots[pad]->color = is_changed ? ui_color::orange : ui_color::pure_white;
        dots[pad]->position = trim_pad_centres[pad] + mm_vec2{values[2 * pad], values[2 * pad + 1]} * trim_dot_travel;
    }
    for (uint32_t i = 0; i < 4; ++i)
    {
        read_outs[i]->set_text(ui, format_value(i));
        read_outs[i]->set_color(ui, highlight_counters[i] != 0 ? ui_color::orange : ui_color::light);
        highlight_counters[i] -= highlight_counters[i] != 0;
    }
}
