// Shows the logic's events in the in-game interface.
#include "environment/ocean/ocean_tsunami.h"
#include "foundation/assert.h"
#include "foundation/log.h"
#include "foundation/threads/world_access.h"
#include "game_states/creative_menu/ui_creative_menu.h"
#include "game_states/hud/ui_button_keypad_input.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_element_hud_stats.h"
#include "game_states/hud/ui_element_inventory_bar.h"
#include "game_states/hud/ui_element_notification_system.h"
#include "game_states/hud/ui_element_sleep_menu.h"
#include "game_states/hud/ui_element_time_date_panel.h"
#include "game_states/hud/ui_network_hud.h"
#include "game_states/hud/ui_tutorial_popup_interface.h"
#include "game_states/simulation/simulation_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "platform/platform.h"
#include "render/base/ui/ui_element_graphic.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/panels/ui_driving_controls.h"
#include "ui/widgets/panels/ui_photo_mode.h"
#include "ui/widgets/panels/ui_trim.h"
#include "vehicle/framework/definition/definition_library.h"

// One overload for each event. Those that read the world take its lock.
struct c_event_presenter
{
    static constexpr uint32_t max_popups = 1024;

    // ---- Notifications and money ----

    void apply(const c_event_logic_to_game_notification& event)
    {
        hud.notifications->post_notification(hud_ui, event.title, event.text, event.kind);
    }
    void apply(const c_event_logic_to_game_add_reward_notification& event)
    {
        const mm_ticket_lock world(state.world_lock);
        std::vector<c_notification_row> rows;
        for (const auto& reward : event.rewards)
            rows.push_back(make_reward_row(reward.kind, reward.amount,
                                           state.game_logic.scene.tech_tree->find_definition(reward.name)));
        hud.notifications->post_reward_list(hud_ui, std::move(rows));
    }
    void apply(const c_event_logic_to_game_research_complete& event)
    {
        const mm_ticket_lock world(state.world_lock);
        hud.notifications->post_research_complete(
            hud_ui, state.game_logic.scene.tech_tree->find_research_node(e_research_node_type::technology,
                                                                         static_cast<uint32_t>(event.tech_id), ""));
    }
    void apply(const c_event_logic_to_game_show_currency_display&) { hud.show_currency(); }
    void apply(const c_event_logic_to_game_set_currency_display& event) { hud.set_currency(hud_ui, event.currency); }

    // ---- Players ----

    void apply(const c_event_logic_to_game_add_peer_name& event)
    {
        if (event.is_remote)
            view.network_hud->add_name_plate(ui, event.name, event.peer_id);
        view.player_list->add_listing(ui, event.name, event.peer_id);
    }
    void apply(const c_event_logic_to_game_remove_peer_name& event)
    {
        view.network_hud->remove_name_plate(ui, event.peer_id);
        view.player_list->remove_listing(ui, event.peer_id);
        const mm_ticket_lock world(state.world_lock);
        if (context.application_data.network->players.size() <= 1)
            view.sleep_menu->set_needs_others(ui, false);
    }
    void apply(const c_event_logic_to_game_refresh_player_list_ui& event)
    {
        if (!view.player_list->is_visible) // Spares the wait for the lock; the event comes four times a second.
            return;
        const mm_ticket_lock world(state.world_lock);
        view.player_list->refresh(ui, *context.application_data.network, event.network_tick_rate);
    }

    // ---- The local character ----

    void apply(const c_event_logic_to_game_set_multiplayer_sleep_text_visible& event)
    {
        view.sleep_menu->set_needs_others(ui, event.visible);
    }
    void apply(const c_event_logic_to_game_set_is_in_bed& event)
    {
        view.sleep_menu->is_visible = event.in_bed;
        view.crosshair_dot->is_visible = !event.in_bed;
        hud.inventory_bar->set_visible(hud_ui, event.in_bed ? 0 : 255); // The sleep menu takes its place.
        if (!event.in_bed)
            return;
        state.close_keypad(context);
        view.hide_target(true);
        view.sleep_menu->set_sleeping(ui, false);
        view.sleep_menu->update_key_prompt(ui);
        const mm_ticket_lock world(state.world_lock);
        view.sleep_menu->set_needs_others(ui, context.application_data.network->players.size() > 1);
    }
    void apply(const c_event_logic_to_game_set_is_death_screen& event)
    {
        view.incapacitated_menu->is_visible = event.shown;
        view.crosshair_dot->is_visible = !event.shown;
        if (!event.shown)
            return;
        view.hide_target(true);
        state.close_keypad(context);
        view.incapacitated_menu->set_timer(ui, 60);
    }
    void apply(const c_event_logic_to_game_set_incapacitated_timer& event)
    {
        view.incapacitated_menu->set_timer(ui, event.seconds);
        view.incapacitated_menu->status->set_color(ui, event.can_be_revived ? ui_color::error : ui_color::light);
    }
    void apply(const c_event_logic_to_game_update_health_ui& event)
    {
        c_ui_element_hud_stats& stats = *hud.stats;
        stats.set_debuffs(event.status_flags);
        stats.health->set_value(event.health);
        stats.oxygen->set_value(event.value_2);
        stats.has_outfit_air = event.flag;
        stats.outfit_air->set_value(event.value_3);
        stats.warmth->set_value(event.value_4);
    }
    void apply(const c_event_logic_to_game_set_is_face_mask_visible& event) { hud.mask->is_visible = event.visible; }
    void apply(const c_event_logic_to_game_update_inventory_ui& event)
    {
        for (uint32_t i = 0; i < std::size(event.items); ++i)
            hud.inventory_bar->set_slot_item(hud_ui, i, event.items[i]);
        hud.inventory_bar->select_slot(hud_ui, static_cast<uint32_t>(event.active_slot));
    }
    void apply(const c_event_logic_to_game_update_inventory_ui_compass& event)
    {
        hud.inventory_bar->set_compass_heading(hud_ui, event.value);
    }

    // ---- What the character aims at, holds and operates ----

    void apply(const c_event_logic_to_game_update_pilot_seat_labels& event)
    {
        const bool was_visible = std::exchange(state.pilot_seat_labels_visible, event.visible);
        if (event.visible && was_visible && event.shows_new_switches)
            view.driving_controls->replace_lines(ui, event.label_2);
        else if (event.visible)
            view.driving_controls->set_content(ui, event.label_1, event.label_2);
    }
    // The trims are only of interest while the player changes them.
    void apply(const c_event_logic_to_game_set_trim_ui& event)
    {
        view.trim_display->set_values(std::to_array(event.values));
        const std::lock_guard guard(state.input_lock);
        view.trim_display->is_visible = event.visible && (state.player_input.buttons >> character_button_trim & 1);
    }
    void apply(const c_event_logic_to_game_set_interactable_label& event) { view.set_interactable_label(event.text); }
    void apply(const c_event_logic_to_game_update_interactable_tooltip& event) { view.show_target(event.data); }
    void apply(const c_event_logic_to_game_set_handle_visible& event)
    {
        if (event.handle == 0 || event.handle == 1)
            view.prompts[event.handle].element->is_visible = event.visible;
    }
    void apply(const c_event_logic_to_game_set_handle_text& event)
    {
        if (event.handle != 0 && event.handle != 1)
            return;
        const auto& [element, text] = view.prompts[event.handle];
        const e_input_action action = event.handle == 0 ? action_interact_left : action_interact_right;
        if (!element->is_visible)
            text->set_text(ui, "[" + get_input_action_table().actions[action].get_prompt_text() + "]");
        element->position =
            project_onto_screen(state.player_camera.view_camera, event.position, context.platform.aspect_ratio);
    }
    void apply(const c_event_logic_to_game_show_keypad_input& event)
    {
        state.release_controls(context); // The panel takes the release of the keys.
        {
            const std::lock_guard guard(state.input_lock);
            state.player_input.reset();
        }
        view.keypad_input->show(ui, event.texts, event.values, event.kind, event.vehicle_id, event.body_index,
                                event.voxel);
        view.hover_tooltip->hide(false);
    }
    void apply(const c_event_logic_to_game_hide_keypad_input&) { view.keypad_input->hide(ui); }
    void apply(const c_event_logic_to_game_update_keypad_input& event)
    {
        view.keypad_input->update_values(ui, event.texts, event.values, event.kind);
    }

    // ---- Time and weather ----

    void apply(const c_event_logic_to_game_set_time_and_date& event)
    {
        const mm_string text = format_clock_date(event.time);
        if (state.in_bed)
            view.sleep_menu->time_and_date->set_time(ui, event.day_fraction, text);
        hud.time_and_date->set_time(hud_ui, event.day_fraction, text);
        hud.time_and_date->is_visible =
            context.application_data.settings.show_clock && state.is_world_ready() && !state.photo_mode_active;
    }
    void apply(const c_event_logic_to_game_set_weather_ui& event)
    {
        const bool has_wave = static_cast<e_tsunami_state>(event.rogue_wave_state) != e_tsunami_state::fading;
        const bool is_whirlpool = static_cast<e_tsunami_type>(event.rogue_wave_value) == e_tsunami_type::whirlpool;
        view.creative_menu->set_hazards(has_wave && !is_whirlpool, has_wave && is_whirlpool, event.storm_active);
        view.creative_menu->can_start_wave = event.can_start_wave;
        if (!state.creative_menu_visible)
            return;
        const mm_ticket_lock world(state.world_lock);
        view.creative_menu->set_time_values(ui, event.day_fraction);
        view.creative_menu->set_weather_values(ui, event.fog, event.rain, event.wind_strength, event.wind_direction);
    }

    // ---- Camera and view ----

    // The map takes the release of the mouse buttons.
    void apply(const c_event_logic_to_game_toggle_map&) { state.release_controls(context); }
    void apply(const c_event_logic_to_game_show_island_purchase_screen&) { state.release_controls(context); }

    void apply(const c_event_logic_to_game_set_is_photo_mode& event)
    {
        state.photo_mode_free_camera &= !event.enabled;
        view.sleep_menu->is_visible = state.in_bed && !event.enabled;
        view.keypad_input->set_open(view.keypad_input->vehicle_id != 0 && !event.enabled, false);
    }
    void apply(const c_event_logic_to_game_reset_photo_mode_ui& event)
    {
        view.photo_mode->reset(ui, event.field_of_view, event.day_fraction);
        state.player_camera.reset_free_camera();
    }
    void apply(const c_event_logic_to_game_set_camera_to_photo_mode_ui&)
    {
        const c_ui_photo_mode& screen = *view.photo_mode;
        post_event(context.game_to_logic, c_event_game_to_logic_set_photo_mode_camera_parameters{
                                              {screen.field_of_view_slider->slider->get_value(),
                                               screen.camera_roll_slider->slider->get_value()},
                                              screen.roll_with_player_selector->selector->get_value(),
                                              screen.hide_player_selector->selector->get_value() == 0});
    }
    void apply(const c_event_logic_to_game_set_camera_orientation& event)
    {
        state.player_camera.yaw = event.yaw;
        state.player_camera.pitch = event.pitch;
    }
    void apply(const c_event_logic_to_game_add_camera_shake& event)
    {
        state.player_camera.add_camera_shake(event.magnitude, event.additive);
    }
    void apply(const c_event_logic_to_game_set_fade& event)
    {
        view.fade_overlay->color = event.color;
        view.fade_overlay->is_visible = event.color.a != 0;
    }

    // ---- Popups ----

    // Returns null if there are too many popups.
    c_ui_tutorial_popup_interface* find_or_add_popup(int32_t id, const mm_string& name)
    {
        const auto found = std::ranges::find(view.popups, id, &c_ui_tutorial_popup_interface::id);
        if (found != view.popups.end())
            return *found;
        if (view.popups.size() == max_popups)
        {
            log_once("Addons show more than %u popups; further ones are ignored", max_popups);
            return nullptr;
        }
        view.popups.push_back(&view.network_hud->add_child(ui, std::make_unique<c_ui_tutorial_popup_interface>(id)));
        view.popups.back()->name = name;
        return view.popups.back();
    }
    void apply(const c_event_logic_to_game_create_popup& event) { find_or_add_popup(event.ui_id, ""); }
    void apply(const c_event_logic_to_game_set_popup& event)
    {
        c_ui_tutorial_popup_interface* const popup = find_or_add_popup(event.ui_id, event.name);
        if (!popup)
            return;
        popup->is_shown = event.flag_1;
        popup->is_in_world = event.flag_2;
        popup->text = event.text;
        popup->point = {event.position.x, event.position.y, event.position.z};
        popup->render_distance = event.value;
        popup->vehicle_id = static_cast<uint32_t>(event.value_2);
        popup->object_id = static_cast<uint32_t>(event.value_3);
    }
    void apply(const c_event_logic_to_game_remove_popup& event)
    {
        const auto found = std::ranges::find(view.popups, event.ui_id, &c_ui_tutorial_popup_interface::id);
        if (found == view.popups.end())
            return;
        view.network_hud->remove_child(ui, **found);
        view.popups.erase(found);
    }

    // ---- Handled by apply_logic_to_game_event, by the map or by the application ----

    void apply(const c_event_logic_to_game_chat_message&) {}
    void apply(const c_event_logic_to_game_set_resume_save_name&) {}
    void apply(const c_event_logic_to_game_save_persistent_data&) {}
    void apply(const c_event_logic_to_game_map_update_hover_data&) {}
    void apply(const c_event_logic_to_game_hide_map&) {}
    void apply(const c_event_logic_to_game_set_map_camera_transforms&) {}
    void apply(const c_event_logic_to_game_rogue_mode_end&) {}
    void apply(const c_event_logic_to_game_set_map_render_data&) {}
    void apply(const c_event_logic_to_game_set_map_label_render_data&) {}
    void apply(const c_event_logic_to_game_remove_map_label_render_data&) {}
    void apply(const c_event_logic_to_game_refresh_research_ui&) {}
    void apply(const c_event_logic_to_game_refresh_multiplayer_ui&) {}

    // ---- Not shown, or read from the world and its rules instead ----

    void apply(const c_event_logic_to_game_update_wave_data_ui&) {}
    void apply(const c_event_logic_to_game_set_override_weather&) {}
    void apply(const c_event_logic_to_game_set_override_time&) {}
    void apply(const c_event_logic_to_game_set_override_wind_direction&) {}
    void apply(const c_event_logic_to_game_analytics_progress&) {}
    void apply(const c_event_logic_to_game_set_is_saving_game&) {}
    void apply(const c_event_logic_to_game_set_active_research&) {}
    void apply(const c_event_logic_to_game_set_voice_chat&) {}

    c_game_state_simulation& state;
    const c_game_state_context& context;
    c_simulation_interface& view = *state.interface;
    mm_ui_draw_context& ui = view.ui;
    c_ui_element_hud_interface& hud = *view.hud;
    mm_ui_draw_context& hud_ui = view.hud_root.context;
};

void c_game_state_simulation::present_event(const c_game_state_context& context, const c_event_logic_to_game& event)
{
    mm_assert(!is_lock_held(world_lock)); // taken here where an event needs it
    c_event_presenter presenter = {*this, context};
    switch (event.get_type())
    {
#define PRESENT_EVENT(id, type)                                                                                        \
    case id:                                                                                                           \
        return presenter.apply(*event.get_if<type>());
        LOGIC_TO_GAME_EVENTS(PRESENT_EVENT)
#undef PRESENT_EVENT
    }
}
