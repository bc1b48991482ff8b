// What an editor draws over the finished frame, as plain records in world space. c_overlay_drawer draws them.
#pragma once

#include <vector>

#include "foundation/math/matrix.h"

// The meshes of the editors' overlays and outlines. tools/world/editor_meshes.py generates their files.
enum e_editor_mesh : uint32_t
{
    mesh_unit_line,   // a bar from y 0 to 1, one meter thick
    mesh_plane,       // a voxel's side at the origin, facing +z
    mesh_node_output, // the markers of logic nodes, one meter wide
    mesh_node_input,
    mesh_node_transfer,   // of nodes whose links have no direction
    mesh_centre_of_mass,  // one meter wide
    mesh_workbench_floor, // 2 x 2 m
    mesh_symmetry_grid,   // a tile of 2.5 x 2.5 m
    mesh_gizmo_box,       // a cube of 1 m around the origin
    mesh_move_arrow,      // 6.3 mm long, along +y
    mesh_rotate_ring,     // a radius of 0.5 m, around the y axis
    mesh_rotation_marker, // points along +y
    mesh_front_arrow,     // flat, from z 0 to 1
    editor_mesh_count
};

// The distances from the camera over which an overlay becomes more transparent, in meters. An end of 0 disables it.
struct c_overlay_fade
{
    float start = 0, end = 0;
};

struct c_overlay_item
{
    e_editor_mesh mesh = mesh_unit_line;
    mm_mat4d transform;
    mm_color8 color;
    bool is_shaded = false; // by the angle to the camera
    bool is_on_top = false; // ignores the layer's depth
    bool is_double_sided = false;
    c_overlay_fade fade;
    uint32_t layer = 0;
};

class c_overlay_list
{
public:
    // Starts a layer that covers what was added before.
    void begin_layer() { ++layer; }
    void add(c_overlay_item item)
    {
        item.layer = layer;
        items.push_back(item);
    }

    std::vector<c_overlay_item> items; // in drawing order

private:
    uint32_t layer = 0;
};
