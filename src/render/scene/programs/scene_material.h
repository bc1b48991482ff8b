// A material of the scene renderer, and the scope in which it draws. Render thread only.
#pragma once

#include <span>
#include <vector>

#include "platform/settings/graphics_settings.h"
#include "render/base/material.h"
#include "render/scene/draw_records.h"
#include "render/scene/programs/material_list.h"

struct c_vertex_layout;

class c_scene_material final : public mm_material
{
public:
    // Only registers the program; the resource manager's next creation pass builds it.
    void load(mm_resource_manager& resources, e_material id, const c_persistent_data_graphics::data& graphics);

private:
    friend class c_material_pass;

    const c_vertex_layout* layout = nullptr;
    std::vector<const int32_t*> attribute_locations; // In the layout's order.
};

// Keeps a material's program current while it lives. Names must be string literals; the program may ignore any of them.
// A program that failed to build has logged why, and draws nothing.
class c_material_pass
{
public:
    c_material_pass(const c_scene_material& material, const mm_mat4& view_projection);
    ~c_material_pass();
    c_material_pass(const c_material_pass&) = delete;
    c_material_pass& operator=(const c_material_pass&) = delete;

    void set(const char* name, bool value) { set(name, int32_t{value}); }
    void set(const char* name, int32_t value);
    void set(const char* name, float value);
    void set(const char* name, mm_vec2 value);
    void set(const char* name, const mm_vec3& value);
    void set(const char* name, const mm_vec3d& value);
    void set(const char* name, const mm_vec4& value);
    void set(const char* name, mm_color8 value);
    void set(const char* name, const mm_plane& value);
    void set(const char* name, const mm_mat4& value);
    void set_array(const char* name, std::span<const mm_mat4> values);
    void set_array(const char* name, std::span<const mm_vec3> values);
    // Each sampler gets the next free texture unit and keeps it.
    void set_texture(const char* name, uint32_t gl_texture);
    void set_texture(const char* name, const mm_resource_texture* texture);

    void draw(const c_geometry_handle& geometry, uint32_t first_index = 0, uint32_t index_count = 0);
    void draw(const c_draw_range& range) { draw(range.geometry, range.first_index, range.index_count); }
    template <class format> void draw(const mm_drawable_geometry<format>& geometry)
    {
        draw_buffers(*geometry.vertex_buffer, *geometry.index_buffer);
    }
    // Feeds the instances to the uniform block "instance_data", in batches.
    void draw_mesh_instanced(const c_draw_range& range, const c_draw_instances& instances, const mm_vec3& offset);

private:
    struct uniform
    {
        const char* name;
        int32_t location;
        int32_t unit = -1;
    };

    uniform& find(const char* name);
    void draw_buffers(const mm_resource_buffer& vertices, const mm_resource_buffer& indices);
    void bind_buffers(uint32_t vertex_buffer, uint32_t stride, uint32_t index_buffer) const;
    // Returns the number of indices to draw; the buffers are bound unless it is 0.
    int32_t bind_range(const c_geometry_handle& geometry, uint32_t first_index, uint32_t index_count) const;

    const c_scene_material& material;
    const bool is_bound;
    std::vector<uniform> uniforms;
    int32_t unit_count = 0;
};

mm_vec2 make_random_pair(); // Each from 0 to 1.
