// The game state in which a hosting player lays out an addon: its locations and the components on their tiles. Main
// thread only.
//
// `document` holds the addon. The mode decides which page is shown and what a click does.
#pragma once

#include "editor/mission/addon_document.h"
#include "editor/mission/mission_editor_mode.h"
#include "editor/vehicle/gizmos/axis_gizmos.h"
#include "game_states/game_state.h"
#include "render/base/camera.h"

#include <optional>

class c_draw_list_set;
class c_mission_editor_world;
class c_overlay_drawer;
class c_overlay_list;
class c_resource_manager_deferred;
class c_ui_mission_editor_panel;
class mm_immediate_drawing;
class mm_ui;
enum class e_text : uint32_t;

class c_game_state_mission_editor final : public c_game_state
{
public:
    explicit c_game_state_mission_editor(c_resource_manager_deferred& deferred_resources);
    ~c_game_state_mission_editor() override;

    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& scene, c_logic_to_game_queue& logic_to_game) override;
    void unload(mm_platform& platform, c_application_data& application_data) override;
    void enter(const c_game_state_context& context) override; // Mode, selection and camera stay as they were.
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
    void on_gamepad_buttons(const c_game_state_context& context, const mm_joystick_state& gamepad, int32_t button,
                            int32_t action) override;
    void handle_ui_action(const c_game_state_context& context, uint32_t action) override;
    void release_input() override;

    void set_mode(e_mission_editor_mode new_mode);
    void return_to_previous_mode();
    void select_component(uint32_t id); // 0 selects nothing

    std::unique_ptr<c_addon_document> document; // from initialise to unload
    std::unique_ptr<mm_ui> ui;                  // This and the next three are built by the first `enter`.
    c_ui_mission_editor_panel* panel = nullptr;
    std::unique_ptr<c_mission_editor_world> world;
    std::unique_ptr<c_overlay_drawer> drawer;

    e_mission_editor_mode mode = e_mission_editor_mode::overview;
    uint32_t selected = 0; // component id
    mm_camera_perspective camera;
    mm_vec3d focus_point; // where new components go

private:
    enum class e_gizmo
    {
        move,
        rotate,
        scale
    };
    // A value that eases toward its target.
    struct eased
    {
        void step(float rate) { value += (target - value) * rate; }
        void jump(float to) { value = target = to; }

        float target, value;
    };
    // The state of the dragged component before the drag.
    struct drag_origin
    {
        mm_mat4 transform;
        mm_aabb bounds;
        float zone_radius = 0;
        bool was_changed = false; // the document
    };

    // ---- mission_editor_state.cpp ----

    void show_error_list(e_text title, e_text heading);
    void open_location(uint32_t id);
    void add_component();
    void fit_vehicle(c_addon_component& component, const mm_vec3& ground); // Loads it and sets the bounds.
    void change_vehicle(const mm_string& path, mm_file_root store);
    void delete_selected();
    void paste();
    void refresh_selection(); // after the component's record has moved or changed
    void apply_gizmo();
    bool take_existing_name();
    void request_test(const c_game_state_context& context);
    void test_location(const c_game_state_context& context, const mm_string& name);
    void leave_editor(const c_game_state_context& context);
    void take_script(); // from the panel
    void write_recovery_copy();
    bool handle_file_action(const c_game_state_context& context, uint32_t action);
    void save(const mm_string& name);
    void load_pending();
    void ask_to_discard(uint32_t next_action); // before leaving, a new addon or loading one

    // ---- mission_editor_input.cpp ----

    c_gizmo_pointer make_pointer(const c_game_state_context& context) const;
    bool update_gizmo(const c_gizmo_pointer& pointer);
    bool press_gizmo(const c_gizmo_pointer& pointer, int32_t button, bool is_press);
    bool cancel_drag(); // Takes back what a gizmo has changed. Returns false if none is dragged.
    void click(const c_gizmo_pointer& pointer);

    // ---- mission_editor_view.cpp ----

    const mm_vec3d& get_eye() const { return mat4d_get_translation(camera.transform); }
    float get_pulse() const;                                      // of the selection's highlight, from 0 to 0.5
    std::vector<const c_addon_component*> get_shown_components(); // those that the mode lets the player choose
    c_addon_component get_next_component() const;
    void add_world(c_draw_list_set& set);
    void add_dashes(c_overlay_list& overlays, uint32_t time_ms);
    void draw_outlines(mm_immediate_drawing& drawing);
    void draw_controls(const c_renderer& renderer);

    c_resource_manager_deferred& deferred_resources;
    mm_resource_manager* resource_manager = nullptr;
    c_scene* scene = nullptr;
    c_logic_to_game_queue* notifications = nullptr;

    e_mission_editor_mode previous_mode = e_mission_editor_mode::overview;
    e_mission_editor_mode base_mode = e_mission_editor_mode::overview; // the last of overview and browse
    std::vector<mm_string> error_lines;
    e_addon_component_type placement_type = e_addon_component_type::zone;
    mm_string vehicle_source_path;
    mm_file_root vehicle_source_store = mm_file_root::user;
    mm_aabb next_vehicle_bounds;
    uint32_t changed_vehicle = 0;  // the component that gets the chosen vehicle; 0 is a new one
    uint32_t pending_location = 0; // whose settings or deletion is being confirmed
    mm_string pending_name;
    bool is_overwriting_for_test = false;
    mm_file_root pending_store = mm_file_root::user; // of the addon to load, whose folder is the pending name
    uint32_t action_after_discard = 0;
    bool shows_properties = true;

    e_gizmo gizmo = e_gizmo::move;
    c_editor_widget_move move_gizmo;
    c_editor_widget_rotate rotate_gizmo;
    c_editor_widget_scale scale_gizmo;
    mm_mat4d gizmo_transform;
    mm_aabb gizmo_bounds;
    drag_origin drag_start;

    mm_vec3d pivot_target, pivot;
    eased distance, yaw, pitch;
    uint32_t pulse_counter = 0;
    static constexpr uint32_t recovery_interval = 3600; // ticks
    uint32_t recovery_ticks = 0;
    mm_vec2 pointer_position;
    bool buttons_held[3] = {}; // left, right, middle
    bool is_shift_held = false, is_ctrl_held = false;
};
