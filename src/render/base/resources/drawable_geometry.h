// A vertex buffer and an index buffer that their owner fills, edits and draws with a material.
#pragma once

#include "render/base/resources/geometry_data.h"
#include "render/base/resources/resource_buffer.h"
#include "render/base/resources/resource_manager.h"

// The owner must call `release`; otherwise the buffers live as long as the manager.
template <class format> class mm_drawable_geometry : public mm_vertex_operations<mm_drawable_geometry<format>>
{
public:
    // Replaces any earlier buffers. Returns the index buffer for the caller to fill.
    mm_resource_buffer_index* create_buffers(mm_resource_manager& resources, uint32_t vertex_count,
                                             uint32_t index_count)
    {
        release(resources);
        vertex_buffer = resources.buffers.add(std::make_unique<mm_resource_buffer_vertex_type<format>>(vertex_count));
        return index_buffer = resources.create_index_buffer(index_count);
    }

    void release(mm_resource_manager& resources)
    {
        resources.release_buffer(std::exchange(vertex_buffer, nullptr));
        resources.release_buffer(std::exchange(index_buffer, nullptr));
    }

    std::span<format> get_vertex_span() { return vertex_buffer ? vertex_buffer->get_vertices() : std::span<format>(); }

    mm_resource_buffer_vertex_type<format>* vertex_buffer = nullptr;
    mm_resource_buffer_index* index_buffer = nullptr;
};

template <class format> class mm_drawable_geometry_quads : public mm_drawable_geometry<format>
{
public:
    // Creates the buffers and fills in the indices. Returns the end of the indices.
    uint16_t* create_quads(mm_resource_manager& resources, uint32_t quad_count)
    {
        return write_quad_indices(this->create_buffers(resources, 4 * quad_count, 6 * quad_count)->get_indices(),
                                  quad_count);
    }
};

template <class format> class mm_drawable_geometry_quad : public mm_drawable_geometry_quads<format>
{
public:
    void create_quad(mm_resource_manager& resources) { this->create_quads(resources, 1); }
};
