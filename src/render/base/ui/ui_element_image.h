// A sprite whose height follows from its width and its proportions.
#pragma once

#include "render/base/ui/ui_draw_context.h"
#include "render/base/ui/ui_element.h"

class mm_ui_element_image final : public mm_ui_element
{
public:
    mm_ui_element_image(mm_vec2 position, float width, e_ui_anchor anchor, mm_color8 color,
                        const mm_string& sprite_name);

    void set_sprite(mm_ui_draw_context& ui, const mm_string& name); // Keeps the current sprite if the name is unknown.

    void init(mm_ui_draw_context& ui) override { set_sprite(ui, sprite_name); }
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

    mm_color8 color;

private:
    mm_string sprite_name;
    mm_ui_picture picture;
};
