#include "ui/widgets/display/ui_element_capsule_tooltip.h"

#include "render/base/ui/ui_element_image.h"
#include "ui/widgets/containers/ui_element_clip_container.h"
#include "ui/widgets/display/ui_element_shapes.h"

static constexpr float bubble_margin = 0.0255f; // Sum of the margins on both sides of the content.
static constexpr float bubble_arrow_size = 0.04f;
static constexpr float bubble_arrow_overlap = 0.01275f;
static constexpr float bubble_slide = 0.1f;

// Indexed by the tooltip's side.
static constexpr struct
{
    const char* sprite;
    e_ui_anchor anchor;
} bubble_arrows[] = {{"main_ui_tooltip_down", e_ui_anchor::bottom},
                     {"main_ui_tooltip_up", e_ui_anchor::top},
                     {"main_ui_tooltip_right", e_ui_anchor::right},
                     {"main_ui_tooltip_left", e_ui_anchor::left}};

c_ui_element_capsule_tooltip::c_ui_element_capsule_tooltip(mm_vec2 point, mm_vec2 size, mm_color8 colour,
                                                           e_ui_side side)
    : c_ui_element_composite_ext(point, size, e_ui_anchor::top_left),
      point(point),
      colour(colour),
      side(side),
      shown_opacity(colour.a)
{
}

void c_ui_element_capsule_tooltip::init(mm_ui_draw_context& ui)
{
    if (background)
        return;
    background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, e_ui_anchor::top_left, colour);
    add_arrow(ui);
    apply_opacities(ui);
}

void c_ui_element_capsule_tooltip::add_arrow(mm_ui_draw_context& ui)
{
    const auto& [sprite, from] = bubble_arrows[static_cast<uint32_t>(side)];
    arrow = &add<mm_ui_element_image>(ui, {}, bubble_arrow_size, from, colour, sprite);
}

void c_ui_element_capsule_tooltip::set_side(mm_ui_draw_context& ui, e_ui_side new_side)
{
    if (std::exchange(side, new_side) == new_side || !arrow)
        return;
    remove_child(ui, *arrow);
    add_arrow(ui);
    update_layout(ui);
}

void c_ui_element_capsule_tooltip::set_colour(mm_ui_draw_context& ui, mm_color8 new_colour)
{
    colour = background->colour = new_colour;
    apply_opacities(ui);
}

void c_ui_element_capsule_tooltip::update_layout(mm_ui_draw_context& ui)
{
    if (content)
        background->set_size(ui, content->size + mm_vec2{bubble_margin, bubble_margin});
    const mm_vec2 bubble = background->size;

    // Offset the bubble from the top left corner so that the arrow overlaps it slightly.
    const float overlap = content ? bubble_arrow_overlap : 0;
    const bool is_arrow_first = side == e_ui_side::below || side == e_ui_side::right;
    const float inset = is_arrow_first ? bubble_arrow_size - overlap : overlap;
    const bool is_upright = side == e_ui_side::above || side == e_ui_side::below;
    size = bubble + (is_upright ? mm_vec2{0, bubble_arrow_size} : mm_vec2{bubble_arrow_size, 0});
    background->position = is_upright ? mm_vec2{0, -inset} : mm_vec2{inset, 0};
    if (content)
        content->position =
            background->position + mm_vec2{bubble.x - content->size.x, content->size.y - bubble.y} * 0.5f;
    place();
    apply_opacities(ui);
}

void c_ui_element_capsule_tooltip::place()
{
    const mm_vec2 offsets[] = {
        {-size.x / 2, slide + size.y}, {-size.x / 2, slide}, {slide - size.x, size.y / 2}, {slide, size.y / 2}};
    position = point + offsets[static_cast<uint32_t>(side)];
}

void c_ui_element_capsule_tooltip::apply_opacities(mm_ui_draw_context& ui)
{
    const uint8_t combined = combine_opacities(current_opacity, opacity);
    set_all_visible(ui, combined, {background, content});
    arrow->colour = with_opacity(colour, combined);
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
    return side == e_ui_side::above || side == e_ui_side::right ? bubble_slide : -bubble_slide;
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
        place();
        apply_opacities(ui);
    }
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
