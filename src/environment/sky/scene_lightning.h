// The flash of the last lightning strike: a bolt that changes its shape and a light that flickers and dies away.
#pragma once

#include "foundation/matrix.h"

class c_scene_lightning
{
public:
    void strike(const mm_vec3d& position); // a running flash starts again here
    void update();                         // once a tick

    bool is_animating() const { return frame_counter < frame_count; }
    bool is_visible() const { return visible; }

    static constexpr uint32_t mesh_count = 3;
    uint32_t bolt_mesh_index = 0;
    mm_mat3 bolt_rotation;

    struct
    {
        mm_vec3d position = {0, 100, 0};
        mm_vec3 color = {100, 100, 100};
        float range = 10000;
        bool is_on = false;
        float intensity_factor = 0.5f;
    } light;

private:
    static constexpr uint32_t frame_count = 15;
    uint32_t frame_counter = 0;
    bool visible = false;
};
