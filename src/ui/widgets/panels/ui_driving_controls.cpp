#include "ui/widgets/panels/ui_driving_controls.h"

#include "platform/input/input_action.h"
#include "platform/text/capitals.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/containers/ui_element_clip_container.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

static constexpr float seat_panel_margin = 0.02f, seat_panel_collapsed_height = 0.15f, hint_pitch = 0.05f;
static constexpr uint32_t seat_panel_updates_before_fade = 600;

static c_math_blend_value<float> make_height_blend(float height)
{
    return c_math_blend_value<float>(/*duration*/ 15, height, /*ease-out*/ 2);
}

static c_math_blend_value<float> make_opacity_blend()
{
    return c_math_blend_value<float>(/*duration*/ 15, 1, /*ease-in-out*/ 3);
}

c_ui_driving_controls::c_ui_driving_controls(mm_vec2 position, e_ui_anchor anchor)
    : c_ui_element_composite_ext(position, {0.5f, 0}, anchor),
      height_blend(make_height_blend(0)),
      opacity_blend(make_opacity_blend())
{
}

mm_string c_ui_driving_controls::get_hint() const
{
    return expand_action_placeholders("[$[action_hide_seat_ui]] ") +
           get_localized_text(collapsed ? e_text::show_controls : e_text::hide_controls);
}

static mm_string get_view_hint()
{
    return get_difficulty_settings().third_person_vehicle
               ? expand_action_placeholders("[$[action_camera_mode]] ") + get_localized_text(e_text::change_view)
               : mm_string();
}

// Everything stacks upwards from the bottom edge, so that collapsing leaves the hint.
void c_ui_driving_controls::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::bottom_left;
    background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, corner, ui_color::backdrop);
    clip_container = &add<c_ui_element_clip_container>(ui, {seat_panel_margin, 0.05f}, size, corner);
    const auto add_text =
        [&](float y, float width, const mm_string& text, mm_color8 color, float scale, float line_spacing)
    {
        return &clip_container->add<c_ui_element_text>(ui, {seat_panel_margin, y}, {width, 0}, corner, text,
                                                       c_ui_text_look{color, scale, line_spacing, corner, true});
    };
    const float text_width = size.x - 3 * seat_panel_margin; // Up to the clip container's right edge.
    title_text = add_text(0, text_width, "", ui_color::orange, 0.0005f, 0.8f);
    body_text = add_text(0.1f, text_width, "", ui_color::light, 0.00042f, 0.88f);
    body_text->geometry.styles[1].color = ui_color::good;
    body_text->geometry.styles[3].color = ui_color::error;
    hint_text = add_text(0, 1, get_hint(), ui_color::muted, 0.00042f, 0.8f);
    view_hint_text = add_text(hint_pitch, 1, "", ui_color::muted, 0.00042f, 0.8f);
    separator = &clip_container->add<c_ui_element_rectangle>(ui, {seat_panel_margin, 0}, {size.x - 0.1f, ui_size::line},
                                                             corner, ui_color::grey);
}

void c_ui_driving_controls::set_content(mm_ui_draw_context& ui, const mm_string& title, const mm_string& body)
{
    body_text->set_text(ui, body);
    title_text->set_text(ui, to_capitals(title));
    hint_text->set_text(ui, get_hint()); // The player may have changed the key.
    stack_texts(ui);
    restore_opacity(ui);
}

void c_ui_driving_controls::replace_lines(mm_ui_draw_context& ui, const mm_string& body)
{
    body_text->set_text(ui, body);
    hint_text->set_text(ui, get_hint()); // The player may have changed to a gamepad.
    stack_texts(ui);
}

void c_ui_driving_controls::stack_texts(mm_ui_draw_context& ui)
{
    const mm_string view_hint = get_view_hint();
    view_hint_text->set_text(ui, view_hint);
    body_text->position.y = 0.1f + (view_hint.empty() ? 0 : hint_pitch);
    separator->position.y = body_text->position.y + body_text->size.y + 0.05f;
    title_text->position.y = separator->position.y + 0.02f;
    expanded_height = title_text->position.y + title_text->size.y + 0.1f;
    height_blend = make_height_blend(collapsed ? seat_panel_collapsed_height : expanded_height);
    set_size(ui, {size.x, height_blend.current});
}

void c_ui_driving_controls::restore_opacity(mm_ui_draw_context& ui)
{
    collapsed_updates = 0;
    opacity_blend = make_opacity_blend();
    set_visible(ui, 255);
}

void c_ui_driving_controls::set_collapsed(mm_ui_draw_context& ui, bool is_now_collapsed)
{
    if (collapsed == is_now_collapsed || height_blend.is_blending())
        return;
    collapsed = is_now_collapsed;
    height_blend.set_target(collapsed ? seat_panel_collapsed_height : expanded_height);
    hint_text->set_text(ui, get_hint());
    restore_opacity(ui);
}

void c_ui_driving_controls::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    height_blend.update();
    opacity_blend.update();
    if (collapsed && collapsed_updates <= seat_panel_updates_before_fade)
        ++collapsed_updates;
    else if (collapsed)
        opacity_blend.set_target(0);
    if (height_blend.is_blending())
        set_size(ui, {size.x, height_blend.current});
    if (opacity_blend.is_blending())
        set_visible(ui, static_cast<uint8_t>(opacity_blend.current * 255));
}

void c_ui_driving_controls::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_all_visible(ui, opacity, {title_text, body_text, hint_text, view_hint_text, separator, background});
}

void c_ui_driving_controls::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    size = new_size;
    background->set_size(ui, size);
    clip_container->size = size - mm_vec2{2 * seat_panel_margin, 0.1f};
}
