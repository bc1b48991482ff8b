#include "ui/widgets/display/ui_element_capsule_tooltip.h"

#include "render/base/ui/ui_element_image.h"
#include "ui/widgets/containers/ui_element_clip_container.h"
#include "ui/widgets/display/ui_element_shapes.h"

static constexpr float bubble_margin = 0.05f; // Sum of the margins on both sides. The sprite's edge takes half of it.
static constexpr float bubble_arrow_size = 0.04f;
static constexpr float bubble_arrow_overlap = 0.01275f;
static constexpr float bubble_slide = 0.1f;
static constexpr float screen_margin = 0.01f;

// Indexed by the tooltip's side.
static constexpr struct
{
    const char* sprite;
    e_ui_anchor anchor;
} bubble_arrows[] = {{"main_ui_tooltip_down", e_ui_anchor::bottom},
                     {"main_ui_tooltip_up", e_ui_anchor::top},
                     {"main_ui_tooltip_right", e_ui_anchor::right},
                     {"main_ui_tooltip_left", e_ui_anchor::left}};

c_ui_element_capsule_tooltip::c_ui_element_capsule_tooltip(mm_vec2 point, mm_vec2 size, mm_color8 color, e_ui_side side)
    : c_ui_element_composite_ext(point, size, e_ui_anchor::top_left),
      point(point),
      color(color),
      side(side),
      shown_side(side),
      shown_opacity(color.a)
{
}

void c_ui_element_capsule_tooltip::init(mm_ui_draw_context& ui)
{
    if (background)
        return;
    background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, e_ui_anchor::top_left, color);
    add_arrow(ui);
    apply_opacities(ui);
}

void c_ui_element_capsule_tooltip::add_arrow(mm_ui_draw_context& ui)
{
    const auto& [sprite, from] = bubble_arrows[static_cast<uint32_t>(shown_side)];
    arrow = &add<mm_ui_element_image>(ui, {}, bubble_arrow_size, from, color, sprite);
}

void c_ui_element_capsule_tooltip::set_side(mm_ui_draw_context& ui, e_ui_side new_side)
{
    if (std::exchange(side, new_side) != new_side && arrow)
        update_layout(ui);
}

void c_ui_element_capsule_tooltip::set_color(mm_ui_draw_context& ui, mm_color8 new_color)
{
    color = background->color = new_color;
    apply_opacities(ui);
}

void c_ui_element_capsule_tooltip::update_layout(mm_ui_draw_context& ui)
{
    if (content)
        background->set_size(ui, content->size + mm_vec2{bubble_margin, bubble_margin});
    fit_to_screen(ui);
    apply_opacities(ui);
}

// Returns how far to move the tooltip so that it is on the screen.
mm_vec2 c_ui_element_capsule_tooltip::get_way_to_screen() const
{
    const mm_ui_element* screen = this;
    while (screen->parent)
        screen = screen->parent;
    if (screen == this)
        return {};
    const mm_vec2 margin = {screen_margin, screen_margin}, corner = get_absolute_position();
    const mm_vec2 below = margin - corner, beyond = corner + size + margin - screen->size;
    return {below.x > 0 ? below.x : std::min(-beyond.x, 0.0f), below.y > 0 ? below.y : std::min(-beyond.y, 0.0f)};
}

// Puts the tooltip on the other side of its point if only that has room for it, and shifts it along the screen's edge.
void c_ui_element_capsule_tooltip::fit_to_screen(mm_ui_draw_context& ui)
{
    const auto has_room = [&](e_ui_side candidate)
    {
        shift = {};
        arrange(ui, candidate);
        const mm_vec2 way = get_way_to_screen(), direction = get_direction(candidate);
        return way.x * direction.x + way.y * direction.y == 0;
    };
    const auto opposite = static_cast<e_ui_side>(static_cast<uint32_t>(side) ^ 1);
    if (!has_room(side) && !has_room(opposite))
        arrange(ui, side);
    const mm_vec2 way = get_way_to_screen(), reach = (background->size - mm_vec2{0.1f, 0.1f}) * 0.5f;
    if (get_direction(shown_side).x == 0)
        shift.x = std::clamp(way.x, -std::max(reach.x, 0.0f), std::max(reach.x, 0.0f));
    else
        shift.y = std::clamp(way.y, -std::max(reach.y, 0.0f), std::max(reach.y, 0.0f));
    arrow->position = shift * -1.0f;
    place();
}

// Lays out the parts for a side, and places the tooltip where it is after its slide.
void c_ui_element_capsule_tooltip::arrange(mm_ui_draw_context& ui, e_ui_side new_side)
{
    if (std::exchange(shown_side, new_side) != new_side)
    {
        remove_child(ui, *arrow);
        add_arrow(ui);
        apply_opacities(ui);
    }
    const mm_vec2 bubble = background->size;

    // Offset the bubble from the top left corner so that the arrow overlaps it slightly.
    const float overlap = content ? bubble_arrow_overlap : 0;
    const bool is_arrow_first = shown_side == e_ui_side::below || shown_side == e_ui_side::right;
    const float inset = is_arrow_first ? bubble_arrow_size - overlap : overlap;
    const bool is_upright = shown_side == e_ui_side::above || shown_side == e_ui_side::below;
    size = bubble + (is_upright ? mm_vec2{0, bubble_arrow_size} : mm_vec2{bubble_arrow_size, 0});
    background->position = is_upright ? mm_vec2{0, -inset} : mm_vec2{inset, 0};
    if (content)
        content->position =
            background->position + mm_vec2{bubble.x - content->size.x, content->size.y - bubble.y} * 0.5f;
    const mm_vec2 offsets[] = {{-size.x / 2, size.y}, {-size.x / 2, 0}, {-size.x, size.y / 2}, {0, size.y / 2}};
    position = resting_position = point + offsets[static_cast<uint32_t>(shown_side)];
}

void c_ui_element_capsule_tooltip::place()
{
    const bool is_upright = shown_side == e_ui_side::above || shown_side == e_ui_side::below;
    position = resting_position + shift + (is_upright ? mm_vec2{0, slide} : mm_vec2{slide, 0});
}

void c_ui_element_capsule_tooltip::apply_opacities(mm_ui_draw_context& ui)
{
    const uint8_t combined = combine_opacities(current_opacity, opacity);
    set_all_visible(ui, combined, {background, content});
    arrow->color = with_opacity(color, combined);
    is_visible = opacity != 0 && (is_shown || current_opacity != 0);
}

void c_ui_element_capsule_tooltip::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    if (opacity == 0)
        hide(true);
    apply_opacities(ui);
}

// ---- Fading ----

float c_ui_element_capsule_tooltip::get_distant_slide() const
{
    return shown_side == e_ui_side::above || shown_side == e_ui_side::right ? bubble_slide : -bubble_slide;
}

void c_ui_element_capsule_tooltip::show()
{
    if (std::exchange(is_shown, true))
        return;
    is_visible = true;
    opacity_blend = {static_cast<float>(current_opacity), static_cast<float>(shown_opacity)};
    slide_blend = {get_distant_slide(), 0};
    step = 0;
}

void c_ui_element_capsule_tooltip::hide(bool immediately)
{
    const bool was_shown = std::exchange(is_shown, false);
    if (immediately)
    {
        is_visible = false;
        current_opacity = 0;
        step = fade_steps;
    }
    else if (was_shown)
    {
        opacity_blend = {static_cast<float>(current_opacity), 0};
        slide_blend = {0, get_distant_slide()};
        step = 0;
    }
}

void c_ui_element_capsule_tooltip::update(mm_ui_draw_context& ui)
{
    if (step < fade_steps)
    {
        // Quadratic ease-in-out.
        const float t = static_cast<float>(++step) / fade_steps;
        const float part = t < 0.5f ? 2 * t * t : 1 - 2 * (1 - t) * (1 - t);
        current_opacity = static_cast<uint8_t>(std::lerp(opacity_blend.start, opacity_blend.end, part));
        slide = std::lerp(slide_blend.start, slide_blend.end, part);
        apply_opacities(ui);
    }
    if (is_visible)
        fit_to_screen(ui); // What it points at may have moved.
    c_ui_element_composite_ext::update(ui);
}

void c_ui_element_capsule_tooltip::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    if (!is_overlay)
        render_unclipped(*this, ui, origin);
}

void c_ui_element_capsule_tooltip::render_overlay(mm_ui_draw_context& ui, mm_vec2 origin)
{
    if (is_overlay)
        render_unclipped(*this, ui, origin);
}
