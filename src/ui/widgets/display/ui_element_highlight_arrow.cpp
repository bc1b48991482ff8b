#include "ui/widgets/display/ui_element_highlight_arrow.h"

#include "ui/widgets/containers/ui_element_clip_container.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/ui_style.h"

static constexpr float highlight_size = 0.21f;
static constexpr float highlight_gap = 0.02f; // to the point

c_ui_element_highlight_arrow::c_ui_element_highlight_arrow(mm_vec2 position)
    : c_ui_element_composite_ext(position, {highlight_size, highlight_size}, e_ui_anchor::top_left)
{
}

void c_ui_element_highlight_arrow::init(mm_ui_draw_context& ui)
{
    for (c_ui_element_rotation_image*& arrow : arrows)
        arrow = &add<c_ui_element_rotation_image>(ui, {}, size.x, e_ui_anchor::top_left, "highlight_arrow",
                                                  ui_color::orange);
    is_visible = false;
}

void c_ui_element_highlight_arrow::point_at(mm_vec2 point, e_ui_side side)
{
    away = get_direction(side);
    position = point + away * (highlight_gap + size.x / 2) + mm_vec2{-size.x, size.y} * 0.5f;
    for (c_ui_element_rotation_image* const arrow : arrows)
        arrow->angle = std::atan2(away.x, -away.y); // the sprite points upwards
    is_visible = true;
}

void c_ui_element_highlight_arrow::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    phase = (phase + 1) % period;
    for (uint32_t i = 0; i < gliding_count; ++i)
    {
        const float part = static_cast<float>((phase + i * period / gliding_count) % period) / period;
        arrows[i]->set_visible(ui, static_cast<uint8_t>(255 * part));
        arrows[i]->position = away * (size.x * (1 - part));
    }
}

void c_ui_element_highlight_arrow::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    render_unclipped(*this, ui, origin);
}
