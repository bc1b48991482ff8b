// The place and erase tools: the chosen part, its orientation, the cells of a click or drag, and their commit.
#pragma once

#include "editor/vehicle/editor_camera.h"

class c_microprocessor_definition;
struct c_logic_node_definition;

// The pose of the part being placed. The shown pose eases toward the real one.
struct vehicle_editor_placement
{
    static constexpr uint32_t transition_steps = 12;

    void begin_transition(); // call after changing base_rotation or user_rotation
    uint32_t step_transition();

    c_editor_cell hit, adjacent, origin;
    mm_mat3i base_rotation; // from the surface under the pointer
    mm_mat3i user_rotation; // toward the source, until the player turns the part
    bool is_turned_by_user = false;
    mm_mat3i rotation; // in force: the user's, then the base

    mm_vec3 shown_position, start_position, target_position; // voxels
    mm_mat3 shown_rotation;
    mm_quat start_orientation, target_orientation;
    uint32_t transition_step = 0;
};

struct c_ghost_entry
{
    c_editor_cell cell;
    const c_vehicle_component_definition* definition = nullptr;
};

// A round port that a new part can connect with, or the outlet of a jet engine's part.
struct c_round_port
{
    mm_vec3i beyond, facing;                       // `beyond` is the voxel in front of it
    const c_logic_node_definition* node = nullptr; // null for pipes, which fit any port, and for jet engines
    bool is_two_way = false;                       // like a tank's, whatever the node's mode is
};

// What keeps a part from being placed.
enum class e_placement_obstacle : uint32_t
{
    none,
    other_part,
    outside,        // the workbench, however the vehicle is moved
    outside_for_now // Moving the vehicle makes room.
};

class c_editor_placement
{
public:
    struct drag_end
    {
        c_editor_cell hit, origin;
    };

    explicit c_editor_placement(c_editor_document& document);
    ~c_editor_placement();

    // ---- The part to place ----

    void choose_definition(const c_vehicle_component_definition& chosen);
    bool choose_microcontroller(c_microprocessor_definition& design); // false if the library has no such component
    void put_away();                                                  // chooses nothing
    void rotate(const mm_mat3i& quarter_turn);                        // about the vehicle's axes
    void flip(uint32_t axis);

    // ---- Previews, once per tick. They replace ghost_entries and erase_targets ----

    void update_place(const c_editor_pick& pick, bool is_dragging, bool is_plane_switched);
    void update_erase(const c_editor_pick& pick, bool is_dragging);
    void begin_drag() { drag_box_start = drag_box_end = {placement.hit, placement.origin}, is_drag_along_face = true; }
    void clear_preview() { ghost_entries.clear(), erase_targets.clear(); }
    c_editor_cell get_placement_origin(const mm_vec3i& hit, const c_editor_cell& adjacent,
                                       const mm_mat3i& rotation) const;
    void fill_drag_placement();
    // Returns the entry's twin across the symmetry plane, in the body that it would attach to.
    std::optional<c_ghost_entry> mirror_placement(const c_ghost_entry& entry) const;
    // Returns the part that shows the entry on the other side of the symmetry plane.
    std::optional<c_ghost_entry> get_mirror_image(const c_ghost_entry& entry) const;
    bool is_ghost_attached(const c_ghost_entry& entry) const;
    // Returns the ports of a part that meet none of the vehicle's ports, or both ends of a gearbox, pump or the like if
    // neither is open. Without an argument, it is the single previewed part.
    std::vector<c_round_port> list_shown_ports(const c_editor_component& part) const;
    std::vector<c_round_port> list_shown_ports() const;
    // Returns the voxels that the part takes where it is, together with the second half of a joint.
    std::vector<mm_vec3i> get_footprint(const c_editor_component& part) const;
    // Returns the obstacle of the previewed parts or of their mirror images. The workbench's walls come first.
    e_placement_obstacle find_obstacle(bool is_mirrored) const;
    // Returns the part in no body, unpainted; null if its definition has no component class.
    std::unique_ptr<c_editor_component> make_component(const c_ghost_entry& entry) const;

    // ---- Commits. Each is one undo step and includes the mirror images ----

    void place_click(mm_color8 color);
    void place_drag(mm_color8 color);
    void erase();

    const c_vehicle_component_definition* definition = nullptr;
    std::unique_ptr<c_microprocessor_definition> microcontroller; // never null
    vehicle_editor_placement placement;
    drag_end drag_box_start, drag_box_end;
    std::vector<c_ghost_entry> ghost_entries;
    std::vector<c_editor_cell> erase_targets;

private:
    void place(const c_ghost_entry& entry, mm_color8 color, std::vector<c_editor_component*>& placed);
    std::optional<uint32_t> find_mirror_anchor(const mm_vec3i& hit, const mm_vec3i& adjacent) const;
    bool has_room(const mm_vec3i& origin, const mm_mat3i& rotation) const;
    std::optional<mm_vec3i> find_connected_origin(const c_round_port& port, const mm_mat3i& rotation) const;
    std::optional<mm_vec3i> find_origin_in_line(const c_editor_component& neighbor, const mm_vec3i& origin) const;
    c_editor_cell find_click_origin() const;
    mm_mat3i align_ports(const mm_mat3i& rotation, const c_round_port& port) const;
    std::optional<c_round_port> find_joined_port(const c_logic_node_definition& node, const mm_mat3i& rotation) const;
    bool joins_line(const mm_mat3i& rotation) const;
    mm_mat3i find_flow_turn(const mm_mat3i& upright) const;
    void orient(const c_vehicle_voxel_hit& hit);
    bool turn_line_toward(const mm_vec3i& direction, const mm_vec3i& voxel);
    mm_vec3i get_stretch_mask() const;
    void drag_on_vehicle(const c_vehicle_voxel_hit& hit, const mm_vec3i& mask);
    std::optional<mm_vec3i> find_voxel_in_plane(const c_editor_pick& pick, const c_editor_cell& cell,
                                                uint32_t axis) const;
    void drag_in_plane(const c_editor_pick& pick, uint32_t axis);
    void drag_away_from_face(const c_editor_pick& pick, uint32_t face_axis);
    void update_drag(const c_editor_pick& pick, bool is_plane_switched);
    void fill_steps(const mm_vec3i& step, const c_vehicle_component_definition* partner, const mm_vec3i& forward_offset,
                    const mm_vec3i& backward_offset);

    c_editor_document& document;
    bool is_drag_along_face = true; // before the player switched the drag's plane
};
