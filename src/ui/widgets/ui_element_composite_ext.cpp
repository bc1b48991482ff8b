#include "ui/widgets/ui_element_composite_ext.h"

#include "render/base/ui/ui_draw_context.h"

void c_ui_element_composite_ext::on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                               int32_t amount)
{
    if (listener)
        listener->on_child_drag(ui, *this, amount);
}

void c_ui_element_composite_ext::on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                c_ui_element_composite_ext& hovered, uint32_t flag)
{
    if (listener)
        listener->on_child_hover(ui, *this, hovered, flag);
}

void c_ui_element_composite_ext::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                  uint32_t flag)
{
    if (listener)
        listener->on_child_clicked(ui, *this, flag);
}

void c_ui_element_composite_ext::release(mm_ui_draw_context& ui)
{
    mm_ui_element_composite::release(ui);
    ui.forget(*this);
}

void c_ui_element_composite_ext::on_hover_begin(mm_ui_draw_context& ui)
{
    if (listener)
        listener->on_child_hover(ui, *this, *this, 0);
}

void c_ui_element_composite_ext::on_release(mm_ui_draw_context& ui, mm_vec2 point)
{
    if (listener)
        listener->on_child_clicked(ui, *this, 0);
}

void c_ui_element_composite_ext::on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved,
                                                 int32_t wheel_steps)
{
    if (listener && wheel_steps != 0)
        listener->on_child_drag(ui, *this, wheel_steps);
}

bool c_ui_element_composite_ext::handle_char(mm_ui_draw_context& ui, uint32_t character)
{
    return listener && listener->handle_char(ui, character);
}

bool c_ui_element_composite_ext::handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action)
{
    return listener && listener->handle_key(ui, key, action);
}

bool c_ui_element_composite_ext::handle_key_repeat(mm_ui_draw_context& ui, int32_t key)
{
    return listener && listener->handle_key_repeat(ui, key);
}

void c_ui_element_composite_ext::set_children_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    for (const std::unique_ptr<mm_ui_element>& child : get_children())
    {
        if (auto* const widget = dynamic_cast<c_ui_element_composite_ext*>(child.get()))
            widget->set_visible(ui, opacity);
    }
}

void set_all_visible(mm_ui_draw_context& ui, uint8_t opacity, std::initializer_list<c_ui_element_composite_ext*> parts)
{
    for (c_ui_element_composite_ext* const part : parts)
    {
        if (part)
            part->set_visible(ui, opacity);
    }
}

void c_ui_element_group::on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount)
{
    if (listener)
        listener->on_child_drag(ui, child, amount);
}

void c_ui_element_group::on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                        c_ui_element_composite_ext& hovered, uint32_t flag)
{
    if (listener)
        listener->on_child_hover(ui, child, hovered, flag);
}

void c_ui_element_group::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag)
{
    if (listener)
        listener->on_child_clicked(ui, child, flag);
}
