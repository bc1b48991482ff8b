#include "render/base/ui/ui_element_button_push.h"

mm_ui_element_button_push::mm_ui_element_button_push(mm_vec2 position, float width,
                                                     const std::array<mm_string, 3>& sprite_names,
                                                     uint32_t press_action, uint32_t release_action)
    : mm_ui_element_composite(position, {width, 1}, e_ui_anchor::centre),
      sprite_names(sprite_names),
      press_action(press_action),
      release_action(release_action)
{
}

void mm_ui_element_button_push::init(mm_ui_draw_context& ui)
{
    for (uint32_t i = 0; i < 3; ++i)
    {
        if (const mm_ui_sprite* const sprite = ui.find_sprite(sprite_names[i]))
        {
            pictures[i] = sprite->picture;
            sprite_sizes[i] = sprite->pixel_size;
        }
    }
    if (sprite_sizes[normal].x <= 0)
        return;
    const float pixel_scale = size.x / sprite_sizes[normal].x;
    for (mm_vec2& sprite_size : sprite_sizes)
        sprite_size *= pixel_scale;
    size.y = sprite_sizes[normal].y;
}

void mm_ui_element_button_push::set_enabled(bool enabled)
{
    if (std::exchange(is_enabled, enabled) != enabled)
        state = normal;
}

void mm_ui_element_button_push::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    if (pictures[state].texture)
        ui.draw({.position = origin + (size - sprite_sizes[state]) * 0.5f,
                 .size = sprite_sizes[state],
                 .color = state == normal ? normal_color : hover_color,
                 .picture = pictures[state]});
    mm_ui_element_composite::render(ui, origin);
}

mm_ui_element* mm_ui_element_button_push::find_element_at(mm_vec2 point)
{
    const float radius = hit_scale * size.x / 2;
    const bool is_hit =
        is_circular ? vec2_length_squared(point - size * 0.5f) < radius * radius : contains(point / hit_scale);
    return is_hit ? this : nullptr;
}

void mm_ui_element_button_push::on_hover_begin(mm_ui_draw_context& ui)
{
    if (is_enabled && !is_pressed)
        state = hover;
}

void mm_ui_element_button_push::on_hover_end(mm_ui_draw_context& ui)
{
    if (!is_pressed)
        state = normal;
}

void mm_ui_element_button_push::on_select_begin(mm_ui_draw_context& ui)
{
    if (is_enabled)
        state = hover;
}

void mm_ui_element_button_push::on_press(mm_ui_draw_context& ui, mm_vec2 point)
{
    if (!is_enabled)
        return;
    state = pressed;
    ui.post_action(press_action);
}

void mm_ui_element_button_push::on_release(mm_ui_draw_context& ui, mm_vec2 point)
{
    state = normal;
    if (is_enabled && is_hovered)
        ui.post_action(release_action);
}
