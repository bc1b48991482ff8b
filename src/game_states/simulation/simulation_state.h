// The in-game state. It presents the events that the session logic posts. The logic runs whichever state is current,
// also on a dedicated server, which never enters this state.
#pragma once

#include <mutex>

#include "foundation/threads/ticket_mutex.h"
#include "game/game_logic.h"
#include "game_states/game_state.h"
#include "game_states/simulation/camera_controller.h"
#include "game_states/simulation/step_timing.h"
#include "platform/input/input_action.h"
#include "serialisation/characters/character_input.h"

class c_draw_list_set;
class c_video_surface_renderer;
class c_render_resource_set;
class c_simulation_interface;
class c_ui_element_chat_box;
class c_ui_element_rogue_mode_end_screen;
class c_ui_pause_menu_multiplayer_waiting;
struct c_map_view_settings;
struct mm_ui_draw_context;

class c_game_state_simulation final : public c_game_state
{
public:
    explicit c_game_state_simulation(c_game_logic& logic);
    ~c_game_state_simulation() override;

    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& scene, c_logic_to_game_queue& logic_to_game) override;
    void unload(mm_platform& platform, c_application_data& application_data) override;
    void enter(const c_game_state_context& context) override;
    void leave(const c_game_state_context& context) override;

    // ---- Only for a process with a player. Keys and buttons arrive under the world lock ----

    // Called by initialise.
    void create_interface(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data);
    bool on_char_input(const c_game_state_context& context, uint32_t character) override;
    bool on_key(const c_game_state_context& context, int32_t key, int32_t action) override;
    void on_key_repeat(const c_game_state_context& context, int32_t key) override;
    void on_mouse_move(const c_game_state_context& context, const mm_pointer_event& pointer, float dx, float dy,
                       int32_t wheel_steps) override;
    void on_mouse_button(const c_game_state_context& context, const mm_pointer_event& pointer, int32_t button,
                         int32_t action) override;
    void on_gamepad_axes(const c_game_state_context& context, const mm_joystick_state& gamepad) override;
    void on_gamepad_buttons(const c_game_state_context& context, const mm_joystick_state& gamepad, int32_t button,
                            int32_t action) override;
    void handle_ui_action(const c_game_state_context& context, uint32_t action) override; // Hold the world lock.
    bool is_gameplay_input_enabled() const override;
    bool is_interface_shown() const override { return !photo_mode_active || !photo_mode_free_camera; }

    // Animates the interface and carries out its actions. Takes the world lock.
    void update_interface(const c_game_state_context& context, uint32_t now_ms);
    // Moves the camera and reports it to the logic. Call once for each drawn frame; `interpolation` runs from the
    // previous frame's step (0) to the current one (1). Hold the world lock.
    void update_view(const c_game_state_context& context, float interpolation);
    // Places name plates and popups in the camera's view. Call it after update_view, under the world lock.
    void place_labels(const c_application_data& application_data, float interpolation);
    void render_interface(); // Draws over the world, into the bound target.
    // Updates the interface and the view, and draws them. Takes the world lock. While the map covers the world, this
    // only updates the interface and binds the target: call render_interface after drawing the map.
    void render(const c_game_state_context& context, const c_frame_output& output) override;
    bool is_keypad_open() const;
    bool is_player_list_open() const;
    void close_keypad(const c_game_state_context& context);
    // Releases all held keys and buttons. Call when a menu, the map or another state takes the input.
    void release_controls(const c_game_state_context& context);

    // Shows an event in the interface. Call after apply_logic_to_game_event, without the world lock.
    void present_event(const c_game_state_context& context, const c_event_logic_to_game& event);

    // ---- For every process ----

    // Applies an event on the main thread. Events arrive in the order they were posted.
    void apply_logic_to_game_event(const c_event_logic_to_game& event);

    bool is_world_ready() const { return game_logic.is_map_minimised; } // False while the map covers the world.
    bool is_character_blocked() const
    {
        return photo_mode_active || free_flight_active || creative_menu_visible || is_keypad_open();
    }
    bool is_free_view_held() const { return look_latch && player_camera.parameters.is_in_seat; }

    c_game_logic& game_logic;
    c_step_timing step_timing;  // Written by each logic step.
    mm_ticket_mutex world_lock; // Held during each logic step, and by any other thread that accesses the world.
    std::mutex input_lock;      // Guards player_input.
    c_character_input player_input;
    std::atomic<bool> player_list_dirty = false; // The player list needs rebuilding.
    bool labels_detailed_held = false;           // The key for detailed labels is down.
    bool photo_mode_active = false;              // This flag and the next two mirror logic events.
    bool death_screen_active = false;
    bool rogue_mode_ended = false;
    bool creative_menu_visible = false;
    bool is_interface_covered = false; // By a page of the pause menu or a notice. Set by their owner.
    bool in_bed = false;
    bool pilot_seat_labels_visible = false;
    bool photo_mode_free_camera = false; // The photo mode's panel is hidden.
    mm_vec3d waypoint;                   // The point that the player marked on the map.

    c_camera_controller player_camera;
    std::unique_ptr<c_simulation_interface> interface; // Null on a dedicated server.
    // Draws the map into the bound target, for monitors. Set by the owner of the map.
    std::function<void(const c_map_view_settings& view, mm_color8 sea_color)> draw_map_to_video_surface;
    // Place and draw the markers in the world. Also set by the owner of the map.
    std::function<void()> place_map_markers, draw_map_markers;

    // ---- Switches of the developer panel and the debug key ----

    uint32_t vehicle_debug_render_mode = 0;          // 1 draws the views in debug_draw_flags over the world.
    uint32_t debug_draw_flags = 0;                   // see scene/debug_drawing.h
    std::array<bool, 60> component_debug_flags = {}; // By component type.
    bool ocean_render_toggle = false;

    // Widgets of the application state that display logic events. All are null on a dedicated server.
    struct
    {
        mm_ui_draw_context* ui = nullptr;
        c_ui_element_chat_box* chat_box = nullptr;
        c_ui_pause_menu_multiplayer_waiting* multiplayer_waiting = nullptr;
        c_ui_element_rogue_mode_end_screen* end_screen = nullptr;
    } widgets;

private:
    void feed_widgets(const c_event_logic_to_game& event);
    void start_benchmark_report();
    void set_sleeping(bool is_sleeping);
    bool handle_keypad_key(const c_game_state_context& context, int32_t key, int32_t action);
    void handle_binding(const c_game_state_context& context, const c_input_control& control, bool is_press);
    void end_forbidden_flights(const c_game_state_context& context);
    void wake_at_sunrise();
    c_camera_parameters get_camera_parameters() const;
    void build_frame(const c_application_data& application_data, const c_render_resource_set& resources);
    void draw_debug_views(mm_platform& platform);

    std::unique_ptr<c_video_surface_renderer> monitors; // Null on a dedicated server.
    std::unique_ptr<c_draw_list_set> current_frame;
    float days_since_sunrise = 0;               // At the last update.
    uint64_t frame_step = 0;                    // The logic step that current_frame was built in.
    uint64_t drawn_step = 0, previous_step = 0; // By step_timing, in current_frame and in the frame before it.
    mm_mat4d current_anchor, previous_anchor;   // The camera's, in current_frame and in the frame before it.
    bool secondary_mouse_held = false;
    bool free_flight_active = false;
    bool look_latch = false;                    // In a seat, the stick turns the view instead of steering.
    std::vector<e_input_action> held_actions;   // The logic knows them as pressed.
    c_application_data* session_data = nullptr; // Set by initialise.
};
