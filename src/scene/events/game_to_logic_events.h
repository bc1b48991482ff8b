// Events from the presentation, the interface and the main loop to the simulation.
//
//     post_event(queue, c_event_game_to_logic_set_map_minimised{true});
//
// To add an event, add a struct, a row in the list and a row in game/events/game_to_logic_table.cpp.
#pragma once

#include <memory>

#include "foundation/math/matrix.h"
#include "foundation/string.h"
#include "scene/events/logic_event_queues.h"
#include "serialisation/characters/item_data.h"

// clang-format off
#define GAME_TO_LOGIC_EVENTS(row) \
    row(1, c_event_game_to_logic_set_is_simulation_paused) \
    row(2, c_event_game_to_logic_save_scene) \
    row(4, c_event_game_to_logic_map_hover) \
    row(7, c_event_game_to_logic_set_is_photo_mode) \
    row(8, c_event_game_to_logic_set_photo_mode_camera_parameters) \
    row(10, c_event_game_to_logic_reset_photo_mode) \
    row(11, c_event_game_to_logic_toggle_photo_mode_paused) \
    row(12, c_event_game_to_logic_set_is_roll_with_player) \
    row(13, c_event_game_to_logic_set_is_render_player) \
    row(14, c_event_game_to_logic_toggle_cinematic_camera) \
    row(15, c_event_game_to_logic_spawn_rogue_wave) \
    row(16, c_event_game_to_logic_spawn_whirlpool) \
    row(17, c_event_game_to_logic_spawn_tornado) \
    row(18, c_event_game_to_logic_spawn_meteor) \
    row(19, c_event_game_to_logic_spawn_volcanic_eruption) \
    row(20, c_event_game_to_logic_spawn_megalodon) \
    row(21, c_event_game_to_logic_spawn_kraken) \
    row(22, c_event_game_to_logic_key_action) \
    row(23, c_event_game_to_logic_clear_keypad_button) \
    row(25, c_event_game_to_logic_set_map_minimised) \
    row(27, c_event_game_to_logic_set_audio_volumes) \
    row(29, c_event_game_to_logic_set_camera_controller_status) \
    row(36, c_event_game_to_logic_unlock_islands) \
    row(37, c_event_game_to_logic_unlock_components) \
    row(40, c_event_game_to_logic_debug_set_vehicle_render_mode) \
    row(41, c_event_game_to_logic_debug_set_is_scene_paused) \
    row(42, c_event_game_to_logic_debug_scene_step) \
    row(43, c_event_game_to_logic_debug_reload_particles) \
    row(44, c_event_game_to_logic_debug_add_damage_raycast) \
    row(45, c_event_game_to_logic_debug_ignite_tree) \
    row(46, c_event_game_to_logic_debug_extinguish_all_trees) \
    row(48, c_event_game_to_logic_debug_spawn_vehicle) \
    row(49, c_event_game_to_logic_debug_spawn_character) \
    row(50, c_event_game_to_logic_debug_spawn_dynamic_object) \
    row(51, c_event_game_to_logic_debug_spawn_animal) \
    row(52, c_event_game_to_logic_debug_spawn_creature) \
    row(53, c_event_game_to_logic_debug_spawn_fish) \
    row(54, c_event_game_to_logic_spawn_emp) \
    row(55, c_event_game_to_logic_debug_toggle_flying) \
    row(57, c_event_game_to_logic_debug_physics_snapshot) \
    row(60, c_event_game_to_logic_clear_radiation) \
    row(61, c_event_game_to_logic_give_equipment) \
    row(62, c_event_game_to_logic_set_drill_speed) \
    row(63, c_event_game_to_logic_oil_spill)
// clang-format on

// ---- The session ----

struct c_event_game_to_logic_set_is_simulation_paused
{
    bool paused = false;
};

struct c_event_game_to_logic_save_scene
{
};

// ---- Photo mode, camera and view ----

struct c_event_game_to_logic_set_is_photo_mode
{
    bool enabled = false;
};

struct c_event_game_to_logic_set_photo_mode_camera_parameters
{
    float values[2] = {}; // the photo mode's slider values
    bool roll_with_player = false;
    bool render_player = false;
};

struct c_event_game_to_logic_reset_photo_mode
{
};

struct c_event_game_to_logic_toggle_photo_mode_paused
{
};

struct c_event_game_to_logic_set_is_roll_with_player
{
    bool enabled = false;
};

struct c_event_game_to_logic_set_is_render_player
{
    bool enabled = false;
};

struct c_event_game_to_logic_toggle_cinematic_camera
{
};

struct c_event_game_to_logic_set_audio_volumes
{
    float volumes[5] = {}; // master, sounds, environment, music, voice chat
};

struct c_event_game_to_logic_set_camera_controller_status
{
    mm_vec3d position;
    mm_mat3 rotation; // three columns; the third points forward
    float yaw = 0;
    float pitch = 0;
    float offset = 0;
    float target_offset = 0;
    float blend = 0; // 0 to 1
};

struct c_event_game_to_logic_debug_toggle_flying
{
    bool flying = false;
};

// ---- Interaction and map ----

struct c_event_game_to_logic_key_action
{
    int32_t action = 0; // an index of the input action table
    int32_t state = 0;  // 1 press, 0 release
};

struct c_event_game_to_logic_clear_keypad_button
{
};

struct c_event_game_to_logic_set_map_minimised
{
    bool minimised = false;
};

struct c_event_game_to_logic_map_hover
{
    mm_vec2 cursor;
    mm_mat4d view;
    mm_vec3d waypoint;
    bool has_waypoint = false;
    bool is_edge_marker = false; // of a mission or the waypoint, which are beyond the view
};

// ---- Hazards ----

struct c_event_game_to_logic_spawn_rogue_wave
{
};

struct c_event_game_to_logic_spawn_whirlpool
{
};

struct c_event_game_to_logic_spawn_tornado
{
};

struct c_event_game_to_logic_spawn_meteor
{
};

struct c_event_game_to_logic_spawn_volcanic_eruption
{
};

struct c_event_game_to_logic_spawn_megalodon
{
};

struct c_event_game_to_logic_spawn_kraken
{
};

struct c_event_game_to_logic_spawn_emp
{
};

struct c_event_game_to_logic_clear_radiation
{
};

struct c_event_game_to_logic_oil_spill
{
};

// ---- The creative menu and the developer panel ----

struct c_event_game_to_logic_unlock_islands
{
};

struct c_event_game_to_logic_unlock_components
{
};

struct c_event_game_to_logic_give_equipment
{
    c_item_data::e_item item = c_item_data::inventory_none;
    float oxygen = 0;
    int32_t uses = 0;
};

struct c_event_game_to_logic_set_drill_speed
{
    float speed = 0;
};

struct c_event_game_to_logic_debug_set_vehicle_render_mode
{
    uint32_t mode = 0;
};

struct c_event_game_to_logic_debug_set_is_scene_paused
{
    bool paused = false;
};

struct c_event_game_to_logic_debug_scene_step
{
};

struct c_event_game_to_logic_debug_physics_snapshot
{
};

struct c_event_game_to_logic_debug_reload_particles
{
};

struct c_event_game_to_logic_debug_add_damage_raycast
{
};

struct c_event_game_to_logic_debug_ignite_tree
{
};

struct c_event_game_to_logic_debug_extinguish_all_trees
{
};

struct c_event_game_to_logic_debug_spawn_vehicle
{
    mm_string name;
    int32_t source = 0; // 1 selects the user's vehicle files
};

struct c_event_game_to_logic_debug_spawn_character
{
    bool flag = false;
    int32_t value_1 = 0;
    int32_t value_2 = 0;
};

struct c_event_game_to_logic_debug_spawn_dynamic_object
{
    int32_t kind = 0;
    float angle = 0; // about the vertical axis, in radians
};

struct c_event_game_to_logic_debug_spawn_animal
{
    int32_t kind = 0;
    float size = 0;
};

struct c_event_game_to_logic_debug_spawn_creature
{
    int32_t kind = 0;
    mm_vec3 offset; // in the camera's frame
    float scale = 0;
};

struct c_event_game_to_logic_debug_spawn_fish
{
};

#define LOGIC_EVENT_ID(id, type) template <> inline constexpr int32_t logic_event_id<type> = id;
GAME_TO_LOGIC_EVENTS(LOGIC_EVENT_ID)
#undef LOGIC_EVENT_ID

template <class payload> void post_event(c_game_to_logic_queue& queue, payload event)
{
    queue.push(std::unique_ptr<c_event_game_to_logic>(new c_event_game_to_logic::of<payload>(std::move(event))));
}
