#include "render/base/material.h"

#include "foundation/io/file_system.h"
#include "render/base/opengl.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_program.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"

// The samplers of the textured programs keep their default, texture unit 0.

void mm_material::unbind() const
{
    program->unbind();
}

void mm_material::release(mm_resource_manager& resources)
{
    resources.programs.release_resource(std::exchange(program, nullptr));
}

void mm_material_transformed::create_transformed_program(mm_resource_manager& resources, const char* path)
{
    program = resources.create_program(mm_file_root::system, path);
    position = &program->add_attribute("vertexPosition_in");
    mat_view_proj = &program->add_uniform("mat_view_proj");
    mat_world = &program->add_uniform("mat_world");
}

bool mm_material_transformed::bind(const mm_mat4& view_projection) const
{
    if (!program || !program->bind())
        return false;
    glUniformMatrix4fv(*mat_view_proj, 1, GL_FALSE, &view_projection[0]);
    return true;
}

void mm_material_transformed::set_world(const mm_mat4& world) const
{
    glUniformMatrix4fv(*mat_world, 1, GL_FALSE, &world[0]);
}

// These two end a draw whose vertex buffer is bound.
static void draw_bound_triangles(uint32_t index_buffer, uint32_t index_count)
{
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, index_buffer);
    glDrawElements(GL_TRIANGLES, static_cast<int32_t>(index_count), GL_UNSIGNED_SHORT, nullptr);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

static void draw_bound_vertices(uint32_t primitive, uint32_t vertex_count)
{
    glDrawArrays(primitive, 0, static_cast<int32_t>(vertex_count));
    glBindBuffer(GL_ARRAY_BUFFER, 0);
}

// ---- Colored geometry ----

void mm_material_basic::create_program(mm_resource_manager& resources)
{
    create_transformed_program(resources, "basic_shader_color");
    vertex_color = &program->add_attribute("vertexColor_in");
    alpha_uniform = &program->add_uniform("alpha");
    multiply_color = &program->add_uniform("multiply_color");
}

void mm_material_basic::prepare(uint32_t vertex_buffer, const mm_mat4& world, float alpha, mm_color8 color) const
{
    set_world(world);
    glUniform1f(*alpha_uniform, alpha);
    set_color_uniform(*multiply_color, color);
    glBindBuffer(GL_ARRAY_BUFFER, vertex_buffer);
    set_float_attribute(*position, 3, sizeof(mm_vf_pos_clr), 0);
    set_color_attribute(*vertex_color, sizeof(mm_vf_pos_clr), offsetof(mm_vf_pos_clr, color));
}

void mm_material_basic::draw_indexed(const mm_resource_geometry& geometry, const mm_mat4& world, float alpha,
                                     mm_color8 color) const
{
    if (geometry.indices.uploaded_count == 0)
        return;
    prepare(geometry.vertices.gl_buffer, world, alpha, color);
    draw_bound_triangles(geometry.indices.gl_buffer, geometry.indices.uploaded_count);
}

void mm_material_basic::draw_arrays(const mm_resource_buffer& vertices, e_primitive primitive, const mm_mat4& world,
                                    float alpha, mm_color8 color) const
{
    if (vertices.uploaded_count == 0)
        return;
    prepare(vertices.gl_buffer, world, alpha, color);
    draw_bound_vertices(static_cast<uint32_t>(primitive), vertices.uploaded_count);
}

// ---- Textured geometry ----

void mm_material_basic_texture::create_program(mm_resource_manager& resources)
{
    create_transformed_program(resources, "basic_shader_color_texture");
    coord = &program->add_attribute("vertexCoord0_in");
    vertex_color = &program->add_attribute("vertexColor_in");
    alpha_uniform = &program->add_uniform("alpha");
    multiply_color = &program->add_uniform("multiply_color");
}

void mm_material_basic_texture::prepare(uint32_t vertex_buffer, const mm_resource_texture& texture,
                                        const mm_mat4& world, float alpha, mm_color8 color) const
{
    set_world(world);
    glUniform1f(*alpha_uniform, alpha);
    set_color_uniform(*multiply_color, color);
    bind_texture(0, texture.gl_texture);
    glBindBuffer(GL_ARRAY_BUFFER, vertex_buffer);
    set_float_attribute(*position, 3, sizeof(mm_vf_pos_uv_clr), 0);
    set_float_attribute(*coord, 2, sizeof(mm_vf_pos_uv_clr), offsetof(mm_vf_pos_uv_clr, uv));
    set_color_attribute(*vertex_color, sizeof(mm_vf_pos_uv_clr), offsetof(mm_vf_pos_uv_clr, color));
}

void mm_material_basic_texture::draw_indexed(const mm_resource_geometry& geometry, const mm_resource_texture& texture,
                                             const mm_mat4& world, float alpha, mm_color8 color) const
{
    if (geometry.indices.uploaded_count == 0)
        return;
    prepare(geometry.vertices.gl_buffer, texture, world, alpha, color);
    draw_bound_triangles(geometry.indices.gl_buffer, geometry.indices.uploaded_count);
}

void mm_material_basic_texture::draw_arrays(const mm_resource_buffer& vertices, const mm_resource_texture& texture,
                                            const mm_mat4& world, float alpha, mm_color8 color) const
{
    if (vertices.uploaded_count == 0)
        return;
    prepare(vertices.gl_buffer, texture, world, alpha, color);
    draw_bound_vertices(GL_TRIANGLES, vertices.uploaded_count);
}

// ---- Interface quads ----

mm_resource_buffer* create_unit_quad_buffer(mm_resource_manager& resources)
{
    static constexpr mm_vf_pos_uv corners[] = {
        {{0, 0, 0}, {0, 0}}, {{0, 1, 0}, {0, 1}}, {{1, 1, 0}, {1, 1}}, {{1, 0, 0}, {1, 0}}};
    auto* const buffer = resources.buffers.add(std::make_unique<mm_resource_buffer_vertex_type<mm_vf_pos_uv>>(4));
    std::ranges::copy(corners, buffer->get_vertices().begin());
    return buffer;
}

static mm_color8 scale_alpha(mm_color8 color, float factor)
{
    color.a = static_cast<uint8_t>(static_cast<int32_t>(color.a * factor));
    return color;
}

void mm_material_ui_quad::create(mm_resource_manager& resources, const mm_resource_buffer& unit_quad)
{
    quad = &unit_quad;
    create_transformed_program(resources, "ui_quad_templated");
    quad_color = &program->add_uniform("quad_color");
}

void mm_material_ui_quad::draw(float alpha, const mm_mat4& world, mm_color8 color) const
{
    set_world(world);
    set_color_uniform(*quad_color, scale_alpha(color, alpha));
    quad->bind();
    set_float_attribute(*position, 3, sizeof(mm_vf_pos_uv), 0);
    draw_bound_vertices(GL_TRIANGLE_FAN, 4);
}

void mm_material_ui_quad_texture::create(mm_resource_manager& resources, const mm_resource_buffer& unit_quad)
{
    quad = &unit_quad;
    create_transformed_program(resources, "ui_quad_texture_templated");
    coord = &program->add_attribute("vertexCoord0_in");
    quad_color = &program->add_uniform("quad_color");
    uv_coords = &program->add_uniform("uv_coords");
}

void mm_material_ui_quad_texture::draw_texture(const mm_mat4& world, uint32_t gl_texture, const mm_uv_rectangle& uv,
                                               mm_color8 color, float alpha) const
{
    bind_texture(0, gl_texture);
    set_world(world);
    set_color_uniform(*quad_color, scale_alpha(color, alpha));
    glUniform4f(*uv_coords, uv.u_left, uv.u_right, uv.v_bottom, uv.v_top);
    quad->bind();
    set_float_attribute(*position, 3, sizeof(mm_vf_pos_uv), 0);
    set_float_attribute(*coord, 2, sizeof(mm_vf_pos_uv), offsetof(mm_vf_pos_uv, uv));
    draw_bound_vertices(GL_TRIANGLE_FAN, 4);
}

void mm_material_ui_quad_texture::draw(const mm_mat4& world, const mm_resource_texture& texture,
                                       const mm_uv_rectangle& uv, mm_color8 color, float alpha) const
{
    draw_texture(world, texture.gl_texture, uv, color, alpha);
}

void mm_material_ui_quad_texture::draw_target(const mm_mat4& world, const mm_resource_target& target,
                                              const mm_uv_rectangle& uv, mm_color8 color, float alpha) const
{
    draw_texture(world, target.color.gl_texture, uv, color, alpha);
}
