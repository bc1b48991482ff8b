// The parameters of the tonemap pass, which photo mode lets the player change.
#pragma once

#include "foundation/math/vector.h"

struct c_tonemap_settings
{
    int32_t color_mode = 0;
    float color_mode_factor = 1;
    float exposure = 3;
    bool has_film_grain = false;
    float grain_strength = 0.1f;
    int32_t vignette_mode = 0;
    float vignette_distance_threshold = 0.8f;
    float vignette_strength = 1;
    mm_color8 vignette_color = {255, 255, 255, 255};
    float screen_aspect = 1;
    float contrast = 1;
};
