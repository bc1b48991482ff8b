// The shapes that the surfaces of components have: parts of a voxel's side, and slopes through the voxel.
//
// In the shape's own frame, a voxel of 0.25 m around the origin, in which flat shapes lie at the top:
//
// | shapes         |                                                |
// | 0, 67          | nothing that is seen                           |
// | 1, 2           | the whole side, half of it                     |
// | 3, 4, 5        | the whole side with a round, square, diamond port |
// | 9 to 20        | parts of the side                              |
// | 6 to 8, 21 on  | slopes, corners and inner corners              |
#pragma once

#include "foundation/math/vector.h"

inline constexpr uint32_t surface_shape_count = 68;

struct c_surface_shape_polygon
{
    uint32_t vertex_count = 0; // 0, 3 or 4; 0 for ports, too
    mm_vec3 normal = {0, 1, 0};
    mm_vec3i normal_int = {0, 1, 0}; // the same, not normalised
    mm_vec3 vertex[4];               // clockwise seen from the front
    mm_vec3 inset_vertex[4];         // within a thin rim
};

/// The first shape's for what isn't one. From any thread.
const c_surface_shape_polygon& get_surface_shape_polygon(uint32_t shape);
