#include "render/base/ui/ui_element_image.h"

mm_ui_element_image::mm_ui_element_image(mm_vec2 position, float width, e_ui_anchor anchor, mm_color8 color,
                                         const mm_string& sprite_name)
    : mm_ui_element(position, {width, width}, anchor), color(color), sprite_name(sprite_name)
{
}

void mm_ui_element_image::set_sprite(mm_ui_draw_context& ui, const mm_string& name)
{
    sprite_name = name;
    ui.look_up_picture(name, picture);
    const mm_vec2 extent = picture.uv_max - picture.uv_min;
    if (extent.x != 0)
        size.y = size.x * extent.y / extent.x;
}

void mm_ui_element_image::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    if (picture.texture)
        ui.draw({.position = origin, .size = size, .color = color, .picture = picture});
}
