#include "render/base/ui/ui_element.h"

#include "platform/platform_api.h"
#include "render/base/ui/ui_draw_context.h"

mm_vec2 mm_ui_element::get_absolute_position() const
{
    return parent ? parent->get_absolute_position() + parent->get_child_offset(*this) : mm_vec2();
}

mm_vec2 mm_ui_element::screen_to_local(const mm_platform_api& platform, mm_vec2 pointer) const
{
    const mm_ui_element* root = this;
    while (root->parent)
        root = root->parent;
    const float aspect = platform.aspect_ratio;
    const mm_vec2 from_centre =
        aspect > 1 ? mm_vec2{pointer.x * aspect, -pointer.y} : mm_vec2{pointer.x, -pointer.y / aspect};
    return from_centre + root->size * 0.5f - get_absolute_position();
}

mm_ui_element_composite::mm_ui_element_composite(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 fill)
    : mm_ui_element(position, size, anchor), fill(fill), fills_parent_width(size.x < 0), fills_parent_height(size.y < 0)
{
}

void mm_ui_element_composite::adopt(mm_ui_draw_context& ui, std::unique_ptr<mm_ui_element> child, bool is_below)
{
    child->init(ui);
    child->parent = this;
    if (is_below)
        children.push_front(std::move(child));
    else
        children.push_back(std::move(child));
}

void mm_ui_element_composite::remove_child(mm_ui_draw_context& ui, const mm_ui_element& child)
{
    for (uint32_t i = 0; i < children.size(); ++i)
    {
        if (children[i].get() != &child)
            continue;
        ui.forget(child);
        children[i]->release(ui);
        children.remove_at_swap(i);
        return;
    }
}

mm_vec2 mm_ui_element_composite::get_child_offset(const mm_ui_element& child) const
{
    const mm_vec2 free = size - child.size;
    const uint32_t column = static_cast<uint32_t>(child.anchor) % 3, row = static_cast<uint32_t>(child.anchor) / 3;
    return child.position + get_content_offset() +
           mm_vec2{free.x * 0.5f * static_cast<float>(column), free.y * 0.5f * static_cast<float>(2 - row)};
}

void mm_ui_element_composite::release(mm_ui_draw_context& ui)
{
    for (const std::unique_ptr<mm_ui_element>& child : children)
    {
        ui.forget(*child);
        child->release(ui);
    }
    children.clear();
}

void mm_ui_element_composite::update(mm_ui_draw_context& ui)
{
    for (uint32_t i = 0; i < children.size(); ++i) // a child may add or remove others
    {
        if (children[i]->is_visible)
            children[i]->update(ui);
    }
    if (fills_parent_width && parent)
        size.x = parent->size.x;
    if (fills_parent_height && parent)
        size.y = parent->size.y;
}

void mm_ui_element_composite::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    if (fill.a != 0)
        ui.draw({origin, size, fill});
    for (const std::unique_ptr<mm_ui_element>& child : children)
    {
        if (child->is_visible)
            child->render(ui, origin + get_child_offset(*child));
    }
}

void mm_ui_element_composite::render_overlay(mm_ui_draw_context& ui, mm_vec2 origin)
{
    for (const std::unique_ptr<mm_ui_element>& child : children)
    {
        if (child->is_visible)
            child->render_overlay(ui, origin + get_child_offset(*child));
    }
}

// Hit-tests the visible children, topmost first.
template <class question>
static mm_ui_element* find_topmost(const mm_ui_element_composite& parent, mm_vec2 point, question ask)
{
    const auto& children = parent.get_children();
    for (uint32_t i = children.size(); i-- > 0;)
    {
        if (!children[i]->is_visible)
            continue;
        if (mm_ui_element* const found = (*children[i].*ask)(point - parent.get_child_offset(*children[i])))
            return found;
    }
    return nullptr;
}

mm_ui_element* mm_ui_element_composite::find_element_at(mm_vec2 point)
{
    return find_topmost(*this, point, &mm_ui_element::find_element_at);
}

mm_ui_element* mm_ui_element_composite::find_overlay_element_at(mm_vec2 point)
{
    return find_topmost(*this, point, &mm_ui_element::find_overlay_element_at);
}

void mm_ui_element_composite::collect_navigable(mm_vec2 origin, const mm_ui_region& region,
                                                std::vector<mm_ui_navigation_entry>& out)
{
    for (const std::unique_ptr<mm_ui_element>& child : children)
    {
        if (!child->is_visible)
            continue;
        const mm_vec2 corner = origin + get_child_offset(*child);
        if (region.overlaps({corner, corner + child->size}))
        {
            const mm_vec2 half_size = child->size * 0.5f;
            if (child->opens_navigation_entry() && (out.empty() || out.back().element))
                out.push_back({nullptr, corner + half_size, half_size});
            if (child->is_navigation_target() && !out.empty())
                out.back().element = child.get();
        }
        child->collect_navigable(corner, region, out);
    }
}

mm_ui_element* mm_ui_element_composite::find_tab_target(mm_vec2 origin, const mm_ui_region& region)
{
    for (const std::unique_ptr<mm_ui_element>& child : children)
    {
        if (!child->is_visible)
            continue;
        const mm_vec2 corner = origin + get_child_offset(*child);
        if (child->is_tab_target() && region.overlaps({corner, corner + child->size}))
            return child.get();
        if (mm_ui_element* const found = child->find_tab_target(corner, region))
            return found;
    }
    return nullptr;
}

void mm_ui_element_composite::set_alpha(float value)
{
    alpha = value;
    for (const std::unique_ptr<mm_ui_element>& child : children)
        child->set_alpha(value);
}
