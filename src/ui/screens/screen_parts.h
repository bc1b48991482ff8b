// Small helpers that the screens share.
#pragma once

#include "platform/text/localization.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/display/ui_element_text.h"
#include "ui/widgets/ui_helpers.h"
#include "ui/widgets/ui_style.h"

inline constexpr mm_color8 affordable_color = ui_color::good;

// Adds a round button whose tooltip is the text with that id.
inline c_ui_element_point_button& add_icon_button(c_ui_element_composite_ext& parent, mm_ui_draw_context& ui,
                                                  const char* icon, e_text text_id, uint32_t action, e_ui_anchor anchor,
                                                  mm_vec2 position, e_ui_side tooltip_side = e_ui_side::above)
{
    return parent.add_child(ui, create_point_button_with_tooltip(
                                    {icon, get_localized_text(text_id), tooltip_side, action}, ui, anchor, position));
}

// A widget that passes its opacity on to its children.
class c_ui_screen_part : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override { set_children_visible(ui, opacity); }
};

// A view whose widgets are the children of `page`, which fades with it.
class c_ui_screen_view : public c_ui_element_view_container
{
public:
    using c_ui_element_view_container::c_ui_element_view_container;

    void init(mm_ui_draw_context& ui) override
    {
        c_ui_element_view_container::init(ui);
        closed_offset = {0, -ui_size::button};
        page = &add<c_ui_screen_part>(ui, {}, size, e_ui_anchor::top_left);
        set_open(false, true);
    }

protected:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t opacity) override { page->set_visible(ui, opacity); }

    c_ui_screen_part* page = nullptr;
};

// A rectangular button with a centered label.
class c_ui_label_button final : public c_ui_screen_part
{
public:
    c_ui_label_button(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& text, uint32_t action,
                      mm_color8 color)
        : c_ui_screen_part(position, size, anchor), first_text(text), action(action), color(color)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        button =
            &add<c_ui_element_rectangle_button>(ui, {}, size, e_ui_anchor::top_left, action,
                                                c_button_colors{color, ui_color::blue, ui_color::dark_orange}, false);
        label = &add<c_ui_element_text>(ui, {}, size, e_ui_anchor::top_left, first_text,
                                        size.y < 0.08f ? ui_look::small(e_ui_anchor::centre)
                                                       : ui_look::plain(e_ui_anchor::centre));
    }

    c_ui_element_rectangle_button* button = nullptr;
    c_ui_element_text* label = nullptr;

private:
    const mm_string first_text;
    const uint32_t action;
    const mm_color8 color;
};
