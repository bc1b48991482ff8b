#include "render/base/ui/ui_element_graphic.h"

mm_ui_element_text::mm_ui_element_text(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color,
                                       const mm_string& text, e_ui_anchor alignment, float scale, float line_spacing)
    : mm_ui_element(position, size, anchor), text(text)
{
    geometry.alignment = alignment;
    geometry.scale = scale;
    geometry.line_spacing = line_spacing;
    geometry.styles[0] = {color};
}

void mm_ui_element_text::init(mm_ui_draw_context& ui)
{
    geometry.font = ui.primary_font.get();
    geometry.box = size;
    geometry.set_text(ui.resource_manager, text);
}

void mm_ui_element_text::set_text(mm_ui_draw_context& ui, const mm_string& new_text)
{
    if (text == new_text)
        return;
    text = new_text;
    geometry.set_text(ui.resource_manager, text);
}

void mm_ui_element_text::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    ui.draw_text(origin, size, geometry.geometry, 255);
}
