#include "game_states/hud/ui_tutorial_popup_interface.h"

#include "game_states/simulation/camera_controller.h"
#include "platform/platform_api.h"
#include "render/base/camera.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

#include <algorithm>

mm_vec2 project_onto_screen(const mm_camera& camera, const mm_vec3d& point, float aspect_ratio)
{
    constexpr float border = 0.9f;
    mm_vec2 projected = camera.project_to_screen(point);
    if (!std::isfinite(projected.x) || !std::isfinite(projected.y))
        projected = {};
    const float extent = std::max(std::abs(projected.x), std::abs(projected.y));
    if (vec3d_dot(point - camera.transform.columns[3].xyz, camera.transform.columns[2].xyz) < 0)
        projected = extent > 0 ? projected * (-border / extent) : mm_vec2{-border, 0};
    else if (extent > border)
        projected = projected * (border / extent);
    return {projected.x * aspect_ratio, projected.y};
}

void c_ui_tutorial_popup_interface::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    box = &add<c_ui_element_rounded_rectangle>(ui, {}, size, centre, ui_color::backdrop);
    label = &add<c_ui_element_text>(ui, {}, {0.245f, 0.085f}, centre, "", ui_look::wrapped(centre));
    is_visible = false;
}

void c_ui_tutorial_popup_interface::place(mm_ui_draw_context& ui, const mm_camera& camera,
                                          const std::optional<mm_mat4d>& attachment)
{
    const float aspect = ui.platform.aspect_ratio;
    is_visible = is_shown && (!is_in_world || attachment);
    if (is_in_world && attachment)
    {
        const mm_vec3d target = *attachment * point;
        position = project_onto_screen(camera, target, aspect);
        position.y += c_ui_element_rounded_rectangle::min_size / 2;
        is_visible &= render_distance == 0 || render_distance > vec3d_distance(camera.transform.columns[3].xyz, target);
    }
    else if (!is_in_world)
        position = {static_cast<float>(point.x) * std::max(aspect, 1.0f),
                    static_cast<float>(point.z) / std::min(aspect, 1.0f)};
    label->set_text(ui, text);
    box->set_size(ui, label->size + mm_vec2{0.05f, 0.05f});

    // Keeps a long text on the screen.
    const mm_vec2 reach = {std::max(std::max(aspect, 1.0f) - box->size.x / 2, 0.0f),
                           std::max(1 / std::min(aspect, 1.0f) - box->size.y / 2, 0.0f)};
    position = {std::clamp(position.x, -reach.x, reach.x), std::clamp(position.y, -reach.y, reach.y)};
}

std::optional<mm_mat4d> c_ui_tutorial_popup_interface::follow(const std::optional<mm_mat4d>& attachment, uint64_t step,
                                                              float interpolation)
{
    if (std::exchange(followed_step, step) != step)
        previously_followed = std::exchange(followed, attachment);
    return attachment && followed && previously_followed
               ? interpolate_transform(*previously_followed, *followed, interpolation)
               : attachment;
}
