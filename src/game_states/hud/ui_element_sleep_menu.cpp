#include "game_states/hud/ui_element_sleep_menu.h"

#include "game_states/hud/hud_style.h"
#include "game_states/hud/ui_element_time_date_panel.h"
#include "platform/input/input_action.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_helpers.h"

c_ui_element_sleep_menu::c_ui_element_sleep_menu(uint32_t wake_action, uint32_t sleep_action)
    : c_ui_element_composite_ext({0, 0.05f}, {1.7f, 0.16f}, e_ui_anchor::bottom),
      wake_action(wake_action),
      sleep_action(sleep_action)
{
}

void c_ui_element_sleep_menu::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    constexpr float inset = 0.01f;
    add<c_ui_element_capsule>(ui, {}, size, top_left, ui_color::backdrop);
    time_and_date = &add_child(ui, std::make_unique<c_ui_element_time_date_panel>(mm_vec2{inset, 0}, left));
    const auto add_button = [&](const char* icon, e_text text_id, uint32_t action, float x)
    {
        return &add_child(ui, create_point_button_with_tooltip(
                                  {icon, get_localized_text(text_id), e_ui_side::above, action}, ui, right, {x, 0}));
    };
    wake_button = add_button("wake", e_text::wake, wake_action, -inset);
    sleep_button = add_button("snooze", e_text::sleep, sleep_action, -inset - ui_size::button);
    sleep_hint_back = &add<c_ui_element_capsule>(ui, {0, 0.1f}, {size.x, ui_size::row}, top, ui_color::backdrop);
    sleep_hint = &add<c_ui_element_text>(ui, {0, 0.1f}, {size.x, ui_size::row}, top, "",
                                         ui_look::plain(centre, ui_color::orange));
    const float x = time_and_date->size.x + inset;
    key_prompt = &add<c_ui_element_text>(ui, {x, 0}, {size.x - x - inset - 2 * ui_size::button, size.y}, left, "",
                                         ui_look::plain(centre));
    set_sleeping(ui, false);
    update_key_prompt(ui);
}

void c_ui_element_sleep_menu::set_sleeping(mm_ui_draw_context& ui, bool sleeping)
{
    is_sleeping = sleeping;
    wake_button->set_enabled(ui, is_sleeping);
    sleep_button->set_enabled(ui, !is_sleeping);
    update_sleep_hint(ui);
}

void c_ui_element_sleep_menu::set_needs_others(mm_ui_draw_context& ui, bool others_are_awake)
{
    needs_others = others_are_awake;
    update_sleep_hint(ui);
}

void c_ui_element_sleep_menu::update_sleep_hint(mm_ui_draw_context& ui)
{
    const mm_string state = is_sleeping ? "You are asleep" : "Click the moon to sleep";
    sleep_hint->set_text(ui, needs_others ? state + " " + get_localized_text(e_text::all_players_must_sleep) : state);
    sleep_hint_back->set_width(sleep_hint->get_text_width() + ui_size::row);
    sleep_hint->is_visible = sleep_hint_back->is_visible = needs_others || !is_sleeping;
}

void c_ui_element_sleep_menu::update_key_prompt(mm_ui_draw_context& ui)
{
    key_prompt->set_text(
        ui, expand_action_placeholders("[$[action_use_seat]] ") + get_localized_text(e_text::exit_bed) +
                expand_action_placeholders("     [$[action_camera_mode]] ") + get_localized_text(e_text::change_view));
}

void c_ui_element_sleep_menu::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    update_key_prompt(ui); // The player may have changed to a gamepad.
}

c_ui_element_incapacitated_menu::c_ui_element_incapacitated_menu(uint32_t respawn_action)
    : c_ui_element_composite_ext({0, 0.05f}, {0.84f, 0.28f}, e_ui_anchor::centre), respawn_action(respawn_action)
{
}

void c_ui_element_incapacitated_menu::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, top_left, ui_color::backdrop);
    status = &add<c_ui_element_text>(ui, {}, {size.x - ui_size::button, ui_size::button}, top, "", hud_large_text);
    const auto add_button = [&](e_text text_id)
    {
        return &add<c_ui_element_text_icon_button>(ui, {0, ui_size::gap}, {size.x - 0.28f, ui_size::button}, bottom,
                                                   get_localized_text(text_id), "undo", respawn_action);
    };
    respawn_button = add_button(e_text::respawn);
    respawn_disabled = add_button(e_text::respawning_is_disabled);
    respawn_disabled->set_enabled(ui, false);
    respawn_disabled->is_visible = false;
}

void c_ui_element_incapacitated_menu::set_timer(mm_ui_draw_context& ui, int32_t seconds)
{
    is_counting = seconds > 0;
    const mm_string minutes = seconds >= 60 ? mm_string::from_int(seconds / 60, "%um ") : mm_string();
    status->set_text(ui, is_counting ? get_localized_text(e_text::incapacitated) + ": " + minutes +
                                           mm_string::from_int(seconds % 60, "%ds")
                                     : get_localized_text(e_text::deceased));
}

void c_ui_element_incapacitated_menu::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    const bool is_respawning_allowed = get_game_mode_settings().respawning;
    respawn_button->is_visible = is_counting && is_respawning_allowed;
    respawn_disabled->is_visible = !is_respawning_allowed; // Also explains to the dead why they don't respawn.
    const bool has_button = respawn_button->is_visible || respawn_disabled->is_visible;
    background->set_size(ui, {size.x, has_button ? size.y : ui_size::button});
}
