// The running application: owns the world, the game states and the session.
//
// The logic steps run on the "update" thread while the world is shown, and otherwise in the main thread's frames, which
// is always the case on a dedicated server. Everything else runs on the main thread; see lock_world.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "foundation/threads/ticket_mutex.h"
#include "game/session.h"

class c_renderer;
class c_game_logic;
class c_game_state_simulation;
class c_game_state_spawning;
class c_game_state_vehicle_editor;
class c_input_router;
class c_menu_controller;
class c_render_resource_set;
class c_resource_manager_deferred;
class c_session_client;
class c_session_host;
class mm_immediate_drawing;
class mm_resource_manager;
class mm_resource_target;
struct c_game_state_context;
struct c_game_state_set;
struct mm_joystick_state;
struct mm_pointer_event;

class c_application_state_game final : public c_game_host
{
public:
    static constexpr uint32_t frame_ms = 16; // the period of the main loop and of the update thread

    c_application_state_game();
    ~c_application_state_game();

    // Loads the world and starts the session. Call once.
    void enter(mm_platform& platform, c_application_data& application_data);
    // Ends the session after a running save has finished. Call once.
    void leave(mm_platform& platform, c_application_data& application_data);
    // Returns the session's graphics resources to the resource manager. Call after leave.
    void stop();

    // The part of enter that creates the session context and the four controllers below.
    const c_session& open_session(mm_platform& platform, c_application_data& application_data, mm_network_api& network,
                                  c_game_state_simulation& simulation_state);

    // Runs one frame: the logic step (unless the update thread runs it), the logic's events and a requested state
    // switch.
    void tick(mm_platform& platform, c_application_data& application_data);
    // Draws the current state, the map and the menus into `output` (null is the window). Needs has_graphics, a current
    // OpenGL context and a state, which the first tick brings.
    void render(const mm_resource_target* output);
    // Hands the queued resource requests to the resource manager, which `render` does too. Call it under the world lock
    // now and then if has_graphics is set and frames are rarely drawn, or the queues grow.
    void flush_deferred_resources();
    // Ends the session at the next tick, and hosts one that resumes the save.
    void request_save(const mm_string& name) { requested_save = name; }
    // Applies a change of the settings that aren't read in every frame, and stores all settings. Hold the world lock.
    // Returns false if they can't be written.
    [[nodiscard]] bool apply_player_settings();
    void apply_logic_to_game_events(); // called by tick

    // Waits for the update thread's current step and keeps the next one from starting. The main thread may access the
    // scene, the network API and the game settings only under this lock. Hold it briefly, and never around tick, leave
    // or the input operations, which take it themselves.
    [[nodiscard]] mm_ticket_lock lock_world() const;
    bool update_thread_running() const;

    // Server updates per second: the target rate, and the rate that the local peer receives. Thread-safe.
    uint32_t get_network_tick_rate();
    uint32_t get_measured_tick_rate();

    c_game_state_context get_state_context();
    void post_game_to_logic_set_audio_volumes(const c_application_data& application_data);

    // ---- The local player's input; see c_input_router. A dedicated server has none ----

    void on_char_input(uint32_t character);
    void on_key(int32_t key, int32_t action);
    void on_key_repeat(int32_t key);
    void on_mouse_move(const mm_pointer_event& pointer, mm_vec2 moved, int32_t wheel_steps);
    void on_mouse_button(const mm_pointer_event& pointer, int32_t button, int32_t action);
    void on_gamepad_axes(const mm_joystick_state& gamepad);
    void on_gamepad_buttons(const mm_joystick_state& gamepad, int32_t button, int32_t action);

    // ---- c_game_host ----

    e_game_state get_game_state() const override;
    void request_game_state(e_game_state state) override;
    void notify_ready_to_spawn() override;
    void mark_player_list_dirty() override;
    void set_network_tick_rate(uint32_t rate) override;
    void post_game_to_logic_save_scene() override;

    bool use_update_thread = true; // set before enter
    bool has_graphics = false;     // set before enter if render will be called; keeps the logic's resource requests
    bool dedicated_server = false; // set before enter; makes leave start hosting again

    // Graphics resources. A dedicated server accepts the requests too, and discards them after each step.
    const std::unique_ptr<mm_resource_manager> resource_manager;
    const std::unique_ptr<c_resource_manager_deferred> render_deferred_resources; // used by the game states
    const std::unique_ptr<c_resource_manager_deferred> deferred_resources;        // used by the logic
    const std::unique_ptr<c_render_resource_set> render_resources;
    std::unique_ptr<mm_immediate_drawing> line_drawing; // Null on a dedicated server.

    const std::unique_ptr<c_scene> scene;
    std::unique_ptr<c_game_logic> logic; // a new one for each session
    const std::unique_ptr<c_game_state_set> game_states;
    const std::unique_ptr<c_renderer> renderer;            // Initialized by enter, also on a dedicated server.
    c_game_state_simulation* simulation = nullptr;         // owned by game_states
    c_game_state_spawning* spawning = nullptr;             // the same
    c_game_state_vehicle_editor* vehicle_editor = nullptr; // the same

    c_logic_to_game_queue logic_to_game_queue;
    c_game_to_logic_queue game_to_logic_queue;

    // Created by enter.
    std::optional<c_session> session;
    std::unique_ptr<c_session_host> host;
    std::unique_ptr<c_session_client> client;
    std::unique_ptr<c_menu_controller> menus;
    std::unique_ptr<c_input_router> input;
    mm_string door_open_sound_a, door_open_sound_b; // names in the sound bank

    // The clock and the ticket check, which a simulated session replaces.
    std::function<uint32_t()> get_time_ms;
    std::function<uint64_t()> get_time_ns; // Animates the drawn frames.
    std::function<bool(std::span<const uint8_t> ticket, uint64_t account)> is_ticket_valid;
    // Optional observer: receives each of the logic's events in tick, before the simulation state does.
    std::function<void(const c_event_logic_to_game& event)> on_logic_to_game_event;

private:
    class update_thread;

    void logic_step();
    void switch_game_state(const c_game_state_context& context);
    void create_requested_resources();
    bool store_player_settings(); // logs a failure
    void resume_requested_save(mm_platform& platform, c_application_data& application_data);

    // ---- update_thread.cpp ----
    void start_update_thread();
    void stop_update_thread(); // waits for its current step; does nothing if it isn't running
    void control_update_thread();

    mm_string requested_save;          // empty for none
    mm_ticket_mutex network_tick_lock; // guards network_tick_rate
    uint32_t network_tick_rate = 60;
    mm_ticket_mutex measured_rate_lock; // guards measured_tick_rate
    uint32_t measured_tick_rate = 60;

    std::unique_ptr<class update_thread> update_thread; // last, since it uses everything else
};
