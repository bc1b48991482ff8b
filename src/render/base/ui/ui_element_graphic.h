// The engine's plain leaf elements: a rectangle and a text. Unlike widgets, they don't fade and have no listener.
#pragma once

#include "render/base/ui/text_geometry.h"
#include "render/base/ui/ui_draw_context.h"
#include "render/base/ui/ui_element.h"

class mm_ui_element_graphic final : public mm_ui_element
{
public:
    mm_ui_element_graphic(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color)
        : mm_ui_element(position, size, anchor), color(color)
    {
    }

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override { ui.draw({origin, size, color}); }

    mm_color8 color;
};

class mm_ui_element_text final : public mm_ui_element
{
public:
    mm_ui_element_text(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color, const mm_string& text,
                       e_ui_anchor alignment, float scale, float line_spacing);

    const mm_string& get_text() const { return text; }
    void set_text(mm_ui_draw_context& ui, const mm_string& new_text); // Does nothing if the text is unchanged.

    void init(mm_ui_draw_context& ui) override;
    void release(mm_ui_draw_context& ui) override { geometry.release(ui.resource_manager); }
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

    mm_text_geometry geometry;

private:
    mm_string text;
};
