#include "ui/screens/map/ui_element_mission_tooltip.h"

#include "platform/platform_api.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/display/ui_element_text_icon.h"

#include <algorithm>

static constexpr float mission_text_margin = 0.0425f;

void c_ui_element_mission_tooltip::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    constexpr c_ui_text_look title = {ui_color::light, 0.0006f, 0.9f, e_ui_anchor::bottom_left};
    const float width = size.x - 2 * mission_text_margin;
    c_ui_text_look small = ui_look::small(corner);
    small.fits_height = true;
    background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, corner, ui_color::dark);
    add<c_ui_element_text>(ui, {mission_text_margin, -ui_size::gap}, {width, ui_size::row}, corner,
                           get_localized_text(e_text::mission), title);
    add<c_ui_element_rectangle>(ui, {mission_text_margin, -ui_size::gap * 1.5f - ui_size::row}, {width, ui_size::line},
                                corner, ui_color::grey);
    name_text = &add<c_ui_element_text>(ui, {mission_text_margin, 0}, {width, 0}, corner, "",
                                        ui_look::wrapped(corner, ui_color::orange));
    description_text = &add<c_ui_element_text>(ui, {mission_text_margin, 0}, {width, 0}, corner, "", small);
    distance_label =
        &add<c_ui_element_text_icon>(ui, {mission_text_margin, 0}, {width / 2, ui_size::row}, corner, "distance", "",
                                     e_circle_style::none, ui_look::small(e_ui_anchor::right));
    distance_label->set_colors(ui_color::grey, ui_color::light);
    footer_text = &add<c_ui_element_text>(ui, {mission_text_margin, 0}, {width, 0}, corner, "",
                                          ui_look::wrapped(e_ui_anchor::top, ui_color::orange));
    is_visible = false;
}

void c_ui_element_mission_tooltip::show(mm_ui_draw_context& ui, const mm_string& name, const mm_string& description,
                                        float distance, mm_vec2 point, const mm_string& footer)
{
    name_text->set_text(ui, name);
    description_text->set_text(ui, description);
    distance_label->set_text(ui, format_distance(distance));
    footer_text->set_text(ui, footer);
    float y = -ui_size::gap * 2 - ui_size::row;
    for (c_ui_element_text* const text : {name_text, description_text})
    {
        text->position.y = y;
        if (!text->text.empty())
            y -= text->size.y + ui_size::gap;
    }
    distance_label->position.y = y;
    footer_text->position.y = y - ui_size::row - ui_size::gap;
    size.y = footer_text->size.y + ui_size::gap - footer_text->position.y;
    background->set_size(ui, size);
    position = place_map_tooltip(ui, point, size);
    is_visible = true;
}

mm_vec2 place_map_tooltip(const mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 size)
{
    constexpr float distance = 0.06f, top = 0.78f; // The map's buttons and counters are above the top.
    const float reach = std::max(ui.platform.aspect_ratio - size.x / 2, 0.0f);
    const float above = point.y + distance + size.y / 2, below = point.y - distance - size.y / 2;
    return {std::clamp(point.x, -reach, reach), above + size.y / 2 > top ? std::min(below, top - size.y / 2) : above};
}

mm_string format_distance(float meters)
{
    return meters >= 1000 ? mm_string::from_float(meters / 1000, "%.1fkm") : mm_string::from_float(meters, "%.0fm");
}
