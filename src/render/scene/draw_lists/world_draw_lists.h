// Turns a scene into the draw lists of one frame. Nothing here calls OpenGL.
#pragma once

#include "foundation/math/matrix.h"

class c_draw_list_set;
class c_render_resource_set;
class c_resource_manager_deferred;
class c_scene;
struct c_camera_parameters;

// The view that a frame is built for.
struct c_world_view
{
    mm_mat3 rotation; // The columns are the camera's right, up and forward axes.
    mm_vec3d position;
    float far_distance = 8000;
    bool camera_underwater = false;
    bool undersurface = false;
    bool view_switch_3 = false;
    bool editor_view = false;
    bool editor_world_visible = false;
    bool foam_paused = false;
};

// Appends everything visible to an empty set whose `flags` the caller has chosen, and fills in its render settings.
//
// The scene must have its graphics resources and must not change during the call. Build at most one set per tick
// without `frozen_history`, because a build advances the transforms that the next one uses as the previous ones. Flush
// `deferred` before drawing the set.
void build_world_draw_lists(c_resource_manager_deferred& deferred, c_scene& scene, const c_world_view& view,
                            const c_camera_parameters& camera, c_draw_list_set& set,
                            const c_render_resource_set& resources);
