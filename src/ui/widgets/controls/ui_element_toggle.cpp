#include "ui/widgets/controls/ui_element_toggle.h"

#include "ui/widgets/containers/ui_element_clip_container.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

static constexpr float indicator_thickness = 0.01f;

void c_ui_element_toggle_group::select(c_ui_element_toggle_interface& member)
{
    set_selected(&member, is_always_one || !member.is_toggled());
}

void c_ui_element_toggle_group::set_selected(c_ui_element_toggle_interface* member, bool is_on)
{
    for (c_ui_element_toggle_interface* const other : members)
    {
        if (other != member && other->is_toggled())
            other->set_toggled(false);
    }
    if (member)
        member->set_toggled(is_on);
}

c_ui_element_point_button_toggle::c_ui_element_point_button_toggle(mm_vec2 position, float size, e_ui_anchor anchor,
                                                                   uint32_t click_action, const mm_string& icon_name,
                                                                   e_ui_side indicator_side,
                                                                   c_ui_element_toggle_group* group)
    : c_ui_element_point_button(position, size, anchor, click_action, icon_name),
      indicator_side(indicator_side),
      group(group)
{
}

mm_vec2 c_ui_element_point_button_toggle::get_indicator_target() const
{
    return is_toggled() ? mm_vec2() : get_direction(indicator_side) * (2 * indicator_thickness);
}

void c_ui_element_point_button_toggle::init(mm_ui_draw_context& ui)
{
    c_ui_element_point_button::init(ui);
    constexpr e_ui_anchor edges[] = {e_ui_anchor::top, e_ui_anchor::bottom, e_ui_anchor::left, e_ui_anchor::right};
    const e_ui_anchor edge = edges[static_cast<uint32_t>(indicator_side)];
    const mm_vec2 place = get_indicator_target();
    if (indicator_side == e_ui_side::above || indicator_side == e_ui_side::below)
        indicator = &add<c_ui_element_capsule>(ui, place, {size.x, indicator_thickness}, edge, ui_color::orange);
    else
        indicator =
            &add<c_ui_element_capsule_vertical>(ui, place, {indicator_thickness, size.y}, edge, ui_color::orange);
    if (group)
        group->members.push_back(this);
}

void c_ui_element_point_button_toggle::release(mm_ui_draw_context& ui)
{
    if (group)
        group->members.remove_value(static_cast<c_ui_element_toggle_interface*>(this));
    c_ui_element_point_button::release(ui);
}

void c_ui_element_point_button_toggle::update(mm_ui_draw_context& ui)
{
    const mm_vec2 target = get_indicator_target();
    ease_towards(indicator->position.x, target.x);
    ease_towards(indicator->position.y, target.y);
    c_ui_element_point_button::update(ui);
}

void c_ui_element_point_button_toggle::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    render_clipped(*this, ui, origin);
}

void c_ui_element_point_button_toggle::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    indicator->set_visible(ui, new_opacity);
    c_ui_element_point_button::set_visible(ui, new_opacity);
}

void c_ui_element_point_button_toggle::on_click(mm_ui_draw_context& ui)
{
    if (callback)
        callback(ui);
    if (click_action == 0)
        return;
    if (group)
        group->select(*this);
    else
        set_toggled(!is_toggled());
    ui.actions.push_back(click_action);
}
