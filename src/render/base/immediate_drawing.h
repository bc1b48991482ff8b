// Debug drawing of lines and simple shapes in world space, with one draw call per primitive.
//
// Render thread only. It draws into the bound target with the current render state and leaves no program bound. The
// matrices transform from a shape's local space to the world.
#pragma once

#include <cstdint>

class mm_camera;
class mm_resource_buffer;
class mm_resource_manager;
class mm_resource_program;
struct mm_aabb;
struct mm_color8;
struct mm_mat4d;
struct mm_vec3d;

class mm_immediate_drawing
{
public:
    // Usable after the manager's next creation pass. The manager must outlive it.
    explicit mm_immediate_drawing(mm_resource_manager& manager);
    ~mm_immediate_drawing();
    mm_immediate_drawing(const mm_immediate_drawing&) = delete;
    mm_immediate_drawing& operator=(const mm_immediate_drawing&) = delete;

    void draw_line(const mm_camera& camera, const mm_vec3d& from, const mm_vec3d& to, mm_color8 color);
    void draw_line_transformed(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& from,
                               const mm_vec3d& to, mm_color8 color);
    void draw_triangle(const mm_camera& camera, const mm_vec3d& a, const mm_vec3d& b, const mm_vec3d& c,
                       mm_color8 color); // filled
    void draw_quad_outline(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& a, const mm_vec3d& b,
                           const mm_vec3d& c, const mm_vec3d& d, mm_color8 color);

    // The `_sized` variants are centered on the matrix's origin.
    void draw_box(const mm_camera& camera, const mm_mat4d& matrix, mm_color8 color, const mm_aabb& box);
    void draw_box_sized(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& size, mm_color8 color);
    void draw_box_solid(const mm_camera& camera, const mm_mat4d& matrix, mm_color8 color, const mm_aabb& box);
    void draw_box_solid_sized(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& size, mm_color8 color);

    // Ellipses are in the matrix's XY plane. All round shapes draw nothing with 0 segments.
    void draw_circle(const mm_camera& camera, const mm_mat4d& matrix, float radius_x, float radius_y, uint32_t segments,
                     mm_color8 color);
    void draw_ellipse_solid(const mm_camera& camera, const mm_mat4d& matrix, float radius_x, float radius_y,
                            uint32_t segments, mm_color8 color);
    // Draws a disc whose front faces the rotation's -z axis. An ellipse faces +z.
    void draw_disc_solid(const mm_camera& camera, const mm_mat4d& rotation, const mm_vec3d& centre, float radius,
                         mm_color8 color);

    void draw_cylinder(const mm_camera& camera, const mm_mat4d& matrix, float radius, float height, uint32_t segments,
                       mm_color8 color); // Around the z axis.
    void draw_sphere(const mm_camera& camera, const mm_mat4d& matrix, float radius, uint32_t segments, mm_color8 color);

private:
    void draw_corners(const mm_camera& camera, const mm_vec3d& a, const mm_vec3d& b, const mm_vec3d& c, mm_color8 color,
                      uint32_t kind, int32_t count);

    mm_resource_manager& resources;
    mm_resource_program& program;
    const int32_t &position, &view_projection, &world, &color_value;
    mm_resource_buffer& corners;
};
