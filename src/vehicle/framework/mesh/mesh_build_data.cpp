#include "vehicle/framework/mesh/mesh_build_data.h"

#include "foundation/math/values.h"
#include <algorithm>

#include "vehicle/framework/mesh/surface_shapes.h"

namespace
{
constexpr float half_voxel = 0.125f;
constexpr float outline_inset = 0.120481923f;
constexpr float square_port_size = 0.03125f;
constexpr float diamond_port_size = 0.0416666679f;

constexpr mm_color8 white = {0xFF, 0xFF, 0xFF, 0xFF};
constexpr mm_color8 rim_color = {0x28, 0x28, 0x28, 0xFF};
constexpr mm_color8 port_centre_color = {0x96, 0x96, 0x96, 0xFF};
constexpr mm_color8 port_hole_color = {0x40, 0x40, 0x40, 0xFF};

// Returns the color for what passes through a port.
mm_color8 get_port_color(uint32_t trans_type)
{
    constexpr mm_color8 colors[] = {
        white, {0xFF, 0xA3, 0x00, 0xFF}, {0x00, 0x80, 0x80, 0xFF}, {0x00, 0x60, 0xFF, 0xFF}};
    return trans_type < std::size(colors) ? colors[trans_type] : mm_color8{0, 0, 0, 0xFF};
}

struct polygon
{
    uint32_t count;
    mm_vec3 corners[4];
};

polygon square(float size)
{
    return {
        4,
        {{-size, half_voxel, -size}, {size, half_voxel, -size}, {size, half_voxel, size}, {-size, half_voxel, size}}};
}

polygon diamond(float size)
{
    return {4, {{-size, half_voxel, 0}, {0, half_voxel, -size}, {size, half_voxel, 0}, {0, half_voxel, size}}};
}

// Takes polygons in the shape's frame and appends them in mesh space.
struct face_builder
{
    void add_vertex(const mm_vec3& position, const mm_color8& color)
    {
        mesh.vertices.push_back({mesh.transform * position, color, mat4_transform_vector(mesh.transform, normal)});
    }

    void add_triangle(uint32_t a, uint32_t b, uint32_t c)
    {
        for (const uint32_t index : {a, b, c})
            mesh.indices.push_back(static_cast<uint16_t>(index));
    }

    uint32_t add_vertices(const polygon& face, const mm_color8& color)
    {
        const uint32_t first = static_cast<uint32_t>(mesh.vertices.size());
        for (uint32_t i = 0; i < face.count; ++i)
            add_vertex(face.corners[i], color);
        return first;
    }

    void add_face(const polygon& face, const mm_color8& color)
    {
        const uint32_t first = add_vertices(face, color);
        add_triangle(first, first + 1, first + 2);
        if (face.count == 4)
            add_triangle(first + 2, first + 3, first);
    }

    // Fills the area between two polygons with the same number of corners.
    void add_frame(const polygon& outer, const polygon& inner, const mm_color8& color)
    {
        const uint32_t n = outer.count;
        const uint32_t first = add_vertices(outer, color);
        add_vertices(inner, color);
        for (uint32_t i = 0; i < n; ++i)
        {
            const uint32_t next = (i + 1) % n;
            add_triangle(first + i, first + next, first + n + next);
            add_triangle(first + n + next, first + n + i, first + i);
        }
    }

    void add_round_port(const mm_color8& color)
    {
        constexpr uint32_t corners = 8;
        const auto add_ring = [&](float radius, const mm_color8& ring_color)
        {
            for (uint32_t i = 0; i < corners; ++i)
            {
                const float angle = (static_cast<float>(i) + 0.5f) * (2 * pi / corners);
                add_vertex({radius * std::cos(angle), half_voxel, -radius * std::sin(angle)}, ring_color);
            }
        };
        add_vertex({0, half_voxel, 0}, port_hole_color);
        add_ring(0.0576495007f, port_hole_color);
        add_ring(0.0576495007f, color);
        add_ring(0.0676494986f, color);
        for (uint32_t i = 0; i < corners; ++i)
        {
            const uint32_t next = (i + 1) % corners;
            const uint32_t inner = 1 + corners;
            const uint32_t outer = inner + corners;
            add_triangle(0, 1 + next, 1 + i);
            add_triangle(inner + next, outer + i, inner + i);
            add_triangle(inner + next, outer + next, outer + i);
        }
    }

    c_mesh_build_data& mesh;
    mm_vec3 normal;
};

void add_back_side(c_mesh_build_data& mesh)
{
    const size_t vertex_count = mesh.vertices.size();
    const size_t index_count = mesh.indices.size();
    for (size_t i = 0; i < index_count; i += 3)
        for (const size_t corner : {i + 2, i + 1, i})
            mesh.indices.push_back(static_cast<uint16_t>(mesh.indices[corner] + vertex_count));
    for (size_t i = 0; i < vertex_count; ++i)
    {
        mm_vf_pos_clr_normal vertex = mesh.vertices[i];
        vertex.normal = -vertex.normal;
        mesh.vertices.push_back(vertex);
    }
}

void build(c_mesh_build_data& mesh, uint32_t shape, uint32_t trans_type, const mm_mat4& transform, bool outlined,
           bool double_sided)
{
    mesh.transform = transform;
    mesh.shape = shape;
    mesh.indices.clear();
    mesh.vertices.clear();

    const c_surface_shape_polygon& row = get_surface_shape_polygon(shape);
    face_builder builder = {mesh, row.normal};
    if (row.vertex_count != 0)
    {
        polygon outer = {row.vertex_count, {}};
        polygon inner = outer;
        std::copy(std::begin(row.vertex), std::end(row.vertex), outer.corners);
        std::copy(std::begin(row.inset_vertex), std::end(row.inset_vertex), inner.corners);
        if (outlined)
            builder.add_frame(outer, inner, rim_color);
        builder.add_face(outlined ? inner : outer, white);
    }
    else if (shape == 3)
        builder.add_round_port(get_port_color(trans_type));
    else if (shape == 4 || shape == 5)
    {
        const polygon port = shape == 4 ? square(square_port_size) : diamond(diamond_port_size);
        builder.add_frame(square(outlined ? outline_inset : half_voxel), port, white);
        builder.add_face(port, port_centre_color);
        if (outlined)
            builder.add_frame(square(half_voxel), square(outline_inset), rim_color);
    }
    if (double_sided)
        add_back_side(mesh);
}
} // namespace

void c_mesh_build_data::build_surface_mesh(uint32_t new_shape, uint32_t trans_type, const mm_mat4& new_transform,
                                           bool double_sided)
{
    build(*this, new_shape, trans_type, new_transform, false, double_sided);
}

void c_mesh_build_data::build_surface_mesh_outlined(uint32_t new_shape, uint32_t trans_type,
                                                    const mm_mat4& new_transform, bool double_sided)
{
    build(*this, new_shape, trans_type, new_transform, true, double_sided);
}

bool raycast_triangles(const std::vector<uint16_t>& indices, const std::vector<mm_vf_pos_clr_normal>& vertices,
                       const mm_ray_dir& ray, const mm_mat4d& world_transform, bool reverse_winding,
                       float& out_distance, uint32_t& out_first_vertex)
{
    for (size_t i = 0; i + 2 < indices.size(); i += 3)
    {
        mm_triangle triangle;
        for (size_t corner = 0; corner < 3; ++corner)
        {
            const mm_vec3& position = vertices[indices[i + (reverse_winding ? 2 - corner : corner)]].position;
            triangle.vertices[corner].position = world_transform * vec3d_init_from_vec3(position);
        }
        mm_ray_hit hit;
        if (ray_dir_triangle_intersect(ray, triangle, hit))
        {
            out_distance = hit.distance;
            out_first_vertex = indices[i];
            return true;
        }
    }
    return false;
}

bool c_mesh_build_data::raycast(const mm_ray_dir& ray, const mm_mat4d& world_transform, float& out_distance) const
{
    uint32_t first_vertex;
    return raycast_triangles(indices, vertices, ray, world_transform, false, out_distance, first_vertex);
}
