#include "ui/widgets/display/ui_component_warning.h"

#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/ui_helpers.h"
#include "ui/widgets/ui_style.h"
#include "vehicle/framework/component_base.h"

static constexpr float warning_size = 0.1f;
static constexpr mm_vec2 error_point = {0.05f, -0.0525f}, error_size = {0.6f, 0.1f};

// Returns the closest place for the icon that covers none of the points, preferably above.
static mm_vec2 find_free_place(const mm_vec2& wanted, std::span<const mm_vec2> kept_free)
{
    constexpr float step = warning_size * 0.9f, min_distance = warning_size * 0.8f;
    constexpr mm_vec2 offsets[] = {{0, 0},        {0, step},  {step, 0},     {-step, 0},    {step, step},
                                   {-step, step}, {0, -step}, {0, 2 * step}, {2 * step, 0}, {-2 * step, 0}};
    for (const mm_vec2& offset : offsets)
        if (std::ranges::none_of(kept_free,
                                 [&](const mm_vec2& point) {
                                     return vec2_length_squared(wanted + offset - point) < min_distance * min_distance;
                                 }))
            return wanted + offset;
    return wanted + offsets[1];
}

void c_ui_component_warning::update_warning_icon(mm_ui_draw_context& ui, mm_ui_element_composite& container,
                                                 const c_scene_vehicle_component_base& component,
                                                 const mm_vec3d& position, const mm_camera& camera, bool is_hovered,
                                                 bool show, e_ui_side tooltip_side, std::span<const mm_vec2> kept_free)
{
    const bool is_wanted = show && component.has_missing_input();
    if (is_wanted && !warning_icon)
        warning_icon = &container.add_child(
            ui, std::make_unique<c_ui_element_icon>(mm_vec2(), warning_size, e_ui_anchor::centre, "warning",
                                                    warning_yellow, warning_black, e_circle_style::filled));
    if (!warning_icon)
        return;
    warning_icon->is_visible = is_wanted && place_at_world_point(ui, *warning_icon, camera, position);
    if (warning_icon->is_visible)
        warning_icon->position = find_free_place(warning_icon->position, kept_free);
    if (!error_tooltip)
        return;
    if (!warning_icon->is_visible || !is_hovered || error_text->text.empty())
        return error_tooltip->hide(!warning_icon->is_visible);
    error_tooltip->set_side(ui, tooltip_side);
    error_tooltip->show();
}

void c_ui_component_warning::update_error_tooltip(mm_ui_draw_context& ui,
                                                  const c_scene_vehicle_component_base& component)
{
    mm_string message;
    component.update_error_tooltip(message);
    if (!warning_icon || (!error_tooltip && message.empty()))
        return;
    if (!error_tooltip)
    {
        error_tooltip = &warning_icon->add_child(ui, std::make_unique<c_ui_element_capsule_tooltip>(
                                                         error_point, error_size, warning_yellow, e_ui_side::below));
        error_text = &error_tooltip->set_content(
            ui, std::make_unique<c_ui_element_text>(mm_vec2(), error_size, e_ui_anchor::top_left, "Error",
                                                    ui_look::wrapped(e_ui_anchor::centre, warning_black)));
    }
    error_text->set_text(ui, message);
    error_tooltip->update_layout(ui);
}

bool c_ui_component_warning::is_icon_at(const mm_ui_draw_context& ui, mm_vec2 pointer) const
{
    return warning_icon && warning_icon->is_visible && warning_icon->contains_screen_point(ui.platform, pointer);
}

void c_ui_component_warning::remove(mm_ui_draw_context& ui)
{
    if (warning_icon)
        warning_icon->parent->remove_child(ui, *warning_icon);
    *this = {};
}
