#include "render/base/ui/ui_draw_context.h"

#include "foundation/io/file_system.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_texture.h"
#include "render/base/ui/atlas_description.h"
#include "render/base/ui/ui_element.h"

#include <algorithm>

void mm_ui_draw_context::draw(mm_ui_drawing drawing)
{
    drawing.clip = scissor.get_box();
    drawings.push_back(drawing);
}

void mm_ui_draw_context::draw_text(mm_vec2 origin, mm_vec2 size, const mm_resource_geometry* text, uint8_t opacity)
{
    if (text)
        draw({origin, size, {255, 255, 255, opacity}, text, {primary_font_texture}});
}

void mm_ui_draw_context::post_action(uint32_t action)
{
    if (action != 0)
        actions.push_back(action);
}

uint32_t mm_ui_draw_context::add_atlas(const mm_string& name, uint32_t width, uint32_t height)
{
    atlases.push_back({name, width, height,
                       resource_manager.create_texture(mm_file_root::rom, name, {.wrap = e_texture_wrap::clamp})});
    return static_cast<uint32_t>(atlases.size() - 1);
}

void mm_ui_draw_context::add_sprite(const mm_string& name, uint32_t atlas, int32_t x0, int32_t x1, int32_t y0,
                                    int32_t y1)
{
    const mm_ui_atlas& source = atlases[atlas];
    const auto to_uv = [&](int32_t x, int32_t y) -> mm_vec2
    {
        return {static_cast<float>(x) / static_cast<float>(source.width),
                static_cast<float>(y) / static_cast<float>(source.height)};
    };
    sprites.push_back({name,
                       {source.texture, to_uv(x0, y0), to_uv(x1, y1)},
                       {static_cast<float>(x1 - x0), static_cast<float>(y1 - y0)}});
}

void mm_ui_draw_context::load_atlas(mm_file_system& files, const mm_string& path)
{
    mm_atlas_description description;
    if (!description.load(files, path) || description.width == 0 || description.height == 0)
        return;
    const uint32_t width = description.width, height = description.height;
    const uint32_t atlas = add_atlas(description.name, width, height);
    const auto to_pixel = [](float fraction, uint32_t pixels)
    { return static_cast<int32_t>(std::lround(fraction * static_cast<float>(pixels))); };
    for (const mm_atlas_region& region : description.regions)
        add_sprite(region.name, atlas, to_pixel(region.left, width), to_pixel(region.right, width),
                   to_pixel(region.bottom, height), to_pixel(region.top, height));
}

const mm_ui_sprite* mm_ui_draw_context::find_sprite(const mm_string& name) const
{
    const auto found = std::ranges::find(sprites, name, &mm_ui_sprite::name);
    return found != sprites.end() ? &*found : nullptr;
}

void mm_ui_draw_context::look_up_picture(const mm_string& sprite_name, mm_ui_picture& picture) const
{
    if (const mm_ui_sprite* const sprite = find_sprite(sprite_name))
        picture = sprite->picture;
}

void mm_ui_draw_context::release_atlases()
{
    for (const mm_ui_atlas& atlas : atlases)
        resource_manager.textures.release_resource(atlas.texture);
    atlases.clear();
    sprites.clear();
}

// In set_focus and set_hover, a callback may remove the new element, which resets the pointer to null.
void mm_ui_draw_context::set_focus(mm_ui_element* element)
{
    if (mm_ui_element* const old = std::exchange(focus_element, element))
    {
        old->is_pressed = false;
        old->on_select_end(*this);
    }
    if (focus_element)
        focus_element->on_select_begin(*this);
}

void mm_ui_draw_context::set_hover(mm_ui_element* element)
{
    if (mm_ui_element* const old = std::exchange(hover_element, element))
    {
        old->is_hovered = false;
        old->on_hover_end(*this);
    }
    if (hover_element)
    {
        hover_element->is_hovered = true;
        hover_element->on_hover_begin(*this);
    }
}

void mm_ui_draw_context::forget(const mm_ui_element& element)
{
    is_text_entry_active &= focus_element != &element;
    for (mm_ui_element** const place : {&focus_element, &hover_element, &navigation_scope, &preferred_hover})
    {
        if (*place == &element)
            *place = nullptr;
    }
}
