// The drawing records that vehicle bodies and components produce for one frame.
#pragma once

#include "render/base/resources/deferred_resources.h"
#include "vehicle/framework/mesh/component_mesh.h"

class c_scene_vehicle_component_base;
struct c_vehicle_logic_data_video;

struct c_draw_item_light
{
    mm_vec3d position, previous_position;
    mm_vec3 color;
    float radius = 0;
    bool render_halo = false;
    bool is_infrared = false;
};

// A quad in the x-y plane of its transform, centered on the origin and facing -z.
struct c_draw_item_screen
{
    mm_mat4d transform, previous_transform;
    mm_vec2 size; // meters
    c_resource_handle<c_resource_object_target> video_target, overlay_target;
    const c_vehicle_logic_data_video* video = nullptr; // valid for this frame
    bool is_on = false;                                // switched on, powered and receiving a signal
    bool cull_front = false;
    float brightness = 0;
};

// A beam along the y axis of its transform.
struct c_draw_item_laser
{
    mm_mat4d transform;
    bool is_infrared = false;
    float length = 0;
};

struct c_draw_item_collector
{
    uint32_t mode = 0; // nonzero with night vision
    mm_ring_queue<c_draw_item_light> lights;
    mm_ring_queue<c_draw_item_screen> screens;
    mm_ring_queue<c_draw_item_laser> lasers;
    c_mesh_render_list items;
    uint32_t max_detailed_items = UINT32_MAX; // after which signs show only one color
    uint32_t max_items = UINT32_MAX;          // and laser beams, after which the other components are left out
};

// Adds the moving parts of one component to a render list, in the component's colors and with its mirroring.
class c_moving_part_drawer
{
public:
    c_moving_part_drawer(const c_scene_vehicle_component_base& component, c_mesh_render_list& list,
                         const mm_mat4d& world_transform, const mm_mat4d& previous_transform);

    // `local` places the mesh in unmirrored definition space.
    void add(const c_component_mesh* mesh, const mm_mat4d& local = {}) const;
    // Paints the mesh in one color, which is dimmed as `glow` falls from 1 to 0.
    void add_lit(const c_component_mesh* mesh, mm_color8 color, float glow, const mm_mat4d& local = {}) const;

    // Returns a rotation about the y axis followed by a translation.
    static mm_mat4d place(const mm_vec3& position, float angle_y = 0);

private:
    void add(const c_component_mesh* mesh, const mm_mat4d& local, const c_component_colors& colors) const;

    const c_scene_vehicle_component_base& component;
    c_mesh_render_list& list;
    mm_mat4d transform, previous; // include the mirror matrix
};
