// Markers that scripts and addons show on the players' maps. Several markers may share an id, and are then removed
// together.
#pragma once

#include <tuple>

#include "foundation/math/vector.h"
#include "foundation/string.h"

struct c_map_object
{
    static constexpr int32_t follows_vehicle = 1, follows_object = 2;

    int32_t position_type = 0; // one of these, or the mark stays where it is
    int32_t marker_type = 0;
    mm_vec3d position;
    mm_vec3d second_position;
    uint32_t vehicle_id = 0;
    uint32_t object_id = 0;
    mm_string label;
    mm_string hover_label;
    float radius = 0;
    uint32_t map_object_id = 0;
    mm_color8 color;

    auto fields()
    {
        return std::tie(position_type, marker_type, position, second_position, vehicle_id, object_id, label,
                        hover_label, radius, map_object_id, color);
    }
};

struct c_map_line
{
    mm_vec3d start;
    mm_vec3d end;
    float width = 1;
    uint32_t map_line_id = 0;
    mm_color8 color = {255, 255, 255, 255};

    auto fields() { return std::tie(start, end, width, map_line_id, color); }
};

struct c_map_addon_zone
{
    mm_vec3d position;
    mm_string name;
    int32_t zone_index = 0;
    int32_t map_type = 0;

    auto fields() { return std::tie(position, name, zone_index, map_type); }
};
