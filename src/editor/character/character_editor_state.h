// The game state in which the player changes their character's appearance. Main thread only.
//
// The character's own visual data is the working copy. "Complete" and "Exit" send the result to the server, whose reply
// ends the state.
#pragma once

#include <memory>

#include "foundation/math/blend_value.h"
#include "game_states/game_state.h"
#include "render/base/camera.h"
#include "serialisation/characters/character_visual_data.h"

class c_scene_object_character;
class c_ui_character_creator;
class mm_ui;

class c_game_state_character_editor final : public c_game_state
{
public:
    c_game_state_character_editor();
    ~c_game_state_character_editor() override;

    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& scene, c_logic_to_game_queue& logic_to_game) override;
    void unload(mm_platform& platform, c_application_data& application_data) override;
    void enter(const c_game_state_context& context) override;
    void leave(const c_game_state_context& context) override;
    void main_thread_update(const c_game_state_context& context) override;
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

    std::unique_ptr<mm_ui> ui; // Built by the first `enter`, with the creator.
    c_ui_character_creator* creator = nullptr;
    mm_camera_perspective camera;
    c_math_blend_value<float> zoom_blend{20, 0, 3}; // 0 full body, 1 head
    float yaw = 0;

private:
    // Returns null if no character is bound, or if it has left the scene since.
    c_scene_object_character* get_character() const;
    void bind_character(c_application_data& application_data);
    void reload(c_scene_object_character& character);
    void zoom_to(float target);

    // ---- character_editor_actions.cpp ----

    void complete(c_application_data& application_data, c_scene_object_character& character);
    bool apply_style(c_character_visual_data& look, uint32_t action);
    void randomise(c_character_visual_data& look);
    void open_picker(const c_character_visual_data& look, uint32_t action);
    void close_picker();
    void apply_picker_color(c_scene_object_character& character, bool live);
    void apply_preset(c_scene_object_character& character, int32_t key);

    mm_resource_manager* resource_manager = nullptr;
    c_scene* scene = nullptr;
    const c_scene_object_character* bound = nullptr; // Only compared, never dereferenced.
    c_character_visual_data male_defaults, female_defaults, look_backup;
    bool is_turning = false;
};
