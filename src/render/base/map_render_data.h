// The static content of the world map, which the logic builds once and hands to the presentation.
#pragma once

#include <array>
#include <vector>

#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "render/base/resources/owned_resource.h"

struct c_map_text_label
{
    mm_vec3d position;
    mm_string text;
    int32_t icon = 0; // 1 to 14; other values have no icon.
    int32_t id = 0;   // The script's id for a custom label.
};

struct c_map_render_data
{
    struct tile
    {
        mm_vec3d centre;
        std::array<c_resource_handle<c_resource_object_geometry>, 11> layers; // As in c_tile_map_geometry.
        std::array<c_resource_handle<c_resource_object_geometry>, 10> contours;
    };

    std::vector<tile> tiles;
    std::vector<c_map_text_label> labels;        // The islands' own.
    std::vector<c_map_text_label> custom_labels; // Set by scripts, in order of arrival.
};
