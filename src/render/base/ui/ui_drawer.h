// Turns an interface's drawing records into OpenGL calls. Render thread only.
#pragma once

#include <span>

#include "render/base/material.h"

struct mm_ui_drawing;

class mm_ui_drawer
{
public:
    explicit mm_ui_drawer(mm_resource_manager& resources); // The manager must outlive the drawer.
    ~mm_ui_drawer();
    mm_ui_drawer(const mm_ui_drawer&) = delete;
    mm_ui_drawer& operator=(const mm_ui_drawer&) = delete;

    // Draws the records into the bound target with alpha blending, and leaves depth test, depth writes and culling
    // enabled. Before the manager's first creation pass it makes no OpenGL call. Returns the number of draw calls.
    uint32_t draw(std::span<const mm_ui_drawing> drawings, const mm_mat4& view_projection);

    // Also available to code that draws outside the element tree.
    mm_material_basic material_basic;
    mm_material_basic_texture material_basic_texture;
    mm_material_ui_quad material_ui_quad;
    mm_material_ui_quad_texture material_ui_quad_texture;

private:
    bool use(const mm_material_transformed& material, const mm_mat4& view_projection);
    bool draw_one(const mm_ui_drawing& drawing, const mm_mat4& view_projection);
    bool draw_batch(std::span<const mm_ui_drawing> sprites, const mm_mat4& view_projection);

    mm_resource_manager& resources;
    mm_resource_buffer* quad_buffer;
    mm_resource_buffer_vertex_type<mm_vf_pos_uv_clr>* batch_buffer;
    const mm_material_transformed* bound = nullptr;
};
