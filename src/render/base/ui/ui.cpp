#include "render/base/ui/ui.h"

#include "platform/input/key_codes.h"
#include "platform/platform_api.h"

#include "foundation/math/values.h"
#include "platform/application_data.h"
#include "render/base/ui/ui_drawer.h"
#include <algorithm>
#include <cmath>
#include <limits>

mm_ui::mm_ui(mm_platform_api& platform, mm_resource_manager& resources, const mm_ui_font& primary_font,
             const mm_ui_font& secondary_font)
    : mm_ui_element_composite({}, {}, e_ui_anchor::centre),
      context{
          platform, resources, primary_font.font, primary_font.texture, secondary_font.font, secondary_font.texture},
      drawer(std::make_unique<mm_ui_drawer>(resources))
{
    camera.transform.columns[3].xyz.z = -1;
    fit_to_screen();
}

mm_ui::mm_ui(mm_platform_api& platform, mm_resource_manager& resources, const c_application_data& fonts)
    : mm_ui(platform, resources, {fonts.interface_font.font, fonts.interface_font.texture},
            {fonts.code_font.font, fonts.code_font.texture})
{
}

mm_ui::~mm_ui()
{
    mm_ui_element_composite::release(context);
    context.release_atlases();
}

void mm_ui::fit_to_screen()
{
    const float aspect = context.platform.aspect_ratio;
    size = aspect > 1 ? mm_vec2{2 * aspect, 2} : mm_vec2{2, 2 / aspect};
    camera.set_bounds(-size.x / 2, size.x / 2, -size.y / 2, size.y / 2);
    camera.update();
}

mm_vec2 mm_ui::to_units(mm_vec2 pointer) const
{
    return {pointer.x * size.x * 0.5f, -pointer.y * size.y * 0.5f};
}

void mm_ui::update(uint32_t now_ms)
{
    if (context.is_navigating)
        hover_navigated();
    const uint32_t elapsed = now_ms - last_update_ms;
    if (elapsed <= step_ms)
        return;
    context.navigation_scope = nullptr;
    context.escape_action = 0;
    mm_ui_element_composite::update(context);
    last_update_ms += std::max(step_ms, elapsed - step_ms);
    if (context.hover_element && !context.is_navigating)
        hover_pointed(); // A scrolled list moves on below the pointer.
    step_with_scroll_stick();
}

void mm_ui::render()
{
    fit_to_screen();
    context.drawings.clear();
    mm_ui_element_composite::render(context, size * -0.5f);
    mm_ui_element_composite::render_overlay(context, size * -0.5f);
    drawer->draw(context.drawings, camera.view_projection);
}

// ---- Hover and focus ----

mm_ui_element* mm_ui::find_element_below(mm_vec2 point)
{
    mm_ui_element* const found = find_overlay_element_at(point);
    return found ? found : find_element_at(point);
}

// Hovers the element below the mouse pointer, unless the pointer drags one.
void mm_ui::hover_pointed()
{
    if (is_select_held)
        return;
    // A button is no longer hovered after a release elsewhere, or when its menu has been hidden in between.
    mm_ui_element* const found = find_element_below(last_point);
    if (found != context.hover_element || (found && !found->is_hovered))
        context.set_hover(found);
}

bool mm_ui::press(const mm_ui_element* pointed, const mm_vec2* point)
{
    if (context.focus_element && context.focus_element != pointed)
        context.focus_element->on_select_end(context);
    context.focus_element = context.hover_element;
    if (!context.focus_element)
        return false;
    context.focus_element->is_pressed = true;
    context.focus_element->on_select_begin(context);
    if (mm_ui_element* const pressed = context.focus_element)
        pressed->on_press(context, point ? *point - pressed->get_absolute_position() : mm_vec2());
    return true;
}

bool mm_ui::release_press(const mm_ui_element* pointed, const mm_vec2* point)
{
    const bool is_cancelled = std::exchange(is_drag_cancelled, false);
    mm_ui_element* const released = context.focus_element;
    if (!released)
        return is_cancelled;
    if (released != pointed)
        released->is_hovered = false;
    released->is_pressed = false;
    if (!is_cancelled)
        released->on_release(context, point ? *point - released->get_absolute_position() : mm_vec2());
    return true;
}

bool mm_ui::cancel_drag()
{
    mm_ui_element* const dragged = is_select_held ? context.focus_element : nullptr;
    if (!dragged || !dragged->is_pressed || !dragged->cancel_drag(context))
        return false;
    dragged->is_pressed = false;
    is_drag_cancelled = true;
    return true;
}

void mm_ui::clear_interaction()
{
    is_select_held = is_drag_cancelled = false; // Whatever takes the input now also receives the release.
    context.set_focus(nullptr);
    context.set_hover(nullptr);
}

// ---- The mouse ----

bool mm_ui::handle_mouse_move(mm_vec2 pointer, mm_vec2 moved, int32_t wheel_steps)
{
    context.is_navigating = context.is_text_entry_active = false;
    const mm_vec2 point = last_point = to_point(pointer);
    hover_pointed();
    if (mm_ui_element* const hovered = context.hover_element)
        hovered->on_pointer_move(context, point - hovered->get_absolute_position(), to_units(moved), wheel_steps);
    return is_select_held && context.focus_element;
}

bool mm_ui::handle_mouse_button(mm_vec2 pointer, int32_t button, int32_t action)
{
    context.is_navigating = context.is_text_entry_active = false;
    context.gamepad_flags = 0;
    if (context.focus_element)
        context.focus_element->handle_mouse_button(context, button, action);
    const bool is_press = action == press_action;
    if (button == 0)
    {
        const mm_vec2 point = last_point = to_point(pointer);
        if (is_press)
            hover_pointed(); // The elements may have changed since the pointer moved.
        if (std::exchange(is_select_held, is_press) == is_press)
            return context.focus_element;
        const mm_ui_element* const pointed = find_element_below(point);
        return is_press ? press(pointed, &point) : release_press(pointed, &point);
    }
    if (is_press)
        context.set_focus(nullptr);
    return context.focus_element;
}

// ---- Gamepads ----

mm_ui_region mm_ui::get_navigation_region() const
{
    const float aspect = context.platform.aspect_ratio;
    return {{-aspect, -1}, {aspect, 1}};
}

std::vector<mm_ui_navigation_entry> mm_ui::collect_entries()
{
    std::vector<mm_ui_navigation_entry> entries;
    const mm_vec2 origin = size * -0.5f;
    if (mm_ui_element* const scope = context.navigation_scope)
        scope->collect_navigable(origin + scope->get_absolute_position(), get_navigation_region(), entries);
    else
        collect_navigable(origin, get_navigation_region(), entries);
    return entries;
}

static const mm_ui_navigation_entry* find_entry(const std::vector<mm_ui_navigation_entry>& entries,
                                                const mm_ui_element* element)
{
    const auto found = std::ranges::find(entries, element, &mm_ui_navigation_entry::element);
    return element && found != entries.end() ? &*found : nullptr;
}

static bool is_inside(const mm_ui_element& container, const mm_ui_element& element)
{
    const mm_ui_element* next = &element;
    while (next && next != &container)
        next = next->parent;
    return next;
}

void mm_ui::hover_navigated()
{
    const std::vector<mm_ui_navigation_entry> entries = collect_entries();
    const auto is_choice = [&](const mm_ui_element* element)
    { return element && element->is_navigation_target() && find_entry(entries, element); };
    const mm_ui_element* const scope = context.navigation_scope;
    mm_ui_element* const hovered = context.hover_element;
    if (hovered && (scope ? !is_inside(*scope, *hovered) : entries.empty()))
        context.preferred_hover = hovered; // Select it again when the dialog closes or its menu returns.
    if (entries.empty())
        return context.set_hover(nullptr);
    mm_ui_element* next = entries[0].element;
    if (!scope && is_choice(context.preferred_hover))
        next = std::exchange(context.preferred_hover, nullptr);
    if (!is_choice(context.hover_element))
        context.set_hover(next);
}

// Cuts an entry to what the lists around it show. Returns false if nothing is left. Lists that contain the current
// element don't count, because they scroll to whatever is chosen.
static bool cut_to_lists(mm_ui_navigation_entry& entry, const mm_ui_element& current, mm_vec2 origin)
{
    mm_vec2 min = entry.centre - entry.half_size, max = entry.centre + entry.half_size;
    for (const mm_ui_element_composite* list = entry.element->parent; list && !is_inside(*list, current);
         list = list->parent)
    {
        if (!list->clips_children())
            continue;
        const mm_vec2 corner = origin + list->get_absolute_position();
        min = {std::max(min.x, corner.x), std::max(min.y, corner.y)};
        max = {std::min(max.x, corner.x + list->size.x), std::min(max.y, corner.y + list->size.y)};
    }
    entry.centre = (min + max) * 0.5f;
    entry.half_size = (max - min) * 0.5f;
    return min.x < max.x && min.y < max.y;
}

static float dot(mm_vec2 a, mm_vec2 b)
{
    return a.x * b.x + a.y * b.y;
}

// Returns the nearest entry in a direction, or null. Entries within one unit straight ahead are preferred.
static const mm_ui_navigation_entry* find_next_entry(const std::vector<mm_ui_navigation_entry>& entries,
                                                     const mm_ui_navigation_entry& current, mm_vec2 direction)
{
    const mm_vec2 centre = current.centre;
    const mm_ui_region way = {
        centre - current.half_size + mm_vec2{std::min(direction.x, 0.0f), std::min(direction.y, 0.0f)},
        centre + current.half_size + mm_vec2{std::max(direction.x, 0.0f), std::max(direction.y, 0.0f)}};
    const mm_ui_navigation_entry* next = nullptr;
    float best = std::numeric_limits<float>::max();
    for (const mm_ui_navigation_entry& entry : entries)
    {
        const mm_ui_region area = {entry.centre - entry.half_size, entry.centre + entry.half_size};
        if (&entry == &current || !way.overlaps(area))
            continue;
        float distance = dot(direction, entry.centre - centre);
        for (const mm_vec2 corner : {area.min, area.max})
        {
            const float to_corner = dot(direction, corner - centre);
            if (to_corner > 0 && to_corner <= distance)
                distance = to_corner;
        }
        if (distance > 0 && distance < best)
        {
            best = distance;
            next = &entry;
        }
    }
    if (next)
        return next;

    const mm_vec2 edge = centre + mm_vec2{direction.x * current.half_size.x, direction.y * current.half_size.y};
    for (const mm_ui_navigation_entry& entry : entries)
    {
        const mm_vec2 way_there = entry.centre - edge;
        const float ahead = dot(way_there, direction);
        const float distance = ahead + std::sqrt(vec2_length_squared(way_there));
        if (&entry != &current && ahead > 0 && distance < best)
        {
            best = distance;
            next = &entry;
        }
    }
    return next;
}

// Hovers the next element in a direction and inside a container. Returns false if there is none.
bool mm_ui::step_hover(mm_vec2 direction, const mm_ui_element& container)
{
    if (!context.hover_element)
        return false;
    std::vector<mm_ui_navigation_entry> entries;
    for (mm_ui_navigation_entry entry : collect_entries())
    {
        if (entry.element && is_inside(container, *entry.element) &&
            cut_to_lists(entry, *context.hover_element, size * -0.5f))
            entries.push_back(entry);
    }
    const mm_ui_navigation_entry* const current = find_entry(entries, context.hover_element);
    if (!current)
        return false;
    const mm_ui_navigation_entry* const next = find_next_entry(entries, *current, direction);
    if (!next)
        return false;
    if (next->element != context.hover_element)
        context.set_hover(next->element);
    return true;
}

void mm_ui::step_with_scroll_stick()
{
    constexpr float min_deflection = 0.5f;
    constexpr uint32_t updates_per_step = 6;
    if (std::abs(scroll_stick) < min_deflection || is_select_held || context.is_text_entry_active)
        updates_to_step = 0;
    else if (context.hover_element && updates_to_step-- == 0)
    {
        context.is_navigating = true;
        updates_to_step = updates_per_step - 1;
        // The widgets around a list may come nearer than its next row, because the list lags behind.
        const mm_ui_element_composite* list = context.hover_element->parent;
        while (list->parent && !list->clips_children())
            list = list->parent;
        step_hover({0, scroll_stick > 0 ? -1.0f : 1.0f}, *list);
    }
}

bool mm_ui::handle_gamepad_axes(mm_vec2 stick)
{
    static constexpr mm_vec2 directions[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
    stick.y = -stick.y;
    const float deflection = vec2_length_squared(stick);
    const bool is_moved = deflection > 0.3f * 0.3f;
    if (is_moved)
    {
        context.is_navigating = true;
        if (context.focus_element)
            context.focus_element->on_pointer_move(context, {}, stick * 0.005f, 0);
    }
    if (deflection < 0.25f * 0.25f)
        is_stick_rearmed = true;
    if (is_select_held || context.is_text_entry_active || !is_stick_rearmed || !is_moved)
        return false;
    is_stick_rearmed = false;

    const float quarters = std::atan2(stick.x, stick.y) * 2 / pi; // clockwise, from the top
    return step_hover(directions[static_cast<uint32_t>(quarters + 4.5f) % 4], *this);
}

mm_ui_element* mm_ui::get_tab_target()
{
    const mm_vec2 origin = size * -0.5f;
    if (mm_ui_element* const scope = context.navigation_scope)
        return scope->find_tab_target(origin + scope->get_absolute_position(), get_navigation_region());
    return find_tab_target(origin, get_navigation_region());
}

bool mm_ui::handle_gamepad_buttons(uint32_t flags, int32_t pad, int32_t button, int32_t action)
{
    context.gamepad_flags = flags;
    context.is_navigating = true;
    const bool is_press = action == press_action;
    if (is_press && flags & ui_gamepad_back && cancel_drag())
        return true;
    if (mm_ui_element* const tabs = is_press ? get_tab_target() : nullptr)
    {
        if (flags & ui_gamepad_tab_left)
            return tabs->on_tab_left(context);
        if (flags & ui_gamepad_tab_right)
            return tabs->on_tab_right(context);
    }
    if (context.navigation_scope && context.navigation_scope->handle_gamepad_button(context, pad, button, action))
        return true;
    if (context.focus_element && context.focus_element->handle_gamepad_button(context, pad, button, action))
        return true;
    const bool ends_press = is_select_held && !is_press; // The menu may have closed since the press.
    if (!(flags & ui_gamepad_select) || (!context.hover_element && !ends_press))
        return false;
    if (std::exchange(is_select_held, is_press) == is_press)
        return context.focus_element;
    return is_press ? press(context.hover_element, nullptr) : release_press(context.hover_element, nullptr);
}

bool mm_ui::handle_char(uint32_t character)
{
    if (context.focus_element)
        context.focus_element->handle_char(context, character);
    return context.focus_element;
}

bool mm_ui::handle_key(int32_t key, int32_t action)
{
    if (key == key_escape && action == press_action && cancel_drag())
        return true;
    if (key == key_escape && action == press_action && context.escape_action != 0)
    {
        context.actions.push_back(std::exchange(context.escape_action, 0));
        return true;
    }
    return context.focus_element && context.focus_element->handle_key(context, key, action);
}

bool mm_ui::handle_key_repeat(int32_t key)
{
    return context.focus_element && context.focus_element->handle_key_repeat(context, key);
}
