#include "render/base/immediate_drawing.h"

#include "foundation/io/file_system.h"
#include "foundation/math/values.h"
#include "render/base/camera.h"
#include "render/base/opengl.h"
#include "render/base/resources/geometry_data.h"
#include "render/base/resources/resource_buffer.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_program.h"

// A world matrix maps these three points to the ends of any line or the corners of any triangle.
static mm_resource_buffer& create_corner_buffer(mm_resource_manager& manager)
{
    auto& buffer = *manager.buffers.add(std::make_unique<mm_resource_buffer_vertex_type<mm_vf_pos>>(3));
    buffer.get_vertices()[1] = {{1, 0, 0}};
    buffer.get_vertices()[2] = {{0, 1, 0}};
    return buffer;
}

mm_immediate_drawing::mm_immediate_drawing(mm_resource_manager& manager)
    : resources(manager),
      program(*manager.create_program(mm_file_root::system, "basic_shader_line")),
      position(program.add_attribute("vertexPosition_in")),
      view_projection(program.add_uniform("mat_view_proj")),
      world(program.add_uniform("mat_world")),
      color_value(program.add_uniform("color")),
      corners(create_corner_buffer(manager))
{
}

mm_immediate_drawing::~mm_immediate_drawing()
{
    resources.buffers.release_resource(&corners);
    resources.programs.release_resource(&program);
}

void mm_immediate_drawing::draw_corners(const mm_camera& camera, const mm_vec3d& a, const mm_vec3d& b,
                                        const mm_vec3d& c, mm_color8 color, uint32_t kind, int32_t count)
{
    mm_mat4d matrix;
    matrix.columns[0].xyz = b - a;
    matrix.columns[1].xyz = c - a;
    matrix.columns[3].xyz = a;
    const mm_mat4 sent = mat4_init_from_mat4d(matrix);

    if (!program.bind())
        return;
    glUniformMatrix4fv(view_projection, 1, GL_FALSE, &camera.view_projection[0]);
    glUniformMatrix4fv(world, 1, GL_FALSE, &sent[0]);
    set_color_uniform(color_value, color);
    corners.bind();
    set_float_attribute(position, 3, sizeof(mm_vf_pos), 0);
    glDrawArrays(kind, 0, count);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
    program.unbind();
}

void mm_immediate_drawing::draw_line(const mm_camera& camera, const mm_vec3d& from, const mm_vec3d& to, mm_color8 color)
{
    draw_corners(camera, from, to, from, color, GL_LINES, 2);
}

void mm_immediate_drawing::draw_line_transformed(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& from,
                                                 const mm_vec3d& to, mm_color8 color)
{
    draw_line(camera, matrix * from, matrix * to, color);
}

void mm_immediate_drawing::draw_triangle(const mm_camera& camera, const mm_vec3d& a, const mm_vec3d& b,
                                         const mm_vec3d& c, mm_color8 color)
{
    draw_corners(camera, a, b, c, color, GL_TRIANGLES, 3);
}

void mm_immediate_drawing::draw_quad_outline(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& a,
                                             const mm_vec3d& b, const mm_vec3d& c, const mm_vec3d& d, mm_color8 color)
{
    const mm_vec3d points[4] = {matrix * a, matrix * b, matrix * c, matrix * d};
    for (uint32_t i = 0; i < 4; ++i)
        draw_line(camera, points[i], points[(i + 1) % 4], color);
}

// ---- Boxes. A corner index has one bit per axis, set for the maximum side ----

static constexpr uint32_t corner_count = 8;

static void get_corners(const mm_mat4d& matrix, const mm_aabb& box, mm_vec3d (&corners)[corner_count])
{
    for (uint32_t i = 0; i < corner_count; ++i)
        corners[i] = matrix * mm_vec3d{(i & 1 ? box.max : box.min).x, (i & 2 ? box.max : box.min).y,
                                       (i & 4 ? box.max : box.min).z};
}

static mm_aabb get_centred_box(const mm_vec3d& size)
{
    return {size * -0.5, size * 0.5};
}

void mm_immediate_drawing::draw_box(const mm_camera& camera, const mm_mat4d& matrix, mm_color8 color,
                                    const mm_aabb& box)
{
    mm_vec3d points[corner_count];
    get_corners(matrix, box, points);
    for (const uint32_t axis : {1u, 2u, 4u})
    {
        for (uint32_t i = 0; i < corner_count; ++i)
        {
            if (!(i & axis))
                draw_line(camera, points[i], points[i | axis], color);
        }
    }
}

void mm_immediate_drawing::draw_box_sized(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& size,
                                          mm_color8 color)
{
    draw_box(camera, matrix, color, get_centred_box(size));
}

void mm_immediate_drawing::draw_box_solid(const mm_camera& camera, const mm_mat4d& matrix, mm_color8 color,
                                          const mm_aabb& box)
{
    draw_box(camera, matrix, color, box);
    mm_vec3d points[corner_count];
    get_corners(matrix, box, points);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        const uint32_t second = 1u << (axis + 1) % 3, third = 1u << (axis + 2) % 3;
        const auto draw_face = [&](uint32_t first, uint32_t b, uint32_t c)
        {
            draw_triangle(camera, points[first], points[first | b], points[first | b | c], color);
            draw_triangle(camera, points[first], points[first | b | c], points[first | c], color);
        };
        // Both faces are wound to face outwards.
        draw_face(0, second, third);
        draw_face(1u << axis, third, second);
    }
}

void mm_immediate_drawing::draw_box_solid_sized(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& size,
                                                mm_color8 color)
{
    draw_box_solid(camera, matrix, color, get_centred_box(size));
}

// ---- Round shapes ----

// Returns a point of the ellipse. Index `segments` wraps to the first point.
static mm_vec3d get_ellipse_point(float radius_x, float radius_y, uint32_t index, uint32_t segments)
{
    const double angle = 2 * pi_f64 * (index % segments) / segments;
    return {radius_x * std::cos(angle), radius_y * std::sin(angle), 0};
}

void mm_immediate_drawing::draw_circle(const mm_camera& camera, const mm_mat4d& matrix, float radius_x, float radius_y,
                                       uint32_t segments, mm_color8 color)
{
    for (uint32_t i = 0; i < segments; ++i)
        draw_line_transformed(camera, matrix, get_ellipse_point(radius_x, radius_y, i, segments),
                              get_ellipse_point(radius_x, radius_y, i + 1, segments), color);
}

void mm_immediate_drawing::draw_ellipse_solid(const mm_camera& camera, const mm_mat4d& matrix, float radius_x,
                                              float radius_y, uint32_t segments, mm_color8 color)
{
    for (uint32_t i = 0; i < segments; ++i)
        draw_triangle(camera, mat4d_get_translation(matrix),
                      matrix * get_ellipse_point(radius_x, radius_y, i + 1, segments),
                      matrix * get_ellipse_point(radius_x, radius_y, i, segments), color);
}

void mm_immediate_drawing::draw_disc_solid(const mm_camera& camera, const mm_mat4d& rotation, const mm_vec3d& centre,
                                           float radius, mm_color8 color)
{
    mm_mat4d half_turn;
    mat4d_set_rotation_y(half_turn, pi_f64);
    mm_mat4d matrix = rotation * half_turn;
    mat4d_get_translation(matrix) = centre;
    draw_ellipse_solid(camera, matrix, radius, radius, 8, color);
}

void mm_immediate_drawing::draw_cylinder(const mm_camera& camera, const mm_mat4d& matrix, float radius, float height,
                                         uint32_t segments, mm_color8 color)
{
    const mm_vec3d half = {0, 0, height / 2.0};
    for (uint32_t i = 0; i < segments; ++i)
    {
        const mm_vec3d from = get_ellipse_point(radius, radius, i, segments);
        const mm_vec3d to = get_ellipse_point(radius, radius, i + 1, segments);
        draw_quad_outline(camera, matrix, from - half, to - half, to + half, from + half, color);
    }
}

void mm_immediate_drawing::draw_sphere(const mm_camera& camera, const mm_mat4d& matrix, float radius, uint32_t segments,
                                       mm_color8 color)
{
    mm_mat4d quarter_turn, turn;
    mat4d_set_rotation_z(quarter_turn, pi_f64 / 2);
    for (uint32_t i = 0; i < segments; ++i)
    {
        mat4d_set_rotation_y(turn, pi_f64 * i / segments);
        draw_circle(camera, matrix * turn, radius, radius, segments, color);
        draw_circle(camera, matrix * quarter_turn * turn, radius, radius, segments, color);
    }
}
