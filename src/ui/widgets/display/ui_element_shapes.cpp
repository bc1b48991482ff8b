#include "ui/widgets/display/ui_element_shapes.h"

void c_ui_element_shape::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    is_visible = opacity != 0;
}

void c_ui_element_shape::draw_picture(mm_ui_draw_context& ui, mm_vec2 corner, mm_vec2 extent,
                                      const mm_ui_picture& picture, float angle) const
{
    if (picture.texture)
        ui.draw({.position = corner,
                 .size = extent,
                 .color = with_opacity(color, opacity),
                 .picture = picture,
                 .angle = angle});
}

void c_ui_element_rectangle::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    ui.draw({origin, size, with_opacity(color, opacity)});
    c_ui_element_shape::render(ui, origin);
}

// ---- Discs ----

c_ui_element_circle::c_ui_element_circle(mm_vec2 position, float size, e_ui_anchor anchor, mm_color8 color,
                                         e_circle_style style, e_circle_half half)
    : c_ui_element_shape(position, {size, size}, anchor, color), style(style), half(half)
{
}

void c_ui_element_circle::init(mm_ui_draw_context& ui)
{
    if (style != e_circle_style::none)
        ui.look_up_picture(style == e_circle_style::outline ? outline_sprite : filled_sprite, picture);
    const float centre = (picture.uv_min.x + picture.uv_max.x) / 2;
    if (half == e_circle_half::left)
        picture.uv_max.x = centre;
    else if (half == e_circle_half::right)
        picture.uv_min.x = centre;
}

void c_ui_element_circle::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    const float width = half == e_circle_half::whole ? size.x : size.x / 2;
    draw_picture(ui, origin + mm_vec2{half == e_circle_half::right ? width : 0, 0}, {width, size.y}, picture);
}

// ---- Capsules and rounded rectangles ----

c_ui_element_stretched_sprite::c_ui_element_stretched_sprite(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                             mm_color8 color, const mm_string& sprite_name)
    : c_ui_element_shape(position, size, anchor, color), sprite_name(sprite_name)
{
}

void c_ui_element_stretched_sprite::init(mm_ui_draw_context& ui)
{
    ui.look_up_picture(sprite_name, picture);
    set_size(ui, size); // Applies the subclass's minimum size.
}

void c_ui_element_stretched_sprite::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    const mm_vec2 corner = {get_radius(), get_radius()}, uv_centre = (picture.uv_min + picture.uv_max) * 0.5f;
    const mm_vec2 cuts[] = {{}, corner, size - corner, size};
    const mm_vec2 uvs[] = {picture.uv_min, uv_centre, uv_centre, picture.uv_max};
    for (uint32_t row = 0; row < 3; ++row)
    {
        for (uint32_t column = 0; column < 3; ++column)
        {
            const mm_vec2 low = {cuts[column].x, cuts[row].y}, high = {cuts[column + 1].x, cuts[row + 1].y};
            if (high.x > low.x && high.y > low.y)
                draw_picture(ui, origin + low, high - low,
                             {picture.texture, {uvs[column].x, uvs[row].y}, {uvs[column + 1].x, uvs[row + 1].y}});
        }
    }
    c_ui_element_shape::render(ui, origin);
}

void c_ui_element_capsule::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    set_height(new_size.y);
    set_width(new_size.x);
}

void c_ui_element_capsule_vertical::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    set_width(new_size.x);
    set_height(new_size.y);
}

void c_ui_element_rounded_rectangle::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    size = {std::max(new_size.x, min_size), std::max(new_size.y, min_size)};
}

// ---- The fading panel ----

c_ui_element_background::c_ui_element_background(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color,
                                                 bool is_shown)
    : c_ui_element_composite_ext(position, size, anchor), color(color), is_shown(is_shown)
{
}

void c_ui_element_background::set_shown(bool shown)
{
    is_shown = shown;
    is_visible |= shown; // Invisible elements aren't updated.
}

void c_ui_element_background::init(mm_ui_draw_context& ui)
{
    rectangle = &add<c_ui_element_rectangle>(ui, {}, size, e_ui_anchor::top_left, color);
    set_visible(ui, is_shown ? 255 : 0);
}

void c_ui_element_background::update(mm_ui_draw_context& ui)
{
    if (is_shown && fade_step < fade_steps)
        ++fade_step;
    else if (!is_shown && fade_step > 0)
        --fade_step;
    set_visible(ui, static_cast<uint8_t>(255 * fade_step / fade_steps));
}

void c_ui_element_background::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    rectangle->set_visible(ui, opacity);
    is_visible = opacity != 0;
}
