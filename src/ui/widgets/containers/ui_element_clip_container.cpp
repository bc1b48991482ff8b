#include "ui/widgets/containers/ui_element_clip_container.h"

#include "render/base/ui/ui_draw_context.h"

void c_ui_element_clip_container::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    render_clipped(*this, ui, origin);
}

mm_ui_element* c_ui_element_clip_container::find_element_at(mm_vec2 point)
{
    const bool is_inside = mm_ui_region{{}, size}.overlaps({point, point});
    return is_inside ? c_ui_element_composite_ext::find_element_at(point) : nullptr;
}

void render_clipped(mm_ui_element_composite& widget, mm_ui_draw_context& ui, mm_vec2 origin)
{
    ui.scissor.push_scissor(ui.platform, origin, widget.size);
    widget.mm_ui_element_composite::render(ui, origin);
    ui.scissor.pop_scissor();
}

void render_unclipped(mm_ui_element_composite& widget, mm_ui_draw_context& ui, mm_vec2 origin)
{
    ui.scissor.set_scissor_clipping(false);
    widget.mm_ui_element_composite::render(ui, origin);
    ui.scissor.set_scissor_clipping(true);
}
