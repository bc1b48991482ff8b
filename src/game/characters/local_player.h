// The state of the local player that isn't part of their character: screens, flashes, optics, camera and fade.
//
// The dedicated server has no local player, so there it keeps its initial values.
#pragma once

#include "foundation/math/matrix.h"
#include "game/characters/character_context.h"
#include "serialisation/world/component_address.h"
#include "vehicle/components/crew/seat_controls.h"
#include <array>
#include <cfloat>
#include <optional>

// Where the held C4 would be placed. Without a vehicle or an object, the transform is in the world.
struct c_bomb_placement
{
    bool is_valid = false;
    c_component_address component = {UINT32_MAX, -1, {}};
    bool is_on_component = false; // the component has a physics body of its own
    int32_t object_id = -1;
    mm_mat4d transform;       // relative to what was hit
    mm_mat4d world_transform; // for the preview
};

// The frame that the camera starts from, and its limits.
struct c_local_view
{
    mm_mat4d transform; // at the head; the camera's yaw and pitch are relative to it
    mm_mat4d previous_transform;
    mm_vec2 yaw_limits; // minimum and maximum; both 0 for none
    mm_vec2 pitch_limits;
    float free_distance = FLT_MAX;   // behind the head, for the third-person camera
    float max_camera_drop = FLT_MAX; // below the head, in meters, where that camera is still above the sea
    float zoom_factor = 1;
    bool is_zoomed = false;
    bool is_cinematic_camera = false; // moves freely within 80 m of the head
    bool is_third_person = false;

    // The water at the view point. Inside a compartment, the level is that of its water.
    float water_level = 0;
    float previous_water_level = 0;
    bool is_underwater = false;
    bool is_below_ocean_surface = false;
};

// Returns the third-person camera's offset from the head. Where it would be more than `max_drop` lower, it moves along
// that height instead, at the same distance.
mm_vec3d get_camera_offset(const mm_vec3d& back, double distance, double max_drop);

struct c_local_player
{
    // Fades the screen from one opacity to another; 0 is clear and 1 is black.
    void start_fade(c_logic_to_game_queue& logic_to_game, uint32_t ticks, float from, float to);
    void update_fade(c_logic_to_game_queue& logic_to_game);
    // Brightens the screen of a player who was healed or revived while it darkened.
    void end_blackout(c_logic_to_game_queue& logic_to_game, int32_t ticks_left);

    static constexpr int32_t blackout_ticks = 300; // the last ones of an incapacitated player, when the screen darkens

    mm_vec3 get_view_direction() const { return vec3_normalized(camera_rotation.columns[2]); }

    // As the camera controller last reported them.
    mm_mat3 camera_rotation;
    float camera_offset = 0;   // meters behind the head
    float camera_distance = 0; // the offset that it is moving to
    c_local_view view;
    mm_mat3 reference_rotation; // follows the character's heading smoothly

    bool is_incapacitated_screen = false;
    bool in_bed = false;
    bool respawn_requested = false;
    bool is_in_character_editor = false;
    bool is_in_vehicle_editor = false;
    bool labels_detailed_held = false; // tooltips show every detail

    bool zoom_view_active = false;
    bool night_vision_active = false;
    float night_vision_intensity = 0;
    bool saved_third_person_view = false; // restored when the binoculars are lowered
    float geiger_click_accumulator = 0;
    uint32_t refusal_tick = 0; // when explain_refusal last showed something
    c_bomb_placement bomb_placement;
    // What the list of the seat's controls says: the latched switches, and the incremental axes in percent.
    uint64_t shown_switches = 0;
    std::array<int32_t, c_seat_controls::axis_count> shown_axes = {};
    bool shows_gamepad = false;      // whether the list names a gamepad's buttons
    mm_string driver_alerts;         // below them
    uint32_t driver_alert_ticks = 0; // since they were last composed

    // Photo mode.
    bool is_roll_with_player = false;
    bool is_render_player = true;                     // draws the player's character
    std::optional<float> photo_mode_environment_step; // a time of day, 0 to 1, that replaces the clock's

    // The developer panel.
    uint32_t debug_flags = 0;         // what the debug view shows
    uint32_t vehicle_render_mode = 0; // 0 while the debug view is off

    // The last vehicle into which the player has seen water come.
    uint32_t leaking_vehicle_id = 0;
    uint32_t leak_tick = 0; // of the network

    bool knows_masks = false;  // has seen the hint about the Oxygen Mask
    bool knows_cold = false;   // has seen the hint about warmth
    bool has_faded_in = false; // at the start of the session
    bool fade_active = false;
    uint32_t fade_elapsed = 0;
    uint32_t fade_duration = 0;
    float fade_from = 0;
    float fade_to = 0;
};

// ---- The local player's steps of the logic tick. All but the last do nothing without a local character ----

void update_local_player(const c_character_context& context); // before the characters' passes
void update_local_view(const c_character_context& context);
void post_local_player_displays(const c_character_context& context); // face mask, handles and trim

// Shows or hides the death screen. Showing it leaves the player five seconds to be revived.
void set_local_death_screen(const c_character_context& context, c_scene_object_character& character, bool shown);
void set_local_sleeping(const c_character_context& context, bool sleeping);
// Leaves the third-person view if the settings or raised binoculars don't allow it.
void enforce_view_settings(const c_character_context& context);

// Shows what the rules forbid and why, but not again at each press of the key.
void explain_refusal(const c_character_context& context, const mm_string& title, const mm_string& reason);
