#include "ui/widgets/display/ui_element_text.h"

#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/ui_draw_context.h"

c_ui_element_text::c_ui_element_text(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& text,
                                     const c_ui_text_look& look)
    : c_ui_element_composite_ext(position, size, anchor), text(text), look(look)
{
}

void c_ui_element_text::init(mm_ui_draw_context& ui)
{
    geometry.font = ui.primary_font.get();
    geometry.box = size; // Resizing alone doesn't change this, so lines keep their wrap width.
    update_layout(ui);
}

void c_ui_element_text::update_layout(mm_ui_draw_context& ui)
{
    geometry.styles[0] = {look.color};
    geometry.alignment = look.alignment;
    geometry.scale = look.scale;
    geometry.line_spacing = look.line_spacing;
    const mm_string shown = escape_unknown_tags(text);
    geometry.set_text(ui.resource_manager, shown);
    if (!look.fits_height)
        return;
    size.y = geometry.total_height;
    geometry.box = size;
    geometry.set_text(ui.resource_manager, shown);
}

void c_ui_element_text::update_vertex_colors(mm_ui_draw_context& ui)
{
    geometry.recolor(ui.resource_manager, escape_unknown_tags(text), look.color);
}

void c_ui_element_text::set_text(mm_ui_draw_context& ui, const mm_string& new_text)
{
    if (text == new_text)
        return;
    text = new_text;
    update_layout(ui);
}

void c_ui_element_text::set_color(mm_ui_draw_context& ui, mm_color8 color)
{
    if (std::exchange(look.color, color) != color)
        update_vertex_colors(ui);
}

void c_ui_element_text::release(mm_ui_draw_context& ui)
{
    geometry.release(ui.resource_manager);
    c_ui_element_composite_ext::release(ui);
}

void c_ui_element_text::draw_plate(mm_ui_draw_context& ui, mm_vec2 origin) const
{
    constexpr mm_vec2 margin = {0.01f, 0.004f};
    constexpr mm_color8 plate_color = {22, 22, 20, 170};
    const mm_vec2 extent = {geometry.widest_line, geometry.total_height}, spare = size - extent;
    const auto cell = static_cast<uint32_t>(look.alignment); // of a 3 x 3 grid, from the top left corner
    const mm_vec2 corner = {spare.x * static_cast<float>(cell % 3) / 2, spare.y * static_cast<float>(2 - cell / 3) / 2};
    ui.draw({origin + corner - margin, extent + margin * 2, with_opacity(plate_color, opacity)});
}

void c_ui_element_text::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    if (look.has_plate && geometry.geometry)
        draw_plate(ui, origin);
    ui.draw_text(origin, size, geometry.geometry, opacity);
}

void c_ui_element_text::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    if (size == new_size)
        return;
    size = new_size;
    update_layout(ui);
}
