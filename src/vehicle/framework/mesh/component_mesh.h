// Triangle meshes of vehicle components, and their render list entries.
#pragma once

#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/string.h"
#include "vehicle/framework/mesh/mesh_build_data.h"

class mm_file_system;
struct c_resource_object_geometry;
template <class object_type> struct c_resource_handle;

// A range of the indices.
struct c_component_mesh_piece
{
    uint16_t first_index = 0;
    uint16_t index_count = 0;
    mm_aabb bounds; // mesh space
};

struct c_component_colors
{
    mm_color8 a, b, c;
};

// One mesh piece with its transform and colors.
struct c_mesh_render_instance
{
    const struct c_component_mesh* mesh = nullptr;
    uint32_t surface_shape = 0; // used if `mesh` is null; see surface_shapes.h
    // Geometry that a component builds itself, such as a winch's cable. It is used in place of both of the above.
    const c_resource_handle<c_resource_object_geometry>* own_geometry = nullptr;
    bool has_motion_vectors = false; // its vertices have a motion vector after the normal
    mm_mat4d world_transform;
    mm_mat4d second_transform;
    uint16_t first_index = 0;
    uint16_t index_count = 0;
    uint32_t layer = 0; // 0 to 2
    c_component_colors colors = {{255, 255, 255, 255}, {255, 255, 255, 255}, {255, 255, 255, 255}};
    bool cull_front = false; // for mirrored transforms
    bool is_colored = false;
    bool flag_1 = false;
    bool is_outlined = false;     // surfaces only
    bool is_double_sided = false; // surfaces only
    mm_aabb bounds;               // world space
    float value = 0;
    bool option = false;
};
using c_mesh_render_list = mm_ring_queue<c_mesh_render_instance>;

// A mesh is immutable and shared once it is loaded.
struct c_component_mesh
{
    // Returns false and leaves the mesh empty if the file can't be read.
    bool load(mm_file_system& files, const mm_string& path);
    // Parses as much of the file as is intact.
    void parse(mm_buffer& file);

    // Finds the first front-facing triangle that the ray hits. The color is that of its first vertex.
    bool raycast(const mm_ray_dir& ray, const mm_mat4d& world_transform, bool reverse_winding, float& out_distance,
                 mm_color8& out_color) const;
    // Adds one vertex per index, replacing placeholder colors with the component's.
    void append_pieces_to_build_data(uint32_t layer, const mm_mat4& transform, bool reverse,
                                     const c_component_colors& colors, c_mesh_build_data& out) const;
    uint32_t get_build_vertex_count() const; // total over all layers

    // The arguments are copied into every entry.
    void add_pieces_to_render_list(c_mesh_render_list& list, uint32_t layer, const mm_mat4d& world_transform,
                                   const mm_mat4d& second_transform, bool cull_front, const c_component_colors& colors,
                                   bool flag_1, float value, bool option) const;
    void add_all_pieces_to_render_list(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                       const mm_mat4d& second_transform, bool cull_front,
                                       const c_component_colors& colors, bool flag_1, bool option) const;

    static constexpr uint32_t layer_count = 3;

    bool loaded = false;
    std::vector<uint16_t> indices; // triangle list; every index is in range
    std::vector<mm_vf_pos_clr_normal> vertices;
    std::vector<c_component_mesh_piece> pieces[layer_count];
};
