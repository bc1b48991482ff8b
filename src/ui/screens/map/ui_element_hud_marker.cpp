#include "ui/screens/map/ui_element_hud_marker.h"

#include "platform/platform_api.h"
#include "render/base/camera.h"
#include "ui/widgets/display/ui_element_pictures.h"

void c_ui_element_hud_marker::init(mm_ui_draw_context& ui)
{
    constexpr float width = 0.0375f;
    constexpr mm_color8 colour = {22, 21, 19, 255};
    constexpr e_ui_anchor centre = e_ui_anchor::centre;
    arrow = &add<c_ui_element_rotation_image>(ui, {}, width * 2.5f, centre, "playercircle", colour);
    background = &add<c_ui_element_icon_rectangle>(ui, {}, width * 2, centre, "circle", colour);
    icon = &add<c_ui_element_icon_rectangle>(ui, {}, width, centre, "waypoint", ui_colour::light);
    label_text = &add<c_ui_element_text>(ui, {0, width + 0.05f}, {0.8f, 0}, centre, label, ui_look::plain(centre));
}

void c_ui_element_hud_marker::place(mm_ui_draw_context& ui, const mm_vec3d& target, const mm_camera& camera)
{
    constexpr float frame = 0.9f, fade_distance = 10, label_radius = 0.2f;
    const mm_vec3d way = target - mat4d_get_translation(camera.transform);
    const auto distance = static_cast<float>(std::sqrt(vec3d_dot(way, way)));
    mm_vec2 point = camera.project_to_screen(target);
    if (!(distance > 0) || !std::isfinite(point.x) || !std::isfinite(point.y))
        return;
    const bool is_behind = vec3d_dot(way, {camera.forward.x, camera.forward.y, camera.forward.z}) < 0;
    if (is_behind)
        point = point == mm_vec2{} ? mm_vec2{-1, 0} : point * -1.0f;
    const float excess = std::max(std::abs(point.x), std::abs(point.y)) / frame;
    arrow->is_visible = is_behind || excess > 1;
    if (arrow->is_visible)
        point /= excess;
    arrow->angle = std::atan2(-point.x, point.y);
    position = {point.x * ui.platform.aspect_ratio, point.y};

    const float centre_alpha = std::clamp(2 - 2 * std::hypot(point.x, point.y) / label_radius, 0.0f, 1.0f);
    const float distance_alpha = std::min(distance * distance / (fade_distance * fade_distance), 1.0f);
    if (centre_alpha > 0)
        label_text->set_text(ui, label + (distance >= 1000 ? mm_string::from_float(distance / 1000, " (%.1fkm)")
                                                           : mm_string::from_float(distance, " (%.0fm)")));
    icon_alpha += (std::max(distance_alpha, centre_alpha) - icon_alpha) * 0.1f;
    label_alpha += (centre_alpha - label_alpha) * 0.1f;
    set_all_visible(ui, static_cast<uint8_t>(icon_alpha * 255), {arrow, background, icon});
    label_text->set_visible(ui, static_cast<uint8_t>(label_alpha * 255));
}
