// The vehicle under edit, on its workbench, with its history. All tools change the vehicle through this class.
#pragma once

#include "editor/vehicle/edit_history.h"
#include "platform/settings/vehicle_editor_options.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"

// The values of an edit grid, copied because its tile can unload.
struct c_edit_grid
{
    mm_vec3d get_position() const { return mat4d_get_translation(transform); }
    bool is_at_sea() const { return get_position().y < size.y / 2; }

    mm_string id;
    mm_mat4d transform;
    mm_vec3 size; // meters
    bool is_static = false;
    mm_string default_vehicle;
};

// Indices into c_vehicle_editor_options::toggles.
enum e_editor_toggle : uint32_t
{
    show_centre_of_mass,
    show_rotation_labels,
    show_direction_arrows,
    show_grid_lines,
    show_measurements,
    show_editor_warnings
};

// A symmetry or section plane, perpendicular to a vehicle axis.
struct c_editor_plane
{
    explicit operator bool() const { return mode != 0; }
    uint32_t get_axis() const { return mode - 1; }
    mm_vec3i get_voxel() const { return position_to_voxel(mat4d_get_translation(transform)); }
    // Returns nothing if the plane is off or the voxel lies in it.
    std::optional<mm_vec3i> mirror(const mm_vec3i& voxel) const;

    uint32_t mode = 0; // 0 off, 1 x, 2 y, 3 z
    mm_mat4d transform;
    bool is_widget_visible = false;
};

class c_editor_document
{
public:
    c_editor_document(c_vehicle_component_definition_library& library, c_vehicle_editor_options& options);

    // ---- Queries ----

    c_editor_component* find(const c_editor_cell& cell) const;
    c_editor_component* find_mirrored_component(const c_editor_component& component) const;
    mm_mat4d get_body_transform(uint32_t body_id) const;               // to the world
    mm_mat4d get_transform(const c_editor_component& component) const; // to the world
    mm_vec3d to_world(const c_editor_cell& cell) const;
    // Returns whether a link between two components can work. All types but ropes need bodies that joints connect.
    bool can_connect(const c_editor_component& a, const c_editor_component& b, e_logic_node_type type) const;
    static bool is_locked(const c_vehicle_component_definition& definition);

    bool is_empty() const;

    // ---- The workbench ----

    mm_vec3d get_vehicle_offset() const { return mat4d_get_translation(vehicle->transform) - edit_grid.get_position(); }
    bool is_in_workbench(const mm_vec3i& voxel) const;
    bool fits_workbench(const c_editor_component& component, const mm_vec3i& shift = {}) const;
    bool is_too_large(c_scene_vehicle& candidate) const { return !fits_in(candidate, edit_grid.size); }
    static bool fits_in(c_scene_vehicle& candidate, const mm_vec3& workbench_size);
    // Returns true if the vehicle can be moved so that this voxel outside the workbench is inside.
    bool can_make_room_for(const mm_vec3i& voxel) const;
    // Moves the vehicle as close to this offset from the workbench's center as the walls allow.
    void clamp_vehicle_to_grid(const mm_vec3d& offset);
    void clamp_plane(c_editor_plane& plane) const;

    // ---- Changes. The record functions, merge, undo and redo end with commit ----

    // Takes over a vehicle, places it on the workbench and clears the history. Null keeps the current vehicle.
    void replace_vehicle(std::unique_ptr<c_scene_vehicle> replacement);
    void remove_locked_components(c_component_count_list& removed);
    // Adds a component, and the second half of a joint, to the body with its body_id. Returns null if a voxel is taken.
    c_editor_component* add(std::unique_ptr<c_editor_component> component, const mm_mat4& body_transform,
                            std::unique_ptr<c_editor_component> second = {}, const mm_mat4& second_transform = {});
    // Adds the link if both its nodes exist and match. Does nothing if it exists, or if its input is taken.
    void add_link(const c_vehicle_logic_node_link& link);
    // Also merges the bodies that the new components bridge, in the same undo step.
    void record_added(const std::vector<c_editor_component*>& components, bool extends_last = false);
    // Adds removed components again, as one undo step. Leaves out those whose place is taken.
    void add_and_record(std::vector<c_component_snapshot> items);
    // Removes the components as one undo step, or one each. The list may hold duplicates and both halves of a joint.
    void remove_and_record(const std::vector<c_editor_component*>& components, bool is_one_step = true);
    void record_states(std::vector<c_component_snapshot> before);
    // `extends_last` makes one undo step of this change and the last one, if that was of the same component.
    void record_property(const c_component_snapshot& before, bool extends_last);
    void replace_links(std::vector<c_vehicle_logic_node_link> removed, std::vector<c_vehicle_logic_node_link> added,
                       bool extends_last = false);
    // Enters where the vehicle has been moved to on the workbench. Does nothing if it is where it was.
    void record_move();
    // Merges two touching bodies into the one that comes first.
    bool merge(uint32_t body_id, uint32_t other_body_id, bool extends_last = false);
    // Both return true if the step kept all components and changed only their state, links or place.
    bool undo();
    bool redo();

    void mark_changed(const c_editor_component& component); // queues its mesh chunks
    void rebuild_changed_meshes();
    void rebuild_meshes(c_scene_vehicle& target) const;
    void release_resources(c_scene_vehicle& target) const;
    // Updates the meshes, the price, the mass, the bounds, the pipes and the components' link counts.
    void commit();

    c_vehicle_component_definition_library& library;
    c_vehicle_editor_options& options;
    c_resource_manager_deferred* resources = nullptr; // null without graphics
    // Called before a component is destroyed or restored, so that the interface can close its property rows and
    // warning icon.
    std::function<void(c_editor_component&)> on_removing;

    c_edit_grid edit_grid;
    std::unique_ptr<c_scene_vehicle> vehicle; // never null
    mm_string name;
    edit_history history;
    c_editor_plane symmetry; // its mode is the one in force
    c_editor_plane section;
    int64_t price = 0;
    float mass = 0;
    mm_aabb bounds; // in the vehicle's frame
    uint32_t commit_count = 0;

private:
    mm_vec3d get_half_range() const;
    void prepare(c_scene_vehicle_component_dynamic_base& component) const;
    c_component_snapshot remove(c_editor_component& owner);
    void add_items(const std::vector<c_component_snapshot>& items);
    void swap_links(const std::vector<c_vehicle_logic_node_link>& removed,
                    const std::vector<c_vehicle_logic_node_link>& added);
    void remove_items(std::vector<c_component_snapshot>& items);
    void restore_items(const std::vector<c_component_snapshot>& items);
    void split_bodies(const c_scene_object_construction_info_merge_bodies& record);
    bool apply(edit_history_record* record, bool is_undo);
    void join_touched_bodies(const std::vector<c_editor_component*>& components);
    void notify_link_ends();

    c_vehicle_chunk_queue changed_chunks;
    mm_vec3d recorded_offset; // of the vehicle, as the history knows it
};
