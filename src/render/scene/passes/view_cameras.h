// The cameras that a frame derives from its view, all in render space, and the tests against their volumes.
#pragma once

#include "render/base/camera.h"
#include "render/base/view_volume.h"

class c_draw_list_set;
class mm_platform;

struct c_shadow_cascade
{
    float near_distance = 0, far_distance = 0; // From the view camera.
    mm_camera_orthographic camera;
};

float get_view_aspect(const mm_platform& platform, const c_draw_list_set& set);
mm_camera_perspective make_view_camera(const c_draw_list_set& set, const mm_camera_perspective& source, float aspect,
                                       bool is_lifted);
mm_camera_orthographic make_sun_camera(const c_draw_list_set& set, const mm_vec3d& eye);
mm_camera_orthographic make_rain_camera(const c_draw_list_set& set, const mm_vec3d& eye);
mm_camera_orthographic make_water_height_camera(const c_draw_list_set& set, const mm_vec3d& eye);
mm_camera_orthographic make_heat_camera(const c_draw_list_set& set, const mm_vec3d& eye);

// Splits the view into four slices and fits a sun camera around each, snapped to whole texels.
void setup_cascades(c_shadow_cascade (&cascades)[4], const mm_camera_perspective& view, const mm_camera& sun,
                    const uint32_t (&resolutions)[4], float aspect);

c_view_planes build_view_frustum(const mm_camera_perspective& camera, float aspect);
bool point_in_spot_cone(const mm_vec3d& point, const mm_vec3d& light_position, float cone_angle,
                        const mm_vec3& direction, float range);
