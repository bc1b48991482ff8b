// A panel that fades and slides as it opens and closes. It only takes pointer input while open.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"
#include "ui/widgets/ui_style.h"

class c_ui_element_rectangle;

// Lets Escape post an action while the element is on the screen. Call it in each update.
void close_with_escape(mm_ui_draw_context& ui, const mm_ui_element& element, uint32_t action);

class c_ui_element_view_container : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    bool is_open() const { return fade.is_shown; }
    virtual void set_open(bool open, bool immediate);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;
    void collect_navigable(mm_vec2 origin, const mm_ui_region& region,
                           std::vector<mm_ui_navigation_entry>& out) override;
    mm_vec2 get_content_offset() const override { return closed_offset * (1 - fade.value); }
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

    uint32_t escape_action = 0; // Posted by Escape while the panel is open; 0 for none.
    mm_vec2 closed_offset;      // Where the panel slides to when it closes.
    mm_vec2 backdrop_size;      // Set before init.
    bool is_backdrop_shown = false;

protected:
    virtual void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) {}

private:
    void apply_opacity(mm_ui_draw_context& ui);

    c_ui_fade fade;
    uint8_t opacity = 255;
    bool is_opacity_applied = false;
    c_ui_element_rectangle* backdrop = nullptr;
};
