// The in-game state's work in each frame: its camera, and updating and drawing its interface.
#include "characters/character.h"
#include "characters/character_draw_state.h"
#include "foundation/assert.h"
#include "foundation/threads/world_access.h"
#include "game/characters/local_player.h"
#include "game_states/creative_menu/ui_creative_menu.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_element_inventory_bar.h"
#include "game_states/hud/ui_network_hud.h"
#include "game_states/hud/ui_tutorial_popup_interface.h"
#include "game_states/simulation/simulation_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "render/base/ui/ui_drawer.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/panels/ui_driving_controls.h"
#include "ui/widgets/panels/ui_photo_mode.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// Returns nothing if the popup belongs to a vehicle or an object that isn't here.
static std::optional<mm_mat4d> get_popup_attachment(const c_scene& scene, const c_ui_tutorial_popup_interface& popup)
{
    if (popup.vehicle_id)
    {
        mm_mat4d transform;
        if (scene.local_vehicles->get_vehicle_transform(popup.vehicle_id, transform))
            return transform;
        if (const c_vehicle_record* const record = scene.vehicles->find_record(popup.vehicle_id)) // server only
            return record->transform;
    }
    if (popup.object_id)
        if (const c_pseudo_object* const object = scene.dynamics->find_object(popup.object_id))
            return object->transform;
    return popup.vehicle_id || popup.object_id ? std::nullopt : std::optional(mm_mat4d());
}

static void place_popups(c_simulation_interface& view, const mm_camera& camera, const c_scene& scene, uint64_t step,
                         float interpolation)
{
    for (c_ui_tutorial_popup_interface* popup : view.popups)
        popup->place(view.ui, camera, popup->follow(get_popup_attachment(scene, *popup), step, interpolation));
}

// Draws the name plates and popups without the rest of their interface.
static void render_labels(c_simulation_interface& view)
{
    view.ui.drawings.clear();
    view.network_hud->render(view.ui, {}); // It is a point at the center of the screen.
    view.interface_root.drawer->draw(view.ui.drawings, view.hud_root.camera.view_projection);
}

// Somebody may have forbidden no-clip or photo mode while the player is using it. Without no-clip, the view returns to
// the character.
void c_game_state_simulation::end_forbidden_flights(const c_game_state_context& context)
{
    const c_game_mode_settings& rules = get_game_mode_settings();
    free_flight_active = free_flight_active && rules.no_clip;
    if (photo_mode_active && !rules.photo_mode)
        post_event(context.game_to_logic, c_event_game_to_logic_set_is_photo_mode{false});
}

// The world runs fast until somebody wakes up, so the sleeper does so when the sun rises.
void c_game_state_simulation::wake_at_sunrise()
{
    const float time = game_logic.scene.clock->get_day_fraction() - get_game_mode_settings().sunrise;
    const float since_sunrise = time - std::floor(time); // in days
    const float previous = std::exchange(days_since_sunrise, since_sunrise);
    if (in_bed && previous - since_sunrise > 0.5f) // The clock may also be set back a little.
        set_sleeping(false);
}

void c_game_state_simulation::update_interface(const c_game_state_context& context, uint32_t now_ms)
{
    c_simulation_interface& view = *interface;
    view.hud->inventory_bar->place_hint(view.hud_root.context, !is_world_ready() ? e_item_hint_place::hidden
                                                               : player_camera.parameters.is_in_seat
                                                                   ? e_item_hint_place::right_side
                                                                   : e_item_hint_place::above_slots);
    if (!is_world_ready()) // Only the HUD and the popups are drawn over the map.
    {
        const mm_ticket_lock world(world_lock);
        if (!is_interface_covered)
            view.hud_root.update(now_ms);
        place_popups(view, player_camera.view_camera, game_logic.scene, step_timing.get_step(), 1);
        for (c_ui_tutorial_popup_interface* popup : view.popups)
            popup->is_visible &= !popup->is_in_world; // The map covers the places that they label.
        return;
    }
    view.crosshair->is_visible = !photo_mode_active;
    view.driving_controls->is_visible = pilot_seat_labels_visible && !photo_mode_active;
    view.photo_mode->set_active(photo_mode_active, photo_mode_free_camera);
    if (view.photo_mode->size != view.interface_root.size)
        view.photo_mode->layout_frame(view.interface_root.size);

    const mm_ticket_lock world(world_lock);
    end_forbidden_flights(context);
    wake_at_sunrise();
    if (std::exchange(view.creative_menu->is_visible, creative_menu_visible) != creative_menu_visible)
    {
        view.interface_root.clear_interaction();
        view.creative_menu->send_released_sliders();
        view.creative_menu->show_clear_question(false);
    }
    const mm_network_peer_info* const own = context.application_data.network->local_player;
    view.creative_menu->is_administrator = own && own->is_admin;
    c_local_player& player = *game_logic.local_player;
    player.labels_detailed_held = labels_detailed_held;
    player.debug_flags = debug_draw_flags;
    player.photo_mode_environment_step.reset();
    if (photo_mode_active && view.photo_mode->override_time_selector->selector->get_value())
        player.photo_mode_environment_step = view.photo_mode->time_of_day_slider->slider->get_value();
    view.interface_root.update(now_ms);
    // Notifications don't expire while they are hidden.
    if (!photo_mode_active && !is_interface_covered)
        view.hud_root.update(now_ms);
    dispatch_ui_actions(context, view.ui.actions);
    dispatch_ui_actions(context, view.developer_panel.root.resources.actions);
}

c_camera_parameters c_game_state_simulation::get_camera_parameters() const
{
    const c_local_view& view = game_logic.local_player->view;
    const c_scene_object_character* const character = game_logic.scene.get_local_character();
    return {.anchor = view.transform,
            .previous_anchor = previous_anchor,
            .field_of_view =
                photo_mode_active ? interface->photo_mode->field_of_view_slider->slider->get_value() : view.zoom_factor,
            .max_distance = view.free_distance,
            .max_drop = view.max_camera_drop,
            .is_look_limited = view.yaw_limits != mm_vec2(),
            .is_in_seat = character && character->is_seated(),
            .is_third_person = view.is_third_person,
            .is_free_camera_leashed = view.is_cinematic_camera,
            .is_free_camera = photo_mode_active || free_flight_active,
            .is_orbit = !character,
            .is_fixed_field_of_view = photo_mode_active || view.is_zoomed,
            .yaw_min = view.yaw_limits.x,
            .yaw_max = view.yaw_limits.y,
            .pitch_min = view.pitch_limits.x,
            .pitch_max = view.pitch_limits.y};
}

// Returns a point just above the head of the drawn pose, also of somebody who is sitting or lying.
static mm_vec3d get_name_plate_position(const c_pseudo_object& record, float interpolation)
{
    constexpr double height_above_head = 0.3, height_above_origin = 0.75;
    const c_scene_object_character* const character = record.live ? record.live->character.get() : nullptr;
    if (!character || !character->draw_state || !character->draw_state->was_drawn)
        return record.get_position() + mm_vec3d{0, height_above_origin, 0};
    const mm_vec3d neck = vec3d_init_from_vec3(mat4_get_translation(character->draw_state->head));
    const mm_vec3d seat = character->seat ? character->seat->get_render_offset() : mm_vec3d();
    const c_character_draw_state& drawn = *character->draw_state;
    const mm_vec3d moved = drawn.render_transform.columns[3].xyz - drawn.previous_render_transform.columns[3].xyz;
    return character->get_transform() * neck + seat + mm_vec3d{0, height_above_head, 0} - moved * (1 - interpolation);
}

void c_game_state_simulation::update_view(const c_game_state_context& context, float interpolation)
{
    mm_assert(may_use_world());
    constexpr float tick_seconds = 1 / 60.0f;
    const c_user_settings& settings = context.application_data.settings;
    const auto to_radians = [](uint32_t degrees) { return static_cast<float>(degrees) * pi / 180; };
    player_camera.fov_first_person = to_radians(settings.fov_first_person);
    player_camera.fov_seat = to_radians(settings.fov_first_person_vehicle);
    player_camera.fov_third_person = to_radians(settings.fov_third_person);
    player_camera.vehicle_camera_mode = settings.vehicle_camera_mode;
    player_camera.roll = photo_mode_active ? interface->photo_mode->camera_roll_slider->slider->get_value() : 0;
    player_camera.shake_scale = static_cast<float>(context.application_data.graphics.camera_shake) / 100;

    player_camera.set_parameters(get_camera_parameters());
    player_camera.update(tick_seconds, photo_mode_active && game_logic.is_photo_mode_paused);
    player_camera.update_cameras(context.platform.aspect_ratio, interpolation);
    player_camera.post_status(context.game_to_logic);
}

void c_game_state_simulation::place_labels(const c_application_data& application_data, float interpolation)
{
    c_ui_network_hud& plates = *interface->network_hud;
    plates.is_visible = is_interface_shown();
    plates.hide_name_plates();
    for (const auto& player : application_data.network->players)
    {
        if (player->character && application_data.settings.show_player_names &&
            get_difficulty_settings().show_name_plates)
            plates.place_name_plate(interface->ui, player->peer_id,
                                    get_name_plate_position(*player->character, interpolation), false,
                                    player_camera.view_camera);
    }
    place_popups(*interface, player_camera.view_camera, game_logic.scene, step_timing.get_step(), interpolation);
}

void c_game_state_simulation::render_interface()
{
    c_simulation_interface& view = *interface;
    const bool is_world_shown = is_world_ready();
    if (!is_world_shown)
        view.network_hud->hide_name_plates();
    if (view.network_hud->is_visible || !is_world_shown)
        render_labels(view); // first, because popups at the edge of the screen would cover the notifications
    if (!photo_mode_active)
        view.hud_root.render();
    if (is_world_shown)
    {
        const bool has_labels = std::exchange(view.network_hud->is_visible, false);
        view.interface_root.render();
        view.network_hud->is_visible = has_labels;
    }
    if (interface->developer_panel.is_shown())
        interface->developer_panel.root.render();
}
