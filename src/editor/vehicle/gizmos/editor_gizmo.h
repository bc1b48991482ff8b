// The base of the editors' gizmos: handles on the screen that change a box or a transform.
//
// The owner passes pointer moves and mouse buttons on, together with the edited value, and draws the overlay list that
// `render` appends to. A drag writes the value on every move.
#pragma once

#include "foundation/math/geometry.h"
#include "platform/settings/palette.h"

class c_overlay_list;
class mm_camera;

// The camera and its ray through the pointer.
struct c_gizmo_pointer
{
    const mm_camera& camera;
    mm_ray_dir ray;
};

class c_editor_gizmo
{
public:
    bool is_hovered() const { return hovered_part != no_part; }

    bool is_dragging = false;

protected:
    static constexpr uint32_t no_part = 0xFFFFFFFF;

    // Keeps the nearest of the tested parts. Of equally near ones the first wins.
    class picker
    {
    public:
        explicit picker(const mm_ray_dir& ray);
        void test(uint32_t part, const mm_mat4d& transform, const mm_aabb& box);

        uint32_t nearest_part = no_part;

    private:
        mm_ray segment;
        float nearest_distance;
    };

    // Starts a drag along a line, in the plane through it that faces the camera.
    void begin_drag_along(const c_gizmo_pointer& pointer, const mm_vec3d& origin, const mm_vec3& axis);
    // Starts a drag around an axis, in the plane across it.
    void begin_drag_around(const c_gizmo_pointer& pointer, const mm_vec3d& origin, const mm_vec3& axis);
    // Updates drag_point, unless the pointer's ray is parallel to the plane.
    void move_drag_point(const c_gizmo_pointer& pointer);
    mm_vec3d get_drag_along_axis() const; // from the start, in the world

    static mm_vec3 get_axis_direction(uint32_t axis);
    // Rounds to the nearest multiple of the step, halves upwards. A step of 0 changes nothing.
    static double snap(double value, double step);
    static mm_mat4d turn_y_to_axis(uint32_t axis); // rotates a mesh that points along +y
    mm_color8 get_axis_color(uint32_t axis) const; // of a gizmo with one part for each axis

    uint32_t hovered_part = no_part;
    mm_vec3 drag_axis;
    mm_plane drag_plane;
    mm_vec3d drag_start_point, drag_point;

private:
    void begin_drag(const c_gizmo_pointer& pointer, const mm_vec3d& origin, const mm_vec3& normal);
};
