#include "ui/widgets/display/ui_element_pictures.h"

#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_texture.h"
#include "ui/widgets/ui_style.h"

#include "foundation/math/values.h"

// ---- Icons ----

c_ui_element_icon::c_ui_element_icon(mm_vec2 position, float size, e_ui_anchor anchor, const mm_string& icon_name,
                                     mm_color8 icon_color, mm_color8 disc_color, e_circle_style disc_style)
    : c_ui_element_shape(position, {size, size}, anchor, icon_color),
      first_icon_name(icon_name),
      first_disc_color(disc_color),
      disc_style(disc_style)
{
}

void c_ui_element_icon::init(mm_ui_draw_context& ui)
{
    disc = &add<c_ui_element_circle>(ui, {}, size.x, e_ui_anchor::top_left, first_disc_color, disc_style);
    set_icon(ui, first_icon_name);
}

void c_ui_element_icon::set_colors(mm_color8 icon_color, mm_color8 disc_color)
{
    color = icon_color;
    disc->color = disc_color;
}

void c_ui_element_icon::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    constexpr float sprite_part = 0.4f; // Fraction of the disc's size.
    c_ui_element_shape::render(ui, origin);
    draw_picture(ui, origin + size * ((1 - sprite_part) / 2), size * sprite_part, picture);
}

void c_ui_element_icon::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    c_ui_element_shape::set_visible(ui, new_opacity);
    disc->set_visible(ui, new_opacity);
}

void c_ui_element_icon::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    size = new_size;
    disc->set_size(ui, size);
}

c_ui_element_icon_rectangle::c_ui_element_icon_rectangle(mm_vec2 position, float size, e_ui_anchor anchor,
                                                         const mm_string& icon_name, mm_color8 color)
    : c_ui_element_shape(position, {size, size}, anchor, color), first_icon_name(icon_name)
{
}

void c_ui_element_icon_rectangle::set_icon(mm_ui_draw_context& ui, const mm_string& name)
{
    if (name.empty())
        picture = {};
    else
        ui.look_up_picture(name, picture);
}

void c_ui_element_icon_rectangle::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    c_ui_element_shape::render(ui, origin);
    draw_picture(ui, origin, size, picture);
}

c_ui_element_loading_icon::c_ui_element_loading_icon(mm_vec2 position, float size, e_ui_anchor anchor)
    : c_ui_element_rotation_image(position, size, anchor, "loading", ui_color::orange)
{
}

void c_ui_element_loading_icon::update(mm_ui_draw_context& ui)
{
    constexpr float turn = 0.15f; // Radians per update.
    angle = std::fmod(angle - turn, 2 * pi);
    c_ui_element_rotation_image::update(ui);
}

// ---- Images ----

c_ui_element_image::c_ui_element_image(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color,
                                       const c_ui_image_file& file)
    : c_ui_element_shape(position, size, anchor, color), file(file)
{
}

mm_resource_texture* c_ui_element_image::load_thumbnail(mm_ui_draw_context& ui) const
{
    constexpr uint32_t rgba_pixels = 2; // a type of mm_texture_data
    mm_buffer pixels;
    uint32_t width = 0, height = 0;
    if (!file.files || !file.files->load_png_image(file.path, pixels, width, height, file.root) ||
        width != thumbnail_size || height != thumbnail_size)
        return nullptr;
    mm_resource_texture* const texture = ui.resource_manager.create_texture(mm_file_root::rom, "", {});
    if (texture->set_texture_data(rgba_pixels, width, height, pixels))
        return texture;
    ui.resource_manager.textures.release_resource(texture);
    return nullptr;
}

void c_ui_element_image::init(mm_ui_draw_context& ui)
{
    if (target || external_texture || target_holder)
        return;
    own_texture = load_thumbnail(ui);
    if (!own_texture)
        own_texture = ui.resource_manager.create_texture(mm_file_root::rom, "graphics/placeholder_file.txtr", {});
}

void c_ui_element_image::release(mm_ui_draw_context& ui)
{
    if (own_texture)
        ui.resource_manager.textures.release_resource(std::exchange(own_texture, nullptr));
    c_ui_element_shape::release(ui);
}

void c_ui_element_image::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    const mm_resource_target* const held = target_holder && !external_texture ? *target_holder : nullptr;
    if (const mm_resource_target* const shown = target ? target : held)
        ui.draw({.position = origin, .size = size, .color = with_opacity(color, opacity), .target = shown});
    else
        draw_picture(ui, origin, size, {external_texture ? external_texture : own_texture});
}
