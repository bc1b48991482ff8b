#include "ui/widgets/ui_helpers.h"

#include "platform/machine/crash_handler.h"
#include "platform/platform_api.h"
#include "render/base/camera.h"
#include "render/base/ui/bitmap_font.h"

std::unique_ptr<c_ui_element_point_button> create_point_button_with_tooltip(const c_ui_tooltip_button_style& style,
                                                                            mm_ui_draw_context& ui, e_ui_anchor anchor,
                                                                            mm_vec2 position)
{
    auto button =
        std::make_unique<c_ui_element_point_button>(position, style.size, anchor, style.action_id, style.icon_name);
    button->set_tooltip(ui, style.tooltip_text, style.side, style.tooltip_width);
    return button;
}

std::unique_ptr<c_ui_element_text_icon> create_text_icon(const mm_string& icon_name, const mm_string& text,
                                                         e_circle_style style, e_ui_anchor anchor, mm_vec2 position,
                                                         float width)
{
    return std::make_unique<c_ui_element_text_icon>(position, mm_vec2{width, ui_size::button}, anchor, icon_name, text,
                                                    style, ui_look::plain(e_ui_anchor::right));
}

mm_string get_short_name(const mm_string& name, uint32_t max_length)
{
    if (name.length() <= max_length)
        return escape_style_tags(name);
    mm_string cut = name.substr(0, max_length);
    cut.remove_malformed_utf8(); // The last character may be incomplete.
    return escape_style_tags(cut + "...");
}

std::unique_ptr<c_ui_element_text> create_version_label()
{
    constexpr mm_vec2 position = {0.03f, 0.01f}, size = {2, 0.1f};
    constexpr c_ui_text_look look = {
        .scale = 0.00035f, .line_spacing = 1.1f, .alignment = e_ui_anchor::bottom_left, .has_plate = true};
    const mm_string text = mm_string(g_application_version) + (sizeof(void*) == 4 ? " 32Bit" : " 64Bit");
    return std::make_unique<c_ui_element_text>(position, size, e_ui_anchor::bottom_left, text, look);
}

std::optional<mm_vec2> find_place_on_screen(const mm_ui_draw_context& ui, const mm_camera& camera,
                                            const mm_vec3d& point)
{
    if (vec3d_dot(vec3d_init_from_vec3(camera.forward), point - mat4d_get_translation(camera.transform)) <= 0)
        return std::nullopt;
    const mm_vec2 on_screen = camera.project_to_screen(point);
    const float aspect = ui.platform.aspect_ratio;
    return aspect > 1 ? mm_vec2{on_screen.x * aspect, on_screen.y} : mm_vec2{on_screen.x, on_screen.y / aspect};
}

bool place_at_world_point(const mm_ui_draw_context& ui, mm_ui_element& element, const mm_camera& camera,
                          const mm_vec3d& point)
{
    const std::optional<mm_vec2> place = find_place_on_screen(ui, camera, point);
    element.position = place.value_or(element.position);
    return place.has_value();
}
