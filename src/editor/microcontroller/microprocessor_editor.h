// The microcontroller editor. Its owner forwards updates, input and interface actions, and calls `render`.
//
// Main thread only. The interface is built by the first `enter`, and belongs to the owner's mm_ui.
#pragma once

#include <map>

#include "editor/microcontroller/microprocessor_actions.h"
#include "editor/microcontroller/node_graph.h"
#include "editor/panels/component_item.h"
#include "render/base/camera.h"
#include "render/base/ui/text_geometry.h"

class c_ui_microprocessor_editor_panel;
class mm_file_system;
class mm_ui;
enum class mm_file_root : uint8_t;

class c_microprocessor_editor
{
public:
    // `backup_slot` is c_application_data::microcontroller_backup_slot, `hotbar_keys` the editor options' slot_codes.
    c_microprocessor_editor(mm_file_system& files, uint32_t& backup_slot, mm_array<mm_string>& hotbar_keys);
    c_microprocessor_editor(const c_microprocessor_editor&) = delete;

    void enter(mm_ui& root); // The root must have the main sprites.
    void leave();
    void release_resources(); // Call before the root or the editor is destroyed.

    void update(uint32_t now_ms); // Also updates the root.
    void render();                // Draws the whole frame into the bound target.

    // Pointer positions run from -1 to 1, with y downwards. Returning true consumes the event.
    bool on_key(int32_t key, int32_t action);
    void on_mouse_move(mm_vec2 position, mm_vec2 moved, int32_t wheel_steps);
    bool on_mouse_button(int32_t button, int32_t action);
    void release_input(); // Forgets held keys and buttons, and ends the drag in progress.
    bool handle_ui_action(uint32_t action);

    // ---- These require an earlier `enter` ----

    void set_screen(e_microprocessor_screen next);
    void reset_editing();
    // Replaces the design and clears the history. Unsaved changes go into a backup first; if that fails, this shows a
    // message, keeps the design and returns false.
    bool edit_copy_of(c_microprocessor_definition& source);
    [[nodiscard]] bool back_up_changes(); // Does nothing if there are none since the last save or backup.
    // Edits a copy of a placed microcontroller's design. Null goes on with the last design.
    void edit_placed(c_microprocessor_definition* placed);
    bool has_changed_placed();    // Returns whether the design differs from that of the placed microcontroller.
    void restore_recovery_copy(); // Makes the unsaved design of a program that has died the newest backup.
    [[nodiscard]] bool save(const mm_string& name);
    [[nodiscard]] bool load(mm_file_root root,
                            const mm_string& path); // Shows a message and keeps the design on failure.

    mm_vec2 graph_to_screen(mm_vec2 point) const;

    c_microprocessor_definition definition;
    c_node_graph graph{definition};
    bool is_editing_placed = false; // Then the owner handles mc_action_confirm_update.
    c_ui_microprocessor_editor_panel* panel = nullptr;
    e_microprocessor_screen screen = e_microprocessor_screen::inactive;
    uint32_t inspected = 0; // The component whose properties are open.
    mm_vec2 view_position, view_target;
    float zoom = 1, zoom_target = 1;

private:
    struct component_label
    {
        mm_string name, summary;
        mm_text_geometry name_mesh, summary_mesh;
    };

    // ---- microprocessor_editor.cpp ----

    void go_back();
    void inspect_component(uint32_t id);
    void apply_properties();
    void close_inspector();
    void forget_component(uint32_t id);
    const c_microprocessor_component_descriptor* get_picked_type() const
    {
        return picked ? picked->descriptor : nullptr;
    }
    void pick_item(const component_chooser_item* item);
    void select_hotbar_slot(uint32_t slot);
    void toggle_chooser();
    void set_chooser_open(bool open);
    void step_history(bool is_redo);
    void record_design();
    void paste(mm_vec2 position);
    bool handle_graph_action(uint32_t action);
    bool handle_design_action(uint32_t action);
    bool handle_file_action(uint32_t action);
    void offer_name();
    void save_and_return(const mm_string& name);
    void show_save_failure(const mm_string& name);

    // ---- graph_input.cpp ----

    bool is_pointer_blocked() const;
    bool is_in_selection(const c_microprocessor_component_base& component) const;
    void clear_pointer_state();
    void update_hover();
    void update_hover(bool can_hover_nodes);
    void update_drag();
    void press_on_graph();
    void release_on_graph();
    // For Escape. They return false if nothing was being dragged or linked, or if nothing was selected or picked.
    bool cancel_drag();
    bool cancel_selection();
    void handle_shortcut(int32_t key);

    // ---- graph_drawing.cpp ----

    mm_vec2 get_view_half_size() const;
    void show_whole_graph(); // The design before may have left the view far from this one.
    void update_view();
    mm_string write_current_design();
    void write_recovery_copy();
    void delete_recovery_copy();
    void update_labels();
    void release_labels();
    void update_node_tooltip();
    mm_string describe_link();
    void draw_graph();
    void draw_component(const c_microprocessor_component_base& component);
    void draw_links(const std::vector<c_microprocessor_component_base*>& boxes);
    bool is_linked_to_hovered(const c_graph_node& node);

    mm_file_system& files;
    uint32_t& backup_slot;
    mm_array<mm_string>& hotbar_keys;
    const component_chooser_item* picked = nullptr; // What a click on the graph places.
    bool is_placing_several = false; // Shift was held at the last placement. Releasing it puts `picked` away.
    mm_ui* ui = nullptr;
    e_microprocessor_screen previous_screen = e_microprocessor_screen::design;
    e_microprocessor_screen main_screen = e_microprocessor_screen::design; // DESIGN or LOGIC, whichever was last.
    mm_string pending_name;                                                // Awaits the overwrite confirmation.
    mm_string offered_name;                                                // the design's, for its file
    mm_string file_to_delete;
    mm_string saved_design; // as it was last saved, backed up, loaded or begun
    mm_string recovery_design;
    mm_string placed_design;                      // as it is on the vehicle
    const mm_ui_element* last_text_box = nullptr; // The one whose text the last step of the DESIGN screen changed.
    bool show_property_panel_on_select = true;

    mm_vec2 screen_pointer, pointer; // `pointer` is in graph units.
    mm_vec2 press_point, grab_offset, drag_origin;
    float drag_distance = 0; // Pointer travel since the left button went down.
    bool is_left_held = false, is_middle_held = false, is_control_held = false, is_alt_held = false,
         is_shift_held = false;
    bool is_graph_pressed = false; // The left button went down on the graph and placed nothing.
    bool is_box_selecting = false;
    uint32_t hovered = 0, pressed = 0, dragged = 0; // Component ids; 0 is none.
    std::optional<c_graph_node> hovered_node, link_source;
    // The ends of a link that is dragged over a node that can't take it. Stays after the release, until the pointer
    // moves away.
    std::optional<std::pair<c_graph_node, c_graph_node>> refused_link;

    mm_camera_orthographic camera;
    float label_fade = 0; // 0 zoomed in, 1 zoomed out
    uint32_t time_ms = 0, backup_time_ms = 0, recovery_time_ms = 0;
    std::map<uint32_t, component_label> labels;
    std::optional<uint32_t> labels_revision;
};
