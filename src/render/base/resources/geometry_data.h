// Vertex formats, and the vertex and index arrays that meshes are built in.
#pragma once

#include <limits>
#include <span>

#include "foundation/math/geometry.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"

struct mm_vf_pos
{
    mm_vec3 position;
};

struct mm_vf_pos_clr
{
    mm_vec3 position;
    mm_color8 color;
};

struct mm_vf_pos_uv
{
    mm_vec3 position;
    mm_vec2 uv;
};

struct mm_vf_pos_uv_clr
{
    mm_vec3 position;
    mm_color8 color;
    mm_vec2 uv;
};

struct mm_vf_pos_clr_normal
{
    mm_vec3 position;
    mm_color8 color = {255, 255, 255, 255};
    mm_vec3 normal;
};

static_assert(sizeof(mm_vf_pos) == 12 && sizeof(mm_vf_pos_clr) == 16 && sizeof(mm_vf_pos_uv) == 20 &&
              sizeof(mm_vf_pos_uv_clr) == 24 && sizeof(mm_vf_pos_clr_normal) == 28);

// Writes two triangles for each four vertices, and returns the end of the written indices.
inline uint16_t* write_quad_indices(uint16_t* next, uint32_t quad_count)
{
    for (uint32_t first = 0; first < quad_count * 4; first += 4)
    {
        for (const uint32_t corner : {1, 0, 3, 3, 2, 1})
            *next++ = static_cast<uint16_t>(first + corner);
    }
    return next;
}

// Fill operations for a class with get_vertex_span(). A quad's corners are bottom left, top left, top right and bottom
// right.
template <class holder> struct mm_vertex_operations
{
    void set_color(mm_color8 color)
    {
        for (auto& vertex : span())
            vertex.color = color;
    }

    void set_quad_positions(uint32_t quad, float x0, float x1, float y0, float y1)
    {
        const mm_vec3 corners[] = {{x0, y0, 0}, {x0, y1, 0}, {x1, y1, 0}, {x1, y0, 0}};
        for (uint32_t i = 0; i < 4; ++i)
            span()[4 * quad + i].position = corners[i];
    }

    void set_quad_uv(uint32_t quad, float ua, float ub, float va, float vb)
    {
        const mm_vec2 corners[] = {{ua, va}, {ua, vb}, {ub, vb}, {ub, va}};
        for (uint32_t i = 0; i < 4; ++i)
            span()[4 * quad + i].uv = corners[i];
    }

    void set_quad_normal(uint32_t quad, const mm_vec3& normal)
    {
        for (auto& vertex : span().subspan(4 * quad, 4))
            vertex.normal = normal;
    }

    // Without vertices, the minimum is the largest double and the maximum its negative.
    mm_aabb compute_bounds()
    {
        constexpr double largest = std::numeric_limits<double>::max();
        mm_aabb bounds = {{largest, largest, largest}, {-largest, -largest, -largest}};
        for (const auto& vertex : span())
        {
            bounds.min = vec3d_min(vec3d_init_from_vec3(vertex.position), bounds.min);
            bounds.max = vec3d_max(vec3d_init_from_vec3(vertex.position), bounds.max);
        }
        return bounds;
    }

private:
    auto span() { return static_cast<holder*>(this)->get_vertex_span(); }
};

// A geometry update moves the arrays out without copying them, and leaves the counts as they are.
template <class format> struct mm_geometry_data : mm_vertex_operations<mm_geometry_data<format>>
{
    mm_geometry_data(uint32_t vertex_count, uint32_t index_count) : vertex_count(vertex_count), index_count(index_count)
    {
        vertices.resize(vertex_count * static_cast<uint32_t>(sizeof(format)));
        indices.resize(index_count * static_cast<uint32_t>(sizeof(uint16_t)));
    }

    format* get_vertices() { return reinterpret_cast<format*>(vertices.data); }
    std::span<format> get_vertex_span() { return {get_vertices(), vertices.size / sizeof(format)}; }
    uint16_t* get_indices() { return reinterpret_cast<uint16_t*>(indices.data); }
    uint16_t* fill_quad_indices(uint32_t quad_count) { return write_quad_indices(get_indices(), quad_count); }

    mm_buffer vertices;
    mm_buffer indices; // u16
    uint32_t vertex_count;
    uint32_t index_count;
};
