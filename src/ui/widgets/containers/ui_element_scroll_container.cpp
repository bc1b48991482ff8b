#include "ui/widgets/containers/ui_element_scroll_container.h"

#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

#include <algorithm>

static constexpr float thumb_width = 0.02f;
static constexpr float scroll_per_wheel_step = 0.1f;

// The scroll bar's thumb. It reports a move to its listener as a drag with amount 0. A press on the track moves it
// there.
class c_ui_element_scrollbar final : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void init(mm_ui_draw_context& ui) override
    {
        capsule = &add<c_ui_element_capsule_vertical>(ui, {}, size, e_ui_anchor::top_left, ui_color::blue);
    }
    void update(mm_ui_draw_context& ui) override { capsule->color = is_pressed ? ui_color::orange : ui_color::blue; }
    mm_ui_element* find_element_at(mm_vec2 point) override { return contains(point) ? this : nullptr; }
    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override
    {
        drag_start = position.y;
        if (point.y < 0 || point.y > size.y)
        {
            position.y += point.y - size.y / 2;
            listener->on_child_drag(ui, *this, 0);
        }
    }
    void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) override
    {
        if (!is_pressed)
            return c_ui_element_composite_ext::on_pointer_move(ui, point, moved, wheel_steps);
        position.y += moved.y;
        listener->on_child_drag(ui, *this, 0);
    }
    bool cancel_drag(mm_ui_draw_context& ui) override
    {
        position.y = drag_start;
        listener->on_child_drag(ui, *this, 0);
        return true;
    }
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override
    {
        capsule->set_visible(ui, opacity);
        is_visible = opacity != 0;
    }
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override
    {
        capsule->set_size(ui, new_size);
        size = capsule->size;
    }

private:
    c_ui_element_capsule_vertical* capsule = nullptr;
    float drag_start = 0;
};

// Covers the container below the items, so that the wheel also works over empty space.
class c_ui_element_scroll_container::c_ui_element_empty_scroll_receiver final : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    mm_ui_element* find_element_at(mm_vec2 point) override { return contains(point) ? this : nullptr; }
};

c_ui_element_scroll_container::c_ui_element_scroll_container(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                             float spacing)
    : c_ui_element_clip_container(position, size, anchor), spacing(spacing)
{
}

void c_ui_element_scroll_container::init(mm_ui_draw_context& ui)
{
    receiver = &add<c_ui_element_empty_scroll_receiver>(ui, {}, size, e_ui_anchor::top_left);
    track = &add<c_ui_element_capsule_vertical>(ui, {(ui_size::track - thumb_width) / 2, 0}, {ui_size::track, size.y},
                                                e_ui_anchor::top_right, ui_color::dark);
    thumb = &add<c_ui_element_scrollbar>(ui, {}, {thumb_width, size.y}, e_ui_anchor::top_right);
    layout_children(ui);
}

// ---- Items ----

bool c_ui_element_scroll_container::is_item(const c_ui_element_composite_ext& child) const
{
    return std::find(content.begin(), content.end(), &child) != content.end();
}

void c_ui_element_scroll_container::remove_content(mm_ui_draw_context& ui, c_ui_element_composite_ext& item)
{
    if (!content.remove_value(&item))
        return;
    for (c_ui_element_composite_ext** const noted : {&hovered_item, &clicked_item})
    {
        if (*noted == &item)
            *noted = nullptr;
    }
    remove_child(ui, item);
    layout_children(ui);
}

void c_ui_element_scroll_container::clear_content(mm_ui_draw_context& ui)
{
    while (!content.empty())
        remove_child(ui, *content.pop_front());
    hovered_item = clicked_item = nullptr;
    layout_children(ui);
}

void c_ui_element_scroll_container::show_scroll_bar(mm_ui_draw_context& ui)
{
    thumb->set_visible(ui, get_overflow() > 0 ? opacity : 0);
    track->set_visible(ui, get_overflow() > 0 || !hides_unused_track ? opacity : 0);
}

void c_ui_element_scroll_container::layout_children(mm_ui_draw_context& ui)
{
    float next = 0;
    for (c_ui_element_composite_ext* const item : content)
    {
        if (!include_hidden && !item->is_visible)
            continue;
        item->position.y = -next;
        next += item->size.y + spacing;
    }
    content_length = std::max(next - spacing, 0.0f);
    show_scroll_bar(ui);
    set_target(target_scroll);
}

// ---- Scrolling ----

void c_ui_element_scroll_container::scroll_to(float offset)
{
    set_target(offset);
    scroll = target_scroll;
}

// Cancels the content offset for the scroll bar and the receiver, which must not scroll.
void c_ui_element_scroll_container::place_fixed_parts(mm_ui_draw_context& ui)
{
    const float overflow = get_overflow();
    const float part = overflow > 0 ? std::min(scroll / overflow, 1.0f) : 0;
    thumb->set_size(ui, {thumb_width, overflow > 0 ? size.y * size.y / content_length : size.y});
    thumb->position.y = -scroll - (size.y - thumb->size.y) * part;
    track->position.y = receiver->position.y = -scroll;
}

void c_ui_element_scroll_container::update(mm_ui_draw_context& ui)
{
    c_ui_element_clip_container::update(ui);
    ease_towards(scroll, target_scroll);
    place_fixed_parts(ui);
}

mm_ui_element* c_ui_element_scroll_container::find_element_at(mm_vec2 point)
{
    mm_ui_element* const found = c_ui_element_clip_container::find_element_at(point);
    const bool is_on_track = found == receiver && thumb->is_visible && point.x > size.x - thumb_width;
    return is_on_track ? thumb : found;
}

void c_ui_element_scroll_container::on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                  int32_t amount)
{
    const float thumb_travel = size.y - thumb->size.y;
    if (&child == thumb && amount == 0 && thumb_travel > 0)
    {
        scroll_to(-(thumb->position.y + scroll) / thumb_travel * get_overflow());
        place_fixed_parts(ui);
    }
    else if (get_overflow() > 0)
        set_target(target_scroll - static_cast<float>(amount) * scroll_per_wheel_step);
    else if (amount != 0) // Let an enclosing container scroll instead.
        c_ui_element_clip_container::on_child_drag(ui, child, amount);
}

void c_ui_element_scroll_container::on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                   c_ui_element_composite_ext& hovered, uint32_t flag)
{
    if (!is_item(child))
        return;
    hovered_item = &child;
    if (ui.is_navigating)
    {
        const float bottom = hovered.get_absolute_position().y - get_absolute_position().y;
        if (bottom < 0)
            set_target(scroll - bottom);
        else if (bottom + hovered.size.y > size.y)
            set_target(scroll + size.y - bottom - hovered.size.y);
    }
    c_ui_element_clip_container::on_child_hover(ui, child, hovered, flag);
}

void c_ui_element_scroll_container::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                     uint32_t flag)
{
    if (!is_item(child))
        return;
    clicked_item = &child;
    c_ui_element_clip_container::on_child_clicked(ui, child, flag);
}

// ---- Drawing and size ----

void c_ui_element_scroll_container::render_overlay(mm_ui_draw_context& ui, mm_vec2 origin)
{
    ui.scissor.push_scissor(ui.platform, origin, size);
    c_ui_element_clip_container::render_overlay(ui, origin);
    ui.scissor.pop_scissor();
}

void c_ui_element_scroll_container::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    is_visible = opacity != 0;
    show_scroll_bar(ui);
    for (c_ui_element_composite_ext* const item : content)
        item->set_visible(ui, opacity);
}

void c_ui_element_scroll_container::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    size = receiver->size = new_size;
    track->set_height(size.y);
    layout_children(ui);
    place_fixed_parts(ui);
}
