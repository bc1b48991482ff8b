// Lines and simple bodies in the world, sent one by one: to look at what the simulation knows, not to draw much.
//
// Belongs to the thread that draws. It draws into the bound target, with the state that render_state.h sets, and leaves
// no program or array bound. Matrices lead from the body's own frame to the world.
#pragma once

#include <cstdint>

class mm_camera;
class mm_immediate_corners;
class mm_resource_manager;
class mm_resource_program;
struct mm_aabb;
struct mm_color8;
struct mm_mat4d;
struct mm_vec3d;

class mm_immediate_drawing
{
public:
    // It can draw after the manager's next pass. The manager outlives it.
    explicit mm_immediate_drawing(mm_resource_manager& manager);
    ~mm_immediate_drawing();
    mm_immediate_drawing(const mm_immediate_drawing&) = delete;
    mm_immediate_drawing& operator=(const mm_immediate_drawing&) = delete;

    void draw_line(const mm_camera& camera, const mm_vec3d& from, const mm_vec3d& to, mm_color8 colour);
    void draw_line_transformed(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& from,
                               const mm_vec3d& to, mm_color8 colour);
    void draw_triangle(const mm_camera& camera, const mm_vec3d& a, const mm_vec3d& b, const mm_vec3d& c,
                       mm_color8 colour); // filled
    void draw_quad_outline(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& a, const mm_vec3d& b,
                           const mm_vec3d& c, const mm_vec3d& d, mm_color8 colour);

    // The sized ones lie around the matrix's origin.
    void draw_box(const mm_camera& camera, const mm_mat4d& matrix, mm_color8 colour, const mm_aabb& box);
    void draw_box_sized(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& size, mm_color8 colour);
    void draw_box_solid(const mm_camera& camera, const mm_mat4d& matrix, mm_color8 colour, const mm_aabb& box);
    void draw_box_solid_sized(const mm_camera& camera, const mm_mat4d& matrix, const mm_vec3d& size, mm_color8 colour);

    // In the matrix's XY plane. Without segments there's nothing to draw, here and below.
    void draw_circle(const mm_camera& camera, const mm_mat4d& matrix, float radius_x, float radius_y, uint32_t segments,
                     mm_color8 colour);
    void draw_ellipse_solid(const mm_camera& camera, const mm_mat4d& matrix, float radius_x, float radius_y,
                            uint32_t segments, mm_color8 colour);
    // Its front looks against the rotation's z axis, that of an ellipse along it.
    void draw_disc_solid(const mm_camera& camera, const mm_mat4d& rotation, const mm_vec3d& centre, float radius,
                         mm_color8 colour);

    void draw_cylinder(const mm_camera& camera, const mm_mat4d& matrix, float radius, float height, uint32_t segments,
                       mm_color8 colour); // along z
    void draw_sphere(const mm_camera& camera, const mm_mat4d& matrix, float radius, uint32_t segments,
                     mm_color8 colour);

private:
    void draw_corners(const mm_camera& camera, const mm_vec3d& a, const mm_vec3d& b, const mm_vec3d& c,
                      mm_color8 colour, uint32_t kind, int32_t count);

    mm_resource_manager& resources;
    mm_resource_program& program;
    const int32_t &position, &view_projection, &world, &colour_value;
    mm_immediate_corners& corners;
};
