// Vertices and the triangles between them, as they're built for drawing.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"

// A vertex as meshes store and draw it.
struct mm_vf_pos_clr_normal
{
    mm_vec3 position;
    mm_color8 colour = {255, 255, 255, 255};
    mm_vec3 normal;
};
static_assert(sizeof(mm_vf_pos_clr_normal) == 28);

// Its bytes are handed on without copying them; the counts then stay.
template <class format> struct mm_geometry_data
{
    mm_geometry_data(uint32_t vertex_count, uint32_t index_count) : vertex_count(vertex_count), index_count(index_count)
    {
        vertices.resize(vertex_count * static_cast<uint32_t>(sizeof(format)));
        indices.resize(index_count * static_cast<uint32_t>(sizeof(uint16_t)));
    }

    format* get_vertices() { return reinterpret_cast<format*>(vertices.data); }
    uint16_t* get_indices() { return reinterpret_cast<uint16_t*>(indices.data); }

    // Two triangles for each four vertices. Returns where the next index goes.
    uint16_t* fill_quad_indices(uint32_t quad_count)
    {
        uint16_t* next = get_indices();
        for (uint32_t first = 0; first < quad_count * 4; first += 4)
        {
            for (const uint32_t corner : {1, 0, 3, 3, 2, 1})
                *next++ = static_cast<uint16_t>(first + corner);
        }
        return next;
    }

    mm_buffer vertices;
    mm_buffer indices; // u16
    uint32_t vertex_count;
    uint32_t index_count;
};
