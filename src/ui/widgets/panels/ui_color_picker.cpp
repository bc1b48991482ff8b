#include "ui/widgets/panels/ui_color_picker.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/ui_helpers.h"

static constexpr float swatch_disc_scale = 0.9f;
static constexpr float preview_ring_size = 0.3f, preview_ring_width = 0.015f;

// Reduces a point button to its outline, so that the disc below it shows.
static void show_only_outline(mm_ui_draw_context& ui, c_ui_element_point_button& button, mm_color8 normal_outline)
{
    button.icon_colors = button.background_colors = {ui_color::none, ui_color::none, ui_color::none};
    button.outline_colors = {normal_outline, ui_color::blue, ui_color::orange};
    button.apply_colors(ui);
}

// ---- Swatches ----

c_ui_color_picker::paint_button::paint_button(float size, mm_color8 color, c_ui_element_toggle_group& group)
    : c_ui_element_composite_ext({}, {size, size}, e_ui_anchor::top_left), color(color), group(group)
{
}

void c_ui_color_picker::paint_button::init(mm_ui_draw_context& ui)
{
    add<c_ui_element_circle>(ui, {}, swatch_disc_scale * size.x, e_ui_anchor::centre, color);
    toggle = &add<c_ui_element_point_button_toggle>(ui, {}, size.x, e_ui_anchor::top_left, swatch_action, filled_sprite,
                                                    e_ui_side::below, &group);
    show_only_outline(ui, *toggle, ui_color::pure_white);
}

c_ui_color_picker::paint_box::paint_box(mm_vec2 position, float swatch_size, float spacing, float width)
    : c_ui_element_composite_ext(position, {width, 0}, e_ui_anchor::top_left),
      swatch_size(swatch_size),
      spacing(spacing)
{
}

void c_ui_color_picker::paint_box::init(mm_ui_draw_context& ui)
{
    grid = &add<c_ui_element_group>(ui, {0.01f, 0}, mm_vec2(), e_ui_anchor::left);
}

void c_ui_color_picker::paint_box::add_color(mm_ui_draw_context& ui, mm_color8 color)
{
    swatches.push_back(&grid->add_child(ui, std::make_unique<paint_button>(swatch_size, color, toggle_group)));
    if (swatches.size() == 1)
        toggle_group.select(*swatches[0]->toggle);
    layout();
}

void c_ui_color_picker::paint_box::clear(mm_ui_draw_context& ui)
{
    for (paint_button* const swatch : std::exchange(swatches, {}))
        grid->remove_child(ui, *swatch);
    layout();
}

void c_ui_color_picker::paint_box::layout()
{
    constexpr size_t columns = 8;
    const auto to_length = [this](size_t cells) { return static_cast<float>(cells) * (swatch_size + spacing); };
    for (size_t i = 0; i < swatches.size(); ++i)
        swatches[i]->position = {to_length(i % columns), -to_length(i / columns)};
    grid->size = {to_length(std::min(swatches.size() + 1, columns)) - spacing,
                  to_length((swatches.size() + columns - 1) / columns) - spacing};
    size = grid->size + mm_vec2{0.03f, 0.05f};
}

c_ui_color_picker::paint_button* c_ui_color_picker::paint_box::find_swatch(mm_color8 color) const
{
    const auto found = std::ranges::find(swatches, color, &paint_button::color);
    return found != swatches.end() ? *found : nullptr;
}

void c_ui_color_picker::paint_box::select_color(mm_color8 color)
{
    paint_button* const swatch = find_swatch(color);
    toggle_group.set_selected(swatch ? swatch->toggle : nullptr, true);
}

void c_ui_color_picker::paint_box::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                    uint32_t flag)
{
    if (listener)
        listener->on_child_clicked(ui, child, 1);
}

// ---- The picker ----

c_ui_color_picker::c_ui_color_picker(mm_vec2 position, uint32_t cancel_action)
    : c_ui_element_composite_ext(position, {0.7f, 1.25f}, e_ui_anchor::top_left), cancel_action(cancel_action)
{
}

void c_ui_color_picker::init(mm_ui_draw_context& ui)
{
    constexpr float preview_size = preview_ring_size - 2 * preview_ring_width;
    constexpr e_ui_anchor top = e_ui_anchor::top;
    background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, e_ui_anchor::top_left, ui_color::backdrop);
    for (paint_box** const box : {&palette_boxes[0], &palette_boxes[1], &palette_boxes[2], &recent_box})
        *box = &add_child(ui, std::make_unique<paint_box>(mm_vec2{(size.x - 0.6f) / 2, 0}, ui_size::row, 0.0f, 0.5f));
    for (uint32_t i = 0; i < 3; ++i)
        sliders[i] = &add<c_ui_element_named_slider>(ui, {}, {0.5f, 0.12f}, top, get_localized_text(e_text::red + i),
                                                     c_slider_range{0, 255, 1, "%1.0f"});
    preview_ring = &add<c_ui_element_circle>(ui, {}, preview_ring_size, top, ui_color::pure_white);
    preview_new =
        &add<c_ui_element_circle>(ui, {}, preview_size, top, color, e_circle_style::filled, e_circle_half::left);
    preview_previous = &add<c_ui_element_circle>(ui, {}, preview_size, top, previous_color, e_circle_style::filled,
                                                 e_circle_half::right);
    apply_button =
        &add_child(ui, create_point_button_with_tooltip(
                           {"action_tick", get_localized_text(e_text::apply), e_ui_side::below}, ui, top, {0.1f, 0}));
    cancel_button = &add_cancel_button(*this, ui, {-0.1f, 0}, cancel_action);
    layout_sections(ui);
}

void c_ui_color_picker::layout_sections(mm_ui_draw_context& ui)
{
    float y = -0.02f;
    const auto stack = [&](mm_ui_element& element, e_section section, float height)
    {
        element.is_visible = visible_sections & section;
        element.position.y = y;
        y -= element.is_visible ? height : 0;
    };
    stack(*palette_boxes[0], section_palette_1, 0.1f);
    stack(*palette_boxes[1], section_palette_2, 0.1f);
    stack(*palette_boxes[2], section_palette_3, 0.175f);
    stack(*recent_box, section_recent, 0.1f);
    stack(*sliders[0], section_sliders, 0.15f);
    stack(*sliders[1], section_sliders, 0.15f);
    stack(*sliders[2], section_sliders, 0.125f);
    preview_ring->position.y = y;
    preview_new->position.y = preview_previous->position.y = y - preview_ring_width;
    apply_button->position.y = cancel_button->position.y = y - preview_ring_width - 0.32f;
    background->set_size(ui, {size.x, 0.2f - apply_button->position.y});
}

void c_ui_color_picker::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    close_with_escape(ui, *this, cancel_action);
    const auto read = [this](uint32_t i) { return static_cast<uint8_t>(std::lround(sliders[i]->slider->get_value())); };
    preview_new->color = color = {read(0), read(1), read(2), 255};
    for (paint_box* const box : {palette_boxes[0], palette_boxes[1], palette_boxes[2], recent_box})
        box->select_color(color);
}

void c_ui_color_picker::set_color(mm_ui_draw_context& ui, mm_color8 new_color, bool set_previous)
{
    if (set_previous)
        preview_previous->color = previous_color = new_color;
    preview_new->color = color = new_color;
    const uint8_t channels[] = {color.r, color.g, color.b};
    for (uint32_t i = 0; i < 3; ++i)
        sliders[i]->slider->set_value(ui, channels[i], true);
}

void c_ui_color_picker::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag)
{
    if (flag != 0)
        set_color(ui, static_cast<paint_button&>(child).color, false);
}

void c_ui_color_picker::commit_recent_color(mm_ui_draw_context& ui)
{
    if (std::ranges::any_of(palette_boxes, [this](const paint_box* box) { return box->find_swatch(color) != nullptr; }))
        return;
    std::erase(recent_colors, color);
    recent_colors.insert(recent_colors.begin(), color);
    recent_colors.resize(std::min(recent_colors.size(), max_recent_colors));
    recent_box->clear(ui);
    for (const mm_color8 recent : recent_colors)
        recent_box->add_color(ui, recent);
}

// ---- The color button ----

c_ui_color_button::c_ui_color_button(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& label,
                                     uint32_t action)
    : c_ui_element_composite_ext(position, size, anchor), label(label), action(action)
{
}

void c_ui_color_button::init(mm_ui_draw_context& ui)
{
    disc = &add<c_ui_element_circle>(ui, {}, swatch_disc_scale * size.x, e_ui_anchor::centre, ui_color::pure_white);
    button =
        &add_child(ui, create_point_button_with_tooltip(
                           {.icon_name = filled_sprite, .tooltip_text = label, .action_id = action, .size = size.x}, ui,
                           e_ui_anchor::top_left, {}));
    set_selected(ui, false);
}

mm_color8 c_ui_color_button::get_color() const
{
    return disc->color;
}

void c_ui_color_button::set_color(mm_color8 color)
{
    disc->color = color;
}

void c_ui_color_button::set_selected(mm_ui_draw_context& ui, bool selected)
{
    show_only_outline(ui, *button, selected ? ui_color::orange : ui_color::pure_white);
}
