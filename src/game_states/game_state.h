// Interface of the game states, of which the application shows one at a time. A dedicated server initializes, switches
// and updates them, but never renders them or sends them input.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "game/game_state_id.h"
#include "scene/events/logic_event_queues.h"

class c_application_data;
class c_render_resource_set;
class c_renderer;
class c_scene;
class mm_platform;
class mm_resource_manager;
class mm_resource_target;
struct mm_joystick_state;
struct mm_pointer_event;

// The workbench to open and the vehicle taken into it.
struct c_edit_request
{
    mm_vec3d position; // on the workbench's tile
    uint32_t edit_grid_key = 0;
    mm_buffer design; // XML. If it is empty, the editor keeps the vehicle of the last visit
};

// A state or the logic requests a switch by writing `requested_index`. During `enter`, `current_index` still names the
// previous state.
struct c_game_state_indices
{
    e_game_state current_index = e_game_state::simulation;
    std::atomic<e_game_state> requested_index = e_game_state::simulation;
    c_edit_request edit_request; // Set before the vehicle editor is requested.
};

struct c_game_state_context
{
    mm_platform& platform;
    c_application_data& application_data;
    c_game_state_indices& states;
    c_game_to_logic_queue& game_to_logic;
};

// Where and with what a state draws a frame.
struct c_frame_output
{
    c_renderer& renderer;
    const c_render_resource_set& resources;
    const mm_resource_target* target; // Null is the window.
    uint64_t time_ns;                 // Of the clock that animates the interface and the view.
    // Creates the graphics resources that the world and the interface have requested. Call it under the world lock,
    // after building the draw lists and before drawing them.
    std::function<void()> create_resources;

    uint32_t get_time_ms() const { return static_cast<uint32_t>(time_ns / 1000000); }
};

class c_game_state
{
public:
    c_game_state() = default;
    c_game_state(const c_game_state&) = delete;
    c_game_state& operator=(const c_game_state&) = delete;
    virtual ~c_game_state() = default;

    // Called once for each state, when the application starts and when it ends.
    virtual void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                            c_scene& scene, c_logic_to_game_queue& logic_to_game)
    {
    }
    virtual void unload(mm_platform& platform, c_application_data& application_data) {}

    virtual void enter(const c_game_state_context& context) {}
    virtual void leave(const c_game_state_context& context) {}
    virtual void main_thread_update(const c_game_state_context& context) {} // Called every frame of the main loop.
    // Called every tick.
    virtual void update(const c_game_state_context& context, c_logic_to_game_queue& logic_to_game) {}
    // Draws the world and the state's interface. Leaves the target bound, so that others can draw over them.
    virtual void render(const c_game_state_context& context, const c_frame_output& frame) {}

    // Input handlers. Returning true consumes the event.
    virtual bool on_char_input(const c_game_state_context& context, uint32_t character) { return false; }
    virtual bool on_key(const c_game_state_context& context, int32_t key, int32_t action) { return false; }
    virtual void on_key_repeat(const c_game_state_context& context, int32_t key) {}
    virtual void on_mouse_move(const c_game_state_context& context, const mm_pointer_event& pointer, float dx, float dy,
                               int32_t wheel_steps)
    {
    }
    virtual void on_mouse_button(const c_game_state_context& context, const mm_pointer_event& pointer, int32_t button,
                                 int32_t action)
    {
    }
    virtual void on_gamepad_axes(const c_game_state_context& context, const mm_joystick_state& gamepad) {}
    virtual void on_gamepad_buttons(const c_game_state_context& context, const mm_joystick_state& gamepad,
                                    int32_t button, int32_t action)
    {
    }
    virtual void handle_ui_action(const c_game_state_context& context, uint32_t action) {}
    virtual void release_input() {} // Called when a menu takes the input, and with it the release of held buttons.
    virtual bool is_gameplay_input_enabled() const { return false; }
    virtual bool is_interface_shown() const { return true; } // False while the player hides it, as for a photo.

    // Passes each action to handle_ui_action, in order, and empties the queue.
    void dispatch_ui_actions(const c_game_state_context& context, mm_ring_queue<uint32_t>& actions);
};
