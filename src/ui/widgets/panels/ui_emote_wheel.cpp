#include "ui/widgets/panels/ui_emote_wheel.h"

#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

static constexpr float emote_fade_updates = 20;
static constexpr float emote_sector_angle = 2 * pi / c_ui_emote_wheel::sector_count;

c_ui_emote_wheel::c_ui_emote_wheel()
    : c_ui_element_composite_ext({}, {4, 2}, e_ui_anchor::centre),
      backdrop_color(emote_fade_updates, {0, 0, 0, 0}),
      label_fade(emote_fade_updates)
{
}

void c_ui_emote_wheel::init(mm_ui_draw_context& ui)
{
    c_ui_text_look look = ui_look::title;
    look.alignment = e_ui_anchor::centre;
    backdrop = &add<c_ui_element_background>(ui, {}, ui_size::beyond_screen, e_ui_anchor::centre, ui_color::none, true);
    for (uint32_t i = 0; i < sector_count; ++i)
    {
        const float angle = (static_cast<float>(i) + 0.5f) * emote_sector_angle;
        labels[i] = &add<c_ui_element_text>(ui, mm_vec2{std::sin(angle), std::cos(angle)} * 0.6f, {0.56f, 0.14f},
                                            e_ui_anchor::centre, get_localized_text(e_text::wave + i), look);
    }
    place_labels(ui);
}

void c_ui_emote_wheel::open(mm_color8 backdrop_target)
{
    const uint8_t channels[] = {backdrop_target.r, backdrop_target.g, backdrop_target.b, backdrop_target.a};
    for (uint32_t i = 0; i < 4; ++i)
        backdrop_color.channels[i].set_target(channels[i]);
    label_fade.set_target(1);
    pointer_travel = 0;
    armed = false;
    is_visible = true;
}

void c_ui_emote_wheel::close()
{
    backdrop_color.channels[3].set_target(0);
    label_fade.set_target(0);
}

void c_ui_emote_wheel::add_pointer_movement(mm_vec2 moved)
{
    constexpr float arming_distance = 0.05f, dead_zone = 0.01f;
    const float distance = std::sqrt(vec2_length_squared(moved));
    if (!armed)
    {
        pointer_travel += distance;
        armed = pointer_travel > arming_distance;
    }
    else if (distance > dead_zone)
    {
        const float from_top = pi - vec2_signed_angle(moved / distance, {0, 1});
        selected_sector =
            std::min(static_cast<uint32_t>(std::max(from_top, 0.0f) / emote_sector_angle), sector_count - 1);
    }
}

void c_ui_emote_wheel::place_labels(mm_ui_draw_context& ui)
{
    for (uint32_t i = 0; i < sector_count; ++i)
    {
        const uint8_t level = i == selected_sector ? 255 : 200;
        labels[i]->set_color(ui, {level, level, level, static_cast<uint8_t>(level * label_fade.current)});
    }
}

void c_ui_emote_wheel::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    label_fade.update();
    const auto advance = [this](uint32_t channel)
    {
        backdrop_color.channels[channel].update();
        return static_cast<uint8_t>(backdrop_color.channels[channel].current);
    };
    backdrop->fill = {advance(0), advance(1), advance(2), advance(3)};
    if (backdrop->fill.a == 0 && backdrop_color.channels[3].target == 0)
        is_visible = false;
    place_labels(ui);
}
