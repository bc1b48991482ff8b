// Events from the simulation to its presentation. An event holds copies, never pointers into the world.
//
//     post_event(queue, c_event_logic_to_game_notification{"SAVE FAILED", "You may be out of disk space.",
//     notification_failure});
//
// To add an event, add a struct and a row in the list. The compiler then asks how simulation_events.cpp shows it.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "foundation/math/matrix.h"
#include "foundation/string.h"
#include "scene/events/logic_event_queues.h"
#include "scene/world_clock.h"
#include "serialisation/characters/item_data.h"

// clang-format off
#define LOGIC_TO_GAME_EVENTS(row) \
    row(1, c_event_logic_to_game_notification) \
    row(2, c_event_logic_to_game_remove_peer_name) \
    row(3, c_event_logic_to_game_add_peer_name) \
    row(4, c_event_logic_to_game_chat_message) \
    row(6, c_event_logic_to_game_show_currency_display) \
    row(7, c_event_logic_to_game_update_wave_data_ui) \
    row(8, c_event_logic_to_game_set_override_weather) \
    row(9, c_event_logic_to_game_set_override_time) \
    row(10, c_event_logic_to_game_set_override_wind_direction) \
    row(12, c_event_logic_to_game_add_reward_notification) \
    row(13, c_event_logic_to_game_set_multiplayer_sleep_text_visible) \
    row(14, c_event_logic_to_game_set_currency_display) \
    row(15, c_event_logic_to_game_set_resume_save_name) \
    row(16, c_event_logic_to_game_save_persistent_data) \
    row(17, c_event_logic_to_game_set_is_in_bed) \
    row(18, c_event_logic_to_game_set_is_death_screen) \
    row(19, c_event_logic_to_game_set_incapacitated_timer) \
    row(20, c_event_logic_to_game_analytics_progress) \
    row(21, c_event_logic_to_game_update_health_ui) \
    row(22, c_event_logic_to_game_update_pilot_seat_labels) \
    row(23, c_event_logic_to_game_update_interactable_tooltip) \
    row(24, c_event_logic_to_game_set_is_saving_game) \
    row(25, c_event_logic_to_game_set_is_face_mask_visible) \
    row(26, c_event_logic_to_game_set_time_and_date) \
    row(27, c_event_logic_to_game_map_update_hover_data) \
    row(28, c_event_logic_to_game_set_is_photo_mode) \
    row(29, c_event_logic_to_game_reset_photo_mode_ui) \
    row(30, c_event_logic_to_game_set_camera_to_photo_mode_ui) \
    row(33, c_event_logic_to_game_set_camera_orientation) \
    row(34, c_event_logic_to_game_add_camera_shake) \
    row(35, c_event_logic_to_game_show_keypad_input) \
    row(36, c_event_logic_to_game_hide_keypad_input) \
    row(37, c_event_logic_to_game_update_keypad_input) \
    row(38, c_event_logic_to_game_show_island_purchase_screen) \
    row(39, c_event_logic_to_game_toggle_map) \
    row(41, c_event_logic_to_game_hide_map) \
    row(42, c_event_logic_to_game_set_map_camera_transforms) \
    row(43, c_event_logic_to_game_set_fade) \
    row(44, c_event_logic_to_game_rogue_mode_end) \
    row(45, c_event_logic_to_game_set_weather_ui) \
    row(46, c_event_logic_to_game_set_trim_ui) \
    row(47, c_event_logic_to_game_set_interactable_label) \
    row(48, c_event_logic_to_game_set_handle_visible) \
    row(49, c_event_logic_to_game_set_handle_text) \
    row(50, c_event_logic_to_game_set_map_render_data) \
    row(51, c_event_logic_to_game_set_map_label_render_data) \
    row(52, c_event_logic_to_game_remove_map_label_render_data) \
    row(53, c_event_logic_to_game_set_active_research) \
    row(55, c_event_logic_to_game_research_complete) \
    row(56, c_event_logic_to_game_refresh_research_ui) \
    row(58, c_event_logic_to_game_refresh_player_list_ui) \
    row(59, c_event_logic_to_game_refresh_multiplayer_ui) \
    row(60, c_event_logic_to_game_update_inventory_ui) \
    row(61, c_event_logic_to_game_update_inventory_ui_compass) \
    row(62, c_event_logic_to_game_set_voice_chat) \
    row(63, c_event_logic_to_game_set_popup) \
    row(64, c_event_logic_to_game_remove_popup) \
    row(65, c_event_logic_to_game_create_popup)
// clang-format on

struct c_map_render_data;

// ---- Messages and players ----

struct c_event_logic_to_game_notification
{
    mm_string title;
    mm_string text;
    int32_t kind = 0; // e_notification_kind
};

struct c_event_logic_to_game_remove_peer_name
{
    uint16_t peer_id = 0;
};

struct c_event_logic_to_game_add_peer_name
{
    mm_string name;
    uint16_t peer_id = 0;
    bool is_remote = false; // remote players also get a name tag
};

struct c_event_logic_to_game_chat_message
{
    mm_string sender;
    mm_string message;
};

struct c_event_logic_to_game_refresh_player_list_ui
{
    int32_t network_tick_rate = 0; // server updates per second
};

struct c_event_logic_to_game_refresh_multiplayer_ui
{
    bool visible = false;
    mm_string text;
    mm_color8 color = {220, 0, 0, 255};
    bool has_spinner = false;
    bool is_busy = false;
};

struct c_event_logic_to_game_set_voice_chat
{
    bool active = false;
};

// ---- Settings that the simulation changed ----

struct c_event_logic_to_game_set_override_weather
{
    bool enabled = false;
};

struct c_event_logic_to_game_set_override_time
{
    bool enabled = false;
};

struct c_event_logic_to_game_set_override_wind_direction
{
    bool enabled = false;
};

// ---- Money, rewards and research ----

struct c_event_logic_to_game_show_currency_display
{
};

struct c_event_logic_to_game_set_currency_display
{
    int32_t currency = 0;
    int32_t research_points = 0;
};

struct c_event_logic_to_game_add_reward_notification
{
    struct reward
    {
        int32_t kind = 0; // 0 a component, 1 currency, 2 research points
        mm_string name;   // of the component's definition
        int32_t amount = 0;
    };

    mm_ring_queue<reward> rewards;
};

struct c_event_logic_to_game_set_active_research
{
    uint32_t type = 0;   // 0 a research node, 1 a component
    int32_t tech_id = 0; // 0 when no research is active
    mm_string component_name;
    uint32_t ticks = 0;
};

struct c_event_logic_to_game_research_complete
{
    int32_t tech_id = 0;
};

struct c_event_logic_to_game_refresh_research_ui
{
};

// ---- Saving ----

struct c_event_logic_to_game_set_resume_save_name
{
    mm_string save_name;
};

struct c_event_logic_to_game_save_persistent_data
{
};

struct c_event_logic_to_game_set_is_saving_game
{
    bool saving = false;
};

// ---- The local character ----

struct c_event_logic_to_game_set_multiplayer_sleep_text_visible
{
    bool visible = false;
};

struct c_event_logic_to_game_set_is_in_bed
{
    bool in_bed = false;
};

struct c_event_logic_to_game_set_is_death_screen
{
    bool shown = false;
};

struct c_event_logic_to_game_set_incapacitated_timer
{
    bool can_be_revived = false;
    int32_t seconds = 0;
};

struct c_event_logic_to_game_update_health_ui
{
    uint32_t status_flags = 0; // one bit per debuff
    float health = 0;          // this and the other values range from 0 to 1
    float value_2 = 0;
    bool flag = false;
    float value_3 = 0;
    float value_4 = 0;
};

struct c_event_logic_to_game_set_is_face_mask_visible
{
    bool visible = false;
};

struct c_event_logic_to_game_update_inventory_ui
{
    c_item_data items[11]; // the last is the outfit
    int32_t active_slot = 0;
};

struct c_event_logic_to_game_update_inventory_ui_compass
{
    int32_t value = 0; // degrees
};

// ---- What the character aims at, holds and operates ----

struct interactable_tooltip_data
{
    bool hands_busy = false;
    mm_string text;
    bool can_interact = true;
    bool is_touch_screen = false;
    bool has_health = false; // health, max_health and temperature are valid
    bool is_plain_object = false;
    bool has_component = false;
    bool show_health = false;
    bool is_cold = false;
    float health = 0;
    float max_health = 100;
    float temperature = 0;
};

struct c_event_logic_to_game_update_interactable_tooltip
{
    interactable_tooltip_data data;
};

struct c_event_logic_to_game_set_interactable_label
{
    mm_string text;
};

struct c_event_logic_to_game_update_pilot_seat_labels
{
    bool visible = false;
    mm_string label_1;
    mm_string label_2;
    bool shows_new_switches = false; // the seat is the same, and only the state of its controls has changed
};

struct c_event_logic_to_game_set_trim_ui
{
    bool visible = false;
    float values[4] = {};
};

struct c_event_logic_to_game_set_handle_visible
{
    int32_t handle = 0; // 0 left, 1 right
    bool visible = false;
};

struct c_event_logic_to_game_set_handle_text
{
    int32_t handle = 0;
    mm_vec3d position;
};

struct c_event_logic_to_game_show_keypad_input
{
    mm_string texts[3];
    float values[2] = {};
    int32_t kind = 0; // the component definition's kind
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    mm_vec3i voxel;
};

struct c_event_logic_to_game_hide_keypad_input
{
};

struct c_event_logic_to_game_update_keypad_input
{
    mm_string texts[2];
    float values[2] = {};
    int32_t kind = 0;
};

// ---- Time, weather and waves ----

struct c_event_logic_to_game_set_time_and_date
{
    c_clock_time time;
    float day_fraction = 0;
};

struct c_event_logic_to_game_update_wave_data_ui
{
    float values[4] = {};
};

struct c_event_logic_to_game_set_weather_ui
{
    int32_t rogue_wave_state = 0;
    int32_t rogue_wave_value = 0;
    float rogue_wave_elapsed = 0;
    int32_t rogue_wave_duration = 0;
    float day_fraction = 0;
    float fog = 0;
    float rain = 0;
    float wind_strength = 0;
    bool natural_weather = false;
    float wind_direction = 0;
    bool storm_active = false;
    bool can_start_wave = true; // of full strength
};

// ---- Camera and view ----

struct c_event_logic_to_game_set_is_photo_mode
{
    bool enabled = false;
};

struct c_event_logic_to_game_reset_photo_mode_ui
{
    float field_of_view = 1.22f;
    float day_fraction = 0;
};

struct c_event_logic_to_game_set_camera_to_photo_mode_ui
{
};

struct c_event_logic_to_game_set_camera_orientation
{
    float yaw = 0;
    float pitch = 0;
};

struct c_event_logic_to_game_add_camera_shake
{
    float magnitude = 0;
    bool additive = false;
};

struct c_event_logic_to_game_set_fade
{
    mm_color8 color; // invisible while its alpha is 0
};

struct c_event_logic_to_game_analytics_progress
{
    int32_t step = 0; // 1 going to bed, 5 entering photo mode, 0 leaving either
};

struct c_event_logic_to_game_rogue_mode_end
{
};

// ---- The map ----

struct c_map_covered_vehicle
{
    uint32_t id = 0;
    mm_string name;
};

struct c_map_hover_data
{
    int32_t kind = 0;
    mm_vec3d position;
    int32_t value = 0;
    mm_string title;
    mm_string text;
    bool flag_1 = false;
    bool flag_2 = false;
    int32_t value_2 = 0;
    int32_t values[6] = {};
    // What else is under the pointer, covered by the icon that the other fields describe.
    std::vector<c_map_covered_vehicle> covered_vehicles; // that players may take to a workbench, the nearest first
    std::optional<uint32_t> covered_mission;             // id of its map object
};

struct c_event_logic_to_game_map_update_hover_data
{
    c_map_hover_data data;
};

struct c_event_logic_to_game_show_island_purchase_screen
{
    int32_t price = 0;
    int32_t currency = 0;
    int32_t tile_x = 0;
    int32_t tile_z = 0;
};

struct c_event_logic_to_game_toggle_map
{
};

struct c_event_logic_to_game_hide_map
{
};

struct c_event_logic_to_game_set_map_camera_transforms
{
    mm_mat4d transform;
    mm_mat3 rotation;
};

struct c_event_logic_to_game_set_map_render_data
{
    std::shared_ptr<c_map_render_data> data; // the consumer takes ownership
    uint32_t world_seed = 0;
};

struct c_event_logic_to_game_set_map_label_render_data
{
    std::shared_ptr<c_map_render_data> data;
};

struct c_event_logic_to_game_remove_map_label_render_data
{
    int32_t label_id = 0;
};

// ---- Popups in the world ----

struct c_event_logic_to_game_set_popup
{
    mm_string name;
    bool flag_1 = false;
    bool flag_2 = false;
    mm_string text;
    mm_vec3 position;
    float value = 0;
    int32_t ui_id = 0;
    int32_t value_2 = 0;
    int32_t value_3 = 0;
};

struct c_event_logic_to_game_remove_popup
{
    int32_t ui_id = 0;
};

struct c_event_logic_to_game_create_popup
{
    int32_t ui_id = 0;
};

#define LOGIC_EVENT_ID(id, type) template <> inline constexpr int32_t logic_event_id<type> = id;
LOGIC_TO_GAME_EVENTS(LOGIC_EVENT_ID)
#undef LOGIC_EVENT_ID

template <class payload> void post_event(c_logic_to_game_queue& queue, payload event)
{
    queue.push(std::unique_ptr<c_event_logic_to_game>(new c_event_logic_to_game::of<payload>(std::move(event))));
}
