// The selection grid: a box whose components can be copied or cut, then moved, turned, mirrored and pasted.
//
// While the grid is empty, `content` previews what the box holds. Copying or cutting freezes it.
#pragma once

#include "editor/vehicle/editor_document.h"

class c_selection_grid
{
public:
    // A link that a cut separated. Pasting restores it.
    struct external_link
    {
        mm_vec3i outside, inside;
        e_logic_node_type type = {};
        e_logic_node_mode outside_mode = {};
        bool is_inside_first = false;
        const c_vehicle_component_definition* outside_part = nullptr;
    };
    // An outer face of what pasting would replace or leave out.
    struct face_marker
    {
        mm_vec3i voxel, direction;
    };

    explicit c_selection_grid(c_editor_document& document);

    // ---- An empty grid ----

    void update_cells(); // call after changing `box` or `transform`
    void fit_to(c_editor_component& component, bool keeps_box);
    // Returns the box that fit_to would select.
    c_voxel_box get_box_around(c_editor_component& component, bool keeps_box) const;
    void copy_box(bool cuts); // updates `content` without freezing it
    void take(bool cuts);
    void take_loaded(std::unique_ptr<c_scene_vehicle> loaded);

    // ---- A grid with content ----

    mm_vec3i get_offset() const { return position_to_voxel(mat4d_get_translation(content_transform)); }
    void rotate(const mm_mat3i& quarter_turn);
    void flip(uint32_t axis);
    // Enters up to two undo steps: what it replaced, and what it placed.
    void paste();
    void clear();
    void drop(); // Clears it, with the box back in its first place, and calls return_cut.
    // Puts what a cut removed back in its place, unless it was pasted or that place is taken.
    void return_cut();
    void update_open_face_markers(); // call after changing `content_transform`

    void reset(); // an empty grid shrinks to one voxel; content returns to its first pose

    mm_aabb box = {{}, {voxel_size, voxel_size, voxel_size}}; // voxel v spans v to v + 1, times the voxel size
    mm_mat4d transform;                                       // of the box in the vehicle
    mm_mat4d content_transform;
    c_voxel_box cells;
    bool has_content = false;
    bool is_resizing = false; // selects the box gizmo in place of the move gizmo
    bool is_vehicle_solid = true;
    std::unique_ptr<c_scene_vehicle> content; // never null
    std::vector<external_link> external_links;
    std::vector<face_marker> open_face_markers;
    bool leaves_parts_out = false, replaces_parts = false; // if it was pasted here

private:
    // What a cut removed, without the second halves of joints. In the order of the content's components.
    struct cut_part
    {
        c_component_snapshot removed;
        uint32_t paste_record = 0; // the id of the last history record that has placed it
    };

    bool is_left_out(c_editor_component& part) const; // by pasting: locked, or outside the workbench
    bool is_inside(c_editor_component* component) const;
    void reset_pose();
    void set_cells(const c_voxel_box& new_cells);
    void set_content(std::unique_ptr<c_scene_vehicle> replacement);
    void transform_content(const mm_mat3i& matrix, std::optional<uint32_t> mirror_axis);

    c_editor_document& document;
    mm_mat3i rotation;
    mm_vec3i flip_signs = {1, 1, 1};
    mm_vec3i double_pivot;   // in half voxels
    bool is_cut = false;     // whether the content was removed from the vehicle
    uint32_t cut_commit = 0; // the document's commit_count after that
    uint32_t cut_record = 0; // the id of its history record
    std::vector<cut_part> cut_parts;
};
