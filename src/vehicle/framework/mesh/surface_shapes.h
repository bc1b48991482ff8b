// The shapes of component surfaces: parts of a voxel's side, and slopes through the voxel.
//
// A shape's frame is a 0.25 m voxel centered on the origin, with flat shapes on its top side.
//
// 0, 67: invisible
// 1, 2: the whole side, half of it
// 3, 4, 5: the whole side with a round, square or diamond port
// 9 to 20: parts of the side
// 6 to 8, 21 to 66: slopes, corners and inner corners
#pragma once

#include "foundation/math/vector.h"

inline constexpr uint32_t surface_shape_count = 68;

struct c_surface_shape_polygon
{
    uint32_t vertex_count = 0; // 3 or 4; 0 for ports and invisible shapes
    mm_vec3 normal = {0, 1, 0};
    mm_vec3i normal_int = {0, 1, 0}; // not normalized
    mm_vec3 vertex[4];               // clockwise seen from the front
    mm_vec3 inset_vertex[4];         // inner edge of the outline
};

// Returns shape 0 for an invalid shape. Thread-safe.
const c_surface_shape_polygon& get_surface_shape_polygon(uint32_t shape);
