// The vehicle editor without its presentation: it routes input and panel actions to the tools and owns their state.
//
// Its owner offers each event to the panels and gizmos first, and draws and shows the public members.
#pragma once

#include "editor/vehicle/editor_files.h"
#include "editor/vehicle/editor_logic.h"
#include "editor/vehicle/editor_paint.h"
#include "editor/vehicle/editor_placement.h"
#include "editor/vehicle/selection_grid.h"

enum class e_editor_tool : uint32_t
{
    place = 0,
    erase = 1,
    select = 2,
    move = 3,
    logic = 4,
    merge = 5,
    selection_grid = 8,
    microcontroller = 9,
    paint = 10
};

enum class e_editor_page : uint32_t
{
    none = 0,
    main = 1,
    load = 2,
    save = 3,
    confirm_delete = 4,
    save_name = 5,
    confirm_overwrite = 6,
    export_name = 7,
    workshop_upload = 9,
    upload_failed = 10,
    upload_complete = 11,
    upload_update_failed = 12,
    upload_update_complete = 13,
    statistics = 17,
    export_complete = 18,
    confirm_microcontroller = 19,
    load_error = 20,
    file_not_found = 21,
    microcontroller_too_large = 22,
    no_microcontroller = 23,
    microcontroller_refused = 24,
    missing_components = 25,
    overlapping_components = 26,
    upload_needs_name = 27,
    upload_has_too_many_tags = 28,
    upload_is_too_small = 29,
    upload_needs_tag = 30,
    upload_has_bad_picture = 33,
    spawn_blocked = 34
};

// The ids that the panel's controls report. A `first_` id starts a run with one id for each mode.
enum class e_editor_action : uint32_t
{
    open_load = 2,
    open_save = 3,
    open_save_name = 4,
    save_as = 5,
    pick_save_file = 6,
    export_mesh = 7,
    overwrite = 8,
    open_delete = 9,
    delete_file = 10,
    load = 11,
    close_page = 12,
    dismiss = 13,
    open_export = 25,
    new_vehicle = 26,
    spawn_if_clear = 27,
    exit = 28,
    first_tool = 29, // select, erase, move, logic, merge, paint, selection grid
    open_microcontroller_editor = 36,
    first_symmetry = 38,
    toggle_symmetry_widget = 42,
    first_section = 44,
    toggle_section_widget = 48,
    first_paint_mode = 51,
    undo = 55,
    redo = 56,
    first_toggle = 57, // center of mass, rotation labels, measurements, warnings, direction arrows, grid lines
    clear_vehicle = 71,
    store_camera = 72,
    restore_camera = 73,
    developer_export = 74, // under the name in the developer panel, without a page
    frame_vehicle = 76,
    free_camera = 77,
    orbit_camera = 78,
    grid_move = 80,
    grid_resize = 81,
    grid_reset = 82,
    grid_cut = 83,
    grid_copy = 84,
    grid_paste = 85,
    grid_clear = 86,
    grid_save = 87,
    grid_load = 88,
    grid_drop_links = 89,
    toggle_inventory = 96, // for the panels
    edit_placed_microcontroller = 98,
    confirm_microcontroller = 99,
    cancel_microcontroller = 100,
    close_microcontroller_editor = 101,
    apply_microcontroller = 103,
    spawn = 139
};

// The contents of the spawn message.
struct c_editor_spawn
{
    mm_mat4d transform;
    mm_buffer vehicle_data; // compressed XML
    mm_string edit_grid_id;
    mm_vec3d edit_grid_position;
    mm_string vehicle_name;
    bool is_left_behind = false; // the workbench's default vehicle, which the player doesn't wait for
};

// Another workbench that the players may use.
struct c_editor_workbench
{
    mm_string name; // with its place, such as "Land Workbench on this island"
    mm_vec3 size;   // meters
    bool is_at_sea = false;
};

// What the editor needs to know about the session and the player's settings. Its owner keeps it up to date.
struct c_editor_surroundings
{
    float aspect = 1;
    int32_t money = 0;
    bool is_workbench_blocked = false; // by another vehicle
    bool is_pointer_blocked = false;   // by the inventory or the property panel
    bool holds_autosave = false;
    bool is_interface_hidden = false;
    mm_vec2 look_signs = {1, 1};
    float free_look_speed = 0, horizontal_look_factor = 1;
    std::vector<c_editor_workbench> workbenches; // the nearest first
};

bool is_new_vehicle(const c_scene_vehicle& vehicle); // has only the block that each design starts with

struct c_front_arrow
{
    mm_vec3d tail; // in the world
    double length = 0;
};

class c_vehicle_editor
{
public:
    static constexpr uint32_t autosave_interval = 18000, recovery_interval = 3600; // ticks

    c_vehicle_editor(c_vehicle_component_definition_library& library, c_vehicle_editor_options& options,
                     mm_file_system& file_system, uint32_t& backup_slot);

    // `design` is XML. If it is empty, the vehicle of the last visit stays unless it was spawned.
    void enter(const c_edit_grid& edit_grid, const mm_buffer& design);
    void leave();
    // Goes on with the vehicle that the server has refused to spawn.
    void resume(const mm_string& refusal);
    void update();

    void on_key(int32_t key, bool is_press);
    // `is_taken` marks an event that a panel or a gizmo has handled: it moves no camera and starts no edit.
    void on_mouse_move(mm_vec2 position, mm_vec2 delta, int32_t wheel_steps, bool is_taken = false);
    void on_mouse_button(int32_t button, bool is_press, bool is_taken = false);
    void release_input(); // forgets held keys and buttons, and ends the edit in progress
    bool cancel_drag();   // Takes back the drag or paint stroke in progress. Returns false if there is none.
    // For Escape: takes back the drag in progress, or else the selection, the link or the merge that was begun, or else
    // the selection grid's content or the part to place. Returns false if there is none.
    bool cancel();
    bool is_turning_free_camera() const { return buttons_down[1] && camera.is_free(); }
    // Returns false for an id that only concerns the panels.
    bool handle_action(e_editor_action action);

    // Returns where players find the vehicle that another one has replaced, such as "Autosaves".
    mm_string get_put_away_place() const;
    // Returns what has become of each vehicle that was taken from the world and isn't there again: the edited one, and
    // those that it has replaced in this visit.
    std::vector<mm_string> describe_missing_vehicles() const;
    bool has_vehicle_from_world() const { return is_from_world; }

    void set_tool(e_editor_tool new_tool);
    void set_symmetry(uint32_t mode);
    void set_page(e_editor_page new_page);
    // Gives the selected microcontroller an edited design, and shows the outcome.
    void apply_microcontroller(c_microprocessor_definition& design);
    bool autosave(); // Shows a message on failure.

    bool is_building_tool() const;                      // place, erase or paint
    bool is_pressed() const { return is_tool_pressed; } // the left button started an edit
    bool is_drag_measured() const;                      // a drag spans several voxels, and measurements are on
    mm_vec2 get_pointer() const { return pointer_position; }
    bool is_in_sight(const c_editor_component& component) const; // Nothing covers its origin voxel.
    // Returns where the arrow is that points ahead of the vehicle, or nothing if it is hidden.
    std::optional<c_front_arrow> get_front_arrow() const;

    c_editor_document document;
    c_editor_camera camera;
    c_editor_placement placement;
    c_editor_logic logic;
    c_editor_paint paint;
    c_selection_grid grid;
    c_editor_files files;
    c_editor_surroundings surroundings;

    e_editor_tool tool = e_editor_tool::place;
    uint32_t symmetry_choice = 0; // only in force in the place, erase and paint tools
    std::optional<c_editor_cell> hovered_component, selected_component;
    std::optional<c_editor_cell> hovered_voxel; // the first one under the pointer
    std::optional<uint32_t> merge_body;
    bool is_merge_refused = false; // with the body that was clicked last
    bool ctrl_down = false, alt_down = false, shift_down = false;

    // ---- Set by the panels before they report an action ----

    mm_string file_name; // typed, or of the chosen file
    mm_string load_path;
    mm_file_root load_root = mm_file_root::user;

    // ---- For the panels to show. They clear the lists and the message ----

    e_editor_page page = e_editor_page::main;
    bool pages_use_grid = false; // the load and save pages work on the selection grid's content
    c_component_count_list missing_components, overlapping_components;
    mm_string message_title, message;
    bool has_put_away_vehicle = false; // another one has replaced it, see get_put_away_place
    bool has_autosave = false;         // at the start of this visit
    bool is_named_by_server = false;   // the vehicle was taken from the world, and the server remembers its name

    // ---- For the owner to act on ----

    std::optional<c_editor_spawn> spawn_request;
    bool wants_to_leave = false;

private:
    bool is_pointer_blocked() const { return surroundings.is_pointer_blocked || page != e_editor_page::main; }
    bool is_dragging() const { return is_tool_pressed && press_travel > 1e-10f; }
    c_editor_pick pick(mm_vec2 position) const;
    void update_tool();
    void paint_stroke(mm_vec2 start);
    void press_tool();
    void release_tool();
    void click_merge();
    void choose_hotbar_slot(uint32_t slot);
    void focus_on_pointer();
    void on_shortcut(int32_t key);
    void end_gesture();
    void refresh_grid();

    bool handle_file_action(e_editor_action action);
    void replace_vehicle(std::unique_ptr<c_scene_vehicle> replacement);
    void new_vehicle(const mm_buffer& design);
    mm_string describe_size_limit(c_scene_vehicle& candidate) const;
    void load();
    void save(const mm_string& name);
    void show_save_failure(const mm_string& name, bool is_valid_name);
    void show_load_failure();
    void export_mesh(const mm_string& name, bool reports_success);
    void write_recovery_copy();
    void request_spawn(const mm_vec3d& offset);
    void spawn();
    void exit();
    void clear_vehicle();
    void put_away_vehicle(); // Call it after the autosave, before another vehicle replaces this one.
    void name_loaded_vehicle();

    // A vehicle from the world that another one has replaced.
    struct c_missing_vehicle
    {
        mm_string name, place, design; // `design` is as it was in the world
    };

    bool is_from_world = false;      // the server took the vehicle out of the world
    mm_string world_design;          // of the edited vehicle, if it is from the world
    bool is_put_away_stored = false; // the replaced vehicle is the same as a saved or an example vehicle
    std::vector<c_missing_vehicle> missing_vehicles; // in this visit
    e_editor_page previous_page = e_editor_page::main;
    mm_string pending_file_name;
    mm_vec2 pointer_position;
    mm_vec2 brush_position; // the pointer at the last update of the tool
    float press_travel = 0;
    bool buttons_down[3] = {};    // left, right, middle
    bool is_tool_pressed = false; // the left button started an edit
    bool rebuild_on_enter = true;
    uint32_t autosave_ticks = 0, recovery_ticks = 0;
};
