#include "game_states/creative_menu/ui_creative_menu.h"

#include "foundation/math/values.h"
#include "game_states/simulation/simulation_actions.h"
#include "network/creative_rules.h"
#include "network/requests/world_requests.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_checkbox.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/display/ui_element_text_icon.h"

static constexpr float column_pitch = 0.6f, column_width = 0.5f, rule_pitch = 0.105f, menu_margin = 0.05f;

c_ui_creative_menu::c_ui_creative_menu(c_request_queue& requests, float day_fraction)
    : c_ui_element_composite_ext({}, {4 * column_pitch, 1.7f}, e_ui_anchor::centre),
      requests(requests),
      day_fraction(day_fraction)
{
}

void c_ui_creative_menu::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    constexpr float line_y = -menu_margin - ui_size::row - ui_size::gap, first_row = line_y - 0.04f;
    add<c_ui_element_rounded_rectangle>(ui, {}, size, top_left, ui_color::backdrop);
    add_label(ui, {menu_margin, -menu_margin}, get_localized_text(e_text::custom_options),
              ui_look::plain(left, ui_color::orange));
    add<c_ui_element_rectangle>(ui, {menu_margin, line_y}, {size.x - 2 * menu_margin, ui_size::line}, top_left,
                                ui_color::faint);
    add_environment_controls(ui, {menu_margin, first_row});
    add_rules(ui, {menu_margin + column_pitch, first_row});
    add_buttons(ui, {menu_margin + 3 * column_pitch, first_row});
    constexpr mm_color8 over_menu = {22, 22, 20, 250}; // Hides the menu's texts behind the question.
    question_background = &add<c_ui_element_background>(ui, {}, ui_size::beyond_screen, centre, over_menu, false);
    clear_question = &add_child(ui, std::make_unique<c_ui_element_confirm_cancel_dialog_basic>(
                                        get_localized_text(e_text::clean_all_vehicles),
                                        "Are you sure you want to remove the vehicles of all players from the world? "
                                        "This cannot be undone, and their price is lost. A workbench would refund it.",
                                        sim_action_clear_vehicles, sim_action_keep_vehicles));
    set_time_values(ui, day_fraction);
    set_hazards(false, false, false);
}

void c_ui_creative_menu::add_label(mm_ui_draw_context& ui, mm_vec2 place, const mm_string& text,
                                   const c_ui_text_look& look)
{
    add<c_ui_element_text>(ui, place, {column_pitch, ui_size::row}, e_ui_anchor::top_left, text, look);
}

void c_ui_creative_menu::add_environment_controls(mm_ui_draw_context& ui, mm_vec2 place)
{
    using enum e_ui_anchor;
    const auto next_row = [&](float height)
    {
        place.y -= height;
        return mm_vec2{place.x, place.y + height};
    };
    const auto add_override = [&](override_switch& control, e_text text_id)
    {
        auto& named = add<c_ui_element_named_selector<bool>>(ui, next_row(0.15f), {column_width, ui_size::button},
                                                             top_left, get_localized_text(text_id), 0u);
        named.label_text->set_color(ui, ui_color::orange);
        control.selector = named.selector;
        control.selector->add_option(ui, false, get_localized_text(e_text::off));
        control.selector->add_option(ui, true, get_localized_text(e_text::on));
    };
    const auto add_slider = [&](e_text text_id, const c_slider_range& range)
    {
        return add<c_ui_element_named_slider>(ui, next_row(0.15f), {column_width, ui_size::button}, top_left,
                                              get_localized_text(text_id), range)
            .slider;
    };
    const c_slider_range turn = {0, 1, 1 / 1440.0f, "%.2f"}, percent = {0, 100, 1, "%.f%%"};
    add_override(time_override, e_text::override_time);
    current_time_slider = add_slider(e_text::current_time, turn);
    day_length_slider = add_slider(e_text::day_night_duration, {1, 120, 10, "%.0f"});
    add_label(ui, next_row(0.065f), get_localized_text(e_text::sunrise_sunset_time), ui_look::plain(left));
    daylight_slider = &add<c_ui_element_slider_min_max>(ui, next_row(0.09f), {column_width, ui_size::row}, top_left,
                                                        c_slider_range{0, 24, 1, "%02.0f:00"});
    add_override(weather_override, e_text::override_weather);
    fog_slider = add_slider(e_text::fog, percent);
    wind_slider = add_slider(e_text::wind, percent);
    rain_slider = add_slider(get_seasonal_flags() & seasonal_flag_christmas ? e_text::snow : e_text::rain, percent);
    add_override(wind_override, e_text::override_wind_direction);
    wind_direction_slider = &add<c_ui_element_slider>(ui, place, {column_width, ui_size::row}, top_left, turn);
}

void c_ui_creative_menu::add_rule(mm_ui_draw_context& ui, mm_vec2 place, float side, bool& setting)
{
    auto& checkbox = add<c_ui_element_checkbox>(ui, place, side, e_ui_anchor::top_left, false);
    checkbox.hit_button->callback = [this, &setting](mm_ui_draw_context&)
    {
        setting = !setting;
        post_settings_sync();
    };
    rules.push_back({&setting, &checkbox});
}

void c_ui_creative_menu::add_rules(mm_ui_draw_context& ui, mm_vec2 place)
{
    c_game_mode_settings& mode = get_game_mode_settings();
    c_difficulty_settings& difficulty = get_difficulty_settings();
    add_rule(ui, {place.x - 0.015f, -0.035f}, 0.1f, mode.host_lock);
    add_label(ui, {place.x + 0.1f, -menu_margin}, get_localized_text(e_text::lock_settings),
              {ui_color::orange, 0.0006f, 0.8f});

    const float first_row = place.y;
    const auto add_rows = [&](const mm_string& prefix, std::initializer_list<std::pair<e_text, bool*>> rows)
    {
        for (const auto& [text_id, setting] : rows)
        {
            add_rule(ui, place, 0.07f, *setting);
            add_label(ui, {place.x + 0.08f, place.y}, prefix + get_localized_text(text_id),
                      ui_look::plain(e_ui_anchor::left));
            place.y -= rule_pitch;
        }
    };
    add_rows("", {{e_text::vehicle_damage, &difficulty.vehicle_damage},
                  {e_text::npc_damage, &difficulty.npc_damage},
                  {e_text::player_damage, &difficulty.player_damage},
                  {e_text::aggressive_animals, &difficulty.sharks},
                  {e_text::sea_monsters, &difficulty.megalodon},
                  {e_text::lightning, &difficulty.lightning},
                  {e_text::infinite_resources, &mode.infinite_money},
                  {e_text::infinite_electric, &mode.infinite_batteries},
                  {e_text::unlock_all_components, &mode.unlock_all_components},
                  {e_text::infinite_fuel, &mode.infinite_fuel},
                  {e_text::engine_overheating, &mode.engine_overheating}});
    const uint32_t part_count = get_children().size();
    add_rows("", {{e_text::disable_weapons, &mode.ceasefire}, {e_text::infinite_ammo, &mode.infinite_ammo}});
    for (uint32_t i = part_count; i < get_children().size(); ++i)
        weapon_parts.push_back(get_children()[i].get());
    place = {place.x + column_pitch, first_row};
    add_rows("", {{e_text::map_players, &difficulty.map_show_players},
                  {e_text::map_vehicles, &difficulty.map_show_vehicles},
                  {e_text::waypoints_3d, &difficulty.show_3d_waypoints},
                  {e_text::third_person_vehicle, &difficulty.third_person_vehicle},
                  {e_text::third_person, &difficulty.third_person}});
    add_rows(get_localized_text(e_text::allow), {{e_text::name_plates, &difficulty.show_name_plates},
                                                 {e_text::no_clip, &mode.no_clip},
                                                 {e_text::teleport, &mode.dev_goto},
                                                 {e_text::fast_travel, &difficulty.fast_travel},
                                                 {e_text::teleport_vehicles, &difficulty.teleport_vehicle},
                                                 {e_text::vehicle_spawning, &mode.vehicle_spawning},
                                                 {e_text::photo_mode, &mode.photo_mode},
                                                 {e_text::respawning, &mode.respawning},
                                                 {e_text::vehicle_cleanup, &mode.cleanup_vehicle}});
}

void c_ui_creative_menu::add_buttons(mm_ui_draw_context& ui, mm_vec2 place)
{
    // Adds a button and moves down by `pitch`.
    const auto add_button = [&](e_text text_id, const char* icon, uint32_t action, float height, float pitch)
    {
        buttons.push_back(&add<c_ui_element_text_icon_button>(ui, place, {column_width, height}, e_ui_anchor::top_left,
                                                              get_localized_text(text_id), icon, action));
        place.y -= pitch;
        return buttons.back();
    };
    constexpr float low = 0.084f, high = ui_size::button;
    add_button(e_text::clean_all_vehicles, "activate", sim_action_ask_clear_vehicles, low, rule_pitch);
    add_button(e_text::clean_radiation, "activate", sim_action_clear_radiation, low, rule_pitch);
    add_button(e_text::reveal_the_map, "activate", sim_action_reveal_map, low, rule_pitch);
    add_button(e_text::unlock_all_properties, "activate", sim_action_unlock_islands, low, rule_pitch + ui_size::gap);
    hazard_pairs[0][0] = add_button(e_text::spawn_tsunami, "tsunami", sim_action_spawn_tsunami, high, 0);
    hazard_pairs[0][1] = add_button(e_text::cancel_tsunami, "action_cross", sim_action_cancel_wave, high, high);
    hazard_pairs[1][0] = add_button(e_text::spawn_whirlpool, "whirlpool", sim_action_spawn_whirlpool, high, 0);
    hazard_pairs[1][1] = add_button(e_text::cancel_whirlpool, "action_cross", sim_action_cancel_wave, high, high);
    hazard_pairs[2][0] = add_button(e_text::spawn_tornado, "tornado", sim_action_spawn_tornado, high, 0);
    hazard_pairs[2][1] = add_button(e_text::cancel_tornado, "action_cross", sim_action_cancel_tornado, high, high);
    add_button(e_text::spawn_meteor, "meteor", sim_action_spawn_meteor, high, high);
    add_button(e_text::spawn_volcanic_eruption, "volcanic_eruption", sim_action_spawn_eruption, high, high);
    add_button(e_text::megalodon, "shark", sim_action_spawn_megalodon, high, high);
    add_button(e_text::kraken, "kraken", sim_action_spawn_kraken, high, high);
}

void c_ui_creative_menu::set_time_values(mm_ui_draw_context& ui, float fraction)
{
    note_held_handles(); // One may have been pressed since the last update.
    if (!moved_handles.empty())
        return;
    const c_game_mode_settings& mode = get_game_mode_settings();
    current_time_slider->set_value(ui, fraction, true);
    day_length_slider->set_value(ui, static_cast<float>(mode.day_night_length), true);
    daylight_slider->lower.set_value(daylight_slider->range, mode.sunrise * 24);
    daylight_slider->upper.set_value(daylight_slider->range, mode.sunset * 24);
    daylight_slider->update_labels(ui);
}

void c_ui_creative_menu::set_weather_values(mm_ui_draw_context& ui, float fog, float rain, float wind,
                                            float wind_direction)
{
    note_held_handles(); // One may have been pressed since the last update.
    if (!moved_handles.empty())
        return;
    fog_slider->set_value(ui, fog * 100, true);
    rain_slider->set_value(ui, rain * 100, true);
    wind_slider->set_value(ui, wind * 100, true);
    wind_direction_slider->set_value(ui, (wind_direction + pi) / (2 * pi), true);
}

void c_ui_creative_menu::set_hazards(bool has_tsunami, bool has_whirlpool, bool has_tornado)
{
    const bool is_active[] = {has_tsunami, has_whirlpool, has_tornado};
    for (uint32_t i = 0; i < std::size(is_active); ++i)
    {
        hazard_pairs[i][0]->is_visible = !is_active[i];
        hazard_pairs[i][1]->is_visible = is_active[i];
    }
}

void c_ui_creative_menu::show_clear_question(bool is_shown)
{
    question_background->set_shown(is_shown);
    clear_question->set_open(is_shown, !is_shown);
}

void c_ui_creative_menu::post_settings_sync()
{
    c_client_to_server_request_sync_creative_menu_settings request;
    request.settings = get_creative_menu_settings();
    send_record<c_client_to_server_request_sync_creative_menu_settings>(requests, std::move(request));
}

// Requests the player's choice. The selector itself only follows the setting, which the server may refuse to change.
template <class request>
void c_ui_creative_menu::update_override(mm_ui_draw_context& ui, override_switch& control, bool setting,
                                         const char* obstacle)
{
    if (control.selector->get_value() != control.shown)
        send_record<request>(requests, !control.selector->get_value());
    control.shown = setting;
    control.selector->set_value(setting, false);
    control.selector->set_obstacle(ui, obstacle);
    control.selector->set_visible(ui, 255);
}

void c_ui_creative_menu::note_held_handles()
{
    for (const c_slider_handle* handle :
         {&current_time_slider->handle, &day_length_slider->handle, &daylight_slider->lower, &daylight_slider->upper,
          &fog_slider->handle, &rain_slider->handle, &wind_slider->handle, &wind_direction_slider->handle})
    {
        if (handle->button->is_pressed && handle->button->is_enabled() &&
            std::ranges::count(moved_handles, handle) == 0)
            moved_handles.push_back(handle);
    }
}

void c_ui_creative_menu::send_released_sliders()
{
    std::erase_if(
        moved_handles,
        [&](const c_slider_handle* handle)
        {
            if (handle->button->is_pressed)
                return false;
            if (handle->button->is_drag_cancelled())
                return true;
            if (handle == &current_time_slider->handle)
                send_record<c_client_to_server_request_set_time_of_day_percent>(requests,
                                                                                current_time_slider->get_value());
            else if (handle == &wind_direction_slider->handle)
                send_record<c_client_to_server_request_set_wind_direction>(
                    requests, wind_direction_slider->get_value() * 2 * pi - pi);
            else if (handle == &fog_slider->handle || handle == &rain_slider->handle || handle == &wind_slider->handle)
                send_record<c_client_to_server_request_set_weather_parameters>(requests, rain_slider->get_value() / 100,
                                                                               fog_slider->get_value() / 100,
                                                                               wind_slider->get_value() / 100);
            else
            {
                // Whatever the player didn't move stays exact. The sliders round it, and end at 120 minutes.
                const c_game_mode_settings& mode = get_game_mode_settings();
                const auto get_hours = [&](const c_slider_handle& end, float current)
                { return handle == &end ? end.get_value(daylight_slider->range) / 24 : current; };
                const auto [sunrise, sunset] = std::minmax(
                    {get_hours(daylight_slider->lower, mode.sunrise), get_hours(daylight_slider->upper, mode.sunset)});
                send_record<c_client_to_server_request_set_daylight_hours>(
                    requests, sunrise, sunset,
                    handle == &day_length_slider->handle ? static_cast<uint32_t>(day_length_slider->get_value())
                                                         : mode.day_night_length);
            }
            return true;
        });
}

void c_ui_creative_menu::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    const c_game_mode_settings& mode = get_game_mode_settings();
    const bool has_authority = g_is_server || is_administrator, may_change = has_authority || !mode.host_lock;
    const char* const lock = may_change ? nullptr : "An administrator has locked the settings.";
    for (const auto& [setting, checkbox] : rules)
    {
        // No request changes whether all components are unlocked, so a tick on a client would have no effect.
        const char* obstacle = lock;
        if (setting == &mode.unlock_all_components && !g_is_server)
            obstacle = "This was chosen for the new world. Now only addons can change it.";
        else if (setting == &mode.host_lock && !has_authority)
            obstacle = "Only administrators can lock the settings.";
        checkbox->set_obstacle(ui, obstacle);
        checkbox->ticked = *setting;
    }
    for (mm_ui_element* part : weapon_parts)
        part->is_visible = get_content_pack_flags().weapons_content_enabled;
    for (c_ui_element_text_icon_button* button : buttons)
    {
        const bool is_wave = button == hazard_pairs[0][0] || button == hazard_pairs[1][0];
        button->set_obstacle(ui, lock || can_start_wave || !is_wave ? lock : "Another wave is still on its way.");
    }
    update_override<c_client_to_server_request_set_time_of_day_stepping>(ui, time_override, mode.override_time, lock);
    update_override<c_client_to_server_request_set_weather_stepping>(ui, weather_override, mode.override_weather, lock);
    update_override<c_client_to_server_request_set_wind_direction_stepping>(ui, wind_override, mode.override_wind,
                                                                            lock);

    // A slider moves only while its override is on, and says so.
    const auto update_handle = [&](c_slider_handle& handle, bool is_overridden, e_text override_id)
    {
        handle.button->set_enabled(ui, may_change && is_overridden);
        if (handle.button->is_hovered && may_change && !is_overridden)
            handle.set_label(ui, get_localized_text(override_id) + ": " + get_localized_text(e_text::off));
    };
    current_time_slider->show_time_of_day(ui);
    for (c_slider_handle* const handle :
         {&current_time_slider->handle, &day_length_slider->handle, &daylight_slider->lower, &daylight_slider->upper})
        update_handle(*handle, mode.override_time, e_text::override_time);
    for (c_ui_element_slider* const slider : {fog_slider, rain_slider, wind_slider})
        update_handle(slider->handle, mode.override_weather, e_text::override_weather);
    update_handle(wind_direction_slider->handle, mode.override_wind, e_text::override_wind_direction);
    note_held_handles();
    send_released_sliders();
}

// The panel takes the clicks between its controls, which would otherwise reach the world.
mm_ui_element* c_ui_creative_menu::find_element_at(mm_vec2 point)
{
    mm_ui_element* const control = c_ui_element_composite_ext::find_element_at(point);
    return control ? control : contains(point) ? this : nullptr;
}
