// The logic tool, which links nodes, and the replacement of a placed microcontroller's design.
#pragma once

#include "editor/vehicle/editor_camera.h"

class c_microprocessor_definition;

struct c_editor_node
{
    bool operator==(const c_editor_node&) const = default;

    c_editor_cell cell; // where the node is
    uint32_t index = 0; // in its component's logic nodes
};

class c_editor_logic
{
public:
    struct link_change
    {
        std::vector<c_vehicle_logic_node_link> removed, added;
    };
    struct refused_link
    {
        c_editor_node from, to;
    };

    static constexpr float node_size_transfer = 0.07f, node_size_output = 0.04f, node_size_blocked = 0.02f;

    explicit c_editor_logic(c_editor_document& document) : document(document) {}

    const c_logic_node_definition* find(const std::optional<c_editor_node>& node) const; // null if it is gone
    bool shows(e_logic_node_type type) const; // Power and fluid nodes have ports instead of markers.
    // Where a node's marker is, in meters from the vehicle's origin. Shown nodes in the same voxel stand around its
    // center, because the pointer could reach only one of them there.
    mm_vec3d get_marker_place(const c_editor_component& component, uint32_t index) const;
    bool offers_link(const c_editor_node& from, const c_editor_node& to) const;
    // Returns what linking two nodes would change: nothing for rope hooks that don't fit together.
    link_change plan_link(c_editor_node from, c_editor_node to) const;
    void update_hover(const mm_ray_dir& ray);
    // Outside the logic tool: hovers the power or fluid node behind the port that the pointer is on.
    void update_port_hover(const c_vehicle_voxel_hit& hit);
    // With `is_series`, the selected node stays selected for further links.
    void press(bool is_series);
    void release(bool is_series);

    uint32_t view_mask = 0x3; // a bit for each e_logic_node_type that is shown
    std::optional<c_editor_node> hovered, selected;
    // Set while a link is dragged over a node that can't take it. Stays after the release, until the pointer moves
    // away.
    std::optional<refused_link> refused;
    float phase = 0; // of the highlight's pulse

private:
    c_editor_document& document;
};

enum class e_replacement_result
{
    replaced,
    does_not_fit,
    no_microcontroller,
    refused
};

// Gives the microcontroller at `cell` another design and removes what is then in its way. Updates `cell`.
e_replacement_result replace_microcontroller(c_editor_document& document, c_editor_cell& cell,
                                             c_microprocessor_definition& design);
