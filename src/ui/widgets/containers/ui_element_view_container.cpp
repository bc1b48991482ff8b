#include "ui/widgets/containers/ui_element_view_container.h"

#include "ui/widgets/display/ui_element_shapes.h"

void c_ui_element_view_container::set_open(bool open, bool immediate)
{
    fade.is_shown = open;
    if (open || immediate)
        is_visible = open;
    if (!immediate)
        return;
    fade.value = open ? 1 : 0;
    is_opacity_applied = false;
}

void c_ui_element_view_container::init(mm_ui_draw_context& ui)
{
    backdrop = &add<c_ui_element_rectangle>(ui, {}, backdrop_size, e_ui_anchor::centre, ui_color::backdrop);
}

void c_ui_element_view_container::apply_opacity(mm_ui_draw_context& ui)
{
    const uint8_t combined = combine_opacities(fade.get_opacity(), opacity);
    backdrop->set_visible(ui, is_backdrop_shown ? combined : 0);
    set_content_opacity(ui, combined);
    is_opacity_applied = true;
}

void c_ui_element_view_container::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    apply_opacity(ui);
}

void close_with_escape(mm_ui_draw_context& ui, const mm_ui_element& element, uint32_t action)
{
    const mm_ui_element* shown = &element;
    while (shown && shown->is_visible)
        shown = shown->parent;
    if (!shown)
        ui.escape_action = action;
}

void c_ui_element_view_container::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    if (escape_action != 0 && is_open())
        close_with_escape(ui, *this, escape_action);
    is_visible = fade.advance() != 0;
    apply_opacity(ui);
}

void c_ui_element_view_container::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    if (!is_opacity_applied)
        apply_opacity(ui);
    c_ui_element_composite_ext::render(ui, origin);
}

mm_ui_element* c_ui_element_view_container::find_element_at(mm_vec2 point)
{
    return is_open() ? c_ui_element_composite_ext::find_element_at(point) : nullptr;
}

void c_ui_element_view_container::collect_navigable(mm_vec2 origin, const mm_ui_region& region,
                                                    std::vector<mm_ui_navigation_entry>& out)
{
    if (is_open())
        c_ui_element_composite_ext::collect_navigable(origin, region, out);
}
