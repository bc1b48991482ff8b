// The game state in which the player edits a vehicle on a workbench. Main thread only.
//
// After a spawn request, the state waits for the server's answer: the vehicle itself, or a notification that refuses
// it. Some servers refuse without one, so it leaves after some seconds.
//
// It owns the editing model and two presenters, which attach to it: `panels`, the interface, and `view`, the gizmos and
// the frame. Input goes to the panels first, then to the gizmos and then to the model's tools. Panel actions are queued
// in the root's context, and each update dispatches them in order.
#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "game_states/game_state.h"

class c_microprocessor_definition;
class c_microprocessor_editor;
class c_render_resource_set;
class c_resource_manager_deferred;
class c_vehicle_editor;
class c_vehicle_editor_panels;
class c_vehicle_editor_view;
class mm_ui;
enum class e_editor_action : uint32_t;

class c_game_state_vehicle_editor final : public c_game_state
{
public:
    c_game_state_vehicle_editor(c_resource_manager_deferred& deferred_resources,
                                const c_render_resource_set& render_resources);
    ~c_game_state_vehicle_editor() override;

    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& scene, c_logic_to_game_queue& logic_to_game) override;
    void unload(mm_platform& platform, c_application_data& application_data) override;
    // Opens the workbench of the edit request.
    void enter(const c_game_state_context& context) override;
    void leave(const c_game_state_context& context) override;
    void update(const c_game_state_context& context, c_logic_to_game_queue& logic_to_game) override;
    void render(const c_game_state_context& context, const c_frame_output& frame) override;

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
    void handle_ui_action(const c_game_state_context& context, uint32_t action) override;
    void release_input() override;
    // Returns whether the notification refuses the vehicle that the player waits for. Then the editor shows it.
    bool take_refusal(const mm_string& notification);
    bool is_gameplay_input_enabled() const override; // True while the mouse turns the free camera.
    bool is_interface_shown() const override;

    // Declared in the order in which they depend on each other. The first two exist from initialise to unload, the
    // others from the first `enter`.
    std::unique_ptr<c_vehicle_editor> editor;
    std::unique_ptr<c_microprocessor_editor> microcontroller;
    std::unique_ptr<mm_ui> ui;
    std::unique_ptr<c_vehicle_editor_panels> panels;
    std::unique_ptr<c_vehicle_editor_view> view;

private:
    struct awaited_spawn
    {
        uint32_t newest_vehicle_id; // when the spawn was requested
        uint32_t updates_left;
    };

    void create_presentation(const c_game_state_context& context);
    void update_surroundings(const c_game_state_context& context);
    void act_on_requests(const c_game_state_context& context);
    void await_spawn();
    bool has_spawn_ended();
    bool cancel_drag(); // for Escape, before the panels get it; returns false if nothing is dragged
    bool is_editing_microcontroller() const;
    void open_microcontroller_editor(c_microprocessor_definition* placed); // Null edits stored ones.
    bool handle_microcontroller_action(e_editor_action action);

    c_resource_manager_deferred& deferred_resources;
    const c_render_resource_set& render_resources;
    mm_resource_manager* resource_manager = nullptr;
    c_scene* scene = nullptr;
    c_logic_to_game_queue* notices = nullptr;
    std::pair<uint32_t, uint32_t> stored_backup_slots; // the vehicles' and the microcontrollers'
    std::optional<awaited_spawn> awaited;
    bool has_confirmed = false; // The last key or button was an Enter that didn't spawn the vehicle.
};
