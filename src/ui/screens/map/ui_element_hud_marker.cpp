#include "ui/screens/map/ui_element_hud_marker.h"

#include "foundation/math/values.h"
#include "platform/platform_api.h"
#include "render/base/camera.h"
#include "ui/screens/map/ui_element_mission_tooltip.h"
#include "ui/widgets/display/ui_element_pictures.h"

namespace
{
constexpr float marker_width = 0.0375f;

// Returns how far a screen point is from the centre, or from the horizon ahead if that is nearer: a boat that is under
// way raises its bow, and the pilot's eyes with it.
float get_distance_from_course(const mm_vec2& point, const mm_camera& camera)
{
    constexpr float max_horizon = 0.6f; // above that, a label would leave the screen
    const mm_vec3d level = {camera.forward.x, 0, camera.forward.z};
    const float horizon = std::clamp(camera.project_to_screen(mat4d_get_translation(camera.transform) + level).y,
                                     -max_horizon, max_horizon);
    return std::hypot(point.x, point.y - std::clamp(point.y, std::min(horizon, 0.0f), std::max(horizon, 0.0f)));
}

struct c_marker_look
{
    const char* disc = "circle";
    mm_color8 disc_color = ui_color::error; // Also the arrow's.
    const char* icon = "waypoint";
    mm_color8 icon_color = ui_color::light;
    float icon_scale = 1;
    // The marker is hidden up to the first distance and fades in up to the second, in meters.
    float near_distance = 0, far_distance = 10;
};

c_marker_look get_marker_look(int32_t kind)
{
    switch (kind)
    {
    case 0:
        return {.disc = "dashedcircle", .icon = "mission"};
    case 1:
    case 6:
        return {"circle", ui_color::none, "survivor", ui_color::error, 2};
    case 2:
        return {"circle", ui_color::none, "delivery_object", ui_color::error, 2};
    case c_ui_element_hud_marker::waypoint_kind:
        return {.disc_color = {22, 21, 19, 255}};
    case 5:
        return {"circle", ui_color::none, "firemarker", {252, 176, 45, 255}, 2, 200, 250};
    case 7:
        return {"circle", ui_color::none, "icemarker", {60, 244, 244, 255}, 2};
    case 8:
        return {.disc = "dashedcircle", .icon = "questionmark"};
    default:
        return {.icon_scale = kind >= 9 && kind <= 19 ? 2.0f : 1.0f};
    }
}
} // namespace

void c_ui_element_hud_marker::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor centre = e_ui_anchor::centre;
    arrow = &add<c_ui_element_rotation_image>(ui, {}, marker_width * 2.5f, centre, "playercircle", ui_color::none);
    background = &add<c_ui_element_icon_rectangle>(ui, {}, marker_width * 2, centre, "circle", ui_color::none);
    icon = &add<c_ui_element_icon_rectangle>(ui, {}, marker_width, centre, "waypoint", ui_color::light);
    c_ui_text_look label_look = ui_look::plain(centre);
    label_look.has_plate = true; // distant targets are in front of the pale horizon
    // The waypoint is often at the mission, whose label is above it.
    const float label_y = (marker_width + 0.05f) * (kind == waypoint_kind ? -1.0f : 1.0f);
    label_text = &add<c_ui_element_text>(ui, {0, label_y}, {0.8f, 0}, centre, label, label_look);
    configure(ui, kind, label);
}

void c_ui_element_hud_marker::configure(mm_ui_draw_context& ui, int32_t new_kind, const mm_string& new_label)
{
    kind = new_kind;
    label = new_label;
    const c_marker_look look = get_marker_look(kind);
    arrow->color = background->color = look.disc_color;
    background->set_icon(ui, look.disc);
    icon->set_icon(ui, look.icon);
    icon->color = look.icon_color;
    icon->size = mm_vec2{marker_width, marker_width} * look.icon_scale;
}

void c_ui_element_hud_marker::place(mm_ui_draw_context& ui, const mm_vec3d& target, const mm_camera& camera,
                                    float seconds)
{
    constexpr float frame = 0.9f, label_radius = 0.2f, fade_per_tick = 0.1f;
    // A fainter label is a grey box without a text.
    constexpr float min_label_alpha = 0.8f, min_fading_alpha = 0.4f;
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

    const c_marker_look look = get_marker_look(kind);
    const float near_squared = look.near_distance * look.near_distance;
    const float centre_alpha = std::clamp(2 - 2 * get_distance_from_course(point, camera) / label_radius, 0.0f, 1.0f);
    const float distance_alpha = std::clamp(
        (distance * distance - near_squared) / (look.far_distance * look.far_distance - near_squared), 0.0f, 1.0f);
    if (std::max(centre_alpha, label_alpha) > 0.01f) // also while it fades
        label_text->set_text(ui, label + " (" + format_distance(distance) + ")");
    const float faded = 1 - std::pow(1 - fade_per_tick, seconds * ticks_per_second);
    icon_alpha += (std::max(distance_alpha, centre_alpha) - icon_alpha) * faded;
    const float new_label_alpha = centre_alpha > 0 ? std::lerp(min_label_alpha, 1.0f, centre_alpha) : 0;
    label_alpha += (new_label_alpha - label_alpha) * faded;
    const auto opacity = static_cast<uint8_t>(icon_alpha * 255);
    set_all_visible(ui, look.disc_color.a == 0 ? uint8_t{0} : opacity, {arrow, background});
    icon->set_visible(ui, opacity);
    label_text->set_visible(ui, label_alpha < min_fading_alpha ? uint8_t{0} : static_cast<uint8_t>(label_alpha * 255));
}
