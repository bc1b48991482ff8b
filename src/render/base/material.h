// Materials: a shader program together with the locations that its draw code needs. Render thread only.
//
// To draw, call `bind` with the camera's view-projection matrix, then any number of draw functions, then `unbind`.
#pragma once

#include "foundation/math/matrix.h"
#include "render/base/resources/drawable_geometry.h"

class mm_resource_geometry;
class mm_resource_program;
class mm_resource_target;
class mm_resource_texture;

class mm_material
{
public:
    virtual ~mm_material() = default;

    void unbind() const;
    void release(mm_resource_manager& resources); // For owners that don't live as long as the manager.

    mm_resource_program* program = nullptr;
};

// Base of the materials whose programs have "vertexPosition_in", "mat_view_proj" and "mat_world".
class mm_material_transformed : public mm_material
{
public:
    // False if the program doesn't exist or failed to build; draw nothing then.
    [[nodiscard]] bool bind(const mm_mat4& view_projection) const;

protected:
    void create_transformed_program(mm_resource_manager& resources, const char* path); // Below system/.
    void set_world(const mm_mat4& world) const;

    const int32_t* position = nullptr;

private:
    const int32_t* mat_view_proj = nullptr;
    const int32_t* mat_world = nullptr;
};

enum class e_primitive : uint32_t
{
    lines = 1, // The values are OpenGL's.
    triangles = 4
};

// Geometry with vertex colors, multiplied by `color` and `alpha`.
class mm_material_basic final : public mm_material_transformed
{
public:
    void create_program(mm_resource_manager& resources);

    void draw_indexed(const mm_resource_geometry& geometry, const mm_mat4& world, float alpha, mm_color8 color) const;
    // Draws all mm_vf_pos_clr vertices of a buffer, without indices.
    void draw_arrays(const mm_resource_buffer& vertices, e_primitive primitive, const mm_mat4& world, float alpha,
                     mm_color8 color) const;

private:
    void prepare(uint32_t vertex_buffer, const mm_mat4& world, float alpha, mm_color8 color) const;

    const int32_t *vertex_color = nullptr, *alpha_uniform = nullptr, *multiply_color = nullptr;
};

// Textured geometry with vertex colors, multiplied by `color` and `alpha`.
class mm_material_basic_texture final : public mm_material_transformed
{
public:
    void create_program(mm_resource_manager& resources);

    void draw_indexed(const mm_resource_geometry& geometry, const mm_resource_texture& texture, const mm_mat4& world,
                      float alpha, mm_color8 color) const;
    // Draws all mm_vf_pos_uv_clr vertices of a buffer as triangles, without indices.
    void draw_arrays(const mm_resource_buffer& vertices, const mm_resource_texture& texture, const mm_mat4& world,
                     float alpha, mm_color8 color) const;

private:
    void prepare(uint32_t vertex_buffer, const mm_resource_texture& texture, const mm_mat4& world, float alpha,
                 mm_color8 color) const;

    const int32_t *coord = nullptr, *vertex_color = nullptr, *alpha_uniform = nullptr, *multiply_color = nullptr;
};

// Creates the square from (0, 0) to (1, 1) that the two quad materials draw. The caller owns the reference.
mm_resource_buffer* create_unit_quad_buffer(mm_resource_manager& resources);

// The unit quad in one color.
class mm_material_ui_quad final : public mm_material_transformed
{
public:
    void create(mm_resource_manager& resources, const mm_resource_buffer& unit_quad);
    void draw(float alpha, const mm_mat4& world, mm_color8 color) const;

private:
    const mm_resource_buffer* quad = nullptr;
    const int32_t* quad_color = nullptr;
};

struct mm_uv_rectangle
{
    float u_left = 0, u_right = 1, v_bottom = 0, v_top = 1;
};

// The unit quad with a tinted rectangle of a texture.
class mm_material_ui_quad_texture final : public mm_material_transformed
{
public:
    void create(mm_resource_manager& resources, const mm_resource_buffer& unit_quad);
    void draw(const mm_mat4& world, const mm_resource_texture& texture, const mm_uv_rectangle& uv, mm_color8 color,
              float alpha) const;
    void draw_target(const mm_mat4& world, const mm_resource_target& target, const mm_uv_rectangle& uv, mm_color8 color,
                     float alpha) const;

private:
    void draw_texture(const mm_mat4& world, uint32_t gl_texture, const mm_uv_rectangle& uv, mm_color8 color,
                      float alpha) const;

    const mm_resource_buffer* quad = nullptr;
    const int32_t *coord = nullptr, *quad_color = nullptr, *uv_coords = nullptr;
};
