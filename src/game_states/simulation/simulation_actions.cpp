#include "game_states/simulation/simulation_actions.h"

#include "foundation/assert.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "foundation/threads/world_access.h"
#include "game_states/creative_menu/ui_creative_menu.h"
#include "game_states/hud/ui_button_keypad_input.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_element_sleep_menu.h"
#include "game_states/simulation/simulation_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "platform/application_data.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/panels/ui_photo_mode.h"

static float get_typed_number(const mm_dev_ui_item_editbox* box)
{
    return finite_or_zero(std::strtof(box->get_text().c_str(), nullptr));
}

static int32_t get_selected_kind(const mm_dev_ui_item_selector* selector)
{
    return static_cast<int32_t>(selector->get_value());
}

// Places one creature of every kind on a grid.
static void spawn_all_creatures(c_game_to_logic_queue& queue)
{
    constexpr int32_t kind_count = 105, row_length = 11;
    const auto get_offset = [](int32_t place) { return static_cast<float>(3 * place) - 0.75f * row_length; };
    for (int32_t i = 0; i < kind_count; ++i)
        post_event(queue, c_event_game_to_logic_debug_spawn_creature{
                              i, {get_offset(i % row_length), 0, get_offset(i / row_length)}, 1});
}

static void handle_spawn_action(const c_developer_panel& panel, c_game_to_logic_queue& queue, uint32_t action)
{
    const auto spawn_creature = [&](const mm_dev_ui_item_selector* kind)
    {
        post_event(queue, c_event_game_to_logic_debug_spawn_creature{
                              get_selected_kind(kind), {}, get_typed_number(panel.animal_value)});
    };
    const auto give = [&](const mm_dev_ui_item_selector* kind)
    {
        post_event(queue,
                   c_event_game_to_logic_give_equipment{static_cast<c_item_data::e_item>(kind->get_value()),
                                                        get_typed_number(panel.misc_float_value),
                                                        truncate_to_i32(get_typed_number(panel.misc_int_value))});
    };
    switch (action)
    {
    case sim_action_spawn_vehicle:
    {
        const int32_t source = get_selected_kind(panel.vehicle_source);
        const mm_string name =
            panel.vehicle_name->get_text().empty() ? mm_string("tmp/autosave") : panel.vehicle_name->get_text();
        return post_event(queue, c_event_game_to_logic_debug_spawn_vehicle{
                                     (source == 1 ? "data/vehicles/" : "data/debris/") + name + ".xml", source});
    }
    case sim_action_spawn_character:
    {
        const uint32_t gender = panel.character_gender->get_value();
        return post_event(queue,
                          c_event_game_to_logic_debug_spawn_character{gender == 0 ? mm_rand() % 2 == 1 : gender == 1,
                                                                      get_selected_kind(panel.character_kind),
                                                                      get_selected_kind(panel.character_outfit)});
    }
    case sim_action_spawn_object:
        return post_event(queue, c_event_game_to_logic_debug_spawn_dynamic_object{
                                     get_selected_kind(panel.object_kind), get_typed_number(panel.object_value)});
    case sim_action_spawn_animal:
        return post_event(queue, c_event_game_to_logic_debug_spawn_animal{get_selected_kind(panel.animal_kind),
                                                                          get_typed_number(panel.animal_value)});
    case sim_action_spawn_creature:
        return spawn_creature(panel.creature_kind);
    case sim_action_spawn_dog:
        return spawn_creature(panel.dog_kind);
    case sim_action_spawn_predator:
        return spawn_creature(panel.predator_kind);
    case sim_action_spawn_zombie:
        return spawn_creature(panel.zombie_kind);
    case sim_action_spawn_all_creatures:
        return spawn_all_creatures(queue);
    case sim_action_spawn_misc:
        return give(panel.misc_kind);
    case sim_action_spawn_weapon:
        return give(panel.weapon_kind);
    case sim_action_spawn_equipment:
        return give(panel.equipment_kind);
    case sim_action_spawn_outfit:
        return give(panel.outfit_kind);
    case sim_action_spawn_mineral:
        return post_event(queue, c_event_game_to_logic_give_equipment{c_item_data::inventory_equipment_coal, 0,
                                                                      get_selected_kind(panel.mineral_kind)});
    }
}

// Handles the actions that only post an event.
static void post_action_event(c_game_to_logic_queue& queue, uint32_t action)
{
    switch (action)
    {
    case sim_action_spawn_tsunami:
    case sim_action_spawn_gerstner_wave:
        return post_event(queue, c_event_game_to_logic_spawn_rogue_wave{});
    case sim_action_spawn_whirlpool:
        return post_event(queue, c_event_game_to_logic_spawn_whirlpool{});
    case sim_action_spawn_tornado:
        return post_event(queue, c_event_game_to_logic_spawn_tornado{});
    case sim_action_spawn_meteor:
        return post_event(queue, c_event_game_to_logic_spawn_meteor{});
    case sim_action_spawn_eruption:
        return post_event(queue, c_event_game_to_logic_spawn_volcanic_eruption{});
    case sim_action_spawn_megalodon:
        return post_event(queue, c_event_game_to_logic_spawn_megalodon{});
    case sim_action_spawn_kraken:
        return post_event(queue, c_event_game_to_logic_spawn_kraken{});
    case sim_action_buy_islands:
    case sim_action_unlock_islands:
        return post_event(queue, c_event_game_to_logic_unlock_islands{});
    case sim_action_unlock_components:
        return post_event(queue, c_event_game_to_logic_unlock_components{});
    case sim_action_spawn_fish:
        return post_event(queue, c_event_game_to_logic_debug_spawn_fish{});
    case sim_action_cinematic_camera:
        return post_event(queue, c_event_game_to_logic_toggle_cinematic_camera{});
    case sim_action_add_damage:
    case sim_action_remove_damage:
        return post_event(queue, c_event_game_to_logic_debug_add_damage_raycast{});
    case sim_action_ignite_tree:
        return post_event(queue, c_event_game_to_logic_debug_ignite_tree{});
    case sim_action_extinguish_trees:
        return post_event(queue, c_event_game_to_logic_debug_extinguish_all_trees{});
    case sim_action_reload_particles:
        return post_event(queue, c_event_game_to_logic_debug_reload_particles{});
    case sim_action_spawn_emp:
        return post_event(queue, c_event_game_to_logic_spawn_emp{});
    case sim_action_physics_snapshot:
        return post_event(queue, c_event_game_to_logic_debug_physics_snapshot{});
    case sim_action_step_scene:
        return post_event(queue, c_event_game_to_logic_debug_scene_step{});
    case sim_action_photo_exit:
        return post_event(queue, c_event_game_to_logic_set_is_photo_mode{false});
    case sim_action_clear_radiation:
        return post_event(queue, c_event_game_to_logic_clear_radiation{});
    case sim_action_drill_slow:
        return post_event(queue, c_event_game_to_logic_set_drill_speed{1});
    case sim_action_drill_medium:
        return post_event(queue, c_event_game_to_logic_set_drill_speed{5});
    case sim_action_drill_fast:
        return post_event(queue, c_event_game_to_logic_set_drill_speed{10});
    case sim_action_oil_spill:
        return post_event(queue, c_event_game_to_logic_oil_spill{});
    }
}

// Handles the actions that only send a request.
static void send_action_request(c_request_queue& requests, uint32_t action)
{
    switch (action)
    {
    case sim_action_respawn:
        send_record<c_client_to_server_request_respawn_player>(requests);
        return;
    case sim_action_cancel_wave:
        send_record<c_client_to_server_request_cancel_rogue_wave>(requests);
        return;
    case sim_action_cancel_tornado:
        send_record<c_client_to_server_request_despawn_tornado>(requests);
        return;
    case sim_action_clear_vehicles:
        send_record<c_client_to_server_request_clear_all_vehicles>(requests);
        return;
    case sim_action_strike_lightning:
        send_record<c_client_to_server_request_strike_lightning>(requests);
        return;
    case sim_action_morning:
    case sim_action_noon:
    case sim_action_evening:
    case sim_action_midnight:
        send_record<c_client_to_server_request_set_time_of_day>(
            requests, 0, static_cast<int32_t>((action - sim_action_morning + 1) * 6 % 24));
        return;
    }
}

void c_game_state_simulation::set_sleeping(bool is_sleeping)
{
    interface->sleep_menu->set_sleeping(interface->ui, is_sleeping);
    send_record<c_client_to_server_request_set_sleep>(session_data->network->requests, is_sleeping);
}

bool c_game_state_simulation::is_keypad_open() const
{
    return interface && interface->keypad_input->is_open();
}

void c_game_state_simulation::close_keypad(const c_game_state_context& context)
{
    post_event(context.game_to_logic, c_event_game_to_logic_clear_keypad_button{});
    interface->keypad_input->hide(interface->ui);
}

void c_game_state_simulation::handle_ui_action(const c_game_state_context& context, uint32_t action)
{
    mm_assert(may_use_world());
    c_request_queue& requests = context.application_data.network->requests;
    c_developer_panel& panel = interface->developer_panel;
    c_ui_button_keypad_input& keypad = *interface->keypad_input;
    c_ui_photo_mode& photo = *interface->photo_mode;
    post_action_event(context.game_to_logic, action);
    send_action_request(requests, action);
    handle_spawn_action(panel, context.game_to_logic, action);
    debug_draw_flags ^= get_debug_draw_bit(action);
    if (action >= sim_action_photo_exit && action <= sim_action_last_photo)
        photo.apply_action(interface->ui, action);

    switch (action)
    {
    case sim_action_wake:
    case sim_action_sleep:
        return set_sleeping(action == sim_action_sleep);
    case sim_action_keypad_submit:
        if (!keypad.is_open()) // Closing the keypad commits its focused box, which posts this action.
            return;
        for (uint32_t i = 0; i < std::size(keypad.boxes); ++i)
            send_record<c_client_to_server_request_set_vehicle_button_float_input>(
                requests, c_component_address{keypad.vehicle_id, static_cast<int32_t>(keypad.body_index), keypad.voxel},
                keypad.get_number(i), static_cast<int32_t>(i));
        return close_keypad(context);
    case sim_action_keypad_cancel:
        return close_keypad(context);
    case sim_action_keypad_waypoint:
        keypad.boxes[0]->set_text(interface->ui, mm_string::from_float(static_cast<float>(waypoint.x), "%.2f"));
        keypad.boxes[1]->set_text(interface->ui, mm_string::from_float(static_cast<float>(waypoint.z), "%.2f"));
        return;
    case sim_action_buy_islands:
        interface->hud->show_currency();
        return;
    case sim_action_reveal_map:
        get_game_mode_settings().clear_fow = true;
        return interface->creative_menu->post_settings_sync();
    case sim_action_ask_clear_vehicles:
    case sim_action_keep_vehicles:
    case sim_action_clear_vehicles:
        return interface->creative_menu->show_clear_question(action == sim_action_ask_clear_vehicles);
    case sim_action_allow_creative_menu:
        get_game_mode_settings().creative_menu ^= true;
        return;
    case sim_action_shake_quarter:
        return player_camera.add_camera_shake(0.25f, true);
    case sim_action_shake_half:
        return player_camera.add_camera_shake(0.5f, true);
    case sim_action_shake_full:
        return player_camera.add_camera_shake(1, true);
    case sim_action_replay:
        panel.record_toggle->is_toggled = false;
        return;
    case sim_action_general_page:
    case sim_action_render_page:
    case sim_action_ocean_page:
    case sim_action_spawn_page:
        panel.page = static_cast<c_developer_panel::e_page>(action - sim_action_general_page);
        return panel.show(panel.is_shown());
    case sim_action_pause_scene:
    {
        const bool pauses = panel.pause_button->get_text() == "||";
        post_event(context.game_to_logic, c_event_game_to_logic_debug_set_is_scene_paused{pauses});
        return panel.pause_button->set_text(pauses ? ">" : "||");
    }
    case sim_action_photo_roll_with_player:
        post_event(context.game_to_logic, c_event_game_to_logic_set_is_roll_with_player{
                                              photo.roll_with_player_selector->selector->get_value()});
        return player_camera.reset_free_camera();
    case sim_action_photo_hide_player:
        return post_event(context.game_to_logic, c_event_game_to_logic_set_is_render_player{
                                                     photo.hide_player_selector->selector->get_value() == 0});
    case sim_action_toggle_ocean_render:
        ocean_render_toggle = !ocean_render_toggle;
        return;
    case sim_action_debug_component:
        component_debug_flags[panel.debug_component->get_value()] ^= true;
        return;
    }
}
