// The sky: its colors and a star field derived from the world seed.
#pragma once

#include "foundation/containers/array.h"
#include "foundation/math/matrix.h"

class c_scene_sky
{
public:
    static constexpr uint32_t star_count = 10000;
    static constexpr float star_distance = 19000;

    struct star_vertex
    {
        mm_vec3 position;
        mm_color8 color; // r is a twinkle phase, g the brightness.
    };

    // `random_state` is shared with the ocean (before) and the rain (after). The dedicated server builds no stars.
    void initialise(const mm_vec3& first_color, const mm_vec3& second_color, uint32_t& random_state);
    void build_stars(uint32_t& random_state);

    mm_mat4d dome_transform;
    mm_vec3 first_color;
    mm_vec3 second_color;
    mm_color8 disc_color = {255, 255, 200, 255}; // The sun's color.
    mm_color8 second_disc_color = {220, 220, 220, 255};
    mm_array<star_vertex> stars; // four corners each
};

// Converts an sRGB color to linear light.
mm_vec3 gamma_to_linear(float r, float g, float b);
